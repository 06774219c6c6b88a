#include "Crypto/Curves.h"

#include <mutex>

#include "Crypto/CurvesBI.h"

namespace kelvorn {

const TKvCustomECCryptography& ECCryptography(TKvECName name) {
  static std::array<std::once_flag, EllipticCurvesParameters.size()> once;
  static std::array<const TKvCustomECCryptography*, EllipticCurvesParameters.size()> curves;
  const auto index = static_cast<size_t>(name);
  std::call_once(once[index], [&] {
    const TKvECParameters& parameters = EllipticCurvesParameters[index];
    if (name < sect163r1)
      curves[index] = new TKvECCryptographyFp(parameters);
    else
      curves[index] = new TKvECCryptographyF2m(parameters);
  });
  return *curves[index];
}

}  // namespace kelvorn
