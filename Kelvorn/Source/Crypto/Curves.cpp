/*
 * Builds each named curve on its first request and hands out that one shared object from then on.
 * The curves are never deleted, so references stay valid.
 */
#include "Crypto/Curves.h"

#include <mutex>

#include "Crypto/CurvesBI.h"
#include "Crypto/CurvesX25519.h"

namespace kelvorn {

TBytes TKvCustomECCryptography::BigIntegerToOctetString(const TBigInteger& value) const {
  return value.GetBytes(std::max(Size(), (value.BitCount() + 7) / 8));
}

const TKvCustomECCryptography& ECCryptography(TKvECName name) {
  static std::array<std::once_flag, EllipticCurvesParameters.size()> once;
  static std::array<const TKvCustomECCryptography*, EllipticCurvesParameters.size()> curves;
  const auto index = static_cast<size_t>(name);
  std::call_once(once[index], [&] {
    const TKvECParameters& parameters = EllipticCurvesParameters[index];
    // The order of TKvECName counts: prime curves must come before sect163r1 and binary ones from
    // it on, with x25519 picked out first.
    if (name == x25519)
      curves[index] = new TKvECCryptographyX25519(phPure);
    else if (name < sect163r1)
      curves[index] = new TKvECCryptographyFp(parameters);
    else
      curves[index] = new TKvECCryptographyF2m(parameters);
  });
  return *curves[index];
}

}  // namespace kelvorn
