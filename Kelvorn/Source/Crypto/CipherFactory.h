// Algorithms by their object identifiers and names, and the objects that carry them out.
// What is unknown fails with the code of its kind: seUnknownHashAlgorithm, seCipherNotSupported and so on.
#pragma once

#include <memory>
#include <string_view>

#include "Crypto/Algorithms.h"
#include "Crypto/Cipher.h"
#include "Crypto/Hash.h"

namespace kelvorn::CipherFactory {

std::unique_ptr<THashAlgorithm> CreateHash(TKvHashAlgorithm algorithm);
std::string_view HashAlgorithmToName(TKvHashAlgorithm algorithm);
std::string_view HashAlgorithmToOid(TKvHashAlgorithm algorithm);
// An empty identifier is haNone.
TKvHashAlgorithm OidToHashAlgorithm(std::string_view oid);

// The ciphers that encrypt messages: AES and triple DES in CBC mode.
std::unique_ptr<TSymmetricAlgorithm> CreateCipher(TKvSymmetricAlgorithm algorithm, TByteView key, TByteView iv);
size_t GetKeySize(TKvSymmetricAlgorithm algorithm);
size_t GetBlockSize(TKvSymmetricAlgorithm algorithm);
std::string_view EncryptionAlgorithmToOid(TKvSymmetricAlgorithm algorithm);
TKvSymmetricAlgorithm OidToEncryptionAlgorithm(std::string_view oid);

// A signature algorithm of X.509. Those that name a key only have the hash haNone.
struct TSignatureInfo {
  std::string_view OId;
  TKvSignatureAlgorithm Algorithm;
  TKvHashAlgorithm Hash;
  TKvPaddingMode Padding;
};
// Null for an unknown one.
const TSignatureInfo* FindSignature(std::string_view oid);
std::string_view SignatureAlgorithmToOid(TKvSignatureAlgorithm algorithm);
TKvSignatureAlgorithm OidToSignatureAlgorithm(std::string_view oid);
TKvHashAlgorithm GetHashAlgFromSignAlg(TKvSignatureAlgorithm algorithm);

std::string_view PublicKeyAlgorithmToName(TKvAsymmetricAlgorithm algorithm);

}  // namespace kelvorn::CipherFactory
