// Stored routines as the server describes them, and the texts that call them.
#include <gtest/gtest.h>

#include "Engine.h"
#include "Schema/MyRoutines.h"
#include "SQL/ParamList.h"

using namespace rynx;

namespace {

// Creates stored routines on a test server and checks how their declarations become call texts and
// parameters. CreateProcCall fills Command with both, so several tests run the generated text
// through Sql and compare the rows, while others look at the parsed parameters alone. Session
// settings such as sql_mode stay in force for later statements of a test, so the order of the Sql
// calls matters.
struct Routines : testing::Test, TTestDatabase {
  Routines() : TTestDatabase("routines") {}
};

}  // namespace

TEST_F(Routines, AreCalledWithTheirOutputs) {
  Sql("CREATE PROCEDURE p(IN a INT, INOUT b VARCHAR(20), OUT c DECIMAL(10,2)) SET c = a");
  const TProcCall call = CreateProcCall(Command, "p", {});
  // The INOUT value goes in through a variable set beforehand, the IN value keeps its own marker,
  // and a final SELECT fetches the outputs. The cast gives @c its declared precision and scale.
  EXPECT_EQ(call.SQL, "SET @b = ?; CALL p(?, @b, @c); SELECT @b AS '@b', CAST(@c AS DECIMAL(10,2)) AS '@c'");
  EXPECT_TRUE(call.UserSQL.starts_with("SET @b = :b; CALL p(:a, @b, @c)"));
  EXPECT_EQ(Command.SQL(), call.SQL);
  EXPECT_EQ(Command.Params().ParamByName("b").GetSize(), 20);

  Command.Params().ParamByName("a").SetValue(7);
  // Without describing, the parameters already in the command stay, so the 7 set above survives.
  CreateProcCall(Command, "p", {}, /*needDescribe=*/false);
  EXPECT_EQ(Command.Params().ParamByName("a").GetValue().ToInt64(), 7);
  Connection.SetUseUnicode(true);
  CreateProcCall(Command, "p", TRoutineOptions::Of(Connection));
  EXPECT_EQ(Command.Params().ParamByName("b").GetDataType(), dtWStr);

  // In this mode double quotes enclose names and '\' is a complete string, so the ENUM below has
  // two values, a backslash and a parenthesis.
  Sql("SET sql_mode = 'ANSI_QUOTES,NO_BACKSLASH_ESCAPES'");
  // The parentheses in the name, the comment and the ENUM must not be taken for the ends of the
  // parameter list.
  Sql(R"(CREATE PROCEDURE "it's`(" (OUT "a' b" numeric(30, 2), /* ) */ OUT e ENUM('\', ')'), OUT $t DATETIME(6), OUT status BIGINT UNSIGNED)
         SET "a' b" = 1.5, e = ')', $t = '2020-01-02 03:04:05.678901', status = ~0)");
  for (const TRoutineOptions& options : {TRoutineOptions(), {.Server = {5, 0, 3}}})
    EXPECT_EQ(Sql(CreateProcCall(Command, "routines.`it's``(`", options).SQL),
              "1.50|)|2020-01-02 03:04:05.678901|18446744073709551615");
}

TEST_F(Routines, OfTheModeOracleKeepTheTimeOfADate) {
  Sql("SET sql_mode = ORACLE");
  Sql("CREATE PROCEDURE p(d OUT DATE) AS BEGIN d := '2020-01-02 03:04:05'; END");
  // The mode is reset before the call, so the meaning of DATE must come from the mode stored with
  // the procedure. The function of the same name would answer 1 if it were picked instead.
  Sql("SET sql_mode = ''; CREATE FUNCTION p() RETURNS INT RETURN 1");
  for (const bool isEmbedded : {false, true})
    EXPECT_EQ(Sql(CreateProcCall(Command, "p", {.IsEmbedded = isEmbedded}).SQL), "2020-01-02 03:04:05");
}

