// Text at the ODBC boundary: SQLWCHAR (UTF-16) and SQLCHAR (UTF-8) arguments and buffers, seen alike from inside.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "Handles/ODBC_Errors.h"
#include "Handles/ODBC_Platform.h"

namespace odbc {

// What a length or a capacity counts. It depends on the ODBC function, not on the text.
enum class TLengthUnit : uint8_t { luCharacters, luBytes };
using enum TLengthUnit;

// A text that the application passes in: up to a terminator with SQL_NTS, else as long as it says.
class TTextIn {
 public:
  TTextIn(const SQLWCHAR* text, SQLLEN length, TLengthUnit unit = luCharacters)
      : text_(text), length_(length), wide_(true), unit_(unit) {}
  TTextIn(const SQLCHAR* text, SQLLEN length, TLengthUnit unit = luCharacters)
      : text_(text), length_(length), wide_(false), unit_(unit) {}

  bool IsNull() const { return text_ == nullptr; }
  // The text in UTF-8. Throws HY009 for a null pointer, HY090 for an impossible length.
  std::string Read() const;
  // The same for arguments that may be left out: a null pointer is no text.
  std::optional<std::string> ReadOptional() const;

 private:
  const void* text_;
  SQLLEN length_;
  bool wide_;
  TLengthUnit unit_;
};

// A buffer that receives a text. Never writes past its capacity, terminator included.
class TTextOut {
 public:
  TTextOut(SQLWCHAR* buffer, SQLLEN capacity, TLengthUnit unit = luCharacters)
      : buffer_(buffer), capacity_(capacity), wide_(true), unit_(unit) {}
  TTextOut(SQLCHAR* buffer, SQLLEN capacity, TLengthUnit unit = luCharacters)
      : buffer_(buffer), capacity_(capacity), wide_(false), unit_(unit) {}

  // Writes what fits and a terminator. `length`, when given, receives the length of the whole text.
  // Answers 01004 for a cut text, HY090 for a negative capacity. A null buffer only asks for the length.
  template <class TLength>
  TSQLState Write(std::string_view value, TLength* length) const {
    SQLLEN full = 0;
    const TSQLState state = WriteText(value, full);
    if (length) *length = static_cast<TLength>(full);
    return state;
  }

 private:
  TSQLState WriteText(std::string_view value, SQLLEN& length) const;

  void* buffer_;
  SQLLEN capacity_;
  bool wide_;
  TLengthUnit unit_;
};

}  // namespace odbc
