// Values on their way into the text of a statement.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

#include "Data/DataTypes.h"
#include "Data/DateTimeText.h"

namespace rynx {

class TParamDesc;
class Variant;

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

// Whether it is one of the server's, which go beyond a day.
constexpr bool IsServerTime(const TODBCTime& time) {
  return time.Hour <= 838 && time.Minute < 60 && time.Second < 60;
}

// Write a date or time as the server reads it, and answer its end: at most kDateTimeText bytes. What does not exist
// is left to the server, which refuses it.
inline char* WriteMoment(char* to, const TODBCDate& date) {
  return WriteDate(to, date);
}
inline char* WriteMoment(char* to, const TODBCTime& time) {
  return WriteTime(to, time);
}
char* WriteMoment(char* to, const TSQLTimeStamp& timeStamp);

// Writes values so that no byte in them can end their literal early, whatever the server's sql_mode is and whatever
// character set it takes the text for. A value with a backslash becomes an expression that means the same in every
// mode, and compares as a literal does.
class TMyLiterals {
 public:
  // For clauses that take no expression, once the server has said that it reads backslashes as escapes.
  // Should that be wrong, they arrive doubled.
  bool HasEscapes = false;
  bool HasIntroducers = true;  // servers before 4.1 know no _binary or _utf8
  bool BooleanAsBit = false;   // b'1' for 1
  // Names the character set of texts, so that the server does not turn them into the connection's.
  std::string TextIntroducer = {};

  // Whether HasEscapes changes how this value is written.
  static bool NeedsEscapes(const TParamValue& value);

  void Append(std::string& sql, const TParamValue& value) const;
  // In the place of a marker, which may touch the words beside it as a literal may not. The rest is not appended.
  void AppendBefore(std::string_view rest, std::string& sql, const TParamValue& value) const;
  // As a text in the set of the server's names, which the connection's set may have no room for.
  void AppendName(std::string& sql, std::string_view name) const {
    AppendString(sql, HasIntroducers ? "_utf8" : "", name);
  }
  // A value for a column of that type, as TParamDesc takes it. A dtBlob goes compressed, if that is asked for and
  // makes it smaller.
  void AppendValueToSQL(std::string& sql, TDataType type, const Variant& value,
                        bool sendBlobCompressed = false) const;
  // The same value for Append. It is good while `holder` stays as it is.
  TParamValue ValueOf(TParamDesc& holder, TDataType type, const Variant& value, bool sendBlobCompressed) const;

 private:
  void AppendString(std::string& sql, std::string_view introducer, std::string_view bytes) const;
};

}  // namespace rynx
