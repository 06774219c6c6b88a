#include "CMS/EnvelopedData.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Crypto/CipherFactory.h"
#include "Crypto/Random.h"

namespace kelvorn {
namespace {

constexpr std::string_view kEnvelopedData = "1.2.840.113549.1.7.3";

// The initialization vector, which is an OCTET STRING. Nothing without one.
TByteView VectorIn(TByteView parameters) {
  if (parameters.size() < 3 || parameters[0] != TagOfType(dtOctetString) || parameters[1] > parameters.size() - 2)
    return {};
  return parameters.subspan(2, parameters[1]);
}

// Fills the last block up, or adds one. Each byte tells how many there are.
void AddPadding(TBytes& data, size_t blockSize) {
  const size_t padding = blockSize - data.size() % blockSize;
  data.insert(data.end(), padding, padding);
}

void RemovePadding(TBytes& data, size_t blockSize) {
  const uint8_t padding = data.back();
  if (padding == 0 || padding > blockSize || std::count(data.end() - padding, data.end(), padding) != padding)
    throw EKvError(seIPCorruptData);
  data.resize(data.size() - padding);
}

// The first recipient with a certificate whose identifier is wanted. Null without one.
template <class TCondition>
const TKvCMSKeyTransRecipientInfo* FindRecipient(const TKvCMSRecipientInfos& infos, TCondition isWanted) {
  for (const auto& info : infos)
    if (const auto* found = std::get_if<TKvCMSKeyTransRecipientInfo>(&info))
      if (isWanted(found->RecipientIdentifier)) return found;
  return nullptr;
}

// The lowest version that a message with such a recipient can have.
int MessageVersion(const TKvCMSRecipientInfos::value_type& info) {
  if (std::holds_alternative<TKvCMSPasswordRecipientInfo>(info)) return 3;
  return std::visit([](const auto& info) { return info.Version(); }, info) == 0 ? 0 : 2;
}

}  // namespace

TKvCMSEnvelopedData::TKvCMSEnvelopedData(TKvCMSContentInfo content, TKvSymmetricAlgorithm algorithm)
    : TKvCMSEnvelopedData(std::move(content),
                          TKvASN1AlgorithmIdentifier(CipherFactory::EncryptionAlgorithmToOid(algorithm))) {}

TKvCMSEnvelopedData::TKvCMSEnvelopedData(TKvCMSContentInfo content, TKvASN1AlgorithmIdentifier algorithm)
    : contentInfo_(std::move(content)), algorithm_(std::move(algorithm)) {
  const TKvSymmetricAlgorithm cipher = CipherFactory::OidToEncryptionAlgorithm(algorithm_.Algorithm.Value());
  const size_t blockSize = CipherFactory::GetBlockSize(cipher);
  if (VectorIn(algorithm_.Parameters).empty()) {
    algorithm_.Parameters = TKvRandom::Random(2 + blockSize);
    algorithm_.Parameters[0] = TagOfType(dtOctetString);
    algorithm_.Parameters[1] = blockSize;
  }
  key_.resize(CipherFactory::GetKeySize(cipher));
  TKvRandom::Random(key_);

  AddPadding(contentInfo_.ContentBuffer, blockSize);
  CipherFactory::CreateCipher(cipher, key_, VectorIn(algorithm_.Parameters))
      ->EncodeBuffer(contentInfo_.ContentBuffer);
}

void TKvCMSEnvelopedData::Encrypt(const TKvCertificate& recipient, TKvCMSSubjectIdentifierType type) {
  if (key_.empty()) throw EKvError(seInvalidOperation);
  const TKvKey publicKey = SafeKeyOf(recipient);
  const TKvCMSSubjectIdentifier identifier(recipient, type);
  if (!FindRecipient(RecipientInfos, [&](const auto& known) { return known == identifier; }))
    RecipientInfos.emplace_back(TKvCMSKeyTransRecipientInfo(identifier, publicKey, key_));
}

TBytes TKvCMSEnvelopedData::Decrypt(const TKvCertificate& recipient) const {
  const auto* info =
      FindRecipient(RecipientInfos, [&](const auto& known) { return known.MatchesCertificate(recipient); });
  if (!info) throw EKvError(seRecipientInfoNotFound);

  const TKvSymmetricAlgorithm cipher = CipherFactory::OidToEncryptionAlgorithm(algorithm_.Algorithm.Value());
  const size_t blockSize = CipherFactory::GetBlockSize(cipher);
  const TSecretBytes key = recipient.Key().Decrypt(info->EncryptedKey);
  TBytes data = contentInfo_.ContentBuffer;
  if (key.size() != CipherFactory::GetKeySize(cipher) || data.empty() || data.size() % blockSize != 0)
    throw EKvError(seIPCorruptData);

  const TBytes zeros(blockSize);
  const TByteView vector = VectorIn(algorithm_.Parameters);
  CipherFactory::CreateCipher(cipher, key, vector.empty() ? zeros : vector)->DecodeBuffer(data);
  RemovePadding(data, blockSize);
  return data;
}

TKvCMSEnvelopedData TKvCMSEnvelopedData::Decode(TByteView data) {
  TKvASN1Compiler message;
  if (!message.Parse(asn1_ENVELOPED_DATA_DESC, data)) throw EKvError(seWrongDataFormat);
  if (message["ContentType"].AsOID() != kEnvelopedData) throw EKvError(seNotEnvelopedData);

  TKvCMSEnvelopedData result;
  result.ReadCertificates(message["OriginatorInfo"]["Certificates"]);
  result.RecipientInfos = ReadRecipientInfos(message["RecipientInfos"]);
  const TKvLexemInfo& content = message["EncryptedContentInfo"];
  result.algorithm_ = TKvASN1AlgorithmIdentifier(content["ContentEncryptionAlgorithm"]);
  result.contentInfo_ = {ToBytes(content["EncryptedContent"].AsBytes()), content["ContentType"].AsOID()};
  result.UnprotectedAttributes = TKvPKCS7Attributes(message["UnprotectedAttributes"]);
  return result;
}

TBytes TKvCMSEnvelopedData::Encode() const {
  if (RecipientInfos.empty()) throw EKvError(seDataNotEncrypted);
  TKvASN1Compiler message;
  message.Parse(asn1_ENVELOPED_DATA_DESC);
  message["ContentType"].SetAsOID(kEnvelopedData);
  WriteCertificates(message["OriginatorInfo"]["Certificates"]);

  int version = Certificates.empty() && UnprotectedAttributes.empty() ? 0 : 2;
  for (const auto& info : RecipientInfos) {
    TKvLexemInfo& choice = message["RecipientInfos"].AddValue()["RecipientInfo"];
    std::visit([&choice](const auto& info) { info.WriteTo(choice); }, info);
    version = std::max(version, MessageVersion(info));
  }
  message["Version"].SetAsInteger(version);

  TKvLexemInfo& content = message["EncryptedContentInfo"];
  content["ContentType"].SetAsOID(contentInfo_.ContentType.Value());
  algorithm_.WriteTo(content["ContentEncryptionAlgorithm"]);
  if (!UnprotectedAttributes.empty())
    message["UnprotectedAttributes"].SetEncodedData(UnprotectedAttributes.Encode(asn1_UNSIGNED_ATTRS_DESC));
  return Build(message, content["EncryptedContent"], contentInfo_.ContentBuffer);
}

}  // namespace kelvorn
