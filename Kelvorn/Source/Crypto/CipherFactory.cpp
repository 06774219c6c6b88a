/*
 * Translates between algorithm codes, object identifiers and names, and makes hash and cipher
 * objects, from three constant tables. Find returns the matching row or throws the error code its
 * caller chose; FindSignature searches by itself because it answers with null. The rows of hashes
 * and ciphers also hold a pointer to an instance of Make, so a new algorithm takes a row and no
 * new branch. As the tables are constant, no call depends on an earlier one.
 */
#include "Crypto/CipherFactory.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Crypto/Ciphers.h"

namespace kelvorn::CipherFactory {
namespace {

// One plain function for each class, whose address a constexpr table can hold. TBase is deduced
// from the type of the `Create` field that it initializes.
template <class T, class TBase>
std::unique_ptr<TBase> Make() {
  return std::make_unique<T>();
}

struct THashInfo {
  TKvHashAlgorithm Algorithm;
  std::string_view Name;
  std::string_view OId;
  std::unique_ptr<THashAlgorithm> (*Create)();
};

// Rows are found by search, so their order is free, but algorithms and identifiers must stay
// unique: a second row with the same value would never be reached by it.
constexpr THashInfo kHashes[] = {
    {haSHA1, "SHA1", "1.3.14.3.2.26", Make<THash_SHA1>},
    {haSHA2_256, "SHA256", "2.16.840.1.101.3.4.2.1", Make<THash_SHA2_256>},
    {haSHA2_512, "SHA512", "2.16.840.1.101.3.4.2.3", Make<THash_SHA2_512>},
    {haSHA2_224, "SHA224", "2.16.840.1.101.3.4.2.4", Make<THash_SHA2_224>},
    {haSHA2_384, "SHA384", "2.16.840.1.101.3.4.2.2", Make<THash_SHA2_384>},
    {haMD5, "MD5", "1.2.840.113549.2.5", Make<THash_MD5>},
    {haMD4, "MD4", "1.2.840.113549.2.4", Make<THash_MD4>},
    {haMD2, "MD2", "1.2.840.113549.2.2", Make<THash_MD2>},
};

struct TCipherInfo {
  TKvSymmetricAlgorithm Algorithm;
  std::string_view OId;
  size_t KeySize;
  size_t BlockSize;
  std::unique_ptr<TSymmetricAlgorithm> (*Create)();
};

// Sizes are in bytes. The three AES rows make the same class, and Create gets no size, so the
// length of the key given to CreateCipher tells the variants apart.
constexpr TCipherInfo kCiphers[] = {
    {saAES256_cbc, "2.16.840.1.101.3.4.1.42", 32, 16, Make<TCipher_Rijndael>},
    {saAES192_cbc, "2.16.840.1.101.3.4.1.22", 24, 16, Make<TCipher_Rijndael>},
    {saAES128_cbc, "2.16.840.1.101.3.4.1.2", 16, 16, Make<TCipher_Rijndael>},
    {saTripleDES_cbc, "1.2.840.113549.3.7", 24, 8, Make<TCipher_3DES>},
};

// SHA-1 for PSS is the standard's default; the identifier itself names no hash.
constexpr TSignatureInfo kSignatures[] = {
    {"1.2.840.113549.1.1.1", saRSA_Encryption, haNone, pmPKCS1},
    {"1.2.840.113549.1.1.10", saRSA_PSS_Encryption, haSHA1, pmPSS},
    {"1.2.840.113549.1.1.5", saSHA1_RSA_Encryption, haSHA1, pmPKCS1},
    {"1.2.840.113549.1.1.11", saSHA256_RSA_Encryption, haSHA2_256, pmPKCS1},
    {"1.2.840.113549.1.1.14", saSHA224_RSA_Encryption, haSHA2_224, pmPKCS1},
    {"1.2.840.113549.1.1.13", saSHA512_RSA_Encryption, haSHA2_512, pmPKCS1},
    {"1.2.840.113549.1.1.12", saSHA384_RSA_Encryption, haSHA2_384, pmPKCS1},
    {"1.2.840.113549.1.1.4", saMD5_RSA_Encryption, haMD5, pmPKCS1},
    {"1.2.840.113549.1.1.3", saMD4_RSA_Encryption, haMD4, pmPKCS1},
    {"1.2.840.113549.1.1.2", saMD2_RSA_Encryption, haMD2, pmPKCS1},
    {"1.2.840.10040.4.1", saDSA_Encryption, haNone, pmNone},
    {"1.2.840.10040.4.3", saDSA_SHA1, haSHA1, pmNone},
    {"2.16.840.1.101.3.4.3.2", saDSA_SHA256, haSHA2_256, pmNone},
    {"2.16.840.1.101.3.4.3.1", saDSA_SHA224, haSHA2_224, pmNone},
    {"1.2.840.10045.4.1", saEC_SHA1, haSHA1, pmNone},
    {"1.2.840.10045.4.3.1", saEC_SHA224, haSHA2_224, pmNone},
    {"1.2.840.10045.4.3.2", saEC_SHA256, haSHA2_256, pmNone},
    {"1.2.840.10045.4.3.3", saEC_SHA384, haSHA2_384, pmNone},
    {"1.2.840.10045.4.3.4", saEC_SHA512, haSHA2_512, pmNone},
};

// The first row whose field has the value.
template <class TRow, size_t kRows, class TField>
const TRow& Find(const TRow (&rows)[kRows], TField TRow::*field, const TField& value, TKvErrorCode errorWithoutOne) {
  const auto* row = std::ranges::find(rows, value, field);
  if (row == std::end(rows)) throw EKvError(errorWithoutOne);
  return *row;
}

}  // namespace

// haNone has no row, so asking for it throws.
std::unique_ptr<THashAlgorithm> CreateHash(TKvHashAlgorithm algorithm) {
  return Find(kHashes, &THashInfo::Algorithm, algorithm, seInvalidHashAlgorithm).Create();
}

std::string_view HashAlgorithmToName(TKvHashAlgorithm algorithm) {
  if (algorithm == haNone) return "NONE";
  return Find(kHashes, &THashInfo::Algorithm, algorithm, seInvalidHashAlgorithm).Name;
}

// haNone has a name but no identifier, so it throws here, although OidToHashAlgorithm turns an
// empty identifier into haNone.
std::string_view HashAlgorithmToOid(TKvHashAlgorithm algorithm) {
  return Find(kHashes, &THashInfo::Algorithm, algorithm, seUnknownHashAlgorithm).OId;
}

TKvHashAlgorithm OidToHashAlgorithm(std::string_view oid) {
  return oid.empty() ? haNone : Find(kHashes, &THashInfo::OId, oid, seUnknownHashAlgorithm).Algorithm;
}

std::unique_ptr<TSymmetricAlgorithm> CreateCipher(TKvSymmetricAlgorithm algorithm, TByteView key, TByteView iv) {
  auto cipher = Find(kCiphers, &TCipherInfo::Algorithm, algorithm, seCipherNotSupported).Create();
  // The identifiers of all four rows stand for CBC, so the mode needs no field in the table.
  cipher->SetMode(cmCBC);
  cipher->SetKey(key);
  cipher->SetIV(iv);
  return cipher;
}

// In bytes, and for triple DES with the parity bits counted: 24, not 21.
size_t GetKeySize(TKvSymmetricAlgorithm algorithm) {
  return Find(kCiphers, &TCipherInfo::Algorithm, algorithm, seCipherNotSupported).KeySize;
}

size_t GetBlockSize(TKvSymmetricAlgorithm algorithm) {
  return Find(kCiphers, &TCipherInfo::Algorithm, algorithm, seCipherNotSupported).BlockSize;
}

std::string_view EncryptionAlgorithmToOid(TKvSymmetricAlgorithm algorithm) {
  return Find(kCiphers, &TCipherInfo::Algorithm, algorithm, seCipherNotSupported).OId;
}

TKvSymmetricAlgorithm OidToEncryptionAlgorithm(std::string_view oid) {
  return Find(kCiphers, &TCipherInfo::OId, oid, seCipherNotSupported).Algorithm;
}

const TSignatureInfo* FindSignature(std::string_view oid) {
  // The pointer leads into the constant table: it stays valid and is not the caller's to free.
  const auto* row = std::ranges::find(kSignatures, oid, &TSignatureInfo::OId);
  return row != std::end(kSignatures) ? row : nullptr;
}

std::string_view SignatureAlgorithmToOid(TKvSignatureAlgorithm algorithm) {
  return Find(kSignatures, &TSignatureInfo::Algorithm, algorithm, seUnknownSignatureAlgorithm).OId;
}

TKvSignatureAlgorithm OidToSignatureAlgorithm(std::string_view oid) {
  return Find(kSignatures, &TSignatureInfo::OId, oid, seUnknownSignatureAlgorithm).Algorithm;
}

// An algorithm that names only a key gives haNone, which CreateHash would refuse.
TKvHashAlgorithm GetHashAlgFromSignAlg(TKvSignatureAlgorithm algorithm) {
  return Find(kSignatures, &TSignatureInfo::Algorithm, algorithm, seUnknownSignatureAlgorithm).Hash;
}

std::string_view PublicKeyAlgorithmToName(TKvAsymmetricAlgorithm algorithm) {
  // The names must stand in the order of the enumeration's values, which serve as the index. The
  // views may leave the function because they point to literals, not into this local array.
  constexpr std::string_view kNames[] = {"DSA", "RSA", "EC"};
  return kNames[static_cast<size_t>(algorithm)];
}

}  // namespace kelvorn::CipherFactory
