/*
 * Reads the two information access extensions of a certificate and shows them as text. Both have
 * the same list of method and location, so they share ReadList and TextOf and differ only in the
 * description they decode with and the word in their text.
 */
#include "Certificates/AccessExtensions.h"

#include "Base/Format.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

TKvInfoAccessList ReadList(const TKvLexemInfo& sequence) {
  TKvInfoAccessList list;
  for (const TKvLexemInfo& item : sequence.Values())
    list.push_back({TKvOId(item["AccessMethod"].AsOID()), TKvGeneralName(item["AccessLocation"])});
  return list;
}

// The lambda counts the entries itself, which is why it is mutable: the second one of an authority
// list begins with "[2]Authority Info Access". An empty list has no entry to format.
std::string TextOf(const TKvInfoAccessList& list, std::string_view whose) {
  return Join(list, "; \r\n", [whose, i = 0](const TKvInfoAccess& access) mutable {
    return Format("[%d]%s Info Access \r\nAccess Method=%s (%s); \r\nAlternative Name: %s", ++i, whose,
                  access.AccessMethod.FriendlyName(), access.AccessMethod.Value(), access.AccessLocation.ToString());
  });
}

}  // namespace

// The base is copied first because Decode reads the raw data held there. A value that does not fit
// the description makes the constructor fail with seWrongExtensionData.
TKvCertAuthorityInfoAccessExtension::TKvCertAuthorityInfoAccessExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension),
      AuthorityInfoAccessList(ReadList(Decode(asn1_AUTHORITY_INFO_ACCESS_EXTENSION_DESC).Root())) {}

std::string TKvCertAuthorityInfoAccessExtension::ToString() const {
  return TextOf(AuthorityInfoAccessList, "Authority");
}

TKvCertSubjectInfoAccessExtension::TKvCertSubjectInfoAccessExtension(const TKvCertificateExtension& extension)
    : TKvCertificateExtension(extension),
      SubjectInfoAccessList(ReadList(Decode(asn1_SUBJECT_INFO_ACCESS_EXTENSION_DESC).Root())) {}

std::string TKvCertSubjectInfoAccessExtension::ToString() const {
  return TextOf(SubjectInfoAccessList, "Subject");
}

}  // namespace kelvorn
