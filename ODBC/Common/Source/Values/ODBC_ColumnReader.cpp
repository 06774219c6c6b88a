/*
 * Brings a column value from the wire into an application's buffer in the C type asked for. The
 * constructor settles the way once: a direct function found by FindDirect, or else a converter
 * that Convert runs on what source_ makes of the value. Where fixed_ is set, Read and ReadPiece
 * both call it; otherwise the result is text or bytes, and ReadVariable copies short values itself
 * and leaves the rest to ReadPiece. The reader keeps pointers to the format settings and, through
 * source_, to the field, so both must outlive it.
 */
#include "Values/ODBC_ColumnReader.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "Base/Bytes.h"
#include "Base/Text.h"
#include "Columns/MyRowReader.h"
#include "Convert/ConvertNumber.h"
#include "Values/ODBC_Converters.h"
#include "Values/ODBC_TypeMap.h"

namespace odbc {

using kelvorn::Store;
using namespace rynx;

TDataType VisibleType(const TMySQLFieldDesc& field) {
  return field.DBType == dbBit ? dtUInt64 : field.DataType;
}

SQLSMALLINT WithSignOf(TDataType type, SQLSMALLINT cType) {
  // Relies on the unsigned types standing together in TDataType. The constructor passes dtInt64,
  // so there SQL_C_LONG becomes SQL_C_SLONG.
  const bool isUnsigned = type >= dtUInt8 && type <= dtUInt64;
  switch (cType) {
    case SQL_C_TINYINT:
      return isUnsigned ? SQL_C_UTINYINT : SQL_C_STINYINT;
    case SQL_C_SHORT:
      return isUnsigned ? SQL_C_USHORT : SQL_C_SSHORT;
    case SQL_C_LONG:
      return isUnsigned ? SQL_C_ULONG : SQL_C_SLONG;
    // ODBC has no C type for 64-bit integers that leaves the sign open, so the code of the SQL
    // type stands in that place.
    case SQL_BIGINT:
      return isUnsigned ? SQL_C_UBIGINT : SQL_C_SBIGINT;
    default:
      return cType;
  }
}

TSQLState StateOf(rynx::TConvertStatus status) {
  using namespace rynx;
  switch (status) {
    case csSuccess:
      return ssSuccess;
    case csBinaryTruncated:
    case csStringTruncated:
      return ss01004;
    case csDataTruncated:
    case csFractionTruncated:
      return ss01S07;
    case csInvalidBinaryValue:
    case csInvalidBlobValue:
    case csInvalidDataMapping:
      return ss07006;
    case csInvalidValueScale:
    case csValueOverflow:
    case csValueOutOfRange:
      return ss22003;
    // A status without a case of its own, also one added later, ends up here.
    default:
      return ss22018;
  }
}

// The ways from a column's values to a C type.
struct TColumnReaders {
  // Values of a fixed size, straight into the buffer.

  template <class T, auto Read>
  static TConvertStatus Same(TColumnReader&, const TWireValue& value, void* to) {
    // Read is a template argument, so each pair of type and parser becomes a plain function that
    // fits TReadFixed.
    Store<T>(to, Read(value.Text()));
    return csSuccess;
  }

  static TConvertStatus Single(TColumnReader&, const TWireValue& value, void* to) {
    const float number = ReadSingle(value.Text());
    // Refused before the store, so the buffer keeps what it held.
    if (std::isinf(number)) return csValueOutOfRange;
    Store<float>(to, number);
    return csSuccess;
  }

  // A span of time, for whose sign there is no place.
  static TConvertStatus TimeWithFraction(TColumnReader&, const TWireValue& value, void* to) {
    Store<TSQLTimeStamp>(to, ReadTimeWithFraction(value.Text()));
    // For -10:30:00 the time is stored all the same, and the status tells of the lost sign:
    // StateOf makes it 01S07.
    return value.Text().starts_with('-') ? csDataTruncated : csSuccess;
  }
  static TConvertStatus Time(TColumnReader& reader, const TWireValue& value, void* to) {
    TSQLTimeStamp time;
    const TConvertStatus status = TimeWithFraction(reader, value, &time);
    Store<TODBCTime>(to, time.Time());
    // A lost fraction takes precedence over a lost sign. StateOf reports both as 01S07.
    return time.Fractions ? csFractionTruncated : status;
  }

