// The names by which cryptography, certificates, TLS and SSH speak of their algorithms.
#pragma once

#include <cstdint>

namespace kelvorn {

// Ciphers of SSH: block cipher, key size and mode.
enum class TKvSymmetricAlgorithm : uint8_t {
  saAES256_ctr,
  saAES192_ctr,
  saAES128_ctr,
  saBlowfish_ctr,
  saAES256_cbc,
  saAES192_cbc,
  saAES128_cbc,
  saBlowfish_cbc,
  saCast128_cbc,
  saTripleDES_cbc,
};
using enum TKvSymmetricAlgorithm;

// Ciphers without a mode.
enum class TKvSymmetricAlgorithmEx : uint8_t {
  sa_DES,
  sa_TripleDES,
  sa_Blowfish,
  sa_AES128,
  sa_AES192,
  sa_AES256,
  sa_Cast128,
  sa_RC2,
  sa_RC4,
};
using enum TKvSymmetricAlgorithmEx;

enum class TKvHashAlgorithm : uint8_t {
  haNone,
  haSHA1,
  haSHA2_256,
  haSHA2_512,
  haSHA2_224,
  haSHA2_384,
  haMD5,
  haMD4,
  haMD2,
};
using enum TKvHashAlgorithm;

// Message authentication codes of SSH; "etm" encrypts first and authenticates the result.
enum class TKvHMACAlgorithm : uint8_t {
  hmacSHA2_256_etm,
  hmacSHA2_512_etm,
  hmacSHA2_224_etm,
  hmacSHA2_384_etm,
  hmacSHA2_256,
  hmacSHA2_512,
  hmacSHA2_224,
  hmacSHA2_384,
  hmacSHA1_etm,
  hmacSHA1,
  hmacMD5,
};
using enum TKvHMACAlgorithm;

enum class TKvKeyExchangeAlgorithm : uint8_t {
  keCurve25519Sha256,
  keECDHSha2Nistp521,
  keECDHSha2Nistp384,
  keECDHSha2Nistp256,
  keDHExchSha256,
  keDHGroup16Sha512,
  keDHGroup18Sha512,
  keDHGroup14Sha256,
  keDHGroup14Sha1,
  keDHGroup1Sha1,
  keDHExchSha1,
};
using enum TKvKeyExchangeAlgorithm;

enum class TKvAsymmetricAlgorithm : uint8_t { aaDSA, aaRSA, aaEC };
using enum TKvAsymmetricAlgorithm;

// Signature algorithms of certificates.
enum class TKvSignatureAlgorithm : uint8_t {
  saUnknown,
  saRSA_Encryption,
  saRSA_PSS_Encryption,
  saSHA1_RSA_Encryption,
  saSHA256_RSA_Encryption,
  saSHA224_RSA_Encryption,
  saSHA512_RSA_Encryption,
  saSHA384_RSA_Encryption,
  saMD5_RSA_Encryption,
  saMD4_RSA_Encryption,
  saMD2_RSA_Encryption,
  saDSA_Encryption,
  saDSA_SHA1,
  saDSA_SHA256,
  saDSA_SHA224,
  saEC_SHA1,
  saEC_SHA224,
  saEC_SHA256,
  saEC_SHA384,
  saEC_SHA512,
};
using enum TKvSignatureAlgorithm;

// What RSA puts around a message: pmPKCS1 or pmPSS to sign it, pmPKCS2 (PKCS #1, type 2) or pmOAEP to encrypt it.
enum class TKvPaddingMode : uint8_t { pmPKCS1, pmPKCS2, pmOAEP, pmPSS, pmNone };
using enum TKvPaddingMode;

// Named curves, by their SEC 2 names.
enum class TKvECName : uint8_t {
  x25519,
  secp160r1,
  secp160r2,
  secp160k1,
  secp192r1,
  secp192k1,
  secp224r1,
  secp224k1,
  secp256r1,
  secp256k1,
  secp384r1,
  secp521r1,
  sect163r1,
  sect163r2,
  sect163k1,
  sect193r1,
  sect193r2,
  sect233r1,
  sect233k1,
  sect239k1,
  sect283r1,
  sect283k1,
  sect409r1,
  sect409k1,
  sect571r1,
  sect571k1,
};
using enum TKvECName;

// Compression of an SSH connection: from the start, or only after authentication (the "openssh" kind).
enum class TKvCompressionAlgorithm : uint8_t { csaNone, csaZLib, csaZLibOpenSSH };
using enum TKvCompressionAlgorithm;

enum class TKvCompression : uint8_t { csNone, csAllowed, csRequired };
using enum TKvCompression;

enum class TKvSSHChannelPermission : uint8_t {
  cpAllowLocalForwarding,
  cpAllowRemoteForwarding,
  cpAllowShell,
  cpAllowSFTP,
};
using enum TKvSSHChannelPermission;

}  // namespace kelvorn
