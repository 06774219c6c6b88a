/*
 * Converts the values of a field between the type that holds them and the one a mapping rule asks
 * for. Detect picks the converter for a field and works out length and scale of both sides;
 * Convert then serves both directions with the sides exchanged. Converters work on raw memory, so
 * TNativeValue stands between them and Variant: Put lays out the source, Await prepares room for
 * the result, the converter runs, and Get reads the result back.
 */
#include "Columns/MyFieldMapping.h"

#include "Columns/MyFieldValue.h"
#include "Convert/Source.h"
#include "Convert/Store.h"
#include "Data/DateTimeText.h"
#include "Data/FieldValue.h"
#include "Data/ValueKind.h"

namespace rynx {
namespace {

using kelvorn::Load;

// The length of a mapped string when neither the rule nor the converter gives one.
constexpr int32_t kUsualTextLength = 20;

// The type that converters take for this one: in place and without a count, and none of those that ODBC adds.
TDataType FormOf(TDataType type) {
  constexpr std::pair<TDataType, TDataType> kForms[] = {
      {dtExtAStr, dtAStr},   {dtExtWStr, dtWStr},      {dtVarBytes, dtBytes},
      {dtExtBytes, dtBytes}, {dtExtVarBytes, dtBytes}, {dtODBCDate, dtDate},
      {dtODBCTime, dtTime},  {dtDecimal, dtFMTBCD},    {dtNumeric, dtFMTBCD}};
  const auto found = std::ranges::find(kForms, type, &std::pair<TDataType, TDataType>::first);
  // A type that is not in the table is its own form.
  return found == std::end(kForms) ? type : found->second;
}

const TOnDemandConverter* FindConverter(TDataType source, TDataType dest) {
  return TMyMapRules::GetConverterManager().DetectOnDemandConverter(source, dest);
}

// A negative length or scale in the rule accepts whatever the field has. A decimal of scale 4
// under a rule for the same type with scale 2 is not equal, so its values still have to be
// converted.
bool IsEqualDataTypes(const TMySQLFieldDesc& field, const TMapRule& rule) {
  const TDataType type = IsTextDataType(field.DataType) ? FormOf(field.DataType) : field.DataType;
  if (field.DataType != rule.DataType && type != rule.DataType) return false;
  const bool isDecimal = KindOf(type) == vkDecimal;
  if (isDecimal && rule.FieldScale >= 0 && rule.FieldScale != field.Scale) return false;
  const bool hasLength = isDecimal || IsTextDataType(type) || IsBytes(type);
  // The rule's length is signed and the field's is not; std::cmp_equal compares them without
  // converting either.
  return !hasLength || rule.FieldLength < 0 || std::cmp_equal(rule.FieldLength, field.Length);
}

// Gives the value as an error message shows it, a moment in the rule's own format where it has
// one.
std::string TextOf(const Variant& value, std::string_view format) {
  const auto* moment = value.Get<TSQLTimeStamp>();
  if (moment && !format.empty()) return FormatSQLTimeStamp(format, *moment, InvariantFormatSettings);
  return AsTypedValue(value).second;
}

// A value as it lies in memory for a converter.
class TNativeValue {
 public:
  // For a blob or a variant memory_ holds the address of the object, as converters expect, and not
  // its content. Strings get their size later, in Put or Await.
  explicit TNativeValue(TDataType type) : type_(type), form_(FormOf(type)), memory_(FixedSize(form_), '\0') {
    if (IsBlobDataType(form_)) blob_ = std::make_shared<TBlob>(form_ == dtWideMemo);
    if (blob_) Keep(blob_.get());
    if (form_ == dtVariant) Keep(&variant_);
  }
  // A copy would carry an address in memory_ that still leads to the variant_ of the first object.
  TNativeValue(const TNativeValue&) = delete;

  // Takes the value, and becomes the source.
  TConvertStatus Put(const Variant& value, TConvertInfo& info) {
    const TConvertStatus status = FixedSize(form_) ? PutFixed(value, info.IgnoreConvertErrors) : PutOther(value);
    // Taken after the value is in place, because filling memory_ may move it. SourceLen counts
    // units: three UTF-16 units are 6 bytes and give 3.
    info.Source = memory_.data();
    info.SourceLen = static_cast<int64_t>(memory_.size() / UnitSize());
    return status;
  }

