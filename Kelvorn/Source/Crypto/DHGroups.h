// The published groups for Diffie-Hellman key exchange with the generator 2.
#pragma once

#include "Crypto/BigInteger.h"

namespace kelvorn {

// Their prime moduli, by size in bits: the second Oakley group (RFC 2409) and the groups 5 and 14 to 18 (RFC 3526).
const TBigInteger& DHPrime1024();
const TBigInteger& DHPrime1536();
const TBigInteger& DHPrime2048();
const TBigInteger& DHPrime3072();
const TBigInteger& DHPrime4096();
const TBigInteger& DHPrime6144();
const TBigInteger& DHPrime8192();

}  // namespace kelvorn
