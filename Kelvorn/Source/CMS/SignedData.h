// Signed messages.
#pragma once

#include "CMS/Signature.h"

namespace kelvorn {

class TKvCMSSignedData : public TKvCMSData {
 public:
  // A message to be signed.
  explicit TKvCMSSignedData(TKvCMSContentInfo content) : contentInfo_(std::move(content)) {}
  // A received message. Fails with seWrongDataFormat, or with seNotSignedData for a message of another type.
  static TKvCMSSignedData Decode(TByteView data);
  // From where the stream stands. The content stays in it.
  static TKvCMSSignedData Decode(std::istream& stream);

  // Adds a signature, and the certificate of the signer to the others.
  void ComputeSignature(const TKvCMSSignerInfo& signer);

  // Checks the signature that the owner of the certificate made. Fails with seRecipientInfoNotFound without one, and
  // otherwise as TKvCMSSignature does. Whether the certificate can be trusted is another question.
  void CheckSignature(const TKvCertificate& certificate) const;
  // The certificate of the signer. Null when the message came without it.
  const TKvCertificate* FindSigner(const TKvCMSSignature& signature) const;

  // Without the content, the recipients must have it from elsewhere. Fails with seDataNotSigned.
  TBytes Encode(bool includeContent = true) const;
  void Encode(std::ostream& stream, bool includeContent = true) const { Write(AppendTo(stream), includeContent); }

  const TKvCMSContentInfo& ContentInfo() const { return contentInfo_; }

  std::vector<TKvCMSSignature> Signatures;

 private:
  void Write(const TTakePiece& out, bool includeContent) const;

  TKvCMSContentInfo contentInfo_;
};

}  // namespace kelvorn
