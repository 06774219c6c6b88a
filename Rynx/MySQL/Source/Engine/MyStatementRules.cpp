#include "Engine/MyStatementRules.h"

#include <algorithm>
#include <utility>

namespace rynx {
namespace {

// Words that a bracket may follow without the call of a stored function: keywords, types and common functions.
constexpr std::string_view kHarmlessWords =
    " ABS ACOS ADDDATE ADDTIME AES_DECRYPT AES_ENCRYPT AGAINST ALL AND ANY AS ASCII ASIN ATAN ATAN2 AVG BETWEEN BIN"
    " BINARY BIN_TO_UUID BIT_AND BIT_COUNT BIT_LENGTH BIT_OR BIT_XOR BY CASE CAST CEIL CEILING CHAR CHARACTER_LENGTH"
    " CHAR_LENGTH COALESCE COMPRESS CONCAT CONCAT_WS CONNECTION_ID CONV CONVERT CONVERT_TZ COS COT COUNT CRC32"
    " CUME_DIST CURDATE CURRENT_DATE CURRENT_TIME CURRENT_TIMESTAMP CURRENT_USER CURTIME DATABASE DATE DATEDIFF"
    " DATETIME DATE_ADD DATE_FORMAT DATE_SUB DAY DAYNAME DAYOFMONTH DAYOFWEEK DAYOFYEAR DECIMAL DEGREES DENSE_RANK"
    " DISTINCT DIV ELSE ELT EXCEPT EXISTS EXP EXTRACT FIELD FIND_IN_SET FIRST_VALUE FLOOR FORMAT FROM FROM_BASE64"
    " FROM_DAYS FROM_UNIXTIME GREATEST GROUP_CONCAT HAVING HEX HOUR IF IFNULL IN INDEX INET6_ATON INET6_NTOA"
    " INET_ATON INET_NTOA INSERT INSTR INTERSECT INTERVAL ISNULL JOIN JSON_ARRAY JSON_ARRAYAGG JSON_CONTAINS"
    " JSON_CONTAINS_PATH JSON_EXISTS JSON_EXTRACT JSON_INSERT JSON_KEYS JSON_LENGTH JSON_MERGE_PATCH"
    " JSON_MERGE_PRESERVE JSON_OBJECT JSON_OBJECTAGG JSON_OVERLAPS JSON_PRETTY JSON_QUERY JSON_QUOTE JSON_REMOVE"
    " JSON_REPLACE JSON_SEARCH JSON_SET JSON_TYPE JSON_UNQUOTE JSON_VALID JSON_VALUE KEY LAG LAST_DAY LAST_VALUE"
    " LCASE LEAD LEAST LEFT LENGTH LIKE LINESTRING LN LOCALTIME LOCALTIMESTAMP LOCATE LOG LOG10 LOG2 LOWER LPAD LTRIM"
    " MAKEDATE MAKETIME MATCH MAX MBRCONTAINS MBRINTERSECTS MBRWITHIN MD5 MICROSECOND MID MIN MINUTE MOD MONTH"
    " MONTHNAME NOT NOW NTH_VALUE NTILE NULLIF NVL OCTET_LENGTH ON OR ORD OVER PARTITION PERCENT_RANK PERIOD_ADD"
    " PERIOD_DIFF PI POINT POLYGON POSITION POW POWER QUARTER QUOTE RADIANS RAND RANK REGEXP REGEXP_INSTR REGEXP_LIKE"
    " REGEXP_REPLACE REGEXP_SUBSTR REPEAT REPLACE REVERSE RIGHT RLIKE ROUND ROW ROW_NUMBER RPAD RTRIM SCHEMA SECOND"
    " SEC_TO_TIME SELECT SHA SHA1 SHA2 SIGN SIN SLEEP SOME SOUNDEX SPACE SQRT STD STDDEV STDDEV_POP STDDEV_SAMP"
    " STRCMP STR_TO_DATE ST_AREA ST_ASBINARY ST_ASGEOJSON ST_ASTEXT ST_ASWKB ST_ASWKT ST_BUFFER ST_CENTROID"
    " ST_CONTAINS ST_DISTANCE ST_DISTANCE_SPHERE ST_ENVELOPE ST_EQUALS ST_GEOMFROMGEOJSON ST_GEOMFROMTEXT"
    " ST_GEOMFROMWKB ST_INTERSECTION ST_INTERSECTS ST_ISVALID ST_LATITUDE ST_LENGTH ST_LONGITUDE ST_SRID ST_WITHIN"
    " ST_X ST_Y SUBDATE SUBSTR SUBSTRING SUBSTRING_INDEX SUBTIME SUM SYSDATE TAN THEN TIME TIMEDIFF TIMESTAMP"
    " TIMESTAMPADD TIMESTAMPDIFF TIME_FORMAT TIME_TO_SEC TO_BASE64 TO_DAYS TO_SECONDS TRIM TRUNCATE UCASE UNCOMPRESS"
    " UNHEX UNION UNIX_TIMESTAMP UPPER USER USING UTC_DATE UTC_TIME UTC_TIMESTAMP UUID UUID_TO_BIN VALUES VARIANCE"
    " VAR_POP VAR_SAMP VERSION WEEK WEEKDAY WEEKOFYEAR WHEN WHERE XOR YEAR YEARWEEK ";

bool IsAmong(const TSQLToken& token, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&token](std::string_view word) { return token.Is(word); });
}

