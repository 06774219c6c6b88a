/*
 * Splits a connection string into pairs of keyword and value, puts single pairs back into text,
 * and converts values. The parser eats a view of the text from the front: a name up to "=" or ";",
 * then a value whose end depends on its quotes, which are taken off before it is stored. The
 * ReadValue functions check first and assign last, so a value that throws leaves the setting
 * unchanged.
 */
#include "SQL/ConnectionString.h"

#include <algorithm>
#include <utility>

#include "Data/NumberText.h"
#include "SQL/Quotes.h"

namespace rynx {
namespace {

using kelvorn::EqualsNoCase;
using kelvorn::Exception;
using kelvorn::Format;
using kelvorn::Trim;

// The character that closes a quoted value, 0 for a value that needs none.
char ClosingQuote(std::string_view value) {
  if (value.starts_with('{')) return '}';
  return value.starts_with('"') ? '"' : '\0';
}

// Where the value at the start of the text ends: at a ";" outside its quotes. One that stands behind a quote which
// does not hold the whole value may have been meant to end it, and keywords behind it to switch encryption on.
size_t EndOfValue(std::string_view text, std::string_view name) {
  const size_t start = std::min(text.find_first_not_of(" \t\r\n"), text.size());
  const char quote = ClosingQuote(text.substr(start));
  if (!quote) return std::min(text.find(';', start), text.size());
  // A doubled closing character belongs to the value: in {a}}b} the search passes the pair at 2
  // and 3 and stops at 5.
  size_t at = text.find(quote, start + 1);
  while (at < text.size() && text.substr(at + 1).starts_with(quote)) at = text.find(quote, at + 2);
  const size_t end = std::min(text.find(';', at), text.size());
  // The closing quote holds the whole value when only blanks stand between it and the next ";": in
  // {a;b};X=1 it is at 4 and the end at 5. Without a closing quote at is npos, which makes this
  // false.
  const bool isWhole = at < end && Trim(text.substr(at + 1, end - at - 1)).empty();
  if (!isWhole && text.substr(start, at - start).find(';') != text.npos)
    throw EConnectionStringError(Format("The value of \"%s\" begins with a %s that is not closed at its end", name,
                                        quote == '}' ? "brace" : "quotation mark"),
                                 true);
  return end;
}

std::string_view TakeUntil(std::string_view& text, size_t end) {
  const std::string_view taken = text.substr(0, end);
  // Drops the delimiter too; at the end of the text there is none, hence the bound.
  text.remove_prefix(std::min(end + 1, text.size()));
  return taken;
}

}  // namespace

TKeywordValues ParseConnectionString(std::string_view text, bool allowDuplicate) {
  TKeywordValues pairs;
  while (!text.empty()) {
    const size_t nameEnd = std::min(text.find_first_of("=;"), text.size());
    const bool hasValue = text.substr(nameEnd).starts_with('=');
    const std::string_view name = Trim(TakeUntil(text, nameEnd));
    const std::string_view value = hasValue ? TakeUntil(text, EndOfValue(text, name)) : std::string_view();
    const auto isSame = [name](const TKeywordValue& pair) { return EqualsNoCase(pair.Name, name); };
    if (!allowDuplicate && std::ranges::any_of(pairs, isSame))
      throw EConnectionStringError(Format("Connection parameter can't be added twice: %s", name));
    // Empty pieces, as between ";;", are dropped, while "=5" is kept under an empty name.
    if (hasValue || !name.empty()) pairs.push_back({std::string(name), UnquoteValue(value)});
  }
  return pairs;
}

std::string UnquoteValue(std::string_view value) {
  value = Trim(value);
  const char quote = ClosingQuote(value);
  // A lone quotation mark would count as opening and closing at once, hence the minimum of two.
  if (!quote || value.size() < 2 || value.back() != quote) return std::string(value);
  return UndoubleQuotes(Trim(value.substr(1, value.size() - 2)), quote);
}

void AppendKeyword(std::string& text, std::string_view name, std::string_view value) {
  if (!text.empty()) text += ';';
  text.append(name) += '=';
  if (value.find_first_of("\";={}") == std::string_view::npos)
    text += value;
  else
    AppendQuoted(text, value, '"');
}

void ReadValue(std::string_view text, std::string& value) {
  // Without the cast, bytes from 0x80 up would be negative where char is signed, and be refused.
  for (const char c : text)
    if (static_cast<unsigned char>(c) < ' ' && c != '\t' && c != '\n' && c != '\r')
      throw Exception(Format("Parser: The unknown symbol $%.4X  '%s'", c, std::string_view(&c, 1)));
  value = text;
}

void ReadValue(std::string_view text, int32_t& value) {
  const auto number = TextToInt64(text);
  if (!number || !std::in_range<int32_t>(*number)) throw Exception(Format("'%s' is not a valid integer value", text));
  value = static_cast<int32_t>(*number);
}

void ReadValue(std::string_view text, bool& value) {
  const auto truth = TextToBool(text);
  if (!truth) throw Exception(Format("'%s' is not a valid boolean value", text));
  value = *truth;
}

// The index is cast to the enumeration in ReadValue, so the names must stand in the order of its
// values. A text that is just the prefix is not cut.
size_t FindValueName(std::string_view text, const TValueNames& names) {
  if (text.size() > names.Prefix.size() && EqualsNoCase(text.substr(0, names.Prefix.size()), names.Prefix))
    text.remove_prefix(names.Prefix.size());
  const auto found = std::find_if(names.Names.begin(), names.Names.end(),
                                  [text](std::string_view name) { return EqualsNoCase(name, text); });
  return found == names.Names.end() ? 0 : found - names.Names.begin();
}

}  // namespace rynx
