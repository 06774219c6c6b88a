#include "Data/FieldValue.h"

#include <algorithm>

#include "Base/Encoding.h"
#include "Base/Errors.h"
#include "Base/Text.h"
#include "Data/Blob.h"
#include "Data/DateTimeText.h"
#include "Data/NumberText.h"
#include "Data/ValueKind.h"

namespace rynx {
namespace {

// Empty for a text that has no place in the kind's type.
Variant Read(TValueKind kind, std::string_view text) {
  const auto orEmpty = [](const auto& value) { return value ? Variant(*value) : Variant(); };
  switch (kind) {
    case vkNone:
    case vkGuid:
    case vkVariant:
    case vkText:
      return text;
    case vkBytes:
      return kelvorn::ToBytes(kelvorn::AsBytes(text));
    case vkBool:
    case vkWhole:
      if (const auto number = TextToInt64(text)) return *number;
      return orEmpty(TextToUInt64(text));
    case vkFloat:
      return orEmpty(TextToDouble(text));
    case vkDecimal:
      return orEmpty(TextToBcd(text));
    case vkDate:
    case vkTime:
    case vkTimeStamp:
      break;
  }
  const auto moment = ParseDateTime(text, InvariantFormatSettings);
  if (!moment || (kind == vkTime && moment->Fractions)) return {};
  return kind == vkDate ? Variant(moment->Date()) : kind == vkTime ? Variant(moment->Time()) : Variant(*moment);
}

std::string Write(const Variant& value) {
  if (const auto* truth = value.Get<bool>()) return *truth ? "1" : "0";
  if (const auto* bytes = value.Get<kelvorn::TBytes>()) return std::string(kelvorn::AsText(*bytes));
  if (const auto* blob = value.Get<std::shared_ptr<TBlob>>()) {
    const kelvorn::TByteView bytes = (*blob)->Bytes();
    return (*blob)->IsUnicode() ? kelvorn::Encoding::Unicode.GetString(bytes) : std::string(kelvorn::AsText(bytes));
  }
  if (auto text = value.ToText()) return *text;
  throw kelvorn::Exception("Cannot convert type");
}

}  // namespace

Variant GetFieldAsVariant(const TFieldDesc& field, const TWireValue& value) {
  if (value.IsNull()) return TNull{};
  Variant read = Read(KindOf(field.DataType), value.Text());
  return read.IsEmpty() ? Variant(value.Text()) : read;
}

std::optional<std::string> PutFieldAsVariant(const TFieldDesc& field, const Variant& value) {
  if (value.IsNull() || value.IsEmpty()) return std::nullopt;
  std::string text = Write(value);
  if (KindOf(field.DataType) < vkDecimal) return text;
  if (text.find('e') != text.npos) text = BcdToText(TextToBcd(text).value());  // a large or a very small double
  if (text.find('.') == text.npos) text += '.';
  text.resize(text.find('.') + (field.Scale ? 1 + field.Scale : 0), '0');
  return text;
}

}  // namespace rynx
