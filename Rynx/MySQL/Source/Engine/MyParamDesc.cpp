/*
 * Turns a variant into the value of a statement's parameter and back. SetValue visits the variant
 * with TSetter, which picks the form by the kind of the column. The characters of texts, bytes and
 * decimals go to text_, while value_ only records which of these it is; GetValue joins the two
 * again. With an encryptor the value is first written as a blob field, and what the encryptor
 * answers goes through the same setter.
 */
#include "Engine/MyParamDesc.h"

#include <cmath>

#include "Base/Errors.h"
#include "Data/Blob.h"
#include "Data/Encryption.h"
#include "Data/FieldValue.h"
#include "Data/NumberText.h"
#include "Data/ValueKind.h"

namespace rynx {
namespace {

// Of any number of hours, and perhaps negative: -1:02:03.500
std::string SpanText(TDateTime span) {
  constexpr double kMostDays = 1e6;
  // Written as a negation so that NaN is refused too. Below the limit the milliseconds stay under
  // 8.64e13, far within int64_t.
  if (!(std::abs(span.Days) < kMostDays)) throw kelvorn::EConvertError();
  // Rounded to milliseconds before it is split, so that a carry reaches the seconds, minutes and
  // hours. 3723500 gives 3723 seconds, thus 1:02:03 and a rest of 500.
  const int64_t msecs = std::llround(std::abs(span.Days) * kMSecsPerDay), seconds = msecs / 1000;
  // A negative span that rounds to nothing gets no sign, so "-0:00:00" never comes out.
  const char* const sign = span.Days < 0 && msecs > 0 ? "-" : "";
  const std::string whole = kelvorn::Format("%s%d:%.2d:%.2d", sign, seconds / 3600, seconds / 60 % 60, seconds % 60);
  return msecs % 1000 == 0 ? whole : kelvorn::Format("%s.%.3d", whole, msecs % 1000);
}

// For a time, what is held of a TDateTime is a number of hours, and no longer shows it.
bool IsZeroDateMarker(const Variant& given, const TParamValue& value) {
  constexpr TSQLTimeStamp kMarker = {kZeroDateMarker.Year, kZeroDateMarker.Month, kZeroDateMarker.Day, 0, 0, 0, 0};
  if (given.Get<TDateTime>() && given.ToSQLTimeStamp() == kMarker) return true;
  if (const auto* date = std::get_if<TODBCDate>(&value)) return *date == kZeroDateMarker;
  const auto* moment = std::get_if<TSQLTimeStamp>(&value);
  return moment && *moment == kMarker;
}

}  // namespace

// Lives for one SetValue call. Conversions that can fail run before Param is written, which is how
// an error leaves the old value in place.
struct TParamDesc::TSetter {
  TParamDesc& Param;
  const Variant& Value;

  void operator()(std::monostate) const { Param.Clear(); }
  void operator()(TNull) const { Param.Clear(); }
  void operator()(bool truth) const { Param.value_ = int64_t{truth}; }
  void operator()(int64_t number) const { SetNumber(number); }
  void operator()(uint64_t number) const { SetNumber(number); }
  void operator()(double number) const {
    // SQL has no literal for infinity or NaN.
    if (!std::isfinite(number)) throw kelvorn::EConvertError();
    SetNumber(number);
  }
  // The argument only selects the overload: SetNumber takes the digits from Value, so they don't
  // pass through a double.
  void operator()(TCurrency) const { SetNumber(TDecimalValue()); }
  void operator()(const TBcd&) const { SetNumber(TDecimalValue()); }

  void operator()(const TODBCDate& date) const { Param.value_ = date; }
  void operator()(const TODBCTime& time) const { Param.value_ = time; }
  void operator()(const TSQLTimeStamp& moment) const {
    // A date column drops the time of day: 2024-05-17 13:45 is held as 2024-05-17.
    Param.value_ = Kind() == vkDate ? TParamValue(moment.Date()) : moment;
  }
  void operator()(TDateTime moment) const {
    // For a time column the days are a span, not a moment: 1.5 becomes 36:00:00.
    if (Kind() == vkTime) return Keep<TTextValue>(SpanText(moment));
    const auto parts = Value.ToSQLTimeStamp();
    if (!parts) throw kelvorn::EConvertError();
    (*this)(*parts);
  }

