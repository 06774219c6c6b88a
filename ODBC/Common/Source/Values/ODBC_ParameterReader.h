// From the application's buffers to the values that a statement is sent with.
//
// For each parameter the way is chosen once, when its binding is first used; a value then costs a call or two, and no
// allocation.
#pragma once

#include <optional>
#include <string>

#include "Convert/ConvertInfo.h"
#include "Descriptors/ODBC_DescRecords.h"
#include "Engine/MyLiterals.h"
#include "Handles/ODBC_Errors.h"

namespace odbc {

// The type of a parameter's buffer: SQL_C_DEFAULT is that of the parameter. Throws HY021 when it has none.
SQLSMALLINT CTypeOf(const TAppDesc& buffer, const TIPDesc& parameter);

class TParameterReader {
 public:
  // Throws 07006 when no value of the buffer's type can become one of the parameter's.
  TParameterReader(const TAppDesc& buffer, const TIPDesc& parameter, const rynx::TFormatSettings& formats);

  // Whether a value may come in several pieces: texts and bytes.
  bool IsVariable() const { return FixedSize() == 0; }
  size_t FixedSize() const { return rynx::FixedSize(from_); }
  // The bytes of what lies there. The length is the application's: it may be SQL_NTS, and does not count for types of
  // a fixed size. Throws HY009 or HY090 when there can be no value.
  size_t SizeOf(const void* data, SQLLEN length) const;
  // The same for a piece that is put. It does not lie in the bound buffer, whose size so tells nothing about it.
  size_t SizeOfPiece(const void* data, SQLLEN length) const;
  // Whether the buffer holds only the start of a value of that length, as it does after a fetch that had to cut it.
  bool IsCut(const void* data, SQLLEN length) const;

  // Reads a value that is not NULL and has that many bytes. What comes out stays good until the next call, and no
  // longer than the buffer.
  TSQLState Read(const void* data, size_t size, rynx::TParamValue& value);

 private:
  std::optional<TSQLState> ReadLongDecimal(std::string_view text, rynx::TParamValue& value);
  TSQLState ReadTime(const rynx::TSQLTimeStamp& moment, rynx::TParamValue& value);
  TSQLState Convert(const void* data, size_t size, rynx::TParamValue& value);
  rynx::TParamValue ValueOf(rynx::TDataType type, const void* data, size_t size);
  std::string_view Narrow(std::u16string_view text);
  bool IsTooLong(const rynx::TParamValue& value) const;

  rynx::TDataType from_;  // what lies in the buffer
  rynx::TDataType to_;    // what the parameter takes; texts of all kinds are dtAStr, byte strings dtBytes
  rynx::TConvertProcedure convert_ = nullptr;  // between the two, where they differ
  SQLLEN capacity_;                            // of the buffer
  SQLLEN limit_;                               // of the parameter: characters, bytes or digits
  SQLSMALLINT scale_;
  const rynx::TFormatSettings* formats_;
  std::string scratch_;
};

}  // namespace odbc
