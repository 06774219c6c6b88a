// Encrypted messages: the content under a key of its own, and that key once for each recipient.
#pragma once

#include "CMS/Data.h"
#include "CMS/RecipientInfos.h"

namespace kelvorn {

// The certificates are those of the originator.
class TKvCMSEnvelopedData : public TKvCMSData {
 public:
  // A message to be sent. The algorithm is triple DES or AES in CBC mode, else this fails with seCipherNotSupported.
  TKvCMSEnvelopedData(TKvCMSContentInfo content, TKvSymmetricAlgorithm algorithm);
  // The same with parameters, which may hold the initialization vector.
  TKvCMSEnvelopedData(TKvCMSContentInfo content, TKvASN1AlgorithmIdentifier algorithm);

  // A received message. Fails with seWrongDataFormat, or seNotEnvelopedData for a message of another type.
  static TKvCMSEnvelopedData Decode(TByteView data);

  // Lets the owner of an RSA certificate read the message that is to be sent.
  void Encrypt(const TKvCertificate& recipient, TKvCMSSubjectIdentifierType type = sitIssuerAndSerialNumber);
  // The content. The certificate must have its private key with it. Fails with seRecipientInfoNotFound when the
  // message is not for its owner, and with seIPCorruptData when it is damaged; damage can also go unnoticed.
  TBytes Decrypt(const TKvCertificate& recipient) const;

  // Fails with seDataNotEncrypted when nobody could read the message.
  TBytes Encode() const;

  const TKvASN1AlgorithmIdentifier& ContentEncryptionAlgorithm() const { return algorithm_; }
  // The content is encrypted.
  const TKvCMSContentInfo& ContentInfo() const { return contentInfo_; }

  TKvCMSRecipientInfos RecipientInfos;
  TKvPKCS7Attributes UnprotectedAttributes;

 private:
  TKvCMSEnvelopedData() = default;

  TKvCMSContentInfo contentInfo_;
  TKvASN1AlgorithmIdentifier algorithm_;
  TSecretBytes key_;  // of a message to be sent
};

}  // namespace kelvorn
