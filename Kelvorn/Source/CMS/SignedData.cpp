#include "CMS/SignedData.h"

#include <algorithm>
#include <set>

#include "Base/Errors.h"

namespace kelvorn {
namespace {

constexpr std::string_view kSignedData = "1.2.840.113549.1.7.2";

}  // namespace

TKvCMSSignedData TKvCMSSignedData::Decode(TByteView data) {
  TKvASN1Compiler message;
  if (!message.Parse(asn1_SIGNED_DATA_DESC, data)) throw EKvError(seWrongDataFormat);
  if (message["ContentType"].AsOID() != kSignedData) throw EKvError(seNotSignedData);

  const TKvLexemInfo& content = message["EncapContentInfo"];
  TKvCMSSignedData result({ToBytes(content["eContent"].AsBytes()), content["eContentType"].AsOID()});
  result.ReadCertificates(message["Certificates"]);
  for (const TKvLexemInfo& signature : message["SignerInfos"].Values()) result.Signatures.emplace_back(signature);
  return result;
}

void TKvCMSSignedData::ComputeSignature(const TKvCMSSignerInfo& signer) {
  Signatures.emplace_back(signer, contentInfo_.ContentBuffer);
  const TKvCMSSubjectIdentifier identifier(signer.Certificate);
  if (std::ranges::none_of(Certificates, [&](const auto& known) { return identifier.MatchesCertificate(known); }))
    Certificates.emplace_back(signer.Certificate.RawData());
}

void TKvCMSSignedData::CheckSignature(const TKvCertificate& certificate) const {
  const auto signature = std::ranges::find_if(Signatures, [&certificate](const TKvCMSSignature& signature) {
    return signature.SignerIdentifier.MatchesCertificate(certificate);
  });
  if (signature == Signatures.end()) throw EKvError(seRecipientInfoNotFound);
  signature->CheckSignature(certificate, contentInfo_.ContentBuffer);
}

const TKvCertificate* TKvCMSSignedData::FindSigner(const TKvCMSSignature& signature) const {
  const auto certificate = std::ranges::find_if(Certificates, [&signature](const TKvCertificate& certificate) {
    return signature.SignerIdentifier.MatchesCertificate(certificate);
  });
  return certificate == Certificates.end() ? nullptr : &*certificate;
}

TBytes TKvCMSSignedData::Encode(bool includeContent) const {
  if (Signatures.empty()) throw EKvError(seDataNotSigned);
  TKvASN1Compiler message;
  message.Parse(asn1_SIGNED_DATA_DESC);
  message["ContentType"].SetAsOID(kSignedData);
  WriteCertificates(message["Certificates"]);

  int version = contentInfo_.ContentType.Value() == kCMSPlainData ? 1 : 3;
  std::set<std::string> digests;
  for (const TKvCMSSignature& signature : Signatures) {
    signature.WriteTo(message["SignerInfos"].AddValue());
    version = std::max(version, signature.Version());
    digests.insert(signature.DigestAlgorithmIdentifier.Algorithm.Value());
  }
  message["Version"].SetAsInteger(version);
  for (const std::string& digest : digests) message["DigestAlgorithms"].AddValue()["Algorithm"].SetAsOID(digest);

  TKvLexemInfo& content = message["EncapContentInfo"];
  content["eContentType"].SetAsOID(contentInfo_.ContentType.Value());
  return Build(message, content["eContent"], includeContent ? TByteView(contentInfo_.ContentBuffer) : TByteView());
}

}  // namespace kelvorn
