// Object identifiers as values, and the algorithms that certificates and messages name by them.
#pragma once

#include "ASN1/LexemInfo.h"
#include "Certificates/RSAParams.h"
#include "Crypto/Algorithms.h"

namespace kelvorn {

class TKvOId {
 public:
  TKvOId() = default;
  explicit TKvOId(std::string_view value) { SetValue(value); }

  // As dotted numbers.
  const std::string& Value() const { return value_; }
  void SetValue(std::string_view value);

  // "CN" for "2.5.4.3"; the numbers where there is no name.
  const std::string& FriendlyName() const { return friendlyName_.empty() ? value_ : friendlyName_; }
  // A known name sets the value too; any other changes the name alone.
  void SetFriendlyName(std::string_view name);

 private:
  std::string value_;
  std::string friendlyName_;
};

struct TKvASN1AlgorithmIdentifier {
  TKvOId Algorithm;
  TBytes Parameters;  // the complete encoded element, or nothing

  TKvASN1AlgorithmIdentifier() = default;
  explicit TKvASN1AlgorithmIdentifier(std::string_view oid, TBytes parameters = {});
  explicit TKvASN1AlgorithmIdentifier(const TKvLexemInfo& element);
  // Keys and encryption of plain RSA.
  static TKvASN1AlgorithmIdentifier RSA();

  void WriteTo(TKvLexemInfo& element) const;
};

// The algorithm of a certificate's signature, with what follows from it. Fails with seUnknownHashAlgorithm for an
// algorithm that does not sign.
struct TKvSignatureAlgorithmIdentifier : TKvASN1AlgorithmIdentifier {
  TKvHashAlgorithm HashAlgorithm = haNone;  // with pmPSS, the parameters name the hash
  TKvPaddingMode PaddingMode = pmNone;
  TKvPSSParams PSSParams;

  explicit TKvSignatureAlgorithmIdentifier(TKvASN1AlgorithmIdentifier identifier);
};

}  // namespace kelvorn
