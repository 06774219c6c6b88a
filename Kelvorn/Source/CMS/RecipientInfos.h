// The ways in which an encrypted message hands its key to a recipient.
#pragma once

#include <variant>

#include "CMS/Identifiers.h"

namespace kelvorn {

struct TKvCMSRecipientInfo {
  TKvASN1AlgorithmIdentifier KeyEncryptionAlgorithmIdentifier;
  TBytes EncryptedKey;

  TKvCMSRecipientInfo(TKvASN1AlgorithmIdentifier algorithm, TBytes encryptedKey);
  explicit TKvCMSRecipientInfo(const TKvLexemInfo& element);
  void WriteTo(TKvLexemInfo& element, int version) const;
};

// Under the public key of a certificate.
struct TKvCMSKeyTransRecipientInfo : TKvCMSRecipientInfo {
  TKvCMSSubjectIdentifier RecipientIdentifier;

  // The key is encrypted with RSA. Without one, this keeps the recipient's place until the message is encrypted for
  // it.
  explicit TKvCMSKeyTransRecipientInfo(TKvCMSSubjectIdentifier recipient, TBytes encryptedKey = {});
  explicit TKvCMSKeyTransRecipientInfo(const TKvLexemInfo& element);
  int Version() const { return RecipientIdentifier.VersionStep(); }
  void WriteTo(TKvLexemInfo& choice) const;
};

// Under a key that both sides compute from each other's public keys.
struct TKvCMSKeyAgreeRecipientInfo : TKvCMSRecipientInfo {
  TKvCMSOriginatorIdentifierOrKey OriginatorIdentifier;
  std::optional<TBytes> UserKeyingMaterial;     // an empty one leads to another key than none
  TKvCMSSubjectIdentifier RecipientIdentifier;  // empty, like the key, where a message names nobody

  explicit TKvCMSKeyAgreeRecipientInfo(const TKvLexemInfo& element);
  int Version() const { return 3; }
  void WriteTo(TKvLexemInfo& choice) const;
};

// Under a secret key that both sides have.
struct TKvCMSKEKRecipientInfo : TKvCMSRecipientInfo {
  TBytes KeyIdentifier;
  std::chrono::sys_seconds Date;  // the start of 1970 stands for none

  explicit TKvCMSKEKRecipientInfo(const TKvLexemInfo& element);
  int Version() const { return 4; }
  void WriteTo(TKvLexemInfo& choice) const;
};

// Under a password.
struct TKvCMSPasswordRecipientInfo : TKvCMSRecipientInfo {
  TKvASN1AlgorithmIdentifier KeyDerivationAlgorithmIdentifier;

  explicit TKvCMSPasswordRecipientInfo(const TKvLexemInfo& element);
  int Version() const { return 0; }
  void WriteTo(TKvLexemInfo& choice) const;
};

using TKvCMSRecipientInfos = std::vector<std::variant<TKvCMSKeyTransRecipientInfo, TKvCMSKeyAgreeRecipientInfo,
                                                      TKvCMSKEKRecipientInfo, TKvCMSPasswordRecipientInfo>>;

// Fails with seInvalidRecipientInfo for a way that is not among these.
TKvCMSRecipientInfos ReadRecipientInfos(const TKvLexemInfo& set);

}  // namespace kelvorn
