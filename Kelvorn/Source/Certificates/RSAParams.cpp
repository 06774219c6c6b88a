/*
 * Converts the parameters of RSA encryption and signatures from and to their encoding. ReadHashes
 * and WriteHashes handle the two hash algorithms that both kinds share. They work on a compiler
 * that belongs to the caller, because PSS goes on to read or set its salt length and trailer field
 * there.
 */
#include "Certificates/RSAParams.h"

#include "ASN1/Compiler.h"
#include "Base/Errors.h"
#include "Crypto/CipherFactory.h"

namespace kelvorn {
namespace {

constexpr std::string_view kMGF1 = "1.2.840.113549.1.1.8";

// An identifier that was left out has an empty text here and stands for the default, SHA-1.
TKvHashAlgorithm HashOf(const TKvLexemInfo& identifier) {
  const std::string oid = identifier["Algorithm"].AsString();
  return oid.empty() ? haSHA1 : CipherFactory::OidToHashAlgorithm(oid);
}

// Both kinds begin with the same elements. Whatever has its default value is left out.
template <class TParams>
TParams ReadHashes(TKvASN1Compiler& compiler, TKvASN1Description description, TByteView data) {
  if (data.empty()) throw EKvError(seInvalidInputArgs);
  if (!compiler.Parse(description, data)) throw EKvError(seWrongDataFormat);
  const TKvLexemInfo& maskGen = compiler["MaskGenAlgorithm"];
  // A missing element means MGF1 by default, so only one that is present is checked.
  if (!maskGen.IsNull() && maskGen["Algorithm"].AsString() != kMGF1) throw EKvError(seUnknownMGFId);
  TParams params;
  params.HashAlgorithm = HashOf(compiler["HashAlgorithm"]);
  // The hash of the mask generation is nested in the parameters of that function, and is
  // independent of the main hash.
  params.MaskGenHashAlgorithm = HashOf(maskGen["Parameters"]);
  return params;
}

template <class TParams>
void WriteHashes(TKvASN1Compiler& compiler, TKvASN1Description description, const TParams& params) {
  compiler.Parse(description);
  if (params.HashAlgorithm != haSHA1)
    compiler["HashAlgorithm"]["Algorithm"].SetAsOID(CipherFactory::HashAlgorithmToOid(params.HashAlgorithm));
  // With SHA-1 the whole element is left out, MGF1 included; with any other hash both identifiers
  // have to be written.
  if (params.MaskGenHashAlgorithm == haSHA1) return;
  TKvLexemInfo& maskGen = compiler["MaskGenAlgorithm"];
  maskGen["Algorithm"].SetAsOID(kMGF1);
  maskGen["Parameters"]["Algorithm"].SetAsOID(CipherFactory::HashAlgorithmToOid(params.MaskGenHashAlgorithm));
}

}  // namespace

TKvOAEPParams TKvOAEPParams::Decode(TByteView data) {
  TKvASN1Compiler compiler;
  return ReadHashes<TKvOAEPParams>(compiler, asn1_RSAES_OAEP_PARAMS_DESC, data);
}

TBytes TKvOAEPParams::Encode() const {
  TKvASN1Compiler compiler;
  WriteHashes(compiler, asn1_RSAES_OAEP_PARAMS_DESC, *this);
  return compiler.Build();
}

TBytes TKvOAEPParams::GetEmptyStrHash() const {
  // Uses the main hash, not that of the mask generation.
  return CipherFactory::CreateHash(HashAlgorithm)->ComputeHash({});
}

TKvPSSParams TKvPSSParams::Decode(TByteView data) {
  TKvASN1Compiler compiler;
  auto params = ReadHashes<TKvPSSParams>(compiler, asn1_RSASSA_PSS_PARAMS_DESC, data);
  // Without the element the 20 of the declaration stays. A length of 0 that is present is taken as
  // 0.
  if (!compiler["SaltLength"].IsNull()) params.SaltLength = compiler["SaltLength"].AsInteger();
  params.TrailerField = compiler["TrailerField"].AsInteger();
  return params;
}

TBytes TKvPSSParams::Encode() const {
  TKvASN1Compiler compiler;
  WriteHashes(compiler, asn1_RSASSA_PSS_PARAMS_DESC, *this);
  // Only the default is left out, so 32 is written, and 0 as well.
  if (SaltLength != 20) compiler["SaltLength"].SetAsInteger(SaltLength);
  if (TrailerField != 0) compiler["TrailerField"].SetAsInteger(TrailerField);
  return compiler.Build();
}

}  // namespace kelvorn
