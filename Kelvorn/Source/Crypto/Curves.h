// The named elliptic curves: key pairs, key agreement and signatures.
#pragma once

#include <array>

#include "Crypto/Algorithms.h"
#include "Crypto/BigInteger.h"
#include "Crypto/Random.h"

namespace kelvorn {

// One named curve. The numbers are hexadecimal: the prime p or the reduction polynomial of a binary field, the
// coefficients, the base point and its order.
struct TKvECParameters {
  TKvECName ECName;
  std::string_view OID, SSHName;
  std::string_view p, a, b, Gx, Gy, n;
};
// Indexed by TKvECName.
extern const std::array<TKvECParameters, 26> EllipticCurvesParameters;

// A key pair. The public point is the octet string that certificates and protocols carry.
struct TKvECData {
  TBytes PublicPoint;
  TBigInteger PrivateKoef;
};

// An ECDSA signature is a DER sequence of two numbers, in SSH two numbers behind their lengths.
enum class TKvECSignatureFormat : uint8_t { sfDER, sfSSH };
using enum TKvECSignatureFormat;

// What every curve can do. Curves never change: all threads share them.
class TKvCustomECCryptography {
 public:
  virtual ~TKvCustomECCryptography() = default;

  // Bits of the field's modulus; bytes of a coordinate.
  virtual size_t BitCount() const = 0;
  size_t Size() const { return (BitCount() + 7) / 8; }

  // Whether it was made from a row of the table. Curve25519 never is.
  virtual bool IsNamed() const { return false; }
  // Whether both are the same curve, by name or not.
  virtual bool Equals(const TKvCustomECCryptography& other) const = 0;

  // With the operating system's random bytes, unless another source is given.
  virtual TKvECData GenerateKeyPair(IKvRandom* random = nullptr) const = 0;
  // A private number as key files hold it: in Size() bytes, or in as many more as it takes.
  TBytes BigIntegerToOctetString(const TBigInteger& value) const;

  // The secret that both sides of a key agreement compute, of Size() bytes. A peer's point that is not on the curve
  // fails with seWrongECPointFormat, one that leads to the point at infinity with sePointInfinitive.
  virtual TBytes SharedSecret(const TBigInteger& privateKoef, TByteView peerPoint) const = 0;

  // Fails with seWrongEllipticCurvesParameters where the numbers of the curve allow no signature.
  virtual TBytes SignHash(TByteView hash, const TKvECData& key, TKvECSignatureFormat format = sfDER) const = 0;

  // False for a signature that does not fit; one that cannot be read at all fails with seWrongDataFormat.
  virtual bool VerifyHash(TByteView hash, TByteView signature, TByteView publicPoint,
                          TKvECSignatureFormat format = sfDER) const = 0;
};

// The curve of that name, set up on first use.
const TKvCustomECCryptography& ECCryptography(TKvECName name);

}  // namespace kelvorn
