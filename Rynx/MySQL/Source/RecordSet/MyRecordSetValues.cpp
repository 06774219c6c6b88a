// The fields of TMySQLRecordSet, and their values as variants.
#include "RecordSet/MyColumnsInfo.h"
#include "RecordSet/MyRecordSet.h"

namespace rynx {

using kelvorn::Exception;

namespace {

// An alias that the server reports as the name of a column would hide that it is an encrypted one.
TMySqlFieldInfos WithActualNames(TMySqlFieldInfos infos, const TSQLParser& query, const TFieldContext& context) {
  TMySQLFieldDescs fields = DescribeFields(infos, context);
  RestoreActualNames(query, fields);
  for (size_t i = 0; i < infos.size(); ++i) infos[i].OrgName = fields[i].ActualName;
  return infos;
}

}  // namespace

void TMySQLRecordSet::InitFields(const TMySqlFieldInfos& infos, const TFieldContext& context) {
  TFieldContext own = context;
  own.Types = Options.Types;
  own.Types.OptimizedBigInt = context.Types.OptimizedBigInt;
  own.OwnRules = &DataTypeMap;
  encryptedFields_ = encryptor_ ? NamesToList(Options.EncryptedFields, false) : std::vector<std::string>();
  for (std::string& name : encryptedFields_) name = UnquoteName(kelvorn::Trim(name));
  std::erase(encryptedFields_, "");
  own.EncryptedFields = encryptedFields_;
  context_.emplace(own);
  fields_ = encryptedFields_.empty() ? DescribeFields(infos, own)
                                     : DescribeFields(WithActualNames(infos, Query(), own), own);

  InitMappings();
  encryption_.reset();
  if (std::ranges::any_of(fields_, &TMySQLFieldDesc::IsEncrypted))
    encryption_ = std::make_unique<TFieldEncryption>(*encryptor_, fields_);
}

void TMySQLRecordSet::InitMappings() {
  mappings_.clear();
  if (!DataTypeMap.Enabled) return;
  for (size_t i = 0; i < fields_.size(); ++i) {
    auto mapping = TFieldMapping::Detect(fields_[i], *context_);
    if (!mapping) continue;
    mappings_.resize(fields_.size());
    mappings_[i] = std::move(mapping);
  }
}

const TFieldMapping* TMySQLRecordSet::GetMapping(size_t field) const {
  return field < mappings_.size() && mappings_[field] ? &*mappings_[field] : nullptr;
}

bool TMySQLRecordSet::GetEncrypted(TItem item, size_t field) {
  if (!encryption_ || !fields_.at(field).IsEncrypted) return false;
  return !GetField(item, field).IsNull() && !encryption_->IsPlain(item, field);
}

void TMySQLRecordSet::CheckActive() const {
  if (!isActive_) throw Exception("Operation is not allowed when the recordset is closed");
}

Variant TMySQLRecordSet::GetFieldAsVariant(TItem item, size_t field, bool needConvert) {
  CheckActive();
  if (item == 0 || RecordNoOf(item) == 0) throw Exception("Invalid record number");
  const TMySQLFieldDesc& desc = fields_.at(field);
  TReadOptions options = Options.Reading;
  options.CompressBlob = command_.Options.CompressBlob;
  options.NullForZeroDelphiDate = context_ && context_->NullForZeroDelphiDate;
  const TFieldMapping* const mapping = needConvert ? GetMapping(field) : nullptr;
  // The blanks that would fill it up are no part of the value.
  if (mapping) options.TrimFixedChar = true;
  const Variant held = ReadFieldValue(desc, GetField(item, field), options);
  if (!mapping) return held;
  const bool countsDays = mapping->GetMapDataType() >= dtDate && mapping->GetMapDataType() <= dtDateTime;
  return countsDays && IsZeroDate(held) ? ZeroDateAsDays(options) : mapping->GetFieldData(held);
}

std::optional<int64_t> TMySQLRecordSet::PostRecord(_TStatementType kind, TItem& item,
                                                   std::span<const Variant> values) {
  CheckActive();
  const bool skipsNulls = kind == _stInsert && !Options.InsertAllSetFields;
  std::vector<TParamDesc> params(fields_.size());
  std::vector<std::optional<TParamValue>> supplied(fields_.size());
  for (size_t i = 0; i < values.size(); ++i) {
    if (values[i].IsEmpty() || (values[i].IsNull() && skipsNulls)) continue;
    const TMySQLFieldDesc& field = fields_.at(i);
    const TFieldMapping* const mapping = GetMapping(i);
    const TDataType type = FindTypeInfo(field.DBType)->DataType;
    params[i] = TParamDesc(type);
    Variant value = CompressedForServer(field, mapping ? mapping->PutFieldData(values[i]) : values[i],
                                        command_.Options.CompressBlob);
    // A text that is held as bytes: those that the server has sent, in the set that texts travel in.
    if (IsTextDataType(type) && value.Is<kelvorn::TBytes>()) value = AsTypedValue(value).second;
    params[i].SetValue(value);
    supplied[i] = params[i].GetValue();
  }
  return Apply(kind, item, supplied);
}

}  // namespace rynx
