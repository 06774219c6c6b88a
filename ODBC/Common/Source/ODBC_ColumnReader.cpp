/*
 * Converts the wire values of one result column to the C type that the application asked for. The
 * constructor settles that type and picks the conversion function, so the choice is not repeated
 * for each row. Types of fixed size then take one call, while text and bytes go through ReadPiece,
 * whose TPieces remembers between calls how far a value has been handed out. A reader keeps
 * pointers to the field and the formats, so both must outlive it. Its scratch text is shared by
 * successive reads.
 */
#include "ODBC_ColumnReader.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "Base/Bytes.h"
#include "Base/Text.h"
#include "Engine/MyRowReader.h"
#include "ODBC_TypeMap.h"

namespace odbc {

using kelvorn::Load;
using kelvorn::Store;
using namespace rynx;

namespace {

constexpr size_t kWide = sizeof(char16_t);

// Relies on the order of TDataType, as WithSign does for the unsigned types.
bool IsWhole(TDataType type) {
  return type >= dtInt8 && type <= dtUInt64;
}

// Integer C types without a sign of their own take that of the column.
SQLSMALLINT WithSign(SQLSMALLINT cType, const TMySQLFieldDesc& field) {
  const bool isUnsigned = field.DataType >= dtUInt8 && field.DataType <= dtUInt64;
  switch (cType) {
    case SQL_C_TINYINT:
      return isUnsigned ? SQL_C_UTINYINT : SQL_C_STINYINT;
    case SQL_C_SHORT:
      return isUnsigned ? SQL_C_USHORT : SQL_C_SSHORT;
    case SQL_C_LONG:
      return isUnsigned ? SQL_C_ULONG : SQL_C_SLONG;
    // ODBC has no C type code for a 64-bit integer without a sign, so the SQL type's code is
    // accepted in its place.
    case SQL_BIGINT:
      return isUnsigned ? SQL_C_UBIGINT : SQL_C_SBIGINT;
    default:
      return cType;
  }
}

SQLSMALLINT ResolveCType(SQLSMALLINT cType, const TMySQLFieldDesc& field) {
  if (cType != SQL_C_DEFAULT) return WithSign(cType, field);
  const SQLSMALLINT own = ConvertInternalTypeToCType(field.DataType);
  // Find has no reader for SQL_C_NUMERIC, so a column that would default to it is read as text.
  return own == SQL_C_NUMERIC ? SQL_C_CHAR : own;
}

// Text or bytes into a buffer, cut to what fits. Text gets a terminator wherever there is room for one.
TConvertStatus Put(std::string_view text, bool terminate, char* to, size_t room) {
  // Keeps the subtraction below from wrapping around when there is no room at all. With 4 bytes of
  // room, "hello" becomes "hel" and a terminator as text, but "hell" as binary.
  if (room < static_cast<size_t>(terminate)) return csStringTruncated;
  const size_t count = std::min(text.size(), room - terminate);
  std::memcpy(to, text.data(), count);
  if (terminate) to[count] = '\0';
  if (count == text.size()) return csSuccess;
  return terminate ? csStringTruncated : csBinaryTruncated;
}

// The next piece of a text in UTF-16. It fills the buffer even where that parts the two halves of a character.
TConvertStatus PutWide(std::string_view text, char* to, size_t room, TPieces& pieces, SQLLEN& length) {
  if (pieces.SourceRead == 0) pieces.UnitsLeft = kelvorn::Utf16Units(text);
  // Counted in bytes and before this piece is taken off: what was still left when the call began.
  length = static_cast<SQLLEN>(pieces.UnitsLeft * kWide);
  if (room < kWide) return csStringTruncated;
  // One unit is kept for the terminator and an odd byte is ignored: 7 bytes give 2 units of text.
  size_t units = room / kWide - 1;
  const auto put = [&](char16_t unit) {
    Store<char16_t>(to, unit);
    to += kWide;
  };

  // The second half of a character that the last call parted goes first. Zero can stand for "none"
  // because it is no such half.
  if (pieces.Pending && units > 0) {
    put(std::exchange(pieces.Pending, u'\0'));
    --pieces.UnitsLeft;
    --units;
  }
  const auto [read, written] = kelvorn::Utf8ToUtf16(text.substr(pieces.SourceRead), to, units);
  to += written * kWide;
  pieces.SourceRead += read;
  pieces.UnitsLeft -= written;
  // A unit is free but the next character needs two. Take "a", a character of two halves and "b"
  // with room for 6 bytes: "a" and the first half are put, the second half waits in Pending, and 2
  // units are left. The next call therefore reports 4 bytes.
  if (written < units && pieces.UnitsLeft > 0) {
    char16_t halves[2];
    pieces.SourceRead += kelvorn::Utf8ToUtf16(text.substr(pieces.SourceRead), halves, 2).Read;
    pieces.Pending = halves[1];
    --pieces.UnitsLeft;
    put(halves[0]);
  }
  put(u'\0');
  return pieces.UnitsLeft == 0 ? csSuccess : csStringTruncated;
}

}  // namespace

// Truncation maps to warnings, so the value that was delivered still counts. A status that is not
// listed ends as 22018.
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
    default:
      return ss22018;
  }
}

