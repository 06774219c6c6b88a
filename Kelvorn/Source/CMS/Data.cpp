/*
 * Moves certificates in and out of messages, and writes an encoding around content that need not
 * be in memory. WriteEncoded sends the bytes before the content, the content itself and the bytes
 * behind it through one callback, which for the Base64 forms gathers them into lines.
 */
#include "CMS/Data.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

constexpr size_t kBytesInLine = 48;

// Takes the whole lines off the data, and at their end the rest as well.
std::string TakeLines(TBytes& data, bool isEnd) {
  // 48 bytes make 64 characters without padding, so the lines can be encoded one by one. Of 100
  // bytes, 96 go out and 4 wait for the next piece.
  const size_t size = isEnd ? data.size() : data.size() / kBytesInLine * kBytesInLine;
  std::string text;
  for (size_t i = 0; i < size; i += kBytesInLine)
    text += Base64Encode(TByteView(data).subspan(i, std::min(kBytesInLine, size - i))) + '\n';
  data.erase(data.begin(), data.begin() + size);
  return text;
}

}  // namespace

void TKvCMSData::ReadCertificates(const TKvLexemInfo& set) {
  for (const TKvLexemInfo& item : set.Values()) {
    const TKvLexemInfo& certificate = item["CertificateDesc"];
    if (certificate.Name() != "Certificate") throw EKvError(seUnknownCertFormat);
    Certificates.emplace_back(certificate.EncodedData());
  }
}

void TKvCMSData::WriteCertificates(TKvLexemInfo& set) const {
  for (const TKvCertificate& certificate : Certificates) set.AddValue().SetAsBytes(certificate.RawData());
}

void TKvCMSData::WriteEncoded(TKvASN1Compiler& message, TKvLexemInfo& contentElement, uint64_t contentSize,
                              const std::function<void(const TTakePiece&)>& writeContent,
                              const TTakePiece& out) const {
  // The size has to be set before Build, because the lengths in front of the content count it
  // although its bytes are not in the result.
  if (contentSize > 0) contentElement.SetPreDefinedSize(contentSize);
  const TBytes around = message.Build();
  const auto writeDER = [&](const TTakePiece& to) {
    to(TByteView(around).first(contentElement.Offset()));
    if (contentSize > 0) writeContent(to);
    to(TByteView(around).subspan(contentElement.Offset()));
  };
  if (CMSEncoding == ceDER) return writeDER(out);

  if (CMSEncoding == cePEM) out(AsBytes("-----BEGIN CMS-----\n"));
  TBytes pending;
  writeDER([&](TByteView piece) {
    AppendTo(pending)(piece);
    out(AsBytes(TakeLines(pending, false)));
  });
  out(AsBytes(TakeLines(pending, true)));
  if (CMSEncoding == cePEM) out(AsBytes("-----END CMS-----\n"));
}

TKvKey SafeKeyOf(const TKvCertificate& certificate) {
  const TKvKey key = certificate.Key();
  // Elliptic curve keys are exempt, since they are far shorter at the same strength.
  if (key.Algorithm() != aaEC && key.BitCount() < 1024) throw EKvError(seSmallCertificateKeyLength);
  return key;
}

}  // namespace kelvorn
