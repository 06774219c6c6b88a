#include "CMS/RecipientInfos.h"

#include "Base/Errors.h"

namespace kelvorn {

TKvCMSRecipientInfo::TKvCMSRecipientInfo(TKvASN1AlgorithmIdentifier algorithm, TBytes encryptedKey)
    : KeyEncryptionAlgorithmIdentifier(std::move(algorithm)), EncryptedKey(std::move(encryptedKey)) {}

TKvCMSRecipientInfo::TKvCMSRecipientInfo(const TKvLexemInfo& element)
    : TKvCMSRecipientInfo(TKvASN1AlgorithmIdentifier(element["KeyEncryptionAlgorithm"]),
                          ToBytes(element["EncryptedKey"].AsBytes())) {}

void TKvCMSRecipientInfo::WriteTo(TKvLexemInfo& element, int version) const {
  element["Version"].SetAsInteger(version);
  KeyEncryptionAlgorithmIdentifier.WriteTo(element["KeyEncryptionAlgorithm"]);
  element["EncryptedKey"].SetAsBytes(EncryptedKey);
}

TKvCMSKeyTransRecipientInfo::TKvCMSKeyTransRecipientInfo(TKvCMSSubjectIdentifier recipient, TBytes encryptedKey)
    : TKvCMSRecipientInfo(TKvASN1AlgorithmIdentifier::RSA(), std::move(encryptedKey)),
      RecipientIdentifier(std::move(recipient)) {}

TKvCMSKeyTransRecipientInfo::TKvCMSKeyTransRecipientInfo(const TKvLexemInfo& element)
    : TKvCMSRecipientInfo(element), RecipientIdentifier(element["RecipientIdentifier"]) {}

void TKvCMSKeyTransRecipientInfo::WriteTo(TKvLexemInfo& choice) const {
  TKvLexemInfo& element = choice["ktri"];
  RecipientIdentifier.WriteTo(element["RecipientIdentifier"]);
  TKvCMSRecipientInfo::WriteTo(element, Version());
}

TKvCMSKeyAgreeRecipientInfo::TKvCMSKeyAgreeRecipientInfo(const TKvLexemInfo& element)
    : TKvCMSRecipientInfo(element), OriginatorIdentifier(element["Originator"]) {
  const size_t keys = element["RecipientEncryptedKeys"].Values().size();
  if (keys > 1) throw EKvError(seWrongDataFormat);
  if (keys == 1) RecipientIdentifier = TKvCMSSubjectIdentifier(element["Rid"]);
  if (const TKvLexemInfo& material = element["Ukm"]; !material.IsNull())
    UserKeyingMaterial = ToBytes(material.AsBytes());
}

void TKvCMSKeyAgreeRecipientInfo::WriteTo(TKvLexemInfo& choice) const {
  TKvLexemInfo& element = choice["kari"];
  OriginatorIdentifier.WriteTo(element["Originator"]);
  if (UserKeyingMaterial) element["Ukm"].SetAsBytes(*UserKeyingMaterial);
  RecipientIdentifier.WriteTo(element["RecipientEncryptedKeys"].AddValue()["Rid"]);
  TKvCMSRecipientInfo::WriteTo(element, Version());
}

TKvCMSKEKRecipientInfo::TKvCMSKEKRecipientInfo(const TKvLexemInfo& element)
    : TKvCMSRecipientInfo(element),
      KeyIdentifier(ToBytes(element["KeyIdentifier"].AsBytes())),
      Date(element["Date"].AsDateTime()) {}

void TKvCMSKEKRecipientInfo::WriteTo(TKvLexemInfo& choice) const {
  TKvLexemInfo& element = choice["kekri"];
  element["KeyIdentifier"].SetAsBytes(KeyIdentifier);
  if (Date != std::chrono::sys_seconds{}) element["Date"].SetAsDateTime(Date);
  TKvCMSRecipientInfo::WriteTo(element, Version());
}

TKvCMSPasswordRecipientInfo::TKvCMSPasswordRecipientInfo(const TKvLexemInfo& element)
    : TKvCMSRecipientInfo(element), KeyDerivationAlgorithmIdentifier(element["KeyDerivationAlgorithm"]) {}

void TKvCMSPasswordRecipientInfo::WriteTo(TKvLexemInfo& choice) const {
  TKvLexemInfo& element = choice["pwri"];
  if (!KeyDerivationAlgorithmIdentifier.Algorithm.Value().empty())
    KeyDerivationAlgorithmIdentifier.WriteTo(element["KeyDerivationAlgorithm"]);
  TKvCMSRecipientInfo::WriteTo(element, Version());
}

TKvCMSRecipientInfos ReadRecipientInfos(const TKvLexemInfo& set) {
  TKvCMSRecipientInfos infos;
  for (const TKvLexemInfo& item : set.Values()) {
    const TKvLexemInfo& element = item["RecipientInfo"];
    if (element.Name() == "ktri")
      infos.emplace_back(TKvCMSKeyTransRecipientInfo(element));
    else if (element.Name() == "kari")
      infos.emplace_back(TKvCMSKeyAgreeRecipientInfo(element));
    else if (element.Name() == "kekri")
      infos.emplace_back(TKvCMSKEKRecipientInfo(element));
    else if (element.Name() == "pwri")
      infos.emplace_back(TKvCMSPasswordRecipientInfo(element));
    else
      throw EKvError(seInvalidRecipientInfo);
  }
  return infos;
}

}  // namespace kelvorn
