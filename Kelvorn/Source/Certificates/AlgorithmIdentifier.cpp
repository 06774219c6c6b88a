#include "Certificates/AlgorithmIdentifier.h"

#include "ASN1/Oids.h"
#include "Base/Errors.h"
#include "Crypto/CipherFactory.h"

namespace kelvorn {

void TKvOId::SetValue(std::string_view value) {
  value_ = value;
  friendlyName_ = OidToFriendlyName(value);
}

void TKvOId::SetFriendlyName(std::string_view name) {
  friendlyName_ = name;
  if (const std::string_view oid = FriendlyNameToOid(name); !oid.empty()) value_ = oid;
}

TKvASN1AlgorithmIdentifier::TKvASN1AlgorithmIdentifier(std::string_view oid, TBytes parameters)
    : Algorithm(oid), Parameters(std::move(parameters)) {}

TKvASN1AlgorithmIdentifier::TKvASN1AlgorithmIdentifier(const TKvLexemInfo& element)
    : Algorithm(element["Algorithm"].AsOID()), Parameters(ToBytes(element["Parameters"].EncodedData())) {}

TKvASN1AlgorithmIdentifier TKvASN1AlgorithmIdentifier::RSA() {
  constexpr uint8_t kNull[] = {0x05, 0x00};
  return TKvASN1AlgorithmIdentifier("1.2.840.113549.1.1.1", {std::begin(kNull), std::end(kNull)});
}

void TKvASN1AlgorithmIdentifier::WriteTo(TKvLexemInfo& element) const {
  element["Algorithm"].SetAsOID(Algorithm.Value());
  if (!Parameters.empty()) element["Parameters"].SetEncodedData(Parameters);
}

TKvSignatureAlgorithmIdentifier::TKvSignatureAlgorithmIdentifier(TKvASN1AlgorithmIdentifier identifier)
    : TKvASN1AlgorithmIdentifier(std::move(identifier)) {
  const std::string& oid = Algorithm.Value();
  // Ed25519, and X25519 where it stands for the former, sign the message itself.
  if (oid == "1.3.101.112" || oid == "1.3.101.110") return;
  const CipherFactory::TSignatureInfo* signature = CipherFactory::FindSignature(oid);
  if (!signature || signature->Hash == haNone) throw EKvError(seUnknownHashAlgorithm);
  HashAlgorithm = signature->Hash;
  PaddingMode = signature->Padding;
  if (PaddingMode == pmPSS) PSSParams = TKvPSSParams::Decode(Parameters);
}

}  // namespace kelvorn
