#include "Crypto/DHGroups.h"

#include <openssl/bn.h>

namespace kelvorn {
namespace {

// Made on first use and never destroyed. OpenSSL's function is a template argument, so that each prime has a variable
// of its own.
template <BIGNUM* (*kPrime)(BIGNUM*)>
const TBigInteger& Prime() {
  static const TBigInteger& prime = *[] {
    BIGNUM* number = kPrime(nullptr);
    TBytes bytes(BN_num_bytes(number));
    BN_bn2bin(number, bytes.data());
    BN_free(number);
    return new TBigInteger(TBigInteger::FromBytes(bytes));
  }();
  return prime;
}

}  // namespace

const TBigInteger& DHPrime1024() {
  return Prime<BN_get_rfc2409_prime_1024>();
}
const TBigInteger& DHPrime1536() {
  return Prime<BN_get_rfc3526_prime_1536>();
}
const TBigInteger& DHPrime2048() {
  return Prime<BN_get_rfc3526_prime_2048>();
}
const TBigInteger& DHPrime3072() {
  return Prime<BN_get_rfc3526_prime_3072>();
}
const TBigInteger& DHPrime4096() {
  return Prime<BN_get_rfc3526_prime_4096>();
}
const TBigInteger& DHPrime6144() {
  return Prime<BN_get_rfc3526_prime_6144>();
}
const TBigInteger& DHPrime8192() {
  return Prime<BN_get_rfc3526_prime_8192>();
}

}  // namespace kelvorn
