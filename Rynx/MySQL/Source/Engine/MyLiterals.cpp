#include "Engine/MyLiterals.h"

#include <charconv>

#include "Data/DateTimeText.h"

namespace rynx {
namespace {

template <class T>
void AppendNumber(std::string& sql, T number) {
  char text[32];
  sql.append(text, std::to_chars(text, text + sizeof text, number).ptr);
}

void AppendFraction(std::string& sql, uint32_t nanoseconds) {
  constexpr int kMicroseconds = 6;  // more would be rounded, perhaps up to the next day
  char text[kMicroseconds + 1];
  if (nanoseconds >= 1000) sql.append(text, WriteFraction(text, nanoseconds, kMicroseconds));
}

}  // namespace

bool TMyLiterals::AppendQuoted(std::string& sql, std::string_view bytes, std::string_view joint) const {
  // Between the quotes every byte stands for itself, and these two when they come twice.
  sql += '\'';
  size_t start = 0;
  bool isJoined = false;
  for (size_t i = 0; i < bytes.size(); ++i) {
    const bool isBackslash = bytes[i] == '\\' && !noBackslashEscapes_;
    if (bytes[i] != '\'' && !isBackslash) continue;
    sql.append(bytes, start, i - start);
    // In character sets like GBK a backslash can be the second half of a character, and the one that doubles it would
    // escape what follows. So it begins a literal of its own.
    if (isBackslash && i > 0 && (bytes[i - 1] & 0x80)) {
      sql.append(1, '\'').append(joint) += '\'';
      isJoined = true;
    }
    sql += bytes[i];
    start = i;
  }
  sql.append(bytes, start);
  sql += '\'';
  return isJoined;
}

void TMyLiterals::Append(std::string& sql, const TParamValue& value) const {
  struct TWriter {
    const TMyLiterals& Literals;
    std::string& SQL;

    void operator()(std::monostate) const { SQL += "NULL"; }
    void operator()(int64_t number) const { AppendNumber(SQL, number); }
    void operator()(uint64_t number) const { AppendNumber(SQL, number); }
    void operator()(double number) const {
      const size_t start = SQL.size();
      AppendNumber(SQL, number);
      if (SQL.find('e', start) == SQL.npos) SQL += "e0";  // without an exponent it would be a decimal
    }
    void operator()(TDecimalValue decimal) const { SQL += decimal.Digits; }
    // The server joins texts that stand side by side. Of bytes it would take all but the first ones for text.
    void operator()(TTextValue text) const { Literals.AppendQuoted(SQL, text.Text, " "); }
    void operator()(TBytesValue bytes) const {
      const size_t start = SQL.size();
      SQL += "_binary";
      if (Literals.AppendQuoted(SQL, bytes.Bytes, ",_binary")) SQL.insert(start, "CONCAT(") += ')';
    }
    void operator()(const TODBCDate& date) const {
      char text[kDateTimeText];
      SQL.append(1, '\'').append(text, WriteDate(text, date)) += '\'';
    }
    void operator()(const TODBCTime& time) const {
      char text[kDateTimeText];
      SQL.append(1, '\'').append(text, WriteTime(text, time)) += '\'';
    }
    void operator()(const TSQLTimeStamp& timeStamp) const {
      char text[kDateTimeText];
      SQL.append(1, '\'').append(text, WriteTimeStamp(text, timeStamp));
      AppendFraction(SQL, timeStamp.Fractions);
      SQL += '\'';
    }
  };
  std::visit(TWriter{*this, sql}, value);
}

}  // namespace rynx
