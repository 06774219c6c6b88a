// The register of converters.
#pragma once

#include <unordered_map>

#include "Base/Errors.h"
#include "Convert/ConvertInfo.h"

namespace rynx {

class EDataTypeMappingError : public kelvorn::Exception {
 public:
  using Exception::Exception;
};

// What stands between a type that the driver holds and one that is asked of it.
struct TOnDemandConverter {
  TConvertProcedure GetDataConverter;  // from the source's type to the destination's
  TConvertProcedure PutDataConverter;  // and back
};

// Filled by one thread; then any number may look things up.
class TConverterManager {
 public:
  // Knows the built-in converters: those between the types up to dtGuid.
  TConverterManager();

  // Raises an error for a pair that is there already.
  void AddOnDemandConverter(TDataType source, TDataType dest, const TOnDemandConverter& converter);

  // Null for a pair that nothing connects. The answer stays good as long as the manager.
  const TOnDemandConverter* DetectOnDemandConverter(TDataType source, TDataType dest) const;

 private:
  std::unordered_map<uint32_t, TOnDemandConverter> onDemand_;
};

template <TDataType... Types>
struct TTypes {};

template <TDataType... A, TDataType... B, class... TMore>
constexpr auto Join(TTypes<A...>, TTypes<B...>, TMore... more) {
  if constexpr (sizeof...(more) == 0)
    return TTypes<A..., B...>();
  else
    return Join(TTypes<A..., B...>(), more...);
}

// Calls f.operator()<source, destination>() for every pair.
template <TDataType... Sources, TDataType... Dests, class TFunction>
void ForEachPair(TTypes<Sources...>, TTypes<Dests...>, const TFunction& f) {
  const auto forSource = [&f]<TDataType Source>() { (f.template operator()<Source, Dests>(), ...); };
  (forSource.template operator()<Sources>(), ...);
}

}  // namespace rynx
