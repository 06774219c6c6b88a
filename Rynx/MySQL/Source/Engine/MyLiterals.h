// Values on their way into the text of a statement.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "Data/DateTime.h"

namespace rynx {

// In UTF-8. The characters stay where they are.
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

// Writes values as literals that no byte in them can end early, whatever character set the server takes the text for.
// Good for as long as the server's mode stays.
class TMyLiterals {
 public:
  explicit TMyLiterals(bool noBackslashEscapes) : noBackslashEscapes_(noBackslashEscapes) {}

  void Append(std::string& sql, const TParamValue& value) const;

 private:
  // Answers whether it took several literals, with that between them.
  bool AppendQuoted(std::string& sql, std::string_view bytes, std::string_view joint) const;

  bool noBackslashEscapes_;
};

}  // namespace rynx