TEST_F(Routines, HaveTheirResultFirst) {
  Sql("CREATE FUNCTION f(a TINYINT(1), b TEXT) RETURNS INT UNSIGNED RETURN (1)");
  Command.SetProp(propQuoteNames, true);
  for (const bool isEmbedded : {false, true}) {
    const TProcCall call =
        CreateProcCall(Command, "f", {.IsEmbedded = isEmbedded, .EnableBoolean = true, .UseUnicode = true});
    EXPECT_EQ(call.SQL, "SELECT `f`(?, ?)");
    // Two markers but three parameters: the result comes first and has no marker in the text.
    ASSERT_EQ(call.Params.size(), 3u);
    EXPECT_EQ(call.Params[0].Name, "Result");
    EXPECT_EQ(call.Params[0].Direction, pdResult);
    EXPECT_EQ(call.Params[0].DataType, dtUInt32);
    EXPECT_EQ(call.Params[1].DataType, dtBool);
    EXPECT_EQ(call.Params[2].DataType, dtWideMemo);
  }
}

TEST_F(Routines, KnowTheWordsForTypes) {
  const struct {
    std::string declared, type;
    int size;
    TDataType dataType;
  } cases[] = {
      {"tinyint(1)", "TINYINT", 1, dtInt8},
      {"int8 zerofill", "BIGINT", -1, dtUInt64},
      {"dec (5 , 2)", "DECIMAL(5,2)", 5, dtDecimal},
      {"real", "DOUBLE", -1, dtFloat},
      {"double precision", "DOUBLE", -1, dtFloat},
      {"bit", "BIT", -1, dtBool},
      {"bit(9)", "BIT", 9, dtUInt64},
      {"national character varying(7)", "VARCHAR", 7, dtAStr},
      {"set('1,2', '3') character set latin1", "SET", -1, dtAStr},
      {"long varbinary", "MEDIUMBLOB", -1, dtBlob},
  };
  const TRoutineOptions options;
  for (const auto& c : cases) {
    // The second parameter shows that a type ends at the right comma, not at one inside "dec (5 ,
    // 2)" or '1,2'.
    const TParamInfos params = ParseRoutineParams(TSQLParser("a " + c.declared + ", INOUT b INT"), false, &options);
    ASSERT_EQ(params.size(), 2u) << c.declared;
    EXPECT_EQ(std::tie(params[0].ParamType, params[0].Size, params[0].DataType), std::tie(c.type, c.size, c.dataType))
        << c.declared;
  }
  // With no options the type is not mapped to a data type, so an unknown word passes; with options
  // it is an error.
  EXPECT_EQ(ParseRoutineParams(TSQLParser("a inet6"), false, nullptr)[0].ParamType, "INET6");
  EXPECT_EQ(MessageOf([&] { ParseRoutineParams(TSQLParser("a inet6"), false, &options); }),
            "Unknown column type \"INET6\" in \"a inet6\"");
  EXPECT_EQ(MessageOf([&] { ParseRoutineParams(TSQLParser("a (1)"), false, &options); }), "( in a (1), Name = a");
}

TEST_F(Routines, ThatCannotBeSeenAreErrors) {
  EXPECT_EQ(ErrorOf([&] { GetRoutineInfo(Command, "none", {}); }), 1305);
  EXPECT_EQ(MessageOf([&] { GetRoutineInfo(Command, "x' OR '1", {.IsEmbedded = true}); }),
            "Routine `x' OR '1` does not exist");

  // EXECUTE lets the user call the routine but not read its body, which must be told apart from a
  // routine that does not exist.
  Sql("CREATE PROCEDURE p(a INT) DO a; CREATE OR REPLACE USER only_executes; GRANT EXECUTE ON routines.* TO "
      "only_executes");
  TTestConnection limited(ServerSettings("only_executes"));
  TMySQLCommand command(limited);
  EXPECT_EQ(MessageOf([&] { GetRoutineInfo(command, "routines.p", {}); }),
            "The user has no right to see the definition of `routines`.`p`");
}
