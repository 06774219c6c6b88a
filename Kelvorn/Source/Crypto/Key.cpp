/*
 * Loads public and private keys through OpenSSL and signs, verifies, encrypts and decrypts with
 * them. Public and Private hand whatever was parsed, even a null pointer, to the constructor,
 * which takes ownership, sorts the key into algorithm_ and throws if it is of no known kind.
 * Signing, encrypting and decrypting share Run and differ in the form function that sets the
 * padding, while Ed25519 keys branch off to SignMessage and VerifyMessage. The methods that can
 * leave errors in OpenSSL's queue hold a TOpenSSLErrors while they work, so an error text has to
 * be read before they return.
 */
#include "Crypto/Key.h"

#include <openssl/decoder.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <climits>

#include "Base/Errors.h"
#include "Base/Text.h"
#include "Crypto/CipherFactory.h"

namespace kelvorn {
namespace {

// OpenSSL queues errors per thread, and the thread is the host program's: this takes ours off its queue again.
class TOpenSSLErrors {
 public:
  TOpenSSLErrors() { ERR_set_mark(); }
  ~TOpenSSLErrors() { ERR_pop_to_mark(); }

  // Gives the newest error's text, or an empty string if OpenSSL has none for it. The destructor
  // removes that error, so call this first.
  std::string Last() const {
    const char* reason = ERR_reason_error_string(ERR_peek_last_error());
    return reason ? reason : "";
  }
};

struct TContext : std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> {
  explicit TContext(EVP_PKEY* key) : unique_ptr(EVP_PKEY_CTX_new(key, nullptr), EVP_PKEY_CTX_free) {}
  operator EVP_PKEY_CTX*() const { return get(); }
};

// Signing, encrypting and decrypting take the same steps; setForm sets the padding and its parameters. Returns
// nothing on failure.
struct TOperation {
  int (*Init)(EVP_PKEY_CTX* context);
  int (*Run)(EVP_PKEY_CTX* context, uint8_t* out, size_t* outSize, const uint8_t* in, size_t inSize);
};
template <class TOutput, class TSetForm>
std::optional<TOutput> Run(const TOperation& operation, EVP_PKEY* key, TByteView input, TSetForm setForm) {
  const TContext context(key);
  // The key's size is the upper limit for any result: 256 bytes for 2048-bit RSA. OpenSSL takes
  // the room from `size` and writes back the length used, which the resize below applies; a
  // decrypted message is shorter than the buffer.
  TOutput output(EVP_PKEY_get_size(key));
  size_t size = output.size();
  // The order is fixed, as OpenSSL accepts padding settings only after the operation is
  // initialized. Failures can be 0 or negative, so a test for zero alone would miss some.
  if (operation.Init(context) <= 0 || !setForm(context) ||
      operation.Run(context, output.data(), &size, input.data(), input.size()) <= 0)
    return std::nullopt;
  output.resize(size);
  return output;
}

auto EncryptionForm(TKvPaddingMode padding) {
  return [padding](EVP_PKEY_CTX* context) {
    // Every mode but pmOAEP gets the padding of PKCS #1 v1.5. OAEP keeps OpenSSL's default hash,
    // SHA-1, as none is set here.
    return EVP_PKEY_CTX_set_rsa_padding(context, padding == pmOAEP ? RSA_PKCS1_OAEP_PADDING : RSA_PKCS1_PADDING) > 0;
  };
}

const EVP_MD* DigestOf(TKvHashAlgorithm algorithm) {
  // Only the pointer is passed on, so the name has to end with a null character.
  return EVP_get_digestbyname(CipherFactory::HashAlgorithmToName(algorithm).data());
}

// OpenSSL knows MD2 and MD4 only with a provider that the host program would have to load. It is given the finished
// DigestInfo of these instead.
bool IsUnknownToOpenSSL(TKvHashAlgorithm algorithm) {
  return algorithm == haMD2 || algorithm == haMD4;
}

// The last numbers of their object identifiers. OpenSSL 3.0 writes a wrong one for MD4, which is read as well.
constexpr uint8_t kMD2 = 2, kMD4 = 4, kMisnamedMD4 = 3;

TBytes DigestInfo(uint8_t algorithm, TByteView hash) {
  // The lengths written below are fixed for a hash of 16 bytes, which MD2 and MD4 both have. The
  // outer 32 is 2 + 12 for the algorithm and 2 + 16 for the hash.
  if (hash.size() != THash_MD4::kHashSize) throw EKvError(seInvalidInputArgs);
  TBytes info = {0x30, 32, 0x30, 12, 6, 8, 0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 2, algorithm, 5, 0, 4, 16};
  std::ranges::copy(hash, std::back_inserter(info));
  return info;
}

using TMessageContext = std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)>;

// Only Ed25519 keys get here. Their signatures have the fixed length that EVP_PKEY_get_size
// reports, so nothing has to be trimmed. No digest is named, since OpenSSL refuses one for these
// keys.
std::optional<TBytes> SignMessage(EVP_PKEY* key, TByteView message) {
  const TMessageContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  TBytes signature(EVP_PKEY_get_size(key));
  size_t size = signature.size();
  if (!context || EVP_DigestSignInit(context.get(), nullptr, nullptr, nullptr, key) <= 0 ||
      EVP_DigestSign(context.get(), signature.data(), &size, message.data(), message.size()) <= 0)
    return std::nullopt;
  return signature;
}

bool VerifyMessage(EVP_PKEY* key, TByteView message, TByteView signature) {
  const TMessageContext context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
  return context && EVP_DigestVerifyInit(context.get(), nullptr, nullptr, nullptr, key) > 0 &&
         EVP_DigestVerify(context.get(), signature.data(), signature.size(), message.data(), message.size()) > 0;
}

// Only RSA has a choice of paddings.
auto SignatureForm(TKvAsymmetricAlgorithm key, TKvHashAlgorithm algorithm, const std::optional<TKvPSSParams>& pss) {
  return [=](EVP_PKEY_CTX* context) {
    if (key != aaRSA) return true;
    // With a digest set, OpenSSL wraps the hash in a DigestInfo itself. For MD2 and MD4 none is
    // set, so it pads the input as it stands, and the caller has to pass the finished DigestInfo.
    if (!pss)
      return EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PADDING) > 0 &&
             (IsUnknownToOpenSSL(algorithm) || EVP_PKEY_CTX_set_signature_md(context, DigestOf(algorithm)) > 0);
    // With PSS the hash comes from the parameters, and the `algorithm` argument plays no part.
    return EVP_PKEY_CTX_set_rsa_padding(context, RSA_PKCS1_PSS_PADDING) > 0 &&
           EVP_PKEY_CTX_set_signature_md(context, DigestOf(pss->HashAlgorithm)) > 0 &&
           EVP_PKEY_CTX_set_rsa_mgf1_md(context, DigestOf(pss->MaskGenHashAlgorithm)) > 0 &&
           // OpenSSL takes negative lengths as "whatever the signature has" and the like.
           pss->SaltLength >= 0 && pss->SaltLength <= INT_MAX &&
           EVP_PKEY_CTX_set_rsa_pss_saltlen(context, static_cast<int>(pss->SaltLength)) > 0;
  };
}