  // Becomes the destination. A string has room for `length` units and a terminator; a decimal has so many digits.
  void Await(int64_t length, TConvertInfo& info) {
    // For 10 units of UTF-16 this makes 22 bytes, terminator included.
    if (IsString()) memory_.resize((length + 1) * UnitSize());
    info.Dest = memory_.data();
    // Goes in as the room there is; Convert reads it again after the converter has run, as the
    // length of the result.
    info.DestLen = blob_ ? 0 : length;
  }

  // A string ends after so many units.
  Variant Get(int64_t length) const {
    if (blob_) return blob_;
    if (form_ == dtVariant) return variant_;
    if (!IsString()) return GetFixed();
    // Cuts off the terminator and the room that was not used.
    const std::string_view bytes = std::string_view(memory_).substr(0, length * UnitSize());
    if (form_ == dtBytes) return kelvorn::ToBytes(kelvorn::AsBytes(bytes));
    if (form_ == dtWStr) return kelvorn::Utf16ToUtf8(TextAt<char16_t>(bytes.data(), bytes.size() / UnitSize()));
    return bytes.substr(0, form_ == dtGuid ? bytes.find('\0') : bytes.npos);
  }

 private:
  bool IsString() const { return IsTextDataType(form_) || form_ == dtBytes || form_ == dtGuid; }
  size_t UnitSize() const { return form_ == dtWStr ? sizeof(char16_t) : 1; }
  // Copies the bytes of the value itself; given a pointer, it stores the address.
  template <class T>
  TConvertStatus Keep(const T& value) {
    memory_ = kelvorn::AsText(ValueBytes(value));
    return csSuccess;
  }

  TConvertStatus PutOther(const Variant& value) {
    if (form_ == dtVariant)
      variant_ = value;
    else if (blob_)
      blob_->SetAsString(AsTypedValue(value).second);
    else if (form_ == dtWStr)
      memory_ = kelvorn::AsText(WideBytes(kelvorn::Utf8ToUtf16(AsTypedValue(value).second)));
    else
      memory_ = AsTypedValue(value).second;
    return csSuccess;
  }

  // The converters from variants take decimals for doubles, and a date of zeros for 1899-12-30.
  TConvertStatus PutFixed(const Variant& value, bool ignoreErrors) {
    if (const auto decimal = form_ == dtFMTBCD ? value.ToBcd() : std::nullopt) return Keep(*decimal);
    if (form_ == dtBCD && value.Is<TCurrency>()) return Keep(*value.Get<TCurrency>());
    if (form_ == dtSQLTimeStamp && value.Is<TSQLTimeStamp>()) return Keep(*value.Get<TSQLTimeStamp>());
    // Stands behind the direct copy of timestamps: dtSQLTimeStamp can hold a date of zeros, while
    // the other types here refuse it.
    if (IsZeroDate(value)) return csInvalidDateTimeValue;
    // A converter from variants wants the address of a pointer to the variant, hence the extra
    // step.
    const Variant* const source = &value;
    TConvertInfo info{.Source = &source, .Dest = memory_.data(), .IgnoreConvertErrors = ignoreErrors, .Format = {}};
    return FindConverter(dtVariant, form_)->GetDataConverter(info);
  }

  Variant GetFixed() const {
    if (form_ == dtFMTBCD) return Load<TBcd>(memory_.data());
    if (form_ == dtBCD) return Load<TCurrency>(memory_.data());
    if (form_ == dtSQLTimeStamp) return Load<TSQLTimeStamp>(memory_.data());
    if (form_ == dtSQLTimeStampOffset) return Load<TSQLTimeStampOffset>(memory_.data());
    Variant value;
    Variant* dest = &value;
    TConvertInfo info{.Source = memory_.data(), .Dest = &dest, .IgnoreConvertErrors = true, .Format = {}};
    FindConverter(form_, dtVariant)->GetDataConverter(info);
    const auto* const moment = value.Get<TSQLTimeStamp>();
    if (!moment) return value;
    // The form no longer tells the ODBC types from dtDate and dtTime, so the original type is
    // asked. A time with fractions is not given as an ODBC time and goes on to become a TDateTime.
    if (type_ == dtODBCDate) return moment->Date();
    if (type_ == dtODBCTime && !moment->Fractions) return moment->Time();
    return IsValidTimeStamp(*moment) ? TDateTime::OfMSecs(MSecsOfTimeStamp(*moment)) : TDateTime();
  }