  template <class T, bool IsUnsigned, auto Read>
  static TConvertStatus Whole(TColumnReader&, const TWireValue& value, void* to) {
    const int64_t number = Read(value.Text());
    // Both kinds of number travel in an int64_t. The bits of 18446744073709551615 are those of -1,
    // so an unsigned column is cast back before the check: the value then fits uint64_t but not
    // int64_t.
    const bool fits = IsUnsigned ? std::in_range<T>(static_cast<uint64_t>(number)) : std::in_range<T>(number);
    if (!fits) return csValueOutOfRange;
    Store<T>(to, static_cast<T>(number));
    return csSuccess;
  }

  template <class T>
  static auto WholeOf(const TMySQLFieldDesc& field) {
    // BIT comes first because its bytes are not digits and need ReadBits, whatever IsUnsigned
    // says.
    if (field.DBType == dbBit) return &Whole<T, true, ReadBits>;
    return field.IsUnsigned ? &Whole<T, true, ReadInteger> : &Whole<T, false, ReadInteger>;
  }

  // Returns null where there is no direct way; the constructor then looks for a converter.
  static TColumnReader::TReadFixed FindDirect(const TMySQLFieldDesc& field, SQLSMALLINT cType) {
    if (IsInteger(field.DataType)) {
      switch (cType) {
        case SQL_C_STINYINT:
          return WholeOf<int8_t>(field);
        case SQL_C_UTINYINT:
          return WholeOf<uint8_t>(field);
        case SQL_C_SSHORT:
          return WholeOf<int16_t>(field);
        case SQL_C_USHORT:
          return WholeOf<uint16_t>(field);
        case SQL_C_SLONG:
          return WholeOf<int32_t>(field);
        case SQL_C_ULONG:
          return WholeOf<uint32_t>(field);
        case SQL_C_SBIGINT:
          return WholeOf<int64_t>(field);
        case SQL_C_UBIGINT:
          return WholeOf<uint64_t>(field);
      }
    }
    // BIT is left out because ReadFloat parses digits. Such a column reaches a floating type
    // through source_, which decodes it to dtUInt64, and then Converted.
    const bool isNumber = field.DBType != dbBit && (IsInteger(field.DataType) || field.DBType == dbDecimal ||
                                                    field.DataType == dtSingle || field.DataType == dtFloat);
    if (isNumber && cType == SQL_C_DOUBLE) return &Same<double, ReadFloat>;
    if (isNumber && cType == SQL_C_FLOAT) return &Single;
    // Dates, times and timestamps each have two codes, one from ODBC 2 and one from ODBC 3. Both
    // are accepted.
    const bool isTimeStamp = cType == SQL_C_TYPE_TIMESTAMP || cType == SQL_C_TIMESTAMP;
    if (field.DataType == dtODBCDate && (cType == SQL_C_TYPE_DATE || cType == SQL_C_DATE))
      return &Same<TODBCDate, ReadDate>;
    if (field.DataType == dtODBCTime && (cType == SQL_C_TYPE_TIME || cType == SQL_C_TIME)) return &Time;
    if (field.DataType == dtODBCTime && isTimeStamp) return &TimeWithFraction;
    if ((field.DataType == dtSQLTimeStamp || field.DataType == dtODBCDate) && isTimeStamp)
      return &Same<TSQLTimeStamp, ReadTimeStamp>;
    return nullptr;
  }

  // Values of a fixed size for which there is no direct way.
  static TConvertStatus Converted(TColumnReader& reader, const TWireValue& value, void* to) {
    constexpr SQLSMALLINT kMostDigits = 38;
    TConvertInfo info;
    info.Dest = to;
    // For a fixed size, DestLen carries the precision in digits, not the room in the buffer as in
    // ReadPiece. Without a precision from the application all 38 digits are allowed.
    info.DestLen = reader.precision_ > 0 ? reader.precision_ : kMostDigits;
    info.DestScale = reader.scale_;
    return reader.Convert(reader.source_.Value(value), info);
  }

