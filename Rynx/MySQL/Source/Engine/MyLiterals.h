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

// Writes values so that no byte in them can end their literal early, whatever the server's sql_mode is and whatever
// character set it takes the text for.
class TMyLiterals {
 public:
  // A value with a backslash becomes an expression that means the same in every mode, and compares as a literal does.
  TMyLiterals() = default;
  // For clauses that take no expression, once the server has said that it reads backslashes as escapes. Should that
  // be wrong, they arrive doubled.
  static TMyLiterals WithEscapes() { return TMyLiterals(true); }

  // Whether the two ways write this value differently.
  static bool NeedsEscapes(const TParamValue& value);

  void Append(std::string& sql, const TParamValue& value) const;
  // In the place of a marker, which may touch the words beside it as a literal may not. The rest is not appended.
  void AppendBefore(std::string_view rest, std::string& sql, const TParamValue& value) const;
  // As a text in the set of the server's names, which the connection's set may have no room for.
  void AppendName(std::string& sql, std::string_view name) const { AppendString(sql, "_utf8", name); }

 private:
  explicit TMyLiterals(bool hasEscapes) : hasEscapes_(hasEscapes) {}

  void AppendString(std::string& sql, std::string_view introducer, std::string_view bytes) const;

  bool hasEscapes_ = false;
};

}  // namespace rynx