  const TDataType type_, form_;
  std::string memory_;
  std::shared_ptr<TBlob> blob_;
  Variant variant_;
};

}  // namespace

std::optional<TFieldMapping> TFieldMapping::Detect(const TMySQLFieldDesc& field, const TFieldContext& context) {
  const TMapRule* const rule = context.GetMapRule(field);
  if (!rule || IsEqualDataTypes(field, *rule)) return std::nullopt;
  // An unsigned MEDIUMINT ends at 16777215, which has the same bits in a signed and an unsigned
  // 32-bit integer, so it can be converted as dtUInt32.
  const TDataType held = field.DBType == dbMediumintUnsigned && field.DataType == dtInt32 ? dtUInt32 : field.DataType;
  const TOnDemandConverter* converter = FindConverter(FormOf(held), FormOf(rule->DataType));
  constexpr TOnDemandConverter kNone{};
  // Two types of the same form can do without a converter. kNone then leaves get_ and put_ null,
  // which tells Convert to do no more than lay the value out in the target type.
  if (!converter && FormOf(held) != FormOf(rule->DataType)) return std::nullopt;
  if (!converter) converter = &kNone;

  TFieldMapping mapping;
  mapping.fieldName_ = field.Name;
  mapping.rule_ = *rule;
  mapping.get_ = converter->GetDataConverter;
  mapping.put_ = converter->PutDataConverter;
  // A LONGBLOB may be announced with 4294967295 bytes; cut to INT32_MAX, the length cannot turn
  // negative, which in a rule means that none is given.
  const auto length = static_cast<int32_t>(std::min<uint32_t>(field.Length, INT32_MAX));
  mapping.held_ = {held, length, field.Scale};
  mapping.mapped_ = {rule->DataType, rule->FieldLength, rule->FieldScale};
  const bool isString = IsTextDataType(rule->DataType) || IsBytes(rule->DataType);
  // The rule's own length goes first, then what the converter calculates, then 20 for strings, and
  // for other types the length of the field.
  if (rule->FieldLength < 0)
    mapping.mapped_.Length = converter->CalcLength ? converter->CalcLength(length)
                             : isString            ? kUsualTextLength
                                                   : length;
  if (rule->FieldScale < 0)
    mapping.mapped_.Scale = converter->CalcScale ? converter->CalcScale(field.Scale) : field.Scale;
  return mapping;
}

Variant TFieldMapping::Convert(const Variant& value, const TSide& from, const TSide& to,
                               TConvertProcedure convert) const {
  if (value.IsNull() || value.IsEmpty()) return value;
  const auto check = [&](TConvertStatus status) {
    // Where the rule ignores errors, the work goes on with whatever the failed step left behind.
    if (status != csSuccess && !rule_.IgnoreErrors)
      throw EDataMappingError(fieldName_, status, TextOf(value, rule_.Format));
  };
  // The lengths of fields count characters, those of converters units.
  if (KindOf(from.Type) == vkText && IsTextDataType(to.Type)) {
    const std::string text = AsTypedValue(value).second;
    const size_t size = kelvorn::BytesOfCharacters(text, to.Length);
    check(size < text.size() ? csStringTruncated : csSuccess);
    return text.substr(0, size);
  }

  TConvertInfo info{.SourceScale = from.Scale,
                    .DestScale = to.Scale,
                    .IgnoreConvertErrors = rule_.IgnoreErrors,
                    .Format = rule_.Format};
  // Without a converter the value is put straight into the target type and read back from the same
  // place.
  TNativeValue source(convert ? from.Type : to.Type), dest(to.Type);
  check(source.Put(value, info));
  if (!convert) return source.Get(info.SourceLen);
  dest.Await(to.Length, info);
  check(convert(info));
  return dest.Get(info.DestLen);
}

}  // namespace rynx
