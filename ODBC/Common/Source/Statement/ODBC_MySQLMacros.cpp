// MySQL reads {oj} and most of {fn} itself. Here are the clauses that it does not know, or takes for something else.
#include "Base/Format.h"
#include "Statement/ODBC_Macros.h"

namespace odbc {
namespace {

using kelvorn::EqualsNoCase;
using kelvorn::Format;

constexpr std::pair<std::string_view, std::string_view> kClauses[] = {
    {"escape", "ESCAPE %s"},
    {"d", "DATE(%s)"},
    {"t", "TIME(%s)"},
    {"ts", "TIMESTAMP(%s)"},
    {"guid", "UNHEX(REPLACE(REPLACE(REPLACE(REPLACE(%s,'{',''),'}',''),'-',''),' ',''))"},
};

constexpr std::pair<std::string_view, std::string_view> kUnits[] = {{"SQL_TSI_FRAC_SECOND", "MICROSECOND"},
                                                                    {"SQL_TSI_SECOND", "SECOND"},
                                                                    {"SQL_TSI_MINUTE", "MINUTE"},
                                                                    {"SQL_TSI_HOUR", "HOUR"},
                                                                    {"SQL_TSI_DAY", "DAY"},
                                                                    {"SQL_TSI_WEEK", "WEEK"},
                                                                    {"SQL_TSI_MONTH", "MONTH"},
                                                                    {"SQL_TSI_QUARTER", "QUARTER"},
                                                                    {"SQL_TSI_YEAR", "YEAR"}};

// The first %s is the expression, a second one the length or precision that the type is given.
constexpr struct {
  SQLSMALLINT Types[6];
  std::string_view Text;
  std::string_view UsualSuffix = {};
  int FirstVersion = 0;  // older servers get the expression alone
} kConversions[] = {
    {{SQL_FLOAT, SQL_REAL, SQL_DOUBLE}, "(%s+ '0')"},
    {{SQL_DATE, SQL_TYPE_DATE}, "DATE(%s)"},
    {{SQL_TIME, SQL_TYPE_TIME}, "TIME(%s)"},
    {{SQL_TIMESTAMP, SQL_TYPE_TIMESTAMP}, "TIMESTAMP(%s)"},
    {{SQL_CHAR, SQL_VARCHAR, SQL_LONGVARCHAR, SQL_WCHAR, SQL_WVARCHAR, SQL_WLONGVARCHAR},
     "CAST(%s AS CHAR%s)",
     "",
     4},
    {{SQL_BINARY, SQL_VARBINARY, SQL_LONGVARBINARY}, "CAST(%s AS BINARY%s)", "", 4},
    {{SQL_NUMERIC, SQL_DECIMAL}, "CAST(%s AS DECIMAL%s)", "(19, 4)"},
    {{SQL_INTEGER, SQL_SMALLINT, SQL_BIGINT, SQL_TINYINT, SQL_BIT}, "CAST(%s AS SIGNED)"},
    {{SQL_GUID}, "CAST(%s AS BINARY(16))"},
};

std::string_view UnitOf(std::string_view interval) {
  interval = kelvorn::Trim(interval);
  for (const auto& [name, unit] : kUnits)
    if (EqualsNoCase(name, interval)) return unit;
  return interval;
}

}  // namespace

std::string TODBCMySQLMacros::GetClauseText(std::string_view keyword, const std::string& content) const {
  for (const auto& [known, text] : kClauses)
    if (known == keyword) return Format(text, content);
  return TODBCMacros::GetClauseText(keyword, content);
}

std::string TODBCMySQLMacros::GetFunctionText(std::string_view name, const std::string& args) const {
  // ODBC counts characters, without the blanks at the end.
  if (EqualsNoCase(name, "LENGTH")) return "CHAR_LENGTH(RTRIM" + args + ")";
  if (EqualsNoCase(name, "CHAR")) {
    const auto params = GetParams(args);
    return params.size() == 1 && !usedCharset_.empty() ? Format("CHAR(%s USING %s)", params[0], usedCharset_)
                                                       : "CHAR" + args;
  }
  if (EqualsNoCase(name, "TIMESTAMPDIFF")) {
    const auto params = GetParams(args);
    return params.size() == 3 ? Format("TIMESTAMPDIFF(%s,%s,%s)", UnitOf(params[0]), params[1], params[2])
                              : "TIMESTAMPDIFF" + args;
  }
  if (EqualsNoCase(name, "CONVERT")) {
    const auto params = GetParams(args);
    return GetConvertText(params.empty() ? "NULL" : params[0], params.size() < 2 ? "UNKNOWN" : params[1]);
  }
  return TODBCMacros::GetFunctionText(name, args);
}

std::string TODBCMySQLMacros::GetConvertText(std::string_view expression, std::string_view type) const {
  const auto [code, suffix] = ParseConvertType(type);
  for (const auto& conversion : kConversions) {
    if (code == SQL_UNKNOWN_TYPE || std::ranges::count(conversion.Types, code) == 0) continue;
    if (serverPrimaryVer_ < conversion.FirstVersion) return std::string(expression);
    return Format(conversion.Text, expression, suffix.empty() ? conversion.UsualSuffix : suffix);
  }
  return Format("CAST(%s,%s)", expression, type);  // which the server refuses
}

}  // namespace odbc
