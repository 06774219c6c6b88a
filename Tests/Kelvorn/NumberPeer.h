// OpenSSL's integers, as an independent peer of ours.
#pragma once

#include <openssl/bn.h>

#include <memory>
#include <random>

#include "Crypto/BigInteger.h"
#include "ErrorOf.h"

inline kelvorn::TBigInteger Hex(std::string_view text) {
  return kelvorn::TBigInteger(text, 16);
}

class TPeerNumber {
 public:
  TPeerNumber(const kelvorn::TBigInteger& value = 0) {
    BIGNUM* raw = nullptr;
    BN_hex2bn(&raw, value.ToString(16).c_str());
    number_.reset(raw);
  }
  operator BIGNUM*() const { return number_.get(); }
  kelvorn::TBigInteger Value() const {
    const std::unique_ptr<char, void (*)(char*)> text(BN_bn2hex(*this), [](char* p) { OPENSSL_free(p); });
    return Hex(text.get());
  }

 private:
  std::unique_ptr<BIGNUM, void (*)(BIGNUM*)> number_{nullptr, BN_free};
};

inline BN_CTX* PeerContext() {
  static const std::unique_ptr<BN_CTX, void (*)(BN_CTX*)> context(BN_CTX_new(), BN_CTX_free);
  return context.get();
}

// Any length and sign, with many words of all ones or all zeros: there carries run far and guessed digits fail.
inline kelvorn::TBigInteger RandomNumber(std::mt19937_64& random, size_t maxWords) {
  kelvorn::TBigInteger::TWords words(random() % (maxWords + 1));
  for (uint64_t& word : words) {
    const uint64_t kind = random() % 4;
    word = kind == 0 ? 0 : kind == 1 ? ~uint64_t{0} : kind == 2 ? uint64_t{1} << 63 : random();
  }
  return kelvorn::TBigInteger(words, random() % 2 != 0);
}
