/*
 * Translates the escape clauses of ODBC, such as {fn ...} and {oj ...}, in the text of a
 * statement. CopyNext carries the text over token by token; when ParseContent meets an opening
 * brace, ParseMacro reads the clause behind it and ReplaceBrace puts the translation in the
 * brace's place. ParseContent and ParseMacro call each other, so inner clauses are translated
 * before the outer one gets its content. They share one parser, and lookahead works on a copy of
 * it that is stored back only on success. Names in square brackets are turned into quoted ones on
 * the way.
 */
#include "Statement/ODBC_Macros.h"

#include "Base/Format.h"
#include "Handles/ODBC_Errors.h"
#include "SQL/Quotes.h"

namespace odbc {
namespace {

using namespace rynx;
using kelvorn::Format;
using kelvorn::Trim;

constexpr std::string_view kClauses[] = {"oj", "escape", "d", "t", "ts", "guid"};

// The # operator takes the argument unexpanded, so TYPE(SQL_BIT) yields the text "SQL_BIT"
// together with the value of that constant.
#define TYPE(code) \
  { #code, code }
constexpr std::pair<std::string_view, SQLSMALLINT> kConvertTypes[] = {TYPE(SQL_BIT),
                                                                      TYPE(SQL_TINYINT),
                                                                      TYPE(SQL_SMALLINT),
                                                                      TYPE(SQL_INTEGER),
                                                                      TYPE(SQL_BIGINT),
                                                                      TYPE(SQL_REAL),
                                                                      TYPE(SQL_FLOAT),
                                                                      TYPE(SQL_DOUBLE),
                                                                      TYPE(SQL_DECIMAL),
                                                                      TYPE(SQL_NUMERIC),
                                                                      TYPE(SQL_CHAR),
                                                                      TYPE(SQL_VARCHAR),
                                                                      TYPE(SQL_LONGVARCHAR),
                                                                      TYPE(SQL_WCHAR),
                                                                      TYPE(SQL_WVARCHAR),
                                                                      TYPE(SQL_WLONGVARCHAR),
                                                                      TYPE(SQL_BINARY),
                                                                      TYPE(SQL_VARBINARY),
                                                                      TYPE(SQL_LONGVARBINARY),
                                                                      TYPE(SQL_GUID),
                                                                      TYPE(SQL_DATE),
                                                                      TYPE(SQL_TYPE_DATE),
                                                                      TYPE(SQL_TIME),
                                                                      TYPE(SQL_TYPE_TIME),
                                                                      TYPE(SQL_TIMESTAMP),
                                                                      TYPE(SQL_TYPE_TIMESTAMP),
                                                                      TYPE(SQL_INTERVAL_YEAR),
                                                                      TYPE(SQL_INTERVAL_MONTH),
                                                                      TYPE(SQL_INTERVAL_DAY),
                                                                      TYPE(SQL_INTERVAL_HOUR),
                                                                      TYPE(SQL_INTERVAL_MINUTE),
                                                                      TYPE(SQL_INTERVAL_SECOND),
                                                                      TYPE(SQL_INTERVAL_YEAR_TO_MONTH),
                                                                      TYPE(SQL_INTERVAL_DAY_TO_HOUR),
                                                                      TYPE(SQL_INTERVAL_DAY_TO_MINUTE),
                                                                      TYPE(SQL_INTERVAL_DAY_TO_SECOND),
                                                                      TYPE(SQL_INTERVAL_HOUR_TO_MINUTE),
                                                                      TYPE(SQL_INTERVAL_HOUR_TO_SECOND),
                                                                      TYPE(SQL_INTERVAL_MINUTE_TO_SECOND)};
#undef TYPE

// Of the bracket that closes the one before the text.
size_t FindClosingBracket(std::string_view text) {
  // Starts at 1 for the bracket in front of the text. In "a[1]b] c" the inner pair raises and
  // lowers the depth, and the result is 5. Without a closing bracket it is npos.
  size_t depth = 1;
  for (size_t at = 0; at < text.size(); ++at) {
    depth += (text[at] == '[') - (text[at] == ']');
    if (depth == 0) return at;
  }
  return text.npos;
}

// Passes over blanks and comments.
const TSQLToken& ReadSignificant(TSQLParser& parser) {
  while (parser.GetNext() && (parser.Token().Kind == tkBlank || parser.Token().Kind == tkComment)) {
  }
  return parser.Token();
}

// Right behind two minus signs a blank would begin a comment.
void AppendBlank(std::string& text) {
  // "5--" becomes "5- - ": the minus signs are parted first, then the blank is added.
  if (text.ends_with("--")) text.insert(text.size() - 1, 1, ' ');
  text += ' ';
}

}  // namespace

void ReplaceBrace(std::string& text, std::string_view translation) {
  // The last character must be the opening brace that was just copied. A blank keeps the
  // translation apart from a word before it: "SELECT{fn NOW()}" gives "SELECT NOW()".
  text.pop_back();
  if (!text.empty() && std::string_view(" \t\r\n(,").find(text.back()) == text.npos) AppendBlank(text);
  text += translation;
}

TODBCMacros::TODBCMacros(TSQLParser parser, char identifierQuote, bool keepEscapeClauses)
    : parser_(parser), identifierQuote_(identifierQuote), keepEscapeClauses_(keepEscapeClauses) {
  // CopyNext must see blanks and comments to carry them over. Copies made for lookahead inherit
  // this, which is why they read with ReadSignificant.
  parser_.OmitBlank = parser_.OmitComment = false;
}

bool TODBCMacros::CopyNext(std::string& text) {
  if (!parser_.GetNext()) return false;
  const TSQLToken& token = Token();
  if (token.Is("[") && CopyBracketedName(text)) return isAfterValue_ = true;
  // Inside a clause a comment shrinks to a blank, which still separates the words around it.
  if (token.Kind == tkComment && depth_ > 0)
    AppendBlank(text);
  else
    text += token.Text;
  // Tells CopyBracketedName what a following "[" means. Directly behind an identifier, a literal
  // or "]" it is left as it stands; behind a keyword, a blank or another symbol it may open a
  // name.
  isAfterValue_ = token.Kind == tkWord     ? parser_.Code() == lxIdentifier
                  : token.Kind == tkSymbol ? token.Is("]")
                                           : token.Kind != tkBlank && token.Kind != tkComment;
  return true;
}

// Quotes and comments mean nothing in such a name, so the parser does not get to see it.
bool TODBCMacros::CopyBracketedName(std::string& text) {
  if (!identifierQuote_ || isAfterValue_) return false;
  const std::string_view rest = parser_.Text().substr(Token().EndPosition());
  const size_t end = FindClosingBracket(rest);
  if (end == rest.npos) {
    identifierQuote_ = 0;  // the text is wrong: looking again at each bracket would only take long
    return false;
  }
  AppendQuoted(text, rest.substr(0, end), identifierQuote_);
  // The parser continues with a new text that begins behind the bracket, so positions taken
  // earlier no longer apply.
  parser_.SetText(rest.substr(end + 1));
  return true;
}

// All or nothing: if one of the expected tokens is missing, parser_ has not moved. On success the
// blanks and comments between them are consumed too, without being copied.
bool TODBCMacros::Take(std::initializer_list<std::string_view> wordsAndSymbols) {
  TSQLParser ahead = parser_;
  for (const std::string_view expected : wordsAndSymbols)
    if (!ReadSignificant(ahead).Is(expected)) return false;
  parser_ = ahead;
  return true;
}

// Expects the parser right behind an opening brace. With nullopt nothing has been consumed, so the
// caller can still copy the unknown clause as it is.
std::optional<std::string> TODBCMacros::ParseMacro() {
  if (Take({"fn"})) return ParseFunction();
  for (const std::string_view keyword : kClauses)
    if (Take({keyword})) return GetClauseText(keyword, ParseContent());
  return std::nullopt;
}

std::string TODBCMacros::ParseFunction() {
  TSQLParser ahead = parser_;
  const TSQLToken name = ReadSignificant(ahead);
  // Without a name, reading goes on from parser_ and not from ahead, so the token just looked at
  // stays part of the content.
  if (name.Kind != tkWord) return GetFunctionText({}, std::string(Trim(ParseContent())));
  parser_ = ahead;
  return GetFunctionText(name.Text, ParseContent());
}

// Reads up to the matching closing brace, which is consumed but not returned. If the text ends
// first, the result is what was read so far.
std::string TODBCMacros::ParseContent() {
  constexpr int kDeepest = 200;  // the stack is the application's
  if (++depth_ > kDeepest) throw EODBCError(ss42000, "Escape clauses are nested too deeply");
  std::string content;
  while (CopyNext(content)) {
    if (Token().Is("}")) {
      content.pop_back();
      break;
    }
    if (!Token().Is("{")) continue;
    // For an unknown clause the opening brace is already in content, but the inner call drops the
    // closing one, so it is added again.
    if (const std::optional<std::string> clause = ParseMacro())
      ReplaceBrace(content, *clause);
    else
      content += ParseContent() + '}';
  }
  --depth_;
  return content;
}

// The results are views into text, which must outlive them. "f(a,,b)" gives a, NULL and b, and
// "f(a,)" gives a and NULL, but "f()" gives an empty list. Without a parenthesis the whole text is
// the first member and IsClosed stays false.
TODBCMacros::TParams TODBCMacros::ParseParams(std::string_view text) const {
  TSQLParser parser = parser_;
  parser.SetText(text);
  if (!parser.ToLexem("(")) return {text, {}};
  TParams params{text.substr(0, parser.Token().Position), {}};
  while (!params.IsClosed) {
    const size_t start = parser.Token().EndPosition();
    if (!parser.ToLexem({",", ")"})) break;
    params.IsClosed = parser.Token().Is(")");
    const std::string_view argument = text.substr(start, parser.Token().Position - start);
    if (!Trim(argument).empty())
      params.List.push_back(argument);
    else if (!params.IsClosed || !params.List.empty())
      params.List.push_back("NULL");
  }
  return params;
}

std::vector<std::string_view> TODBCMacros::GetParams(std::string_view text) const {
  TParams params = ParseParams(text);
  // An unclosed list counts as none, so callers never work with half of the arguments.
  if (!params.IsClosed) params.List.clear();
  // A member of a local variable is not moved by itself; without std::move the vector would be
  // copied.
  return std::move(params.List);
}

TODBCMacros::TConvertType TODBCMacros::ParseConvertType(std::string_view text) {
  // "SQL_DECIMAL(10,2)" splits into the name and "(10,2)". Without a parenthesis the minimum puts
  // the cut at the end, where substr yields an empty rest; npos would make it throw. An unknown
  // name keeps SQL_UNKNOWN_TYPE.
  const size_t bracket = std::min(text.find('('), text.size());
  TConvertType type{SQL_UNKNOWN_TYPE, Trim(text.substr(bracket))};
  for (const auto& [name, code] : kConvertTypes)
    if (kelvorn::EqualsNoCase(name, Trim(text.substr(0, bracket)))) type.Code = code;
  return type;
}

std::string TODBCMacros::GetFunctionText(std::string_view name, const std::string& args) const {
  // The parentheses are part of args, as ParseContent copies them along with the arguments.
  return Format(keepEscapeClauses_ ? "{fn %s%s}" : "%s%s", name, args);
}

std::string TODBCMacros::GetConvertText(std::string_view expression, std::string_view type) const {
  // The qualified name calls the version of this class, even where a derived class has its own.
  return TODBCMacros::GetFunctionText("CONVERT", Format("(%s,%s)", expression, type));
}

std::string TODBCMacros::GetClauseText(std::string_view keyword, const std::string& content) const {
  if (keepEscapeClauses_) return Format("{%s %s}", keyword, content);
  // Of these keywords only escape means something to the server outside the braces; for the others
  // the content alone remains.
  return keyword == "escape" ? "ESCAPE " + content : content;
}

}  // namespace odbc
