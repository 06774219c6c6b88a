#include "CMS/Data.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

TBytes ToLines(TByteView data, TKvCMSEncoding encoding) {
  constexpr size_t kBytesInLine = 48;
  std::string text = encoding == cePEM ? "-----BEGIN CMS-----\n" : "";
  for (size_t i = 0; i < data.size(); i += kBytesInLine)
    text += Base64Encode(data.subspan(i, std::min(kBytesInLine, data.size() - i))) + '\n';
  if (encoding == cePEM) text += "-----END CMS-----\n";
  return {text.begin(), text.end()};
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

TBytes TKvCMSData::Build(TKvASN1Compiler& message, TKvLexemInfo& contentElement, TByteView content) const {
  if (!content.empty()) contentElement.SetPreDefinedSize(content.size());
  TBytes encoding = message.Build();
  encoding.insert(encoding.begin() + contentElement.Offset(), content.begin(), content.end());
  return CMSEncoding == ceDER ? encoding : ToLines(encoding, CMSEncoding);
}

TKvKey SafeKeyOf(const TKvCertificate& certificate) {
  const TKvKey key = certificate.Key();
  if (key.Algorithm() != aaEC && key.BitCount() < 1024) throw EKvError(seSmallCertificateKeyLength);
  return key;
}

}  // namespace kelvorn
