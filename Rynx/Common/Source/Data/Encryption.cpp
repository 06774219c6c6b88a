/*
 * Encrypts and decrypts single column values with a cipher that is kept between calls.
 * EncryptValue turns a value into bytes as its type asks, and EncryptBuffer puts the header,
 * padding and digest around them; DecryptValue goes the same way back. Both directions pass
 * through CheckEncryptor, which makes the cipher when needed, sees that it has a key and clears
 * its vector. The algorithm, header and hash settings are not written into a value, so reading
 * needs the same ones as writing.
 */
#include "Data/Encryption.h"

#include <algorithm>

#include "Base/Encoding.h"
#include "Base/Text.h"
#include "Crypto/CipherFactory.h"
#include "Crypto/Ciphers.h"
#include "Crypto/Random.h"

namespace rynx {

using namespace kelvorn;

namespace {

// DecryptValue knows an encrypted value by these bytes alone; with others here, stored values
// would come back undecrypted.
constexpr uint8_t kTag[] = {0xa2, 0x63, 0xa8, 0x41, 0x4d, 0x1e, 0x03, 0xc0,
                            0xa6, 0x2b, 0xb1, 0x63, 0x07, 0x04, 0x11, 0x87};
constexpr uint32_t kMarker = 0xBAADF00D;
// Where the parts of a stored value begin.
constexpr size_t kVectorAt = 16, kMarkerAt = 24, kLengthAt = 28, kDataAt = 32;
constexpr size_t kVectorSize = kMarkerAt - kVectorAt;

// Gives each cipher class a plain function that the table below can point to.
template <class TCipher>
std::unique_ptr<TSymmetricAlgorithm> Make() {
  return std::make_unique<TCipher>();
}

// In the order of TZnEncryptionAlgorithm.
constexpr struct {
  std::unique_ptr<TSymmetricAlgorithm> (*Create)();
  // In bytes, and only for keys made from a password; one given to SetKey goes to the cipher in
  // its own length.
  size_t PasswordKeySize;
} kCiphers[] = {{Make<TCipher_3DES>, 24},     {Make<TCipher_Blowfish>, 32}, {Make<TCipher_Rijndael>, 16},
                {Make<TCipher_Rijndael>, 24}, {Make<TCipher_Rijndael>, 32}, {Make<TCipher_Cast128>, 16},
                {Make<TCipher_RC4>, 32}};

enum class TForm { Text, WideText, Bytes, Blob };

TForm FormOf(TDataType type) {
  if (type == dtAStr || type == dtExtAStr || type == dtMemo) return TForm::Text;
  if (type == dtWStr || type == dtExtWStr || type == dtWideMemo) return TForm::WideText;
  // Relies on the byte types standing together in TDataType.
  if (type >= dtBytes && type <= dtExtVarBytes) return TForm::Bytes;
  if (type == dtBlob) return TForm::Blob;
  throw Exception(Format("Data type can't be encrypted: %s", std::to_string(static_cast<int>(type))));
}

bool IsStoredAsDigits(TForm form) {
  return form == TForm::Text || form == TForm::WideText;
}

std::string ToDigits(TByteView bytes) {
  std::string digits(2 * bytes.size(), 0);
  BytesToHexA(bytes, digits.data());
  return digits;
}

TBytes FromDigits(std::string_view digits) {
  TBytes bytes(digits.size() / 2);
  bytes.resize(HexToBytesA(digits, bytes));
  return bytes;
}

// A byte string that is read as a text may have bytes that are no characters. Each of them goes as a lone surrogate,
// U+DC80 to U+DCFF: those stand in no text.
TBytes ToWide(std::string_view text) {
  std::u16string units;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view from = rest;
    // U+FFFD is the answer for bytes that are no character, but the text may also hold a real one,
    // which is then spelled out at this place.
    if (TakeCharacter(rest) != U'\uFFFD' || from.starts_with("\uFFFD")) continue;
    // Both views end at the same place, so the difference of their sizes is the part before the
    // bad bytes that is not converted yet.
    units += Utf8ToUtf16(text.substr(0, text.size() - from.size()));
    // Byte 0xE9, for one, becomes the unit 0xDCE9, and FromWide gets it back from the low 8 bits.
    for (const char byte : from.substr(0, from.size() - rest.size()))
      units += static_cast<char16_t>(0xDC00 | static_cast<uint8_t>(byte));
    text = rest;
  }
  units += Utf8ToUtf16(text);
  return ToBytes({reinterpret_cast<const uint8_t*>(units.data()), sizeof(char16_t) * units.size()});
}

std::string FromWide(std::string_view bytes) {
  std::u16string units(bytes.size() / sizeof(char16_t), 0);
  bytes.copy(reinterpret_cast<char*>(units.data()), sizeof(char16_t) * units.size());
  const std::u16string_view wide = units;
  std::string text;
  size_t begin = 0;  // of what is not in the text yet
  for (size_t at = 0; at < wide.size(); ++at) {
    // A low surrogate behind a high one is half of a real character and must stay with it.
    const bool isInPair = at > 0 && wide[at - 1] >= 0xD800 && wide[at - 1] < 0xDC00;
    if (wide[at] < 0xDC80 || wide[at] > 0xDCFF || isInPair) continue;
    text += Utf16ToUtf8(wide.substr(begin, at - begin)) + static_cast<char>(wide[at]);
    begin = at + 1;
  }
  return text + Utf16ToUtf8(wide.substr(begin));
}

// Undoes itself, so EncodePassword and DecodePassword can share it.
TBytes Complemented(TBytes bytes) {
  for (uint8_t& byte : bytes) byte = ~byte;
  return bytes;
}

}  // namespace

