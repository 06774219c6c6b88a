// Which types convert to which.
#include "Convert/ConvertDate.h"
#include "Convert/ConverterManager.h"
#include "Convert/ConvertNumber.h"
#include "Convert/ConvertRaw.h"
#include "Convert/ConvertText.h"
#include "Convert/ConvertVariant.h"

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

}  // namespace

TConverterManager::TConverterManager() {
  onDemand_.reserve(2048);
  const auto add = [this]<TDataType Source, TDataType Dest>() {
    AddOnDemandConverter(Source, Dest, {&Convert<Source, Dest>, &Convert<Dest, Source>});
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
