/*
 * Turns the extensions of a certificate into objects of the class that fits their identifier.
 * Parse reads each element into a plain extension, looks its identifier up in a table and lets the
 * entry found build the special class from the plain one. The special classes call Decode on the
 * raw value they inherit.
 */
#include "Certificates/Extensions.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Certificates/AccessExtensions.h"
#include "Certificates/KeyExtensions.h"
#include "Certificates/PolicyExtensions.h"
#include "Certificates/RevocationExtensions.h"
#include "Certificates/TimestampExtensions.h"

namespace kelvorn {
namespace {

using TExtension = std::shared_ptr<const TKvCertificateExtension>;

// One function per class, all of the same signature, so that the table can hold pointers to them.
// A class listed there needs a constructor that takes a plain extension.
template <class T>
TExtension Make(const TKvCertificateExtension& extension) {
  return std::make_shared<T>(extension);
}

struct TExtensionClass {
  std::string_view OId;
  TExtension (*Make)(const TKvCertificateExtension& extension);
};

constexpr TExtensionClass kClasses[] = {
    {"2.5.29.1", Make<TKvCertAuthorityKeyIdExtension>},
    {"2.5.29.9", Make<TKvCertSubjectDirectoryAttributesExtension>},
    {"2.5.29.10", Make<TKvCertBasicConstraintsExtension>},
    {"2.5.29.14", Make<TKvCertSubjectKeyIdExtension>},
    {"2.5.29.15", Make<TKvCertKeyUsageExtension>},
    {"2.5.29.17", Make<TKvCertSubjectAlternativeNameExtension>},
    {"2.5.29.18", Make<TKvCertIssuerAlternativeNameExtension>},
    {"2.5.29.19", Make<TKvCertBasicConstraintsExtension>},
    {"2.5.29.20", Make<TKvCRLNumberExtension>},
    {"2.5.29.21", Make<TKvCRLReasonCodeExtension>},
    {"2.5.29.24", Make<TKvCRLInvalidityDateExtension>},
    {"2.5.29.27", Make<TKvCRLDeltaIndicatorExtension>},
    {"2.5.29.28", Make<TKvCRLIssuingDistributionPointExtension>},
    {"2.5.29.29", Make<TKvCRLCertificateIssuerExtension>},
    {"2.5.29.31", Make<TKvCertCRLDistributionPointsExtension>},
    {"2.5.29.32", Make<TKvCertPoliciesExtension>},
    {"2.5.29.33", Make<TKvCertPolicyMappingsExtension>},
    {"2.5.29.35", Make<TKvCertAuthorityKeyIdExtension>},
    {"2.5.29.37", Make<TKvCertExtendedKeyUsageExtension>},
    {"2.5.29.46", Make<TKvCertFreshestCRLExtension>},
    {"1.3.6.1.5.5.7.1.1", Make<TKvCertAuthorityInfoAccessExtension>},
    {"1.3.6.1.5.5.7.1.11", Make<TKvCertSubjectInfoAccessExtension>},
    {"1.3.6.1.4.1.11129.2.4.2", Make<TKvCertSignedCertificateTimestampListExtension>},
};

}  // namespace

TKvCertificateExtension::TKvCertificateExtension(std::string_view oid, bool critical, TByteView value)
    : oid_(oid), critical_(critical), rawData_(value.begin(), value.end()) {}

// What an extension shows unless its class overrides this, as for those that are not in the table.
std::string TKvCertificateExtension::ToString() const {
  return BytesToHex(rawData_);
}

TKvASN1Compiler TKvCertificateExtension::Decode(TKvASN1Description description) const {
  TKvASN1Compiler value;
  if (!value.Parse(description, rawData_)) throw EKvError(seWrongExtensionData);
  return value;
}

void TKvExtensions::Parse(const TKvLexemInfo& sequence) {
  // The old entries go first, so a second Parse replaces the list. When an extension throws, the
  // list holds those read before it.
  clear();
  for (const TKvLexemInfo& element : sequence.Values()) {
    const TKvCertificateExtension extension(element["ExtnID"].AsOID(), element["Critical"].AsBoolean(),
                                            element["ExtnValue"].AsBytes());
    const auto* known = std::ranges::find(kClasses, extension.OId().Value(), &TExtensionClass::OId);
    // An unknown identifier is no error: the extension is kept in its place as the plain class,
    // with its critical flag and raw value, so callers can still see it.
    push_back(known == std::end(kClasses) ? Make<TKvCertificateExtension>(extension) : known->Make(extension));
  }
}

}  // namespace kelvorn
