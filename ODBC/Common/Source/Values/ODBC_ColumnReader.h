// From the values that the server sends to the application's buffers.
//
// For each pair of a column and a C type the way is chosen once, when the column is bound or first read. Values that
// programs read most take a direct way; all others are decoded into the column's own type, which a converter turns
// into the C type.
#pragma once

#include "Convert/ConvertInfo.h"
#include "Convert/TextPieces.h"
#include "Handles/ODBC_Errors.h"
#include "Handles/ODBC_Platform.h"
#include "Values/ODBC_ColumnSource.h"

namespace odbc {

// How far SQLGetData has come with a value.
struct TPieces {
  int64_t Delivered = 0;  // characters or bytes
  rynx::TTextPieces Text;
};

// The condition that a conversion's outcome is reported as.
TSQLState StateOf(rynx::TConvertStatus status);

// The type that an application sees a column's values in. The engine holds a BIT in one with a sign, which has no
// room for the top bit of 64.
rynx::TDataType VisibleType(const rynx::TMySQLFieldDesc& field);

// Gives an integer C type that has no sign of its own that of a column's type. Only SQLGetData does so: bound buffers
// of these types are signed.
SQLSMALLINT WithSignOf(rynx::TDataType type, SQLSMALLINT cType);

class TColumnReader {
 public:
  // Reads nothing until it is given a column.
  TColumnReader() = default;
  // SQL_C_DEFAULT takes the column's own type. Precision and scale are those that the application gave for
  // SQL_C_NUMERIC.
  TColumnReader(const rynx::TMySQLFieldDesc& field, SQLSMALLINT cType, SQLSMALLINT precision, SQLSMALLINT scale,
                const rynx::TFormatSettings& formats);

  // False when no value of the column can become one of the C type. Nothing can be read then.
  bool CanRead() const { return fixed_ || convert_; }

  // Converts a value that is not NULL into the buffer, which has room for `capacity` bytes, terminator included.
  // `length` receives the bytes of the whole value. Text and bytes are cut to what fits.
  rynx::TConvertStatus Read(const rynx::TWireValue& value, void* buffer, SQLLEN capacity, SQLLEN& length) {
    if (fixed_) {
      length = fixedSize_;
      return fixed_(*this, value, buffer);
    }
    return ReadVariable(value, buffer, capacity, length);
  }

  // The same for a piece of the value: what `pieces` says was delivered is passed over, and `length` counts from
  // there.
  rynx::TConvertStatus ReadPiece(const rynx::TWireValue& value, void* buffer, SQLLEN capacity, TPieces& pieces,
                                 SQLLEN& length);

  // Bytes of the zero behind a text.
  SQLLEN TerminatorSize() const {
    return cType_ == SQL_C_CHAR ? 1 : cType_ == SQL_C_WCHAR ? SQLLEN{sizeof(char16_t)} : 0;
  }
  // Puts a zero into a buffer for text or bytes: what applications find there for NULL.
  void Terminate(void* buffer, SQLLEN capacity) const;

  SQLLEN FixedSize() const { return fixedSize_; }  // 0 for text and bytes

 private:
  friend struct TColumnReaders;
  // A value of a type with a fixed size.
  using TReadFixed = rynx::TConvertStatus (*)(TColumnReader& reader, const rynx::TWireValue& value, void* to);

  rynx::TConvertStatus Convert(std::string_view source, rynx::TConvertInfo& info);
  rynx::TConvertStatus ReadVariable(const rynx::TWireValue& value, void* buffer, SQLLEN capacity, SQLLEN& length);

  TReadFixed fixed_ = nullptr;  // nullptr: text or bytes
  SQLLEN fixedSize_ = 0;
  TColumnSource source_;
  rynx::TConvertProcedure convert_ = nullptr;
  bool isCopied_ = false;  // text or bytes go out as they come from the source
  SQLSMALLINT cType_ = SQL_C_CHAR;
  SQLSMALLINT precision_ = 0;
  SQLSMALLINT scale_ = 0;
  const rynx::TFormatSettings* formats_ = nullptr;
};

}  // namespace odbc
