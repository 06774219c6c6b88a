/*
 * Encrypts content under a random key and adds that key, encrypted, for the recipients; reading
 * goes the other way. A message to be sent is constructed, gets its recipients through Encrypt and
 * is then written; a received one comes from Decode and goes through Decrypt. Both kinds share one
 * class, and key_ tells them apart: with a key, the content is plain and gets encrypted on its way
 * out; without one, it is encrypted already and passes unchanged. Content moves through callbacks
 * piece by piece, so a stream need not fit into memory.
 */
#include "CMS/EnvelopedData.h"

#include <algorithm>
#include <istream>

#include "Base/Errors.h"
#include "Base/Streams.h"
#include "CMS/Outline.h"
#include "Crypto/CipherFactory.h"
#include "Crypto/Random.h"

namespace kelvorn {
namespace {

constexpr std::string_view kEnvelopedData = "1.2.840.113549.1.7.3";
// The message, its "Content" in a wrapper, "EncryptedContentInfo", "EncryptedContent".
constexpr uint8_t kPathToContent[] = {0x30, 0xA0, 0x30, 0x30, 0x80};

// The initialization vector, which is an OCTET STRING. Nothing without one.
TByteView VectorIn(TByteView parameters) {
  // The second byte is read as the length, which must fit into what follows it: 10 bytes that
  // begin with 04 08 give a vector of 8.
  if (parameters.size() < 3 || parameters[0] != TagOfType(dtOctetString) || parameters[1] > parameters.size() - 2)
    return {};
  return parameters.subspan(2, parameters[1]);
}

// Fills the last block up, or adds one. Each byte tells how many there are.
void AddPadding(TBytes& data, size_t blockSize) {
  // Data that ends on a block boundary still gets a block, or its own last bytes could be taken
  // for padding. With blocks of 8, 13 bytes get three bytes of 3, and 16 get eight of 8.
  const size_t padding = blockSize - data.size() % blockSize;
  data.insert(data.end(), padding, padding);
}

void RemovePadding(TBytes& data, size_t blockSize) {
  // The data must hold at least one block, since back() needs a byte and the count reaches up to
  // blockSize bytes back. WriteDecryptedContent sees to that.
  const uint8_t padding = data.back();
  if (padding == 0 || padding > blockSize || std::count(data.end() - padding, data.end(), padding) != padding)
    throw EKvError(seIPCorruptData);
  data.erase(data.end() - padding, data.end());
}

// The first recipient with a certificate whose identifier is wanted. Null without one.
template <class TInfos, class TCondition>
auto FindRecipient(TInfos& infos, TCondition isWanted)
    -> decltype(std::get_if<TKvCMSKeyTransRecipientInfo>(infos.data())) {
  for (auto& info : infos)
    if (auto* found = std::get_if<TKvCMSKeyTransRecipientInfo>(&info))
      if (isWanted(found->RecipientIdentifier)) return found;
  return nullptr;
}

bool HasKey(const TKvCMSRecipientInfos::value_type& info) {
  return std::visit([](const auto& info) { return !info.EncryptedKey.empty(); }, info);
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
  const TKvSymmetricAlgorithm cipher = GetEncryptionAlgorithm();
  const size_t blockSize = CipherFactory::GetBlockSize(cipher);
  if (VectorIn(algorithm_.Parameters()).empty()) {
    // Tag and length replace the first two random bytes: with blocks of 16 the buffer has 18, and
    // the last 16 are the vector.
    TBytes vector = TKvRandom::Random(2 + blockSize);
    vector[0] = TagOfType(dtOctetString);
    vector[1] = blockSize;
    algorithm_.SetParameters(std::move(vector));
  }
  if (VectorIn(algorithm_.Parameters()).size() != blockSize) throw EKvError(seInvalidInputArgs);
  key_.resize(CipherFactory::GetKeySize(cipher));
  TKvRandom::Random(key_);
}

TKvSymmetricAlgorithm TKvCMSEnvelopedData::GetEncryptionAlgorithm() const {
  return CipherFactory::OidToEncryptionAlgorithm(algorithm_.Algorithm.Value());
}

std::unique_ptr<TSymmetricAlgorithm> TKvCMSEnvelopedData::CreateContentCipher(TByteView key) const {
  const TKvSymmetricAlgorithm cipher = GetEncryptionAlgorithm();
  if (key.size() != CipherFactory::GetKeySize(cipher)) throw EKvError(seIPCorruptData);
  const TBytes zeros(CipherFactory::GetBlockSize(cipher));
  const TByteView vector = VectorIn(algorithm_.Parameters());
  return CipherFactory::CreateCipher(cipher, key, vector.empty() ? zeros : vector);
}

uint64_t TKvCMSEnvelopedData::GetEncryptedContentSize() const {
  const uint64_t size = contentInfo_.Content().Size();
  if (key_.empty()) return size;
  const size_t blockSize = CipherFactory::GetBlockSize(GetEncryptionAlgorithm());
  // Padding adds 1 to blockSize bytes: with blocks of 16, 13 bytes become 16, and 16 become 32.
  // This size is written ahead of the content, so it must match what WriteEncryptedContent gives
  // out.
  return (size / blockSize + 1) * blockSize;
}

void TKvCMSEnvelopedData::WriteEncryptedContent(const TTakePiece& out) const {
  if (key_.empty()) return contentInfo_.Content().ForEachPiece(out);
  const auto cipher = CreateContentCipher(key_);
  TBytes data;
  const auto write = [&] {
    cipher->EncodeBuffer(data);
    out(data);
    data.clear();
  };
  // A full piece is a whole number of blocks and goes out at once. A shorter last one stays in
  // data for the padding; after a full last piece, or with no content, data is empty and the
  // padding makes a block by itself.
  contentInfo_.Content().ForEachPiece([&](TByteView piece) {
    data.assign(piece.begin(), piece.end());
    if (data.size() == TKvCMSContent::kPieceSize) write();
  });
  AddPadding(data, cipher->BlockSize());
  write();
}

void TKvCMSEnvelopedData::Encrypt(const TKvCertificate& recipient, TKvCMSSubjectIdentifierType type) {
  if (key_.empty()) throw EKvError(seInvalidOperation);
  const TKvKey publicKey = SafeKeyOf(recipient);
  const TKvCMSSubjectIdentifier identifier(recipient, type);
  // A second call for the same identifier changes nothing if the key is there, and fills it in if
  // the entry has none yet.
  auto* const info = FindRecipient(RecipientInfos, [&](const auto& known) { return known == identifier; });
  if (!info)
    RecipientInfos.emplace_back(TKvCMSKeyTransRecipientInfo(identifier, publicKey.Encrypt(key_)));
  else if (info->EncryptedKey.empty())
    info->EncryptedKey = publicKey.Encrypt(key_);
}

void TKvCMSEnvelopedData::WriteDecryptedContent(const TKvCertificate& recipient, const TTakePiece& out) const {
  const auto* info =
      FindRecipient(RecipientInfos, [&](const auto& known) { return known.MatchesCertificate(recipient); });
  if (!info) throw EKvError(seRecipientInfoNotFound);

  const auto cipher = CreateContentCipher(recipient.Key().Decrypt(info->EncryptedKey));
  // RemovePadding relies on whole blocks, and at least one. The countdown finds the last piece,
  // which has the padding; earlier pieces have been given out by the time bad padding is noticed.
  uint64_t left = GetEncryptedContentSize();
  if (left == 0 || left % cipher->BlockSize() != 0) throw EKvError(seIPCorruptData);
  TBytes data;
  WriteEncryptedContent([&](TByteView piece) {
    data.assign(piece.begin(), piece.end());
    cipher->DecodeBuffer(data);
    left -= piece.size();
    if (left == 0) RemovePadding(data, cipher->BlockSize());
    out(data);
  });
}

TBytes TKvCMSEnvelopedData::Decrypt(const TKvCertificate& recipient) const {
  TBytes data;
  WriteDecryptedContent(recipient, AppendTo(data));
  return data;
}

uint64_t TKvCMSEnvelopedData::Decrypt(const TKvCertificate& recipient, std::ostream& out) const {
  const TKvStreamInfo& content = contentInfo_.ContentStream;
  const bool isInPlace = content.Stream && content.Stream->rdbuf() == out.rdbuf();
  const uint64_t start = isInPlace ? std::streamoff(out.tellp()) : 0;
  // In place, the plain text overwrites what has been read already, and is no longer than that. A
  // start further inside would destroy bytes still to be read: for 32 bytes at 100, a start at 100
  // is allowed, 101 to 131 are not.
  if (start > content.Position && start < content.Position + content.Count) throw EKvError(seInvalidInputArgs);
  uint64_t written = 0;
  WriteDecryptedContent(recipient, [&](TByteView piece) {
    if (isInPlace) out.seekp(static_cast<std::streamoff>(start + written));  // a file has one position for both
    WriteBlock(out, piece);
    written += piece.size();
  });
  return written;
}

TKvCMSEnvelopedData TKvCMSEnvelopedData::Decode(TByteView data) {
  TKvASN1Compiler message;
  if (!message.Parse(asn1_ENVELOPED_DATA_DESC, data)) throw EKvError(seWrongDataFormat);
  if (message["ContentType"].AsOID() != kEnvelopedData) throw EKvError(seNotEnvelopedData);

  TKvCMSEnvelopedData result;
  result.ReadCertificates(message["OriginatorInfo"]["Certificates"]);
  result.RecipientInfos = ReadRecipientInfos(message["RecipientInfos"]);
  const TKvLexemInfo& content = message["EncryptedContentInfo"];
  // Content in chunks, which DER does not have, would pass for none.
  const auto endOf = [](TByteView bytes) { return bytes.data() + bytes.size(); };
  // Without content the algorithm is the last element, so both must end at the same address;
  // otherwise something behind it was not recognized.
  if (content["EncryptedContent"].IsNull() &&
      endOf(content["ContentEncryptionAlgorithm"].EncodedData()) != endOf(content.AsBytes()))
    throw EKvError(seWrongDataFormat);
  result.algorithm_ = TKvASN1AlgorithmIdentifier(content["ContentEncryptionAlgorithm"]);
  result.contentInfo_ = {ToBytes(content["EncryptedContent"].AsBytes()), content["ContentType"].AsOID()};
  result.UnprotectedAttributes = TKvPKCS7Attributes(message["UnprotectedAttributes"]);
  return result;
}

TKvCMSEnvelopedData TKvCMSEnvelopedData::Decode(std::istream& stream) {
  const TKvCMSOutline outline(stream, kPathToContent);
  TKvCMSEnvelopedData result = Decode(outline.Encoding);
  // The content info prefers this slice to its buffer and reads it when asked, so the stream must
  // outlive the result.
  result.contentInfo_.ContentStream = outline.Content;
  return result;
}

TBytes TKvCMSEnvelopedData::Encode() const {
  TBytes encoding;
  Write(AppendTo(encoding));
  return encoding;
}

void TKvCMSEnvelopedData::Write(const TTakePiece& out) const {
  if (std::ranges::none_of(RecipientInfos, HasKey)) throw EKvError(seDataNotEncrypted);
  TKvASN1Compiler message;
  message.Parse(asn1_ENVELOPED_DATA_DESC);
  message["ContentType"].SetAsOID(kEnvelopedData);
  WriteCertificates(message["OriginatorInfo"]["Certificates"]);

  // Certificates or attributes call for 2 at least, and recipients can raise it: with a password
  // recipient it becomes 3.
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
  WriteEncoded(message, content["EncryptedContent"], GetEncryptedContentSize(),
               std::bind_front(&TKvCMSEnvelopedData::WriteEncryptedContent, this), out);
}

}  // namespace kelvorn