void TZnEncryptor::SetEncryptionAlgorithm(TZnEncryptionAlgorithm algorithm) {
  // Key and password stay; CheckEncryptor makes the new cipher when it is next called.
  if (algorithm != algorithm_) cipher_.reset();
  algorithm_ = algorithm;
}

void TZnEncryptor::SetKey(TByteView key) {
  key_.assign(key.begin(), key.end());
  // CheckEncryptor looks at the password only when there is no key, so one of the two must always
  // go.
  password_ = TSecretBytes();
  cipher_.reset();
  CheckEncryptor();
}

void TZnEncryptor::SetPassword(std::string_view password) {
  // After SetKey the password held is empty, so an empty one given here changes nothing and the
  // key stays.
  if (password == Password()) return;
  password_ = TSecretBytes(password.begin(), password.end());
  key_ = TSecretBytes();
  cipher_.reset();
  CheckEncryptor();
}

std::string TZnEncryptor::EncodePassword() const {
  return ToDigits(Complemented(Encoding::Unicode.GetBytes(Password())));
}

void TZnEncryptor::DecodePassword(std::string_view encoded) {
  SetPassword(Encoding::Unicode.GetString(Complemented(FromDigits(encoded))));
}

// Two digests are as much as the longest key takes.
TSecretBytes TZnEncryptor::CreateKeyFromPassword(size_t size) const {
  if (password_.empty()) throw Exception("Key is invalid. Set Key or Password first");
  TBytes wide = Encoding::Unicode.GetBytes(Password());
  // 20 bytes of SHA1, then 16 of MD5, cut to the size at the end: a key of 16 bytes comes from
  // SHA1 alone, one of 32 has 12 bytes of MD5.
  TSecretBytes key(THash_SHA1::kHashSize + THash_MD5::kHashSize);
  THash_SHA1 first;
  THash_MD5 second;
  first.UpdateHash(wide);
  second.UpdateHash(wide);
  // This copy of the password is no TSecretBytes, so it is cleared by hand; the compiler could
  // drop an ordinary memset here.
  explicit_bzero(wide.data(), wide.size());
  first.FinishHash(key.data());
  second.FinishHash(key.data() + first.HashSize());
  key.resize(size);
  return key;
}

// The cipher, ready for a new value.
TSymmetricAlgorithm& TZnEncryptor::CheckEncryptor() {
  const auto& kind = kCiphers[static_cast<size_t>(algorithm_)];
  if (!cipher_) cipher_ = kind.Create();
  // RC4 moves along its key stream as it works, so it gets its key anew for each value. The others
  // keep theirs until the cipher is reset.
  if (!cipher_->Initialized() || algorithm_ == eaRC4)
    cipher_->SetKey(key_.empty() ? CreateKeyFromPassword(kind.PasswordKeySize) : key_);
  cipher_->ClearIV();
  return *cipher_;
}

TBytes TZnEncryptor::DigestOf(TByteView data) const {
  // Empty when the header has no digest, so that copying and comparing it need no case of their
  // own.
  return DataHeader == ehTagAndHash ? CipherFactory::CreateHash(HashAlgorithm)->ComputeHash(data) : TBytes();
}

