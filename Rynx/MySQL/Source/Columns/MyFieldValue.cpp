/*
 * Makes a Variant of the text that the server sends for a value, in the type that the description
 * chose for the field. ReadFieldValue settles NULL, bits, texts and large objects before it goes
 * by the data type, and leaves the remaining types to GetFieldAsVariant. Dates and times are
 * checked for their form first, and a malformed one throws; a date that cannot exist becomes null
 * or a marker, as the options say. CompressedForServer works the other way and prepares a blob for
 * storing.
 */
#include "Columns/MyFieldValue.h"

#include "Base/Errors.h"
#include "Base/Text.h"
#include "Columns/MyRowReader.h"
#include "Data/FieldValue.h"

namespace rynx {
namespace {

using kelvorn::Exception;
using kelvorn::Format;

constexpr uint32_t kNanosecondsPerMSec = 1'000'000;

// Memos are left out: the server's side keeps compressed bytes for dtBlob alone.
bool IsCompressedAtServer(const TMySQLFieldDesc& field, TCompressBlobMode mode) {
  return field.DataType == dtBlob && (mode == cbServer || mode == cbClientServer);
}

std::shared_ptr<TBlob> ReadLargeObject(const TMySQLFieldDesc& field, std::string_view value, TCompressBlobMode mode) {
  const bool isUnicode = field.DataType == dtWideMemo;
  const auto compressed = mode == cbNone ? nullptr : std::make_shared<TCompressedBlob>(isUnicode);
  const std::shared_ptr<TBlob> blob = compressed ? compressed : std::make_shared<TBlob>(isUnicode);
  // These bytes come compressed already, so they are taken as they are stored and not as content.
  if (IsCompressedAtServer(field, mode))
    compressed->SetStored(kelvorn::AsBytes(value));
  else
    blob->SetAsString(value);
  // With cbServer the value is held unpacked here; the other modes keep it compressed in memory.
  if (compressed) compressed->SetCompressed(mode != cbServer);
  blob->EnableRollback();
  return blob;
}

// MariaDB's inet4 and inet6 seem to be CHAR, but unsigned. Their texts have no fixed length.
std::string ReadText(const TMySQLFieldDesc& field, std::string_view value, bool trimFixedChar) {
  if (!field.Fixed || field.IsUnsigned) return std::string(value);
  if (trimFixedChar) return std::string(kelvorn::RightTrimmedString(value));
  // BINARY counts bytes and CHAR counts characters: a CHAR(5) with 3 characters gets 2 blanks,
  // even if they take more bytes. The minimum keeps the subtraction from wrapping when a value is
  // longer than the column.
  const size_t length = field.DBType == dbBinary ? value.size() : kelvorn::CountCharacters(value);
  return std::string(value).append(field.DBLength - std::min<size_t>(length, field.DBLength), ' ');
}

Variant ReadBitField(const TMySQLFieldDesc& field, std::string_view value) {
  const auto bits = static_cast<uint64_t>(ReadBits(value));
  return IsTextDataType(field.DataType) ? Variant(std::to_string(bits)) : Variant(bits);
}

// From YY to YYYYMMDDHHMMSS, or with separators and perhaps a fraction.
TSQLTimeStamp ReadMoment(const TMySQLFieldDesc& field, std::string_view value) {
  const size_t size = value.size();
  // A plain date has 10 characters and passes as an even length. 19 is a full moment, and 21 to 26
  // add a point and 1 to 6 digits; 20 would be a point with nothing behind it and is refused.
  if (!((size >= 2 && size <= 14 && size % 2 == 0) || size == 19 || (size >= 21 && size <= 26)))
    throw Exception(Format("Invalid FIELD_TYPE_TIMESTAMP Field.Length (%d)", field.Length));
  return ReadTimeStamp(value);
}

TSQLTimeStamp ReadSpan(const TMySQLFieldDesc& field, std::string_view value) {
  constexpr size_t kMostHourDigits = 4;
  // The sign is skipped, so "-838:59:59" has its colon at 3 and passes. Without any colon find
  // gives npos, which is above the limit too.
  if (value.substr(value.starts_with('-')).find(':') > kMostHourDigits)
    throw Exception(Format("Wrong time format at field %s", field.Name));
  return ReadTimeWithFraction(value);
}

std::optional<TDateTime> ReadDays(const TMySQLFieldDesc& field, std::string_view value) {
  if (field.DBType != dbTime) {
    const TSQLTimeStamp moment = ReadMoment(field, value);
    return TryMakeDateTime(moment.Date(), moment.Time(), moment.Fractions / kNanosecondsPerMSec);
  }
  const TSQLTimeStamp span = ReadSpan(field, value);
  const double msecs =
      ((span.Hour * 60. + span.Minute) * 60 + span.Second) * 1000 + span.Fractions / kNanosecondsPerMSec;
  // The sign comes from the text, as the hour of "-00:30:00" is 0 and cannot carry it. "-12:00:00"
  // is 43200000 milliseconds and gives -0.5 days.
  return TDateTime{(value.starts_with('-') ? -msecs : msecs) / kMSecsPerDay};
}

Variant ReadDateTime(const TMySQLFieldDesc& field, std::string_view value, const TReadOptions& options) {
  const std::optional<TDateTime> days = ReadDays(field, value);
  // ReadDays gives nothing where the parts make no valid date, as with zeros.
  if (!days) return ZeroDateAsDays(options);
  return days->Days == 0 && options.NullForZeroDelphiDate ? Variant(TNull()) : Variant(*days);
}

}  // namespace

Variant ReadFieldValue(const TMySQLFieldDesc& field, TWireValue value, const TReadOptions& options) {
  if (value.IsNull()) return TNull();
  const std::string_view text = value.Text();
  // Must come before the test for text: the value of a BIT is raw bytes and not digits, even where
  // the field is held as text.
  if (field.DBType == dbBit) return ReadBitField(field, text);
  if (IsTextDataType(field.DataType)) return ReadText(field, text, options.TrimFixedChar);
  if (IsBlobDataType(field.DataType)) return ReadLargeObject(field, text, options.CompressBlob);
  switch (field.DataType) {
    case dtBool:
      return ReadInteger(text) != 0;
    case dtSingle:
    case dtFloat:
      return ReadFloat(text);
    case dtDate:
    case dtTime:
    case dtDateTime:
      return ReadDateTime(field, text, options);
    case dtSQLTimeStamp:
      return ReadMoment(field, text);
    case dtODBCDate:
      return ReadDate(text);
    case dtODBCTime: {
      const TSQLTimeStamp span = ReadSpan(field, text);
      // An ODBC time has no place for a sign or a fraction, so such a value stays text instead of
      // losing them.
      return text.starts_with('-') || span.Fractions ? Variant(text) : Variant(span.Time());
    }
    default:
      return GetFieldAsVariant(field, value);
  }
}

bool IsZeroDate(const Variant& value) {
  // Any impossible date counts, not just one of zeros. Values of other types are not dates here
  // and give false.
  if (const auto* date = value.Get<TODBCDate>()) return !IsValidDate(*date);
  const auto* moment = value.Get<TSQLTimeStamp>();
  return moment && !IsValidDate(moment->Date());
}

Variant ZeroDateAsDays(const TReadOptions& options) {
  return options.NullForZeroDate ? Variant(TNull()) : Variant(*TryMakeDate(kZeroDateMarker));
}

Variant CompressedForServer(const TMySQLFieldDesc& field, Variant value, TCompressBlobMode mode) {
  const auto bytes = IsCompressedAtServer(field, mode) ? PutFieldAsVariant(field, value) : std::nullopt;
  // Fields that the server does not hold compressed, and values that give no bytes, go back
  // unchanged.
  if (!bytes) return value;
  TCompressedBlob blob;
  blob.SetAsString(*bytes);
  // Compression comes after the content is set; Stored then gives the form that ReadLargeObject
  // takes in with SetStored.
  blob.SetCompressed(true);
  return kelvorn::ToBytes(blob.Stored());
}

}  // namespace rynx