  // Converters to text that differ from the registered ones; null for the columns that have none. Numbers and moments
  // may only lose digits of their fraction: cut anywhere else, the text would read as another value. Bytes of any
  // length keep the zeros at their end.
  template <TDataType Dest>
  static TConvertProcedure FindTextConverter(const TMySQLFieldDesc& field, const TFormatSettings& formats) {
    if (IsNumber(field.DataType) || field.DBType == dbDecimal)
      return
          [](TConvertInfo& info) { return PutNumberText(Dest, info, ReadSource<dtAStr>(info), csStringTruncated); };
    const bool isTime = field.DataType == dtSQLTimeStamp || field.DataType == dtODBCTime;
    // AM or PM may stand at the end, so no cut is harmless: 01:30:00 PM cut to eight characters
    // would read as a time in the morning.
    if (isTime && formats.HalfOfDaySize())
      return [](TConvertInfo& info) { return PutText(Dest, info, ReadSource<dtAStr>(info), csValueOverflow); };
    if (field.DataType == dtSQLTimeStamp)
      return [](TConvertInfo& info) {
        constexpr int64_t kUpToSeconds = 19;
        // Date and time up to the seconds take 19 characters. Room for 22 keeps two digits of the
        // fraction and counts as truncation; room for 10 would lose the time and counts as
        // overflow. The offset is added because earlier pieces may have delivered part of the
        // text.
        const bool isWhole = info.SourceOffset + info.DestLen >= kUpToSeconds;
        return PutText(Dest, info, ReadSource<dtAStr>(info), isWhole ? csStringTruncated : csValueOverflow);
      };
    if (field.DataType == dtVarBytes || field.DataType == dtBlob)
      return [](TConvertInfo& info) { return PutRaw(Dest, info, ReadSource<dtBytes>(info), csStringTruncated); };
    return nullptr;
  }