TBytes WithoutPemArmour(TByteView data) {
  constexpr std::string_view kBegin = "-----BEGIN PUBLIC KEY-----", kEnd = "-----END PUBLIC KEY-----";
  std::string_view text = Trim(AsText(data));
  // Anything without both armour lines is taken for DER and passed on unchanged.
  if (!text.starts_with(kBegin) || !text.ends_with(kEnd)) return ToBytes(data);
  text.remove_prefix(kBegin.size());
  // Base64 has no '-', so the first one belongs to the end line and the text before it is the
  // body.
  return Base64Decode(text.substr(0, text.find('-')));
}

}  // namespace

TKvKey TKvKey::Public(TByteView data) {
  const TOpenSSLErrors errors;
  const TBytes der = WithoutPemArmour(data);
  // d2i_PUBKEY moves the pointer it is given past what it has read, so it gets a separate one.
  const uint8_t* start = der.data();
  return {d2i_PUBKEY(nullptr, &start, static_cast<long>(der.size())), false};
}

TKvKey TKvKey::Private(TByteView data, std::string_view password) {
  const TOpenSSLErrors errors;
  EVP_PKEY* key = nullptr;
  const std::unique_ptr<OSSL_DECODER_CTX, decltype(&OSSL_DECODER_CTX_free)> decoder(
      OSSL_DECODER_CTX_new_for_pkey(&key, nullptr, nullptr, nullptr, EVP_PKEY_KEYPAIR, nullptr, nullptr),
      OSSL_DECODER_CTX_free);
  // An empty password counts as none.
  if (!password.empty()) OSSL_DECODER_CTX_set_passphrase(decoder.get(), AsBytes(password).data(), password.size());
  const uint8_t* start = data.data();
  size_t size = data.size();
  OSSL_DECODER_from_data(decoder.get(), &start, &size);
  // The decoder's result is not checked here: if nothing was decoded, key is still null and the
  // constructor throws seBrokenKey.
  return {key, true};
}

