// Which types convert to which.
#include "Convert/ConverterManager.h"
#include "Convert/DataConverters.h"

namespace rynx {
namespace {

constexpr TTypes<dtBool, dtInt8, dtUInt8, dtInt16, dtUInt16, dtInt32, dtUInt32, dtInt64, dtUInt64, dtSingle, dtFloat,
                 dtCurrency, dtExtended>
    kScalars;
constexpr TTypes<dtBCD, dtFMTBCD> kDecimals;
constexpr TTypes<dtDate, dtTime> kDayParts;
constexpr TTypes<dtDateTime, dtSQLTimeStamp, dtSQLTimeStampOffset> kMoments;
constexpr TTypes<dtAStr, dtExtAStr, dtWStr, dtExtWStr> kTexts;
constexpr TTypes<dtMemo, dtWideMemo> kMemos;
constexpr TTypes<dtBytes, dtVarBytes, dtExtVarBytes> kBytes;
constexpr TTypes<dtExtBytes> kExtBytes;
constexpr TTypes<dtBlob> kBlob;
constexpr TTypes<dtVariant> kVariant;
constexpr TTypes<dtGuid> kGuid;

constexpr auto kNumbers = Join(kScalars, kDecimals);
constexpr auto kValues = Join(kNumbers, kDayParts, kMoments, kTexts);
constexpr auto kCommon = Join(kTexts, kBytes, kVariant);

template <TDataType... Types>
constexpr bool IsAmong(TTypes<Types...>, TDataType type) {
  return ((type == Types) || ...);
}

TCalcSizeFunc ScaleCalculator(TDataType source, TDataType dest) {
  if (!IsAmong(kDecimals, dest)) return nullptr;
  if (IsAmong(kDecimals, source)) return TSizeConverters::CopySize;
  return IsAmong(Join(kScalars, kTexts, kBytes, kExtBytes), source) ? TSizeConverters::Size0 : nullptr;
}

TCalcSizeFunc LengthCalculator(TDataType source, TDataType dest) {
  constexpr auto kStrings = Join(kTexts, kBytes, kExtBytes);
  if (IsAmong(kDecimals, dest)) return ScaleCalculator(source, dest);
  if (source == dtGuid || dest == dtGuid) return TSizeConverters::GuidSize;
  if (!IsAmong(kStrings, source) || !IsAmong(kStrings, dest)) return nullptr;
  if (IsBytes(source) && IsWide(dest)) return TSizeConverters::SizeDiv2;
  if (!IsWide(source) || IsWide(dest)) return TSizeConverters::CopySize;
  // A unit of UTF-16 takes up to three bytes of UTF-8.
  return IsBytes(dest) ? TSizeConverters::SizeX2 : TSizeConverters::SizeX3;
}

// Apart from the templates, which would each carry a copy.
[[gnu::noinline]] void Add(TConverterManager& manager, TDataType source, TDataType dest, TConvertProcedure get,
                           TConvertProcedure put) {
  manager.AddOnDemandConverter(source, dest,
                               {get, put, LengthCalculator(source, dest), ScaleCalculator(source, dest)});
}

}  // namespace

TConverterManager::TConverterManager() {
  onDemand_.reserve(2048);
  const auto add = [this]<TDataType Source, TDataType Dest>() {
    Add(*this, Source, Dest, TDataConverters::Between<Source, Dest>, TDataConverters::Between<Dest, Source>);
  };
  const auto addOthers = [&add]<TDataType Source, TDataType Dest>() {
    if constexpr (Source != Dest) add.template operator()<Source, Dest>();
  };
  ForEachPair(kScalars, Join(kNumbers, kCommon), addOthers);
  ForEachPair(kDecimals, Join(kNumbers, kCommon), add);
  ForEachPair(kDayParts, Join(kMoments, kCommon), add);
  ForEachPair(kMoments, Join(kDayParts, kMoments, kCommon), addOthers);
  ForEachPair(kTexts, Join(kValues, kBytes, kVariant, kGuid), add);
  ForEachPair(kMemos, Join(kValues, kMemos, kBytes, kExtBytes), addOthers);
  ForEachPair(kBlob, Join(kValues, kMemos, kBytes, kVariant), add);
  ForEachPair(Join(kBytes, kExtBytes), Join(kValues, kBytes, kExtBytes, kVariant, kBlob, kGuid), add);
  ForEachPair(kVariant, Join(kValues, kBytes), add);
  ForEachPair(kGuid, Join(kTexts, kBytes), add);
}

}  // namespace rynx
