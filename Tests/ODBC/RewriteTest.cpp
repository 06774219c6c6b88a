// The texts that escape clauses become. What the server makes of them is tried in EscapeTest.
#include "Statement/ODBC_Rewrite.h"

#include <gtest/gtest.h>

#include "Handles/ODBC_Errors.h"

using namespace odbc;
using rynx::TSQLParser;

namespace {

// Runs SQL texts through the escape clause translation and compares the results literally, blanks
// included. One helper sets up the macros for MySQL and the other those for further servers; both
// hand them to TranslateEscapes, which does the rewriting. Two more functions that change texts
// are tried directly, and the last test feeds in extremely long nesting.
std::string ForMySQL(std::string_view sql, int version = 10) {
  TODBCMySQLMacros macros(TSQLParser(sql), "utf8mb4", version);
  return TranslateEscapes(macros).SQL;
}

// A quote of 0 leaves names in square brackets as they are.
std::string ForOthers(std::string_view sql, bool keepEscapeClauses, char quote = '"') {
  TODBCMacros macros(TSQLParser(sql), quote, keepEscapeClauses);
  return TranslateEscapes(macros).SQL;
}

using TCases = std::initializer_list<std::pair<std::string_view, std::string_view>>;

}  // namespace

TEST(Rewrite, ForMySQL) {
  // Damaged clauses are translated as far as they go, so {d 'x' without its end still becomes a
  // call. Blank arguments of a procedure become NULL, yet p( ) has none. Brackets quote a name
  // after a keyword, a comma, a dot or a blank, but directly after a name or literal, as in a[1],
  // they stay.
  for (const auto& [sql, expected] : TCases{
           {"{d '2024-01-31'} {TS 'x' } {t 'x'}", "DATE( '2024-01-31') TIMESTAMP( 'x' ) TIME( 'x')"},
           {"{escape '!'}", "ESCAPE  '!'"},
           {"{oj [a] LEFT JOIN b ON {d 'x'}}", "{oj  `a` LEFT JOIN b ON DATE( 'x')}"},
           {"{Fn UCASE({fn left(x, 1)})}", "{fn UCASE({fn left(x, 1)})}"},
           {"{fn CHAR(65)} {fn CHAR(65, 66)}", "CHAR(65 USING utf8mb4) CHAR(65, 66)"},
           {"{fn CONVERT(f(a, b), sql_varchar (20), c)}", "CAST(f(a, b) AS CHAR(20))"},
           {"{fn CONVERT(x, SQL_DOUBLE)} {fn CONVERT(x, SQL_DECIMAL)}", "(x+ '0') CAST(x AS DECIMAL(19, 4))"},
           {"{fn CONVERT(x)} {fn CONVERT(x,SQL_INTERVAL_DAY)} {fn CONVERT(x,y}",
            "CAST(x,UNKNOWN) CAST(x,SQL_INTERVAL_DAY) CAST(NULL,UNKNOWN)"},
           {"{fn TIMESTAMPDIFF( sql_tsi_day,a,b)} {fn TIMESTAMPDIFF(HOUR,a,b)}",
            "TIMESTAMPDIFF(DAY,a,b) TIMESTAMPDIFF(HOUR,a,b)"},
           {"SELECT{d 'x'}", "SELECT DATE( 'x')"},
           {"{d 'x' -- }\n} /*! {d 'y'} */ '{d}'", "DATE( 'x'  \n) /*! {d 'y'} */ '{d}'"},
           {"{other {d 'x'}} {fn f({other 1})} {fn 1}", "{other DATE( 'x')} {fn f({other 1})} {fn 1}"},
           {"{d 'x'", "DATE( 'x')"},

           {"{call p}; { ? = CALL db.[a b](?)}", "CALL p(); SET ? = db.`a b`(?)"},
           {"{call p(1,,f(2,3), )} {call p( )} {call p(,{d 'x'})}",
            "CALL p(1,NULL,f(2,3),NULL) CALL p() CALL p(NULL,DATE( 'x'))"},

           {"SELECT[a], {fn NOW()}, t.[it's #1?], x [a`b[c]]", "SELECT`a`, {fn NOW()}, t.`it's #1?`, x `a``b[c]`"},
           {"a[1] 'a'[1] 1[1] [a][1] [a", "a[1] 'a'[1] 1[1] `a`[1] [a"},
       })
    EXPECT_EQ(ForMySQL(sql), expected);
  // The older version changes the result: the conversion to text disappears and the one to a bit
  // becomes SIGNED.
  EXPECT_EQ(ForMySQL("{fn CONVERT(x, SQL_CHAR)} {fn CONVERT(x, SQL_BIT)}", 3), "x CAST(x AS SIGNED)");
}

TEST(Rewrite, ForOtherServers) {
  const std::string sql = "{fn UCASE({fn LCASE([x])})} {oj a} {escape '!'} {guid 'g'}";
  EXPECT_EQ(ForOthers(sql, false), "UCASE(LCASE(\"x\"))  a ESCAPE  '!'  'g'");
  EXPECT_EQ(ForOthers(sql, true, 0), "{fn UCASE({fn LCASE([x])})} {oj  a} {escape  '!'} {guid  'g'}");
  EXPECT_EQ(TODBCMacros(TSQLParser(""), 0, true).GetConvertText("x", "SQL_BIT"), "{fn CONVERT(x,SQL_BIT)}");

  // Catalog and schema are both dropped, quoted or not and in any case, but only as whole names
  // directly before a dot: mydefault.t and the literal stay.
  EXPECT_EQ(RemoveVirtualCatalogAndSchema("DEFAULT.\"Default\".t, default .t, 'default.', mydefault.t", "default"),
            "t, default .t, 'default.', mydefault.t");
  // The type is replaced, together with its length, only inside a CAST; the same words after c are
  // left alone.
  EXPECT_EQ(ReplaceCastVarchar("CAST(a AS varchar) + CAST(b as VARCHAR(20)) + c AS VARCHAR, d", "TEXT"),
            "CAST(a AS TEXT) + CAST(b as TEXT) + c AS VARCHAR, d");
}

// Clauses nested 100,000 deep must end in an error that can be caught, not in an exhausted stack.
// Brackets, braces and parentheses that open no clause are no nesting in this sense and come
// through unchanged, however many there are.
TEST(Rewrite, StandsAnyDepth) {
  const auto repeat = [](std::string_view part) {
    std::string text;
    for (int i = 0; i < 100'000; ++i) text += part;
    return text;
  };
  for (const std::string& sql : {repeat("{fn f("), "{d " + repeat("{")}) EXPECT_THROW(ForMySQL(sql), EODBCError);
  for (const std::string& sql : {repeat(" ["), repeat("{")}) EXPECT_EQ(ForMySQL(sql), sql);
  EXPECT_EQ(ForMySQL("{fn CHAR" + repeat("(") + "}"), "CHAR" + repeat("("));
}
