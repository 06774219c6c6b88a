/*
 * Unpacks a PKCS #12 file in stages: Parse decodes the outer structure, ImportFrom checks the MAC
 * and settles which form of the password holds, and TContent walks the safes and their nested bags
 * to collect what they contain. ImportFrom then encodes it as DER items and gives certificates
 * their keys. Sound turns a null or false result into an EKvError.
 */
#include "Secure/PKCS12.h"

#include <openssl/err.h>
#include <openssl/pkcs12.h>

#include "Base/Errors.h"
#include "Secure/OpenSSL.h"

namespace kelvorn {
namespace {

using TPKCS12 = TOwned<PKCS12, PKCS12_free>;
using TBagList = STACK_OF(PKCS12_SAFEBAG);

void FreeBags(TBagList* bags) {
  sk_PKCS12_SAFEBAG_pop_free(bags, PKCS12_SAFEBAG_free);
}
void FreeSafes(STACK_OF(PKCS7) * safes) {
  sk_PKCS7_pop_free(safes, PKCS7_free);
}

// Lets a call of OpenSSL be checked right inside the initializer of its owner: a null throws
// before there is anything to free.
template <class T>
T Sound(T decoded, TKvErrorCode code = sePKCS12DataBroken) {
  if (decoded) return decoded;
  ERR_clear_error();
  throw EKvError(code);
}

TPKCS12 Parse(TByteView data) {
  return TPKCS12(Sound(Decode(data, d2i_PKCS12), seWrongPKCS12Context));
}

struct TContent {
  const char* Password;
  std::vector<TPrivateKey> Keys{};
  std::vector<TX509> Certificates{};
  std::vector<TBytes> Lists{};

  void ReadSafes(PKCS12* file) {
    const TOwned<STACK_OF(PKCS7), FreeSafes> safes(Sound(PKCS12_unpack_authsafes(file)));
    for (int i = 0; i < sk_PKCS7_num(safes.get()); ++i) {
      PKCS7* const safe = sk_PKCS7_value(safes.get(), i);
      // A safe without content stops here, before the unpacking looks into it.
      Sound(safe->d.ptr);
      // With -1 OpenSSL measures the password itself, and it accepts a null one too.
      const TOwned<TBagList, FreeBags> bags(Sound(
          PKCS7_type_is_encrypted(safe) ? PKCS12_unpack_p7encdata(safe, Password, -1) : PKCS12_unpack_p7data(safe)));
      ReadBags(bags.get());
    }
  }

  void ReadBags(const TBagList* bags) {
    for (int i = 0; i < sk_PKCS12_SAFEBAG_num(bags); ++i) ReadBag(sk_PKCS12_SAFEBAG_value(bags, i));
  }

  void ReadBag(const PKCS12_SAFEBAG* bag) {
    switch (PKCS12_SAFEBAG_get_nid(bag)) {
      case NID_keyBag:
        return AddKey(PKCS12_SAFEBAG_get0_p8inf(bag));
      case NID_pkcs8ShroudedKeyBag:
        // The temporary owner lives until AddKey returns. A failed decryption gives null, which
        // AddKey refuses.
        return AddKey(
            TOwned<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free>(PKCS12_decrypt_skey(bag, Password, -1)).get());
      case NID_certBag:
        return Certificates.push_back(TX509(Sound(PKCS12_SAFEBAG_get1_cert(bag))));
      case NID_crlBag:
        return Lists.push_back(Encode<TBytes, X509_CRL>(
            TOwned<X509_CRL, X509_CRL_free>(Sound(PKCS12_SAFEBAG_get1_crl(bag))).get(), i2d_X509_CRL));
      // Bags may nest, hence the recursion. Types without a case here are skipped.
      case NID_safeContentsBag:
        return ReadBags(PKCS12_SAFEBAG_get0_safes(bag));
    }
  }

  void AddKey(const PKCS8_PRIV_KEY_INFO* key) { Keys.emplace_back(Sound(EVP_PKCS82PKEY(Sound(key)))); }
};

TSecretBytes Secret(const TPrivateKey& key) {
  return Encode<TSecretBytes, EVP_PKEY>(key.get(), i2d_PrivateKey);
}

}  // namespace

// Parse is called just for its exception; the data stay as they are.
std::string TKvPKCS12Processor::ImportPasswordFromSSO(TByteView& data) {
  Parse(data);
  return {};
}

// Nothing enters items_ before all safes are read, so a wrong password leaves the lists as they
// were. A second import adds to them.
void TKvPKCS12Processor::ImportFrom(TByteView data, const std::string& password) {
  const TPKCS12 file = Parse(data);
  TContent content{password.c_str()};
  if (PKCS12_mac_present(file.get()) && !PKCS12_verify_mac(file.get(), content.Password, -1)) {
    // Programs disagree on whether an empty password has a closing zero.
    Sound(password.empty() && PKCS12_verify_mac(file.get(), nullptr, 0));
    // The MAC held for the null form alone, so decryption has to use that form too.
    content.Password = nullptr;
  }
  content.ReadSafes(file.get());

  // Numbers go on from the list's size: after two keys comes "key3". The reference holds only
  // until the same list grows again.
  const auto add = [this](TKvItemKind kind, const char* prefix, TBytes der) -> TKvStorageItem& {
    auto& list = items_[static_cast<size_t>(kind)];
    return list.emplace_back(TKvStorageItem{prefix + std::to_string(list.size() + 1), std::move(der)});
  };
  for (const TPrivateKey& key : content.Keys)
    add(ikKey, "key", Encode<TBytes, EVP_PKEY>(key.get(), i2d_PUBKEY)).PrivateKey = Secret(key);
  for (const TX509& certificate : content.Certificates) {
    TKvStorageItem& item = add(ikCertificate, "certificate", Encode<TBytes, X509>(certificate.get(), i2d_X509));
    // Keys that do not match leave errors in OpenSSL's queue, which is emptied at the end.
    for (const TPrivateKey& key : content.Keys)
      if (X509_check_private_key(certificate.get(), key.get()) == 1) item.PrivateKey = Secret(key);
  }
  for (TBytes& list : content.Lists) add(ikCRL, "crl", std::move(list));
  ERR_clear_error();
}

}  // namespace kelvorn