// key_ owns the key before the body runs, so it is freed even when the switch throws. X25519
// counts as aaEC though it cannot sign; SignHash then fails with seErrorSigningData.
TKvKey::TKvKey(EVP_PKEY* key, bool isPrivate) : key_(key, EVP_PKEY_free), isPrivate_(isPrivate) {
  switch (key ? EVP_PKEY_get_base_id(key) : EVP_PKEY_NONE) {
    case EVP_PKEY_RSA:
    case EVP_PKEY_RSA_PSS:
      algorithm_ = aaRSA;
      break;
    case EVP_PKEY_DSA:
      algorithm_ = aaDSA;
      break;
    case EVP_PKEY_EC:
    case EVP_PKEY_ED25519:
    case EVP_PKEY_X25519:
      algorithm_ = aaEC;
      break;
    default:
      throw EKvError(seBrokenKey);
  }
}

int TKvKey::BitCount() const {
  return EVP_PKEY_get_bits(key_.get());
}

bool TKvKey::SignsWholeMessages() const {
  return EVP_PKEY_get_base_id(key_.get()) == EVP_PKEY_ED25519;
}

TBytes TKvKey::SignHash(TByteView hash, TKvHashAlgorithm algorithm, const std::optional<TKvPSSParams>& pss) const {
  if (!isPrivate_) throw EKvError(seCannotSignData);
  const TOpenSSLErrors errors;
  // Only RSA with PKCS #1 v1.5 puts the name of the hash into the signature. DSA, elliptic curves
  // and PSS get the bare hash, even for MD2 and MD4.
  const bool needsInfo = algorithm_ == aaRSA && !pss && IsUnknownToOpenSSL(algorithm);
  const TBytes data = needsInfo ? DigestInfo(algorithm == haMD2 ? kMD2 : kMD4, hash) : ToBytes(hash);
  // For Ed25519, `hash` is the message itself, and both `algorithm` and `pss` are ignored.
  auto signature = SignsWholeMessages() ? SignMessage(key_.get(), data)
                                        : Run<TBytes>({EVP_PKEY_sign_init, EVP_PKEY_sign}, key_.get(), data,
                                                      SignatureForm(algorithm_, algorithm, pss));
  if (!signature) throw EKvError::Filled(seErrorSigningData, errors.Last());
  return *std::move(signature);
}

// A signature that does not fit and a failure inside OpenSSL both give false. The exception is RSA
// v1.5 with MD2 or MD4, where a hash that is not 16 bytes long throws from DigestInfo.
bool TKvKey::VerifyHashSign(TByteView hash, TByteView signature, TKvHashAlgorithm algorithm,
                            const std::optional<TKvPSSParams>& pss) const {
  const TOpenSSLErrors errors;
  if (SignsWholeMessages()) return VerifyMessage(key_.get(), hash, signature);
  const auto verify = [&](TByteView data) {
    // Each try gets a fresh context, as MD4 may need two.
    const TContext context(key_.get());
    return EVP_PKEY_verify_init(context) > 0 && SignatureForm(algorithm_, algorithm, pss)(context) &&
           EVP_PKEY_verify(context, signature.data(), signature.size(), data.data(), data.size()) > 0;
  };
  if (algorithm_ != aaRSA || pss || !IsUnknownToOpenSSL(algorithm)) return verify(hash);
  if (algorithm == haMD2) return verify(DigestInfo(kMD2, hash));
  return verify(DigestInfo(kMD4, hash)) || verify(DigestInfo(kMisnamedMD4, hash));
}

TBytes TKvKey::Encrypt(TByteView data, TKvPaddingMode padding) const {
  CheckEncrypts();
  const TOpenSSLErrors errors;
  auto encrypted = Run<TBytes>({EVP_PKEY_encrypt_init, EVP_PKEY_encrypt}, key_.get(), data, EncryptionForm(padding));
  // The text is the same whatever step failed. Length is the usual cause: with v1.5 padding a
  // 2048-bit key takes at most 256 - 11 = 245 bytes.
  if (!encrypted) throw EKvError::Filled(seErrorEncryptingData, "Message too long");
  return *std::move(encrypted);
}

TSecretBytes TKvKey::Decrypt(TByteView data, TKvPaddingMode padding) const {
  // Comes before the test for a private key, so DSA and elliptic curve keys report that they
  // cannot encrypt, even when they are public.
  CheckEncrypts();
  if (!isPrivate_) throw EKvError(seCannotDecryptData);
  const TOpenSSLErrors errors;
  auto decrypted =
      Run<TSecretBytes>({EVP_PKEY_decrypt_init, EVP_PKEY_decrypt}, key_.get(), data, EncryptionForm(padding));
  // OpenSSL's reason is not passed on: a wrong key, wrong padding and damaged data all look alike
  // to the caller.
  if (!decrypted) throw EKvError(seIPCorruptData);
  return *std::move(decrypted);
}

void TKvKey::CheckEncrypts() const {
  if (algorithm_ == aaDSA) throw EKvError(seDSACannotEncrypt);
  if (algorithm_ == aaEC) throw EKvError(seECCannotEncrypt);
}

}  // namespace kelvorn
