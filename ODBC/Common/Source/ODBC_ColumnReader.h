// From the values that the server sends to the application's buffers.
//
// For each pair of a column and a C type the way is chosen once, when the column is bound or first read; a value then
// costs a call or two, no allocation and no lock.
#pragma once

#include <string>

#include "Data/FormatSettings.h"
#include "Engine/MyFieldDesc.h"
#include "ODBC_Errors.h"
#include "ODBC_Platform.h"
#include "Protocol/MySqlApi.h"

namespace odbc {

// How far SQLGetData has come with a long value: a value costs one pass however small its pieces are.
struct TPieces {
  size_t SourceRead = 0;  // bytes of the column's text
  size_t UnitsLeft = 0;   // of wide text, still to be delivered
  char16_t Pending = 0;   // second half of a character whose first half ended the last piece
};

// The condition that a conversion's outcome is reported as.
TSQLState StateOf(rynx::TConvertStatus status);

class TColumnReader {
 public:
  // Reads nothing until it is given a column.
  TColumnReader() = default;
  // Throws 07006 when no value of the column can become one of the C type. SQL_C_DEFAULT takes the column's own type.
  // Precision and scale are those that the application gave for SQL_C_NUMERIC.
  TColumnReader(const rynx::TMySQLFieldDesc& field, SQLSMALLINT cType, SQLSMALLINT precision, SQLSMALLINT scale,
                const rynx::TFormatSettings& formats);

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

  // Makes a buffer for text an empty one: what applications find there for NULL.
  void Terminate(void* buffer, SQLLEN capacity) const;

  // Whether values come as text or bytes, which can be read in pieces.
  bool IsVariable() const { return fixed_ == nullptr; }
  SQLLEN FixedSize() const { return fixedSize_; }  // 0 for text and bytes

 private:
  friend struct TColumnReaders;
  // A value of a type with a fixed size.
  using TReadFixed = rynx::TConvertStatus (*)(TColumnReader& reader, const rynx::TWireValue& value, void* to);
  // The text (UTF-8) or the bytes of a value, in place or made in the reader's scratch space.
  using TReadText = std::string_view (*)(TColumnReader& reader, const rynx::TWireValue& value);

  rynx::TConvertStatus ReadVariable(const rynx::TWireValue& value, void* buffer, SQLLEN capacity, SQLLEN& length);

  TReadFixed fixed_ = nullptr;
  TReadText text_ = nullptr;  // nullptr: as the server sent it
  SQLLEN fixedSize_ = 0;
  SQLSMALLINT cType_ = SQL_C_CHAR;
  const rynx::TMySQLFieldDesc* field_ = nullptr;
  SQLSMALLINT precision_ = 0;
  SQLSMALLINT scale_ = 0;
  const rynx::TFormatSettings* formats_ = nullptr;
  std::string scratch_;
};

}  // namespace odbc