bool MayBeStored(const TSQLToken& beforeName, const TSQLToken& name) {
  if (name.Kind == tkSymbol || name.Kind == tkEnd) return false;
  return beforeName.Is(".") || name.Kind != tkWord ||
         kHarmlessWords.find(' ' + kelvorn::ToUpper(name.Text) + ' ') == kHarmlessWords.npos;
}

// As the path in `document->?` and `document->>?`.
bool IsBehindArrow(std::string_view text, const TSQLToken& token) {
  const std::string_view before = kelvorn::Trim(text.substr(0, token.Position));
  return before.ends_with("->") || before.ends_with("->>");
}

// Where the first comment begins whose content the server runs.
size_t FindRunComment(std::string_view text) {
  return std::min(text.find("/*!"), text.find("/*M!"));
}

// The server finds the end of such a comment by reading what stands in it, the parser by the first "*/".
bool EndsAlike(std::string_view comment, bool backslashEscapes) {
  constexpr size_t kOpening = 3, kClosing = 2;
  const std::string content = std::string(comment.substr(kOpening, comment.size() - kOpening - kClosing)) + ';';
  TSQLParser parser(content, backslashEscapes);
  bool isAtEnd = false;
  while (parser.GetNext()) isAtEnd = parser.Token().Is(";") && parser.Token().EndPosition() == content.size();
  return isAtEnd;
}

}  // namespace

bool IsPlainSelect(TSQLParser parser) {
  if (FindRunComment(parser.Text()) != std::string_view::npos) return false;
  do parser.GetNext();
  while (parser.Token().Is("("));
  if (!IsAmong(parser.Token(), {"SELECT", "WITH"})) return false;
  const TSQLParser query = parser;
  for (TSQLToken last = parser.Token(); parser.GetNext(); last = parser.Token()) {
    const TSQLToken& token = parser.Token();
    if (last.Is(";") && !token.Is(";")) return false;
    if (token.Kind == tkWord && IsAmong(token, {"INTO", "UPDATE", "DELETE", "INSERT", "LOCK", "SHARE"})) return false;
    if (token.Kind == tkSymbol && token.Text[0] == ':') return false;  // assigns a variable
  }
  return !MayCallStoredFunction(query);
}

bool MayCallStoredFunction(TSQLParser parser) {
  for (TSQLToken second, last; parser.GetNext(); second = std::exchange(last, parser.Token()))
    if (parser.Token().Is("(") && MayBeStored(second, last)) return true;
  return false;
}

bool MayRefuseExpressions(TSQLParser parser, bool isChange) {
  while (parser.GetNext()) {
    const TSQLToken& token = parser.Token();
    if (IsAmong(token, {"JSON_TABLE", "JSON_VALUE"}) || (token.Is("?") && IsBehindArrow(parser.Text(), token)))
      return true;
    if (!isChange && IsAmong(token, {"ALTER", "CHANGE", "CREATE", "DUMPFILE", "GRANT", "LOAD", "OUTFILE", "PASSWORD",
                                     "PREPARE", "SEPARATOR", "SHOW", "SIGNAL", "XA"}))
      return true;
  }
  return false;
}

bool MayHideBackquote(std::string_view sql) {
  for (size_t at = sql.find('`', 1); at != sql.npos; at = sql.find('`', at + 1))
    if (sql[at - 1] & 0x80) return true;
  return false;
}

TEscapeRules TEscapeRules::OfMode(std::string_view mode) {
  const bool escapes = mode.find("NO_BACKSLASH_ESCAPES") == mode.npos;
  return {escapes, escapes && mode.find("ANSI_QUOTES") == mode.npos};
}

bool ReadsAlike(TSQLParser parser, TEscapeRules rules) {
  parser.OmitComment = false;
  while (parser.GetNext()) {
    const TSQLToken& token = parser.Token();
    if (token.Kind == tkComment && FindRunComment(token.Text) == 0 && token.Text.ends_with("*/") &&
        !(EndsAlike(token.Text, rules.InApostrophes) && EndsAlike(token.Text, rules.InDoubleQuotes)))
      return false;
    if (token.Kind != tkString) continue;
    TSQLParser other(parser.Text().substr(token.Position),
                     token.Text[0] == '"' ? rules.InDoubleQuotes : rules.InApostrophes);
    other.GetNext();
    if (other.Token().Text.size() != token.Text.size()) return false;
  }
  return true;
}

bool ReadsAlikeInEveryMode(TSQLParser parser) {
  const std::string_view text = parser.Text();
  return (text.find('\\') == text.npos && FindRunComment(text) == text.npos) ||
         (ReadsAlike(parser, {true, true}) && ReadsAlike(parser, {false, false}));
}

}  // namespace rynx
