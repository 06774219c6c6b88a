// What the messages of the Cryptographic Message Syntax (RFC 5652) have in common. They are read from DER.
#pragma once

#include "Certificates/Certificate.h"

namespace kelvorn {

// How a message is written: as DER, or as DER in lines of Base64, which cePEM puts between BEGIN and END.
enum class TKvCMSEncoding : uint8_t { cePEM, ceSMIME, ceDER };
using enum TKvCMSEncoding;

inline constexpr std::string_view kCMSPlainData = "1.2.840.113549.1.7.1";

struct TKvCMSContentInfo {
  TBytes ContentBuffer;
  TKvOId ContentType;

  TKvCMSContentInfo(TBytes content = {}, std::string_view type = kCMSPlainData)
      : ContentBuffer(std::move(content)), ContentType(type) {}
};

class TKvCMSData {
 public:
  TKvCMSEncoding CMSEncoding = ceDER;
  // Sent along for the recipients, which does not make them trustworthy.
  std::vector<TKvCertificate> Certificates;

 protected:
  void ReadCertificates(const TKvLexemInfo& set);
  void WriteCertificates(TKvLexemInfo& set) const;

  // Builds the message, with the content in its element, which is empty so far.
  TBytes Build(TKvASN1Compiler& message, TKvLexemInfo& contentElement, TByteView content) const;
};

// The key of the certificate. Fails with seSmallCertificateKeyLength when it is too short to keep a message safe.
TKvKey SafeKeyOf(const TKvCertificate& certificate);

}  // namespace kelvorn