TBytes TZnEncryptor::EncryptBuffer(TByteView data) {
  TSymmetricAlgorithm& cipher = CheckEncryptor();
  if (DataHeader == ehNone) {
    TBytes stored = ToBytes(data);
    cipher.EncodeBuffer(stored);
    return stored;
  }
  if (data.size() > UINT32_MAX) throw Exception("Invalid encrypted data size");
  const TBytes digest = DigestOf(data);
  // The + 1 leaves at least one byte of padding. Ten bytes of data with Blowfish and SHA1 need 8 +
  // 10 + 20 = 38, so 5 blocks of 8 and 64 bytes in all: the digest begins at 44, behind 2 bytes of
  // padding.
  const size_t blocks = (kDataAt - kMarkerAt + data.size() + digest.size()) / cipher.BlockSize() + 1;
  TBytes stored(kMarkerAt + blocks * cipher.BlockSize());
  const auto upToDigest = std::span(stored).first(stored.size() - digest.size());
  const auto vector = upToDigest.subspan(kVectorAt, kVectorSize);

  std::ranges::copy(kTag, stored.begin());
  TKvRandom::Random(vector);
  Store<uint32_t>(&stored[kMarkerAt], kMarker);
  Store<uint32_t>(&stored[kLengthAt], static_cast<uint32_t>(data.size()));
  std::ranges::copy(data, stored.begin() + kDataAt);
  TKvRandom::Random(upToDigest.subspan(kDataAt + data.size()));
  std::ranges::copy(digest, upToDigest.end());

  cipher.SetIV(vector);
  // Works in place, so marker, length, data and padding must all be there by now. Tag and vector
  // stay outside, as decrypting needs them first.
  cipher.EncodeBuffer(upToDigest.subspan(kMarkerAt));
  return stored;
}

std::string TZnEncryptor::EncryptValue(std::string_view value, TDataType type) {
  const TForm form = FormOf(type);
  const TBytes stored = form == TForm::WideText ? EncryptBuffer(ToWide(value)) : EncryptBuffer(AsBytes(value));
  // Digits take two characters a byte: 64 stored bytes need a text column of 128.
  return IsStoredAsDigits(form) ? ToDigits(stored) : std::string(AsText(stored));
}

// A column of fixed length fills its values up with zeros.
TDecryptedValue TZnEncryptor::DecryptTagged(std::span<uint8_t> stored, bool mayBeFilledUp) {
  const size_t block = cipher_->BlockSize();
  const size_t digestSize = DataHeader == ehTagAndHash ? CipherFactory::CreateHash(HashAlgorithm)->HashSize() : 0;
  size_t size = stored.size();
  if (mayBeFilledUp && size > kMarkerAt) {
    // The value may itself end in zeros, so its end is rounded up to a whole block. With blocks of
    // 8 and the last byte other than 0 at index 62, the size is 24 + 40 = 64.
    const size_t used = std::max(AsText(stored).find_last_not_of('\0') + 1, kMarkerAt + 1);
    size = kMarkerAt + (used - kMarkerAt + block - 1) / block * block;
  }
  // The subspans below, and the subtraction digestAt - kDataAt, rely on these checks.
  if (size > stored.size() || size < kDataAt + digestSize || (size - kMarkerAt) % block != 0)
    throw Exception("Invalid encrypted data size");

  const size_t digestAt = size - digestSize;
  cipher_->SetIV(stored.subspan(kVectorAt, kVectorSize));
  cipher_->DecodeBuffer(stored.subspan(kMarkerAt, digestAt - kMarkerAt));
  const uint32_t length = Load<uint32_t>(&stored[kLengthAt]);
  // With a wrong key the length is as good as random and likely to be caught here, before the data
  // are cut out by it.
  if (length > digestAt - kDataAt) throw EInvalidEncData("Encrypted data is corrupt");

  const TByteView data = stored.subspan(kDataAt, length);
  if (!std::ranges::equal(DigestOf(data), stored.subspan(digestAt, digestSize))) {
    if (InvalidHashAction == ihFail) throw EInvalidHash("Encrypted data is corrupt - Invalid hash");
    // With ihIgnoreError the data are returned as if they matched.
    if (InvalidHashAction == ihSkipData) return {ddtError, {}};
  }
  return {ddtDecrypted, std::string(AsText(data))};
}

TDecryptedValue TZnEncryptor::DecryptValue(std::string_view stored, TDataType type) {
  const TForm form = FormOf(type);
  TSymmetricAlgorithm& cipher = CheckEncryptor();
  TBytes bytes = IsStoredAsDigits(form) ? FromDigits(stored) : ToBytes(AsBytes(stored));
  TDecryptedValue result;
  if (DataHeader == ehNone) {
    cipher.DecodeBuffer(bytes);
    result = {ddtDecrypted, std::string(AsText(bytes))};
  } else if (AsText(bytes).starts_with(AsText(kTag))) {
    result = DecryptTagged(bytes, form == TForm::Bytes);
  } else {
    // Answers the value as it came, not the bytes made from its digits. It never was UTF-16, so it
    // must not reach FromWide.
    return {ddtNonEncrypted, std::string(stored)};
  }
  if (form == TForm::WideText) result.Value = FromWide(result.Value);
  return result;
}

}  // namespace rynx