  // A BIT column would take the characters of a number for its bits.
  void operator()(std::string_view text) const {
    const TValueKind kind = Kind();
    if (kind == vkBool)
      if (const auto truth = TextToBool(text)) return (*this)(*truth);
    if (kind == vkWhole) {
      // The signed reading goes first; the unsigned one is for numbers above 9223372036854775807.
      // A text that neither can read is kept as text below.
      if (const auto number = TextToInt64(text)) return (*this)(*number);
      if (const auto number = TextToUInt64(text)) return (*this)(*number);
    }
    kind == vkBytes ? Keep<TBytesValue>(text) : Keep<TTextValue>(text);
  }
  void operator()(const std::string& text) const { (*this)(std::string_view(text)); }
  void operator()(const std::u16string&) const { (*this)(AsTypedValue(Value).second); }
  void operator()(const kelvorn::TBytes& bytes) const { Keep<TBytesValue>(kelvorn::AsText(bytes)); }
  void operator()(const std::shared_ptr<TBlob>& blob) const {
    blob && !blob->IsNull() ? (*this)(blob->AsString()) : Param.Clear();
  }
  void operator()(const std::vector<Variant>&) const { throw kelvorn::EConvertError(); }

  // A column of texts or bytes that is compared with the number 7 also finds '07'.
  void SetNumber(const TParamValue& number) const {
    // Without a known type a number stays a number, whatever kind KindOf would give.
    const bool isForText = Param.dataType_ != dtUnknown && (Kind() == vkText || Kind() == vkBytes);
    // Decimals need text_ as well, since value_ holds none of their digits. For other numbers
    // text_ may keep old characters, which GetValue then does not read.
    if (isForText || std::holds_alternative<TDecimalValue>(number)) Param.text_ = AsTypedValue(Value).second;
    Param.value_ = isForText ? TTextValue() : number;
  }

  TValueKind Kind() const { return KindOf(Param.dataType_); }
  template <class TKind>
  void Keep(std::string_view text) const {
    Param.text_ = text;
    Param.value_ = TKind();
  }
};

void TParamDesc::SetValue(const Variant& value) {
  const TSetter setter{*this, value};
  if (!encryptor_) {
    std::visit(setter, value.Value());
    // Has to follow the visit, because it also looks at the form in which the value is now held.
    if (IsZeroDateMarker(value, value_)) value_ = TSQLTimeStamp{};
    return;
  }
  // NULL comes back as nothing here and is cleared, without a call of the encryptor.
  const auto plain = PutFieldAsVariant({.Name = {}, .ActualName = {}, .DataType = dtBlob}, value);
  plain ? setter(encryptor_->EncryptValue(*plain, dataType_)) : Clear();
}

TParamValue TParamDesc::GetValue() const {
  // The characters are attached at each call and lie in text_, not in value_.
  if (std::holds_alternative<TTextValue>(value_)) return TTextValue{text_};
  if (std::holds_alternative<TBytesValue>(value_)) return TBytesValue{text_};
  if (std::holds_alternative<TDecimalValue>(value_)) return TDecimalValue{text_};
  return value_;
}

Variant AsVariant(const TParamValue& value) {
  return std::visit(
      []<class T>(const T& held) -> Variant {
        // Bytes become TBytes, which keeps them apart from texts. A decimal goes on as its digits,
        // so no precision is lost.
        if constexpr (std::is_same_v<T, std::monostate>)
          return TNull();
        else if constexpr (std::is_same_v<T, TTextValue>)
          return held.Text;
        else if constexpr (std::is_same_v<T, TDecimalValue>)
          return held.Digits;
        else if constexpr (std::is_same_v<T, TBytesValue>)
          return kelvorn::ToBytes(kelvorn::AsBytes(held.Bytes));
        else
          return held;
      },
      value);
}

}  // namespace rynx
