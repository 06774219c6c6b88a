// Values on their way into the text of a statement.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "Data/DateTime.h"

namespace rynx {

// Texts are in the connection's character set. The characters stay where they are.
struct TTextValue {
  std::string_view Text;
};
struct TBytesValue {
  std::string_view Bytes;
};
// Digits with a sign and a point: 12.50
struct TDecimalValue {
  std::string_view Digits;
};

// The value of a parameter; without one it is NULL.
using TParamValue = std::variant<std::monostate, int64_t, uint64_t, double, TDecimalValue, TTextValue, TBytesValue,
                                 TODBCDate, TODBCTime, TSQLTimeStamp>;

// Writes values as literals that no byte in them can end early. Good for as long as the server's mode stays.
class TMyLiterals {
 public:
  TMyLiterals(std::string_view charset, bool noBackslashEscapes);

  void Append(std::string& sql, const TParamValue& value) const;

 private:
  void AppendQuoted(std::string& sql, std::string_view introducer, std::string_view bytes) const;

  // Names the character set of a text where it must be written in hexadecimal; else empty.
  std::string textIntroducer_;
  bool noBackslashEscapes_;
};

}  // namespace rynx
