// The extensions of certificates, of revocation lists and of their entries. They are only read.
#pragma once

#include <memory>
#include <typeinfo>

#include "ASN1/Compiler.h"
#include "Certificates/AlgorithmIdentifier.h"

namespace kelvorn {

// An extension with its encoded value. Known kinds have a derived class that decodes the value, and fails with
// seWrongExtensionData when it cannot.
class TKvCertificateExtension {
 public:
  TKvCertificateExtension(std::string_view oid, bool critical, TByteView value);
  virtual ~TKvCertificateExtension() = default;

  const TKvOId& OId() const { return oid_; }
  // Whoever does not understand a critical extension must refuse the certificate.
  bool Critical() const { return critical_; }
  const TBytes& RawData() const { return rawData_; }

  virtual std::string ToString() const;

 protected:
  TKvASN1Compiler Decode(TKvASN1Description description) const;

 private:
  TKvOId oid_;
  bool critical_;
  TBytes rawData_;
};

struct TKvExtensions : std::vector<std::shared_ptr<const TKvCertificateExtension>> {
  TKvExtensions() = default;
  explicit TKvExtensions(const TKvLexemInfo& sequence) { Parse(sequence); }

  // Fills the list anew. When an extension cannot be decoded, those in front of it stay.
  void Parse(const TKvLexemInfo& sequence);

  // The first extension of exactly this class. Null without one.
  template <class TExtension>
  const TExtension* FindExtensionByClass() const {
    for (const auto& extension : *this)
      if (const auto& found = *extension; typeid(found) == typeid(TExtension))
        return static_cast<const TExtension*>(&found);
    return nullptr;
  }
};

}  // namespace kelvorn