// The ways from a column's values to a C type.
struct TColumnReaders {
  template <class T, auto Read>
  static TConvertStatus Same(TColumnReader&, const TWireValue& value, void* to) {
    Store<T>(to, Read(value.Text()));
    return csSuccess;
  }

  template <class T, bool IsUnsigned, auto Read>
  static TConvertStatus Whole(TColumnReader&, const TWireValue& value, void* to) {
    const int64_t number = Read(value.Text());
    // ReadInteger delivers the bits of an unsigned value as signed: 18446744073709551615 arrives
    // as -1 and is cast back before the check. in_range compares across signs, so a true -1 does
    // not fit uint32_t. On failure the buffer stays untouched.
    const bool fits = IsUnsigned ? std::in_range<T>(static_cast<uint64_t>(number)) : std::in_range<T>(number);
    if (!fits) return csValueOutOfRange;
    Store<T>(to, static_cast<T>(number));
    return csSuccess;
  }

  template <class T>
  static auto WholeOf(const TMySQLFieldDesc& field) {
    // BIT has its own wire form and counts as unsigned whatever the field's flag says, so it is
    // tested first.
    if (field.DBType == dbBit) return &Whole<T, true, ReadBits>;
    return field.IsUnsigned ? &Whole<T, true, ReadInteger> : &Whole<T, false, ReadInteger>;
  }

