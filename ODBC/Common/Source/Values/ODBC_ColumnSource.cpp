#include "Values/ODBC_ColumnSource.h"

#include <algorithm>

#include "Base/Text.h"
#include "Columns/MyRowReader.h"
#include "Convert/Numbers.h"
#include "Convert/Source.h"
#include "Convert/Store.h"
#include "Data/DateTimeText.h"
#include "Data/Numeric.h"

namespace odbc {

using namespace rynx;

struct TColumnValues {
  using TRead = TColumnSource::TRead;

  // Values in the types that hold them.

  template <class T>
  static std::string_view Memory(const T& value, TColumnSource& source) {
    return source.made_.assign(kelvorn::AsText(ValueBytes(value)));
  }
  template <class T, auto Read>
  static std::string_view Decode(std::string_view value, TColumnSource& source) {
    return Memory(static_cast<T>(Read(value)), source);
  }
  static std::string_view DecodeDecimal(std::string_view value, TColumnSource& source) {
    TNumeric number;
    NumericParseText(value, static_cast<int>(source.field_->Length), source.field_->Scale, number);
    return Memory(number, source);
  }

  struct TDecoder {
    TDataType Type;
    TRead Read;
  };
  static constexpr TDecoder kDecoders[] = {
      {dtInt8, &Decode<int8_t, ReadInteger>},
      {dtInt16, &Decode<int16_t, ReadInteger>},
      {dtInt32, &Decode<int32_t, ReadInteger>},
      {dtInt64, &Decode<int64_t, ReadInteger>},
      {dtUInt8, &Decode<uint8_t, ReadInteger>},
      {dtUInt16, &Decode<uint16_t, ReadInteger>},
      {dtUInt32, &Decode<uint32_t, ReadInteger>},
      {dtUInt64, &Decode<uint64_t, ReadInteger>},
      {dtSingle, &Decode<float, ReadSingle>},
      {dtFloat, &Decode<double, ReadFloat>},
      {dtDecimal, &DecodeDecimal},
      {dtODBCDate, &Decode<TODBCDate, ReadDate>},
      {dtODBCTime, &Decode<TODBCTime, ReadTime>},
      {dtSQLTimeStamp, &Decode<TSQLTimeStamp, ReadTimeStamp>},
  };

  // Texts that are not as the server sends them.

  // The server leaves out the blanks that fill up a CHAR column.
  static std::string_view Pad(std::string_view value, TColumnSource& source) {
    const size_t characters = kelvorn::CountCharacters(value);
    if (characters >= source.field_->Length) return value;
    return source.made_.assign(value).append(source.field_->Length - characters, ' ');
  }

  // ZEROFILL is only a way to show a number.
  static std::string_view DropZeroFill(std::string_view value, TColumnSource&) {
    while (value.size() > 1 && value[0] == '0' && kelvorn::IsDigit(value[1])) value.remove_prefix(1);
    return value;
  }

  static std::string_view BitOfBlob(std::string_view value, TColumnSource&) {
    return value.empty() ? std::string_view("\0", 1) : value;
  }

  static std::string_view ShowBits(std::string_view value, TColumnSource& source) {
    return source.made_ = std::to_string(static_cast<uint64_t>(ReadBits(value)));
  }

  // With 15 digits, in the notation of all our numbers.
  static std::string_view ShowSingle(std::string_view value, TColumnSource& source) {
    return Show(ReadSingle(value), source);
  }
  static std::string_view ShowFloat(std::string_view value, TColumnSource& source) {
    return IsShownAsSent(value) ? value : Show(ReadFloat(value), source);
  }
  static std::string_view Show(double number, TColumnSource& source) {
    TNumberBuffer buffer;
    return source.made_ = WriteNumber(number, buffer);
  }
  // True for most numbers that people write.
  static bool IsShownAsSent(std::string_view value) {
    const size_t point = value.find('.');
    const bool isShortest = point == value.npos ? value != "-0" : value.back() != '0';
    return value.size() <= 15 && isShortest && value.find("0.000") == value.npos && value.find('e') == value.npos;
  }

  // A span of time that is no time of day has only the form that the server gives it.
  static std::string_view ShowRegionalDate(std::string_view value, TColumnSource& source) {
    const TDataType type = source.field_->DataType;
    const TSQLTimeStamp moment = type == dtODBCTime ? ReadTimeWithFraction(value) : ReadTimeStamp(value);
    if (value.starts_with('-') || moment.Hour > 23) return value;
    const std::string_view format = type == dtODBCDate ? "ddddd" : type == dtODBCTime ? "tt" : "ddddd tt";
    source.made_ = FormatSQLTimeStamp(format, moment, *source.formats_);
    const size_t seconds = source.made_.find_last_of("0123456789") + 1;  // AM or PM may follow
    return source.made_.insert(seconds, value.substr(std::min(value.find('.'), value.size())));
  }

  static TRead FindText(const TMySQLFieldDesc& field, const TFormatSettings& formats) {
    // MariaDB's inet4 and inet6 seem to be CHAR, but unsigned. Their texts have no fixed length.
    constexpr uint32_t kLongestChar = 255;  // whatever a column claims
    if (field.Fixed && field.DBType == dbChar && !field.IsUnsigned)
      return field.Length <= kLongestChar ? &Pad : nullptr;
    if (field.DBType == dbBit) return &ShowBits;
    if (field.IsUnsigned && (IsInteger(field.DataType) || field.DataType == dtDecimal)) return &DropZeroFill;
    switch (field.DataType) {
      case dtSingle:
        return &ShowSingle;
      case dtFloat:
        return &ShowFloat;
      case dtODBCDate:
      case dtODBCTime:
      case dtSQLTimeStamp:
        return formats.HasInvariantDates ? nullptr : &ShowRegionalDate;
      default:
        return nullptr;
    }
  }
};

TColumnSource::TColumnSource(const TMySQLFieldDesc& field, TDataType dest, const TFormatSettings& formats)
    : field_(&field), formats_(&formats) {
  const TDataType type = field.DataType;
  if (IsBytes(type) || type == dtBlob) {
    // As text, only bytes of a fixed length lose the zeros at their end.
    if (dest != dtAStr || type == dtBytes) type_ = dtBytes;
    if (dest == dtBit && type == dtBlob) read_ = &TColumnValues::BitOfBlob;
  } else if (IsTextDataType(dest) || IsTextDataType(type) || IsMemo(type)) {
    read_ = TColumnValues::FindText(field, formats);
  } else if (field.DBType == dbBit) {
    type_ = dtUInt64;
    read_ = &TColumnValues::Decode<uint64_t, ReadBits>;
  } else {
    // The converters to numbers read a decimal's text as well as its value.
    if (type == dtDecimal && (IsNumber(dest) || dest == dtNumeric)) return;
    const auto decoder = std::ranges::find(TColumnValues::kDecoders, type, &TColumnValues::TDecoder::Type);
    if (decoder == std::end(TColumnValues::kDecoders)) return;
    type_ = type;
    read_ = decoder->Read;
  }
}

}  // namespace odbc
