/*
 * Holds an algorithm identifier with its encoded parameters, and derives hash, padding and PSS
 * parameters for those that sign. Assignment and the setters store the new values and then call
 * the virtual Changed, where the signature class works out what follows from them.
 */
#include "Certificates/AlgorithmIdentifier.h"

#include "Base/Errors.h"
#include "Crypto/CipherFactory.h"

namespace kelvorn {

TKvASN1AlgorithmIdentifier::TKvASN1AlgorithmIdentifier(std::string_view oid, TBytes parameters)
    : Algorithm(oid), parameters_(std::move(parameters)) {}

TKvASN1AlgorithmIdentifier::TKvASN1AlgorithmIdentifier(const TKvLexemInfo& element)
    : Algorithm(element["Algorithm"].AsOID()), parameters_(ToBytes(element["Parameters"].EncodedData())) {}

TKvASN1AlgorithmIdentifier TKvASN1AlgorithmIdentifier::RSA() {
  constexpr uint8_t kNull[] = {0x05, 0x00};
  return TKvASN1AlgorithmIdentifier("1.2.840.113549.1.1.1", {std::begin(kNull), std::end(kNull)});
}

// The algorithm is stored before SetParameters, whose call of Changed thus sees both new values
// together. SetAlgorithm alone runs Changed with the parameters that were there before.
TKvASN1AlgorithmIdentifier& TKvASN1AlgorithmIdentifier::operator=(const TKvASN1AlgorithmIdentifier& source) {
  Algorithm = source.Algorithm;
  SetParameters(source.parameters_);
  return *this;
}

void TKvASN1AlgorithmIdentifier::SetAlgorithm(const TKvOId& algorithm) {
  Algorithm = algorithm;
  Changed();
}

void TKvASN1AlgorithmIdentifier::SetParameters(TBytes parameters) {
  CheckReadOnly();
  parameters_ = std::move(parameters);
  Changed();
}

// The assignment would fail on a read-only object, so the flag is lifted for it and put back on
// both ways out.
void TKvASN1AlgorithmIdentifier::Parse(const TKvLexemInfo& element) {
  const bool readOnly = Algorithm.ReadOnly();
  SetReadOnly(false);
  try {
    *this = TKvASN1AlgorithmIdentifier(element);
  } catch (...) {
    SetReadOnly(readOnly);
    throw;
  }
  SetReadOnly(readOnly);
}

void TKvASN1AlgorithmIdentifier::WriteTo(TKvLexemInfo& element) const {
  element["Algorithm"].SetAsOID(Algorithm.Value());
  // No parameters leave the element out, whereas the NULL of RSA, the two bytes 05 00, is written.
  if (!parameters_.empty()) element["Parameters"].SetEncodedData(parameters_);
}

TKvSignatureAlgorithmIdentifier::TKvSignatureAlgorithmIdentifier(const TKvASN1AlgorithmIdentifier& identifier)
    : TKvASN1AlgorithmIdentifier(identifier) {
  // Constructing the base does not reach the override of Changed, so it is called here.
  Changed();
}

void TKvSignatureAlgorithmIdentifier::Changed() {
  const std::string& oid = Algorithm.Value();
  // Ed25519, and X25519 where it stands for the former, sign the message itself.
  const bool needsHash = oid != "1.3.101.112" && oid != "1.3.101.110";
  const CipherFactory::TSignatureInfo* signature = needsHash ? CipherFactory::FindSignature(oid) : nullptr;
  if (needsHash && (!signature || signature->Hash == haNone)) throw EKvError(seUnknownHashAlgorithm);
  const TKvPaddingMode padding = signature ? signature->Padding : pmNone;
  pssParams_ = padding == pmPSS ? TKvPSSParams::Decode(Parameters()) : TKvPSSParams();
  paddingMode_ = padding;
  hashAlgorithm_ = signature ? signature->Hash : haNone;
}

}  // namespace kelvorn