  static TColumnReader::TReadFixed Find(const TMySQLFieldDesc& field, SQLSMALLINT cType) {
    if (IsWhole(field.DataType)) {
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
    // Whole columns get here too when the target is no integer. BIT is kept out, so asking for it
    // as a floating-point number ends in 07006.
    const bool isNumber = field.DBType != dbBit && (IsWhole(field.DataType) || field.DBType == dbDecimal ||
                                                    field.DataType == dtSingle || field.DataType == dtFloat);
    if (isNumber && cType == SQL_C_DOUBLE) return &Same<double, ReadFloat>;
    if (isNumber && cType == SQL_C_FLOAT) return &Same<float, ReadSingle>;
    // Each of these types has two codes, that of ODBC 3 and the older one of ODBC 2.
    if (field.DataType == dtODBCDate && (cType == SQL_C_TYPE_DATE || cType == SQL_C_DATE))
      return &Same<TODBCDate, ReadDate>;
    if (field.DataType == dtODBCTime && (cType == SQL_C_TYPE_TIME || cType == SQL_C_TIME))
      return &Same<TODBCTime, ReadTime>;
    if (field.DataType == dtSQLTimeStamp && (cType == SQL_C_TYPE_TIMESTAMP || cType == SQL_C_TIMESTAMP))
      return &Same<TSQLTimeStamp, ReadTimeStamp>;
    return nullptr;
  }

  // CHAR columns come without the blanks that fill them up.
  static std::string_view Padded(TColumnReader& reader, const TWireValue& value) {
    // Length counts characters, not bytes: "ab" in a CHAR(5) gets 3 blanks, even if its letters
    // take two bytes each. A padded result lies in scratch_ and lasts until the next read that
    // uses it.
    const size_t characters = kelvorn::CountCharacters(value.Text());
    if (characters >= reader.field_->Length) return value.Text();
    reader.scratch_.assign(value.Text()).append(reader.field_->Length - characters, ' ');
    return reader.scratch_;
  }

  static std::string_view BitText(TColumnReader& reader, const TWireValue& value) {
    // BIT is shown as a decimal number: the bits 101 read as "5".
    return reader.scratch_ = std::to_string(static_cast<uint64_t>(ReadBits(value.Text())));
  }

  static TColumnReader::TReadText FindText(const TMySQLFieldDesc& field) {
    if (field.DBType == dbChar) return &Padded;
    if (field.DBType == dbBit) return &BitText;
    return nullptr;
  }
};

TColumnReader::TColumnReader(const TMySQLFieldDesc& field, SQLSMALLINT cType, SQLSMALLINT precision,
                             SQLSMALLINT scale, const TFormatSettings& formats)
    : cType_(ResolveCType(cType, field)), field_(&field), precision_(precision), scale_(scale), formats_(&formats) {
  // These three take a column of any type. For other targets a missing conversion is found here,
  // before a row is read.
  if (cType_ == SQL_C_CHAR || cType_ == SQL_C_WCHAR || cType_ == SQL_C_BINARY) {
    text_ = TColumnReaders::FindText(field);
  } else {
    fixed_ = TColumnReaders::Find(field, cType_);
    if (!fixed_) throw EODBCError(ss07006);
    fixedSize_ = GetDefBufferSize(cType_);
  }
}

// To go on with a value, the caller passes the same value and the same pieces again. The text is
// made anew on each call, and the position holds because it comes out the same.
TConvertStatus TColumnReader::ReadPiece(const TWireValue& value, void* buffer, SQLLEN capacity, TPieces& pieces,
                                        SQLLEN& length) {
  if (!IsVariable()) return Read(value, buffer, capacity, length);
  const std::string_view text = text_ ? text_(*this, value) : value.Text();
  const size_t room = static_cast<size_t>(std::max<SQLLEN>(capacity, 0));
  char* const to = static_cast<char*>(buffer);
  if (cType_ == SQL_C_WCHAR) return PutWide(text, to, room, pieces, length);

  const bool terminate = cType_ == SQL_C_CHAR;
  // substr throws for a start beyond the end, hence the limit.
  const std::string_view rest = text.substr(std::min(pieces.SourceRead, text.size()));
  length = static_cast<SQLLEN>(rest.size());
  const TConvertStatus status = Put(rest, terminate, to, room);
  // Must advance by exactly what Put has copied. "hello" with a capacity of 4 reports 5 and gives
  // "hel"; the next call reports 2 and gives "lo". The inner minimum covers a room of 0.
  pieces.SourceRead += std::min(rest.size(), room - std::min<size_t>(room, terminate));
  return status;
}

void TColumnReader::Terminate(void* buffer, SQLLEN capacity) const {
  // Binary data has no terminator, so its size of 0 leaves the buffer alone.
  const size_t size = cType_ == SQL_C_CHAR ? 1 : cType_ == SQL_C_WCHAR ? kWide : 0;
  if (capacity >= static_cast<SQLLEN>(size)) std::memset(buffer, 0, size);
}

TConvertStatus TColumnReader::ReadVariable(const TWireValue& value, void* buffer, SQLLEN capacity, SQLLEN& length) {
  // Fresh pieces start the value from its beginning, and what does not fit is not kept for a later
  // call.
  TPieces whole;
  return ReadPiece(value, buffer, capacity, whole, length);
}

}  // namespace odbc
