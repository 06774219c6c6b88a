// The values of chosen fields, encrypted before they go to the server and decrypted when they come back.
//
// A value is stored as: a tag of 16 bytes; a vector of 8; encrypted in CBC, a marker, the length, the data and random
// padding; the digest of the data. Existing tables depend on this form, and so on its weaknesses:
// - The digest is not encrypted and has no key. With ehTagAndHash equal values can be told, and guesses be tried.
// - The key is a digest of the password, with no salt and in one round.
// - RC4 begins the same key stream for every value, and with ehNone every cipher begins with the same vector.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "Base/Errors.h"
#include "Crypto/Algorithms.h"
#include "Crypto/Cipher.h"
#include "Data/DataTypes.h"

namespace rynx {

enum class TZnEncryptionAlgorithm : uint8_t {
  eaTripleDES,
  eaBlowfish,
  eaAES128,
  eaAES192,
  eaAES256,
  eaCast128,
  eaRC4
};
using enum TZnEncryptionAlgorithm;

using TZnHashAlgorithm = kelvorn::TKvHashAlgorithm;  // haSHA1, haMD5, haSHA2_256 or haSHA2_512

// ehTag leaves out the digest; ehNone is the cipher text alone, as long as the data.
enum class TZnEncDataHeader : uint8_t { ehTagAndHash, ehTag, ehNone };
using enum TZnEncDataHeader;

// For data that do not match their digest: raise EInvalidHash, answer ddtError, or take them all the same.
enum class TZnInvalidHashAction : uint8_t { ihFail, ihSkipData, ihIgnoreError };
using enum TZnInvalidHashAction;

enum class TZnDecryptedDataType : uint8_t { ddtDecrypted, ddtNonEncrypted, ddtError };
using enum TZnDecryptedDataType;

struct EInvalidEncData : kelvorn::Exception {
  using Exception::Exception;
};
struct EInvalidHash : kelvorn::Exception {
  using Exception::Exception;
};

struct TDecryptedValue {
  TZnDecryptedDataType Type;
  std::string Value;  // with ddtNonEncrypted what was stored; with ddtError empty
};

// For one thread at a time.
class TZnEncryptor {
 public:
  TZnEncDataHeader DataHeader = ehTagAndHash;
  TZnHashAlgorithm HashAlgorithm = kelvorn::haSHA1;
  TZnInvalidHashAction InvalidHashAction = ihFail;

  TZnEncryptionAlgorithm EncryptionAlgorithm() const { return algorithm_; }
  void SetEncryptionAlgorithm(TZnEncryptionAlgorithm algorithm);

  // Each replaces the other, and raises an error at once if the cipher can't work with it.
  void SetKey(kelvorn::TByteView key);
  void SetPassword(std::string_view password);
  std::string_view Password() const { return kelvorn::AsText(password_); }

  // The password as it is saved with other settings. That hides it from a glance, and from nothing else.
  std::string EncodePassword() const;
  void DecodePassword(std::string_view encoded);

  kelvorn::TBytes EncryptBuffer(kelvorn::TByteView data);

  // Between a value as rows and parameters hold it and its column's content. Both are UTF-8 for texts and memos,
  // whose columns hold hexadecimal digits; of the wide types it is the UTF-16 that is encrypted. Byte strings and
  // dtBlob are stored as bytes. Other types raise an error.
  std::string EncryptValue(std::string_view value, TDataType type);
  // A wrong key or a damaged value raises an error, as far as the header lets it be noticed.
  TDecryptedValue DecryptValue(std::string_view stored, TDataType type);

 private:
  kelvorn::TSymmetricAlgorithm& CheckEncryptor();
  kelvorn::TSecretBytes CreateKeyFromPassword(size_t size) const;
  kelvorn::TBytes DigestOf(kelvorn::TByteView data) const;
  TDecryptedValue DecryptTagged(std::span<uint8_t> stored, bool mayBeFilledUp);

  TZnEncryptionAlgorithm algorithm_ = eaBlowfish;
  kelvorn::TSecretBytes key_, password_;
  std::unique_ptr<kelvorn::TSymmetricAlgorithm> cipher_;
};

}  // namespace rynx