  // The structure of ODBC, from the server's text.
  static TConvertStatus TimeBytes(TConvertInfo& info) {
    const std::string_view text = ReadSource<dtAStr>(info);
    const TSQLTimeStamp time = ReadTimeWithFraction(text);
    const TConvertStatus status = PutRaw(dtBytes, info, ValueBytes(time.Time()));
    // A failure of PutRaw goes first. Only a complete structure is reported as having lost its
    // fraction or sign.
    return status == csSuccess && (time.Fractions || text.starts_with('-')) ? csDataTruncated : status;
  }
};

TColumnReader::TColumnReader(const TMySQLFieldDesc& field, SQLSMALLINT cType, SQLSMALLINT precision,
                             SQLSMALLINT scale, const TFormatSettings& formats)
    : cType_(cType == SQL_C_DEFAULT ? ConvertInternalTypeToCType(VisibleType(field)) : WithSignOf(dtInt64, cType)),
      precision_(precision),
      scale_(scale),
      formats_(&formats) {
  fixedSize_ = GetDefBufferSize(cType_);
  fixed_ = TColumnReaders::FindDirect(field, cType_);
  // A direct way parses the wire value itself, so source_ and convert_ stay unset.
  if (fixed_) return;

  const TDataType dest = ConvertCTypeToInternalType(cType_).value_or(dtUnknown);
  // Leaves before source_ is set up: a default source hands on the server's text, which TimeBytes
  // parses.
  if (dest == dtBytes && field.DataType == dtODBCTime) {
    convert_ = &TColumnReaders::TimeBytes;
    return;
  }
  source_ = TColumnSource(field, dest, formats);
  if (dest == dtAStr) convert_ = TColumnReaders::FindTextConverter<dtAStr>(field, formats);
  if (dest == dtWStr) convert_ = TColumnReaders::FindTextConverter<dtWStr>(field, formats);
  if (!convert_) {
    const TOnDemandConverter* const converter = Converters().DetectOnDemandConverter(source_.Type(), dest);
    // Both fixed_ and convert_ are null now, which CanRead reports as false.
    if (!converter) return;
    convert_ = converter->GetDataConverter;
  }
  // Wraps the converter, so that callers see one kind of function for all fixed sizes.
  if (fixedSize_) fixed_ = &TColumnReaders::Converted;
  // Only ReadVariable looks at this, so it has no effect where fixed_ is set. With another decimal
  // separator, text has to pass through the converter.
  isCopied_ = dest == dtBytes || (source_.Type() == dtAStr && formats.DecimalSeparator == ".");
}

// Fills in the source's half of `info`; the caller has set the destination. `source` may point
// into source_, so it must be used before the next value is read.
TConvertStatus TColumnReader::Convert(std::string_view source, TConvertInfo& info) {
  info.Source = source.data();
  info.SourceLen = static_cast<int64_t>(source.size());
  info.IgnoreConvertErrors = true;
  info.FormatSettingsPtr = formats_;
  return convert_(info);
}

TConvertStatus TColumnReader::ReadPiece(const TWireValue& value, void* buffer, SQLLEN capacity, TPieces& pieces,
                                        SQLLEN& length) {
  // A fixed value is delivered whole by each call, and `pieces` stays as it is.
  if (fixed_) return Read(value, buffer, capacity, length);
  const int64_t unit = cType_ == SQL_C_WCHAR ? sizeof(char16_t) : 1;
  // Counted in units, less one for the terminator of a text: 10 bytes for SQL_C_WCHAR give 4
  // characters and a zero. A buffer too small even for the terminator gives -1.
  const int64_t room = capacity / unit - (cType_ == SQL_C_BINARY ? 0 : 1);
  TConvertInfo info;
  info.SourceOffset = pieces.Delivered;
  info.Pieces = &pieces.Text;
  info.Dest = buffer;
  info.DestLen = room;
  const TConvertStatus status = Convert(source_.Value(value), info);
  // The converter has replaced the source's size with the length of the result in units, which
  // becomes bytes here.
  length = info.SourceLen * unit;
  if (room < 0) return csStringTruncated;  // a question for the length only
  // Moves on only when a piece was cut. After the last piece Delivered stays, so the end shows in
  // the status alone.
  if (status == csStringTruncated || status == csBinaryTruncated) pieces.Delivered += room;
  return status;
}

void TColumnReader::Terminate(void* buffer, SQLLEN capacity) const {
  // Bytes have no terminator, yet for NULL they get a single zero. A buffer without room for it is
  // left untouched.
  const SQLLEN size = cType_ == SQL_C_BINARY ? 1 : TerminatorSize();
  if (capacity >= size) std::memset(buffer, 0, size);
}

TConvertStatus TColumnReader::ReadVariable(const TWireValue& value, void* buffer, SQLLEN capacity, SQLLEN& length) {
  const bool isWide = cType_ == SQL_C_WCHAR;
  const std::string_view source = source_.Value(value);
  // UTF-16 never needs more units than UTF-8 has bytes, so the source's size is an upper limit.
  // With a capacity of 10, wide text of up to 4 bytes passes: at most 4 units and the zero.
  // Anything longer takes the converter, which can cut it.
  if (!isCopied_ || source.size() >= static_cast<size_t>(isWide ? capacity / 2 : capacity)) {
    // A fresh TPieces starts at the beginning and is dropped afterwards, as Read delivers no
    // second piece.
    TPieces whole;
    return ReadPiece(value, buffer, capacity, whole, length);
  }
  // There is room whatever the text becomes.
  auto* const to = static_cast<char*>(buffer);
  if (isWide) {
    // The length is in bytes and leaves out the terminator.
    length = static_cast<SQLLEN>(kelvorn::Utf8ToUtf16(source, to, source.size()).Written * sizeof(char16_t));
    Store<char16_t>(to + length, 0);
  } else {
    length = static_cast<SQLLEN>(source.size());
    std::memcpy(to, source.data(), source.size());
    if (cType_ == SQL_C_CHAR) to[length] = '\0';
  }
  return csSuccess;
}

}  // namespace odbc
