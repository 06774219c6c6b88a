// The settings of TMySQLRecordSet by their codes.
#include "RecordSet/MyRecordSet.h"
#include "SQL/Properties.h"

namespace rynx {
namespace {

using TSet = TMySQLRecordSet;
using TOptions = TRecordSetOptions;

template <auto... Path>
constexpr TProperty<TSet> Option(TPropertyCode code) {
  return Property<&TSet::Options, Path...>(code);
}

void SetUniDirectional(TSet& records, const Variant& value) {
  records.Options.UniDirectional = FromVariant<bool>(value);
  if (records.Options.UniDirectional) records.Options.FetchAll = false;
}

void SetFetchAll(TSet& records, const Variant& value) {
  TOptions& options = records.Options;
  if (!options.LockFetchAll) options.FetchAll = FromVariant<bool>(value) && !options.UniDirectional;
}

constexpr TPropertyCode kReserved{41};

constexpr TProperty<TSet> kProperties[] = {
    {propUniDirectional, SetUniDirectional},
    {propFetchAll, SetFetchAll, Option<&TOptions::FetchAll>(propFetchAll).Get},
    SetOnly(Option<&TOptions::LockFetchAll>(propLockFetchAll)),
    SetOnly(Property<&TSet::FetchRows>(propFetchRows)),
    Option<&TOptions::OpenNext>(propOpenNext),
    Accessors<&TSet::SetIndexFieldNames>(propIndexFieldNames),

    Option<&TOptions::Types, &TTypeOptions::EnableBoolean>(propEnableBoolean),
    Option<&TOptions::Types, &TTypeOptions::BinaryAsString>(propBinaryAsString),
    SetOnly(Option<&TOptions::Types, &TTypeOptions::FieldsAsString>(propFieldsAsString)),
    SetOnly(Option<&TOptions::Types, &TTypeOptions::NumberFieldsAsString>(propNumberFieldsAsString)),
    SetOnly(Option<&TOptions::Types, &TTypeOptions::LongStrings>(propLongStrings)),
    SetOnly(Option<&TOptions::Types, &TTypeOptions::FlatBuffers>(propFlatBuffers)),
    SetOnly(Option<&TOptions::Reading, &TReadOptions::NullForZeroDate>(propNullForZeroDate)),
    SetOnly(Option<&TOptions::EncryptedFields>(propEncryptedFields)),
    SetOnly(Option<&TOptions::SmartFetch, &TSmartFetchOptions::PrefetchedFields>(propPrefetchedFields)),
    SetOnly(Option<&TOptions::SmartFetch, &TSmartFetchOptions::LiveBlockOnSmartFetch>(propLiveBlockOnSmartFetch)),

    Accessors<&TSet::SetUpdatingTable>(propUpdatingTable),
    Accessors<&TSet::SetKeyFields, &TSet::KeyFields>(propKeyFields),
    SetOnly(Option<&TOptions::Keys, &TKeySettings::UseHandler>(propUseHandler)),
    Option<&TOptions::SetFieldsReadOnly>(propSetFieldsReadOnly),
    Option<&TOptions::InsertAllSetFields>(propInsertAllSetFields),
    Option<&TOptions::FullRefresh>(propFullRefresh),
    Option<&TOptions::ReadOnly>(propReadOnly),

    Option<&TOptions::ExtendedFieldsInfo>(propExtendedFieldsInfo),
    Option<&TOptions::DefaultValues>(propDefaultValues),
    Option<&TOptions::FieldOrigins>(propFieldOrigins),
    Option<&TOptions::CreateConnection>(propCreateConnection),
    {kReserved, kNoEffect},
};

}  // namespace

void TMySQLRecordSet::SetProp(TPropertyCode code, const Variant& value) {
  if (code == propCommandTimeout || code == propCompressBlob) return command_.SetProp(code, value);
  SetProperty(kProperties, *this, code, value);
}

Variant TMySQLRecordSet::GetProp(TPropertyCode code) {
  if (code == propCommandTimeout) return command_.GetProp(code);
  return GetProperty(kProperties, *this, code);
}

}  // namespace rynx
