// The register of converters.
#pragma once

#include <unordered_map>
#include <vector>

#include "Base/Errors.h"
#include "Convert/ConvertInfo.h"

namespace rynx {

class EDataTypeMappingError : public kelvorn::Exception {
 public:
  explicit EDataTypeMappingError(std::string message = "Unexpected data type mapping error")
      : Exception(std::move(message)) {}
};

// A field's value could not be converted as its mapping rule asks.
class EDataMappingError : public EDataTypeMappingError {
 public:
  EDataMappingError(std::string_view fieldName, TConvertStatus status, std::string_view valueText);
};

// From a source's length or scale to its destination's.
using TCalcSizeFunc = int32_t (*)(int32_t);

struct TSizeConverters {
  static int32_t CopySize(int32_t size) { return size; }
  static int32_t SizeX2(int32_t size) { return Times(size, 2); }
  static int32_t SizeX3(int32_t size) { return Times(size, 3); }
  static int32_t SizeDiv2(int32_t size) { return static_cast<uint32_t>(size) >> 1; }
  static int32_t Size0(int32_t) { return 0; }  // to decimals it means any number of digits
  static int32_t Size20(int32_t) { return 20; }
  static int32_t Size32(int32_t) { return 32; }
  static int32_t GuidSize(int32_t) { return 38; }

 private:
  static int32_t Times(int32_t size, int32_t factor) {
    return __builtin_mul_overflow(size, factor, &size) ? INT32_MAX : size;
  }
};

// What stands between a type that the driver holds and one that is asked of it.
struct TOnDemandConverter {
  TConvertProcedure GetDataConverter;  // from the source's type to the destination's
  TConvertProcedure PutDataConverter;  // and back
  TCalcSizeFunc CalcLength = nullptr;  // null where the one does not follow from the other
  TCalcSizeFunc CalcScale = nullptr;
};

// Lengths or scales, both ends included.
struct TRange {
  static constexpr uint32_t kUnknown = UINT32_MAX;  // lies in every range

  uint32_t Min = 0;
  uint32_t Max = UINT32_MAX;

  constexpr bool Contains(uint32_t value) const { return value == kUnknown || (Min <= value && value <= Max); }
  constexpr bool operator==(const TRange&) const = default;
};

// The codes of a server's column types, which its engine lists.
enum class TDBType : uint16_t;

// The type that holds the values of a server's columns when a mapping rule asks for DestDataType.
struct TFetchConverter {
  TDBType DBType;
  TDataType DestDataType;
  TDataType InternalDataType = DestDataType;
  TRange Length = {};
  TRange Scale = {};
};

// Filled by one thread; then any number may look things up. What they find stays good until the manager changes.
class TConverterManager {
 public:
  // Knows the built-in converters: those between the types up to dtGuid.
  TConverterManager();

  // These and the clones raise an error for what is there already.
  void AddOnDemandConverter(TDataType source, TDataType dest, const TOnDemandConverter& converter);
  void AddFetchConverter(const TFetchConverter& converter);

  // A new type converts as one of a pair does. Nothing happens if the pair is unknown.
  void CloneOnDemandSourceConverter(TDataType source, TDataType dest, TDataType newSource);
  void CloneOnDemandDestConverter(TDataType source, TDataType dest, TDataType newDest);
  // The same for every pair that has the type. Where both sides have it, the new one becomes the source.
  void CloneOnDemandConverters(TDataType type, TDataType newType);

  void ClearOnDemandConverters() { onDemand_.clear(); }
  void ClearFetchMappers() { fetch_.clear(); }

  // Null for a pair that nothing connects.
  const TOnDemandConverter* DetectOnDemandConverter(TDataType source, TDataType dest) const;
  // The first that was added of those that fit, or null.
  const TFetchConverter* DetectFetchConverter(TDBType type, uint32_t length, uint32_t scale, TDataType dest) const;

 private:
  std::unordered_map<uint32_t, TOnDemandConverter> onDemand_;
  std::vector<TFetchConverter> fetch_;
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
