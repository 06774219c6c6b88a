// Encrypted messages: the content under a key of its own, and that key once for each recipient.
#pragma once

#include "CMS/Data.h"
#include "CMS/RecipientInfos.h"
#include "Crypto/Cipher.h"

namespace kelvorn {

// The certificates are those of the originator.
class TKvCMSEnvelopedData : public TKvCMSData {
 public:
  // A message to be sent. The algorithm is triple DES or AES in CBC mode, else this fails with seCipherNotSupported.
  TKvCMSEnvelopedData(TKvCMSContentInfo content, TKvSymmetricAlgorithm algorithm);
  // The same with parameters, which may hold the initialization vector: one block, else seInvalidInputArgs.
  TKvCMSEnvelopedData(TKvCMSContentInfo content, TKvASN1AlgorithmIdentifier algorithm);

  // A received message. Fails with seWrongDataFormat, or seNotEnvelopedData for a message of another type.
  static TKvCMSEnvelopedData Decode(TByteView data);
  // From where the stream stands. The encrypted content stays in it.
  static TKvCMSEnvelopedData Decode(std::istream& stream);

  // Lets the owner of an RSA certificate read the message that is to be sent.
  void Encrypt(const TKvCertificate& recipient, TKvCMSSubjectIdentifierType type = sitIssuerAndSerialNumber);
  // The content. The certificate must have its private key with it. Fails with seRecipientInfoNotFound when the
  // message is not for its owner, and with seIPCorruptData when it is damaged; damage can also go unnoticed.
  TBytes Decrypt(const TKvCertificate& recipient) const;
  // Writes it from where the stream stands, and answers its size; after a failure, what was written is of no use. It
  // may be the content's own stream, unless it stands inside the content. Standard streams cannot be cut: whatever
  // lies behind the end is the caller's to remove.
  uint64_t Decrypt(const TKvCertificate& recipient, std::ostream& out) const;

  // Fails with seDataNotEncrypted when nobody could read the message.
  TBytes Encode() const;
  void Encode(std::ostream& stream) const { Write(AppendTo(stream)); }

  const TKvASN1AlgorithmIdentifier& ContentEncryptionAlgorithm() const { return algorithm_; }
  // The content of a received message is encrypted; that of one to be sent is as it was given.
  const TKvCMSContentInfo& ContentInfo() const { return contentInfo_; }

  TKvCMSRecipientInfos RecipientInfos;
  TKvPKCS7Attributes UnprotectedAttributes;

 private:
  TKvCMSEnvelopedData() = default;

  TKvSymmetricAlgorithm GetEncryptionAlgorithm() const;
  std::unique_ptr<TSymmetricAlgorithm> CreateContentCipher(TByteView key) const;
  uint64_t GetEncryptedContentSize() const;
  void WriteEncryptedContent(const TTakePiece& out) const;
  void WriteDecryptedContent(const TKvCertificate& recipient, const TTakePiece& out) const;
  void Write(const TTakePiece& out) const;

  TKvCMSContentInfo contentInfo_;
  TKvASN1AlgorithmIdentifier algorithm_;
  TSecretBytes key_;  // of a message to be sent
};

}  // namespace kelvorn
