/*
 * Decodes, signs, checks and writes signed messages. Reading turns the parsed message into
 * content, certificates and signatures. ComputeSignature adds to these two lists, CheckSignature
 * and FindSigner match one against the other through the signer identifier, and Write turns
 * everything back into a message. Both forms of Encode end in Write, which needs at least one
 * signature, so for a new message ComputeSignature comes first.
 */
#include "CMS/SignedData.h"

#include <algorithm>
#include <set>

#include "Base/Errors.h"
#include "CMS/Outline.h"

namespace kelvorn {
namespace {

constexpr std::string_view kSignedData = "1.2.840.113549.1.7.2";
// The message, its "Content" in a wrapper, "EncapContentInfo", and "eContent" in a wrapper.
constexpr uint8_t kPathToContent[] = {0x30, 0xA0, 0x30, 0x30, 0xA0, 0x04};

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

TKvCMSSignedData TKvCMSSignedData::Decode(std::istream& stream) {
  // The outline holds the encoding apart from the content. The encoding goes through the other
  // Decode, and the content found in the stream then takes its place in the result.
  const TKvCMSOutline outline(stream, kPathToContent);
  TKvCMSSignedData result = Decode(outline.Encoding);
  result.contentInfo_.ContentStream = outline.Content;
  return result;
}

void TKvCMSSignedData::ComputeSignature(const TKvCMSSignerInfo& signer) {
  // Signing comes first: if it throws, no certificate has been added for a signature that does not
  // exist.
  Signatures.emplace_back(signer, contentInfo_.Content());
  const TKvCMSSubjectIdentifier identifier(signer.Certificate);
  // A signer who signs twice adds two signatures but one certificate. Only the raw data are handed
  // on, so a private key in signer.Certificate does not get into the list.
  if (std::ranges::none_of(Certificates, [&](const auto& known) { return identifier.MatchesCertificate(known); }))
    Certificates.emplace_back(signer.Certificate.RawData());
}

void TKvCMSSignedData::CheckSignature(const TKvCertificate& certificate) const {
  // The first signature whose identifier matches is the one that is checked.
  const auto signature = std::ranges::find_if(Signatures, [&certificate](const TKvCMSSignature& signature) {
    return signature.SignerIdentifier.MatchesCertificate(certificate);
  });
  if (signature == Signatures.end()) throw EKvError(seRecipientInfoNotFound);
  signature->CheckSignature(certificate, contentInfo_.Content());
}

const TKvCertificate* TKvCMSSignedData::FindSigner(const TKvCMSSignature& signature) const {
  const auto certificate = std::ranges::find_if(Certificates, [&signature](const TKvCertificate& certificate) {
    return signature.SignerIdentifier.MatchesCertificate(certificate);
  });
  // The pointer leads into Certificates and is good only while that element stays where it is;
  // ComputeSignature may add to the list.
  return certificate == Certificates.end() ? nullptr : &*certificate;
}

TBytes TKvCMSSignedData::Encode(bool includeContent) const {
  TBytes encoding;
  Write(AppendTo(encoding), includeContent);
  return encoding;
}

void TKvCMSSignedData::Write(const TTakePiece& out, bool includeContent) const {
  // Nothing reaches out before WriteEncoded at the end, so a failure up to there leaves the output
  // untouched.
  if (Signatures.empty()) throw EKvError(seDataNotSigned);
  TKvASN1Compiler message;
  message.Parse(asn1_SIGNED_DATA_DESC);
  message["ContentType"].SetAsOID(kSignedData);
  WriteCertificates(message["Certificates"]);

  // The version starts at 1 for plain data and at 3 for other content, and the signatures can only
  // raise it: plain data with signatures of versions 1 and 3 give 3.
  int version = contentInfo_.ContentType.Value() == kCMSPlainData ? 1 : 3;
  // A set, so that signers who share a digest algorithm yield one entry in DigestAlgorithms.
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
  // The content type is written in either case; only the data are replaced by empty content.
  const TKvCMSContent data = includeContent ? contentInfo_.Content() : TKvCMSContent();
  WriteEncoded(message, content["eContent"], data.Size(), std::bind_front(&TKvCMSContent::ForEachPiece, data), out);
}

}  // namespace kelvorn
