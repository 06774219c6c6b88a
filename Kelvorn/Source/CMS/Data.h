// What the messages of the Cryptographic Message Syntax (RFC 5652) have in common. They are read from DER.
#pragma once

#include "Certificates/Certificate.h"
#include "CMS/Content.h"

namespace kelvorn {

// How a message is written: as DER, or as DER in lines of Base64, which cePEM puts between BEGIN and END.
enum class TKvCMSEncoding : uint8_t { cePEM, ceSMIME, ceDER };
using enum TKvCMSEncoding;

class TKvCMSData {
 public:
  TKvCMSEncoding CMSEncoding = ceDER;
  // Sent along for the recipients, which does not make them trustworthy.
  std::vector<TKvCertificate> Certificates;

 protected:
  void ReadCertificates(const TKvLexemInfo& set);
  void WriteCertificates(TKvLexemInfo& set) const;

  // Gives out the message piece by piece. The element for its content is empty so far, and writeContent has exactly
  // contentSize bytes for it.
  void WriteEncoded(TKvASN1Compiler& message, TKvLexemInfo& contentElement, uint64_t contentSize,
                    const std::function<void(const TTakePiece&)>& writeContent, const TTakePiece& out) const;
};

// The key of the certificate. Fails with seSmallCertificateKeyLength when it is too short to keep a message safe.
TKvKey SafeKeyOf(const TKvCertificate& certificate);

}  // namespace kelvorn
