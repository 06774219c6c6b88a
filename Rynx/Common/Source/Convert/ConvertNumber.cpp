#include "Convert/ConvertNumber.h"

namespace rynx {

TConvertStatus PutNumberText(TDataType dest, TConvertInfo& info, std::string_view text, TConvertStatus cutFraction) {
  const size_t point = text.find('.');
  const bool hasPoint = point != text.npos;
  // What must arrive for the number to keep its size.
  const size_t whole = hasPoint && text.find('E') == text.npos ? point : text.size();
  const TConvertStatus cut = static_cast<int64_t>(whole) <= EndOfRoom(info) ? cutFraction : csValueOverflow;

  const std::string_view separator = info.FormatSettingsPtr->DecimalSeparator;
  if (!hasPoint || separator == ".") return PutText(dest, info, text, cut);
  return PutText(dest, info, std::string(text).replace(point, 1, separator), cut);
}

TConvertStatus PutDecimalText(TDataType dest, TConvertInfo& info, std::string text) {
  if (info.SourceScale > 0) {
    if (text.find('.') == text.npos) text += '.';
    const size_t size = text.find('.') + 1 + static_cast<size_t>(info.SourceScale);
    if (text.size() < size) text.resize(size, '0');
  }
  return PutNumberText(dest, info, text);
}

}  // namespace rynx
