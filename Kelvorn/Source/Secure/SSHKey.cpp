/*
 * Reads SSH keys from their text forms, and compares, prints and fingerprints them. ImportPublic
 * picks a reader by the markers in the text; each reader yields keys in the binary form in which
 * SSH sends them, and PublicKey passes that to libssh. Private keys go to libssh as text.
 * Unreadable keys travel as empty strings or nulls, and Refuse throws once an import has nothing
 * to show.
 */
#include "Secure/SSHKey.h"

#include <libssh/libssh.h>
#include <openssl/core_names.h>
#include <openssl/decoder.h>
#include <openssl/err.h>

#include <sstream>

#include "Base/Errors.h"
#include "Base/Text.h"
#include "Secure/OpenSSL.h"

namespace kelvorn {
namespace {

using TText = TOwned<char, ssh_string_free_char>;

// A public key travels as a row of these, of which the first is the name of its type.
std::string Field(std::string_view bytes) {
  // Four bytes of length come before the content: "ssh-rsa" becomes 00 00 00 07 and its seven
  // letters, 11 bytes in all.
  std::string field(4, '\0');
  StoreBigEndian<uint32_t>(field.data(), bytes.size());
  return field.append(bytes);
}

// OpenSSL's MPI form is the one that SSH uses: a four-byte length, then the number, with a zero
// byte in front if its top bit is set, as it would otherwise read as negative. 65537 becomes 00 00
// 00 03 01 00 01. The call with null only measures.
std::string NumberField(const EVP_PKEY* key, const char* name) {
  BIGNUM* number = nullptr;
  if (!EVP_PKEY_get_bn_param(key, name, &number)) return {};
  const TOwned<BIGNUM, BN_free> owner(number);
  TBytes field(BN_bn2mpi(number, nullptr));
  BN_bn2mpi(number, field.data());
  return std::string(AsText(field));
}

std::string PointField(const EVP_PKEY* key) {
  // An uncompressed point on P-521 just fits, with 1 + 2 * 66 bytes.
  uint8_t point[133];
  size_t size = 0;
  EVP_PKEY_get_octet_string_param(key, OSSL_PKEY_PARAM_PUB_KEY, point, sizeof point, &size);
  // If the call fails with the size still 0, the field is empty; the limit keeps the view inside
  // the array.
  return Field(AsText({point, std::min(size, sizeof point)}));
}

[[noreturn]] void Refuse(const std::string& origin, const char* reason) {
  ERR_clear_error();
  throw EKvError::Filled(seBadKeyData, Format("\"%s\" %s", origin, reason));
}

// These give the key as it travels, or nothing where the text is not of their form.
std::string FromPem(TByteView data) {
  // The decoder keeps this variable's address and fills it while decoding, so the owner can take
  // the key only afterwards.
  EVP_PKEY* key = nullptr;
  const TOwned<OSSL_DECODER_CTX, OSSL_DECODER_CTX_free> decoder(
      OSSL_DECODER_CTX_new_for_pkey(&key, "PEM", nullptr, nullptr, EVP_PKEY_PUBLIC_KEY, nullptr, nullptr));
  const uint8_t* start = data.data();
  size_t size = data.size();
  const bool isDecoded = OSSL_DECODER_from_data(decoder.get(), &start, &size);
  const TOwned<EVP_PKEY, EVP_PKEY_free> owner(key);
  if (!isDecoded) return {};
  if (EVP_PKEY_is_a(key, "RSA"))
    return Field("ssh-rsa") + NumberField(key, OSSL_PKEY_PARAM_RSA_E) + NumberField(key, OSSL_PKEY_PARAM_RSA_N);
  if (EVP_PKEY_is_a(key, "ED25519")) return Field("ssh-ed25519") + PointField(key);
  if (!EVP_PKEY_is_a(key, "EC")) return {};
  // SSH wants the curve twice, within the type and as a field: 256 bits give "ecdsa-sha2-nistp256"
  // and "nistp256".
  const std::string curve = Format("nistp%d", EVP_PKEY_get_bits(key));
  return Field("ecdsa-sha2-" + curve) + Field(curve) + PointField(key);
}

std::string FromRfc4716(std::string_view text) {
  std::istringstream lines{std::string(text)};
  std::string base64;
  bool inHeader = false;
  for (std::string line; std::getline(lines, line);) {
    // Base64 has no colon, so one marks a header. A header that ends in a backslash goes on in the
    // next line, which is skipped too even without a colon.
    inHeader = inHeader || line.find(':') != line.npos;
    if (!inHeader && !line.starts_with("----")) base64 += line;
    inHeader = inHeader && (line.ends_with('\\') || line.ends_with("\\\r"));
  }
  return std::string(AsText(Base64Decode(base64)));
}

// All of OpenSSH's lines. The name of a host may stand before the type, as in a known_hosts file. Of several hosts,
// nobody can say which one is meant.
std::vector<std::string> FromLines(std::string_view text, const std::string& origin) {
  std::string host;
  std::vector<std::string> keys;
  for (const std::string& line : SplitToList(text, '\n', true)) {
    if (line.starts_with('#')) continue;
    if (line.starts_with('@')) Refuse(origin, "has a key with a marker, such as @revoked");
    std::istringstream words(line);
    // Collects the words before the type: "host ssh-ed25519 AAAA" gives "host", and a line that
    // begins with its type gives an empty name.
    std::string lineHost, word;
    while (words >> word && ssh_key_type_from_name(word.c_str()) == SSH_KEYTYPE_UNKNOWN) lineHost += word;
    // Reads the Base64 after the type. Where no type was found, the words have run out and the
    // line is skipped.
    if (!(words >> word)) continue;
    // Tests for keys, not for an empty host, so a first line without a host also counts: a later
    // one that names a host is refused.
    if (keys.empty()) host = lineHost;
    if (lineHost != host) Refuse(origin, "holds the keys of several hosts");
    keys.emplace_back(AsText(Base64Decode(word)));
  }
  return keys;
}

// Null for what is no key.
ssh_key PublicKey(const std::string& blob) {
  // The type is the first field of the key. A length beyond the end is cut by substr, and a blob
  // too short to hold a length and more has no type.
  const std::string typeName = blob.size() > 4 ? blob.substr(4, LoadBigEndian<uint32_t>(blob.data())) : "";
  const ssh_keytypes_e type = ssh_key_type_from_name(typeName.c_str());
  ssh_key key = nullptr;
  if (type != SSH_KEYTYPE_UNKNOWN) ssh_pki_import_pubkey_base64(Base64Encode(AsBytes(blob)).c_str(), type, &key);
  return key;
}

}  // namespace

TKvSSHKey::TKvSSHKey(ssh_key_struct* key) : key_(key, ssh_key_free) {}

std::vector<TKvSSHKey> TKvSSHKey::ImportPublic(TByteView data, const std::string& origin) {
  const std::string_view text = AsText(data);
  const auto has = [&](std::string_view part) { return text.find(part) != text.npos; };
  const auto blobs = has("BEGIN SSH2 PUBLIC KEY") ? std::vector{FromRfc4716(text)}
                     : has("PUBLIC KEY-----")     ? std::vector{FromPem(data)}
                                                  : FromLines(text, origin);
  std::vector<TKvSSHKey> keys;
  // Entries that libssh cannot take are passed over as long as at least one key remains.
  for (const std::string& blob : blobs)
    if (const ssh_key key = PublicKey(blob)) keys.emplace_back(key);
  if (keys.empty()) Refuse(origin, "holds no public SSH key");
  ERR_clear_error();
  return keys;
}

TKvSSHKey TKvSSHKey::ImportPrivate(TByteView data, const std::string& password, const std::string& origin) {
  // libssh wants the key at the very start of a text.
  const size_t start = AsText(data).find("-----BEGIN ");
  if (start == std::string::npos || AsText(data).find("PRIVATE KEY-----") == std::string::npos)
    Refuse(origin, "holds no private key in the form of OpenSSH or in PEM");
  // A copy of our own, from the BEGIN line on, because the text is edited and libssh needs a
  // closing zero.
  TSecretBytes text(data.begin() + start, data.end());
  std::erase(text, '\r');
  text.push_back(0);

  ssh_key key = nullptr;
  // libssh has one code for a wrong password and for damage, so the message has to name both.
  if (ssh_pki_import_privkey_base64(reinterpret_cast<const char*>(text.data()), password.c_str(), nullptr, nullptr,
                                    &key) != SSH_OK)
    Refuse(origin, password.empty() ? "needs a password, or is damaged" : "has another password, or is damaged");
  return TKvSSHKey(key);
}

// Compares the public halves only, so a private key equals its own public key.
bool TKvSSHKey::Equals(const TKvSSHKey& other) const {
  return ssh_key_cmp(Handle(), other.Handle(), SSH_KEY_CMP_PUBLIC) == 0;
}

std::string TKvSSHKey::TypeName() const {
  const char* name = ssh_key_type_to_char(ssh_key_type(Handle()));
  return name ? name : "";
}

// Gives a line that ImportPublic can read back.
std::string TKvSSHKey::PublicLine() const {
  char* base64 = nullptr;
  if (ssh_pki_export_pubkey_base64(Handle(), &base64) != SSH_OK) throw EKvError(seBrokenKey);
  return TypeName() + " " + TText(base64).get() + "\n";
}

std::string TKvSSHKey::Fingerprint() const {
  uint8_t* hash = nullptr;
  size_t size = 0;
  if (ssh_get_publickey_hash(Handle(), SSH_PUBLICKEY_HASH_SHA256, &hash, &size) != SSH_OK)
    throw EKvError(seBrokenKey);
  // The text is a separate allocation, so the hash can be released before returning.
  const TText text(ssh_get_fingerprint_hash(SSH_PUBLICKEY_HASH_SHA256, hash, size));
  ssh_clean_pubkey_hash(&hash);
  return text ? text.get() : "";
}

}  // namespace kelvorn
