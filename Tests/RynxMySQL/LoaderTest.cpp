// Filling tables with the loader.
#include <gtest/gtest.h>

#include <cmath>

#include "Data/Blob.h"
#include "Engine.h"
#include "Engine/MyLoader.h"
#include "SQL/Properties.h"

using namespace rynx;

namespace {

// Loads rows into a table t on a live server and reads them back with SQL. A test goes through
// Create, Prepare, Put and DoLoad, which sends the rows put so far, and Finish where the end of
// the loading matters. The loader shares one connection with Sql and Command, so its locks,
// transactions and statement counters are those of the statements around it. Columns are counted
// from 0 and rows from 1.
struct Loader : testing::Test, TTestDatabase {
  Loader() : TTestDatabase("loader") {}

  void Create(const std::string& columns = "(id INT PRIMARY KEY, name VARCHAR(9))") {
    Sql("CREATE OR REPLACE TABLE t " + columns);
    loader.TableName = "t";
    // The columns are read from the table, which must therefore exist by now.
    loader.CreateColumns();
  }
  void Put(int64_t row, std::initializer_list<Variant> values) {
    int column = 0;
    for (const Variant& value : values) loader.PutColumnData(column++, row, value);
  }
  // The counter belongs to the session and keeps growing, so a test compares two readings. The row
  // reads like Com_insert|12, and the number starts after the bar.
  int Count(const std::string& command) {
    const std::string row = Sql("SHOW SESSION STATUS LIKE 'Com_" + command + "'");
    return std::stoi(row.substr(row.find('|') + 1));
  }
  // Asks through another connection, because a statement on the loader's own could release the
  // very lock in question.
  static bool IsLocked() { return TTestConnection().SingleValue("SHOW OPEN TABLES FROM loader LIKE 't'", 2) == "1"; }

  TZnLoader loader{Connection};
};

TEST_F(Loader, WritesEachKindOfValue) {
  const auto blob = std::make_shared<TBlob>();
  blob->SetAsString("\xFF'\\");
  // Some values change on their way. The text 65 is a number to BIT(8) and comes back as the byte
  // A, and a currency counts ten-thousandths, so -12345 is -1.2345. Day 2.75 is two days after
  // 1899-12-30, with the time dropped by DATE. The fraction 4000 of a timestamp is in nanoseconds,
  // hence .000004.
  const struct {
    std::string Type;
    Variant Value;
    std::string Stored;
  } cases[] = {
      {"TINYINT(1)", true, "1"},
      {"BIGINT UNSIGNED", UINT64_MAX, "18446744073709551615"},
      {"BIT(8)", std::string("65"), "A"},
      {"DOUBLE", 0.1, "0.1"},
      {"DECIMAL(30,4)", *Variant(std::string("12345678901234567890.5")).ToBcd(), "12345678901234567890.5000"},
      {"DECIMAL(9,4)", TCurrency{-12345}, "-1.2345"},
      {"VARCHAR(20) CHARSET latin1", std::u16string(u"ä\\'), (1"), "ä\\'), (1"},
      {"BLOB", blob, "\xFF'\\"},
      {"VARBINARY(4)", kelvorn::TBytes{0, 0x80}, std::string("\0\x80", 2)},
      {"DATE", TDateTime{2.75}, "1900-01-01"},
      {"DATE", TODBCDate{100, 1, 1}, "0000-00-00"},
      {"TIME(3)", TDateTime{-(25 * 3600 + 3.5) / 86400}, "-25:00:03.500"},
      {"DATETIME(6)", TSQLTimeStamp{2024, 2, 29, 1, 2, 3, 4000}, "2024-02-29 01:02:03.000004"},
      {"INT", TNull(), "NULL"},
  };
  for (const auto& c : cases) {
    // The column is named with a reserved word, so loading works only if the name gets quoted.
    Create("(`order` " + c.Type + ")");
    loader.RowsPerQuery = 1;  // the first goes as text, the second to the prepared statement
    loader.Prepare();
    for (const int row : {1, 2}) Put(row, {c.Value});
    loader.DoLoad();
    EXPECT_EQ(Sql("SELECT * FROM t"), c.Stored + ' ' + c.Stored) << c.Type;
  }
  loader.Prepare();
  EXPECT_THROW(Put(1, {NAN}), kelvorn::EConvertError);
  // The refused NAN has not used up row 1. This text must reach the INT column as one bad value
  // and not as the end of one row and the start of another.
  Put(1, {std::string("1), (2")});
  EXPECT_NE(ErrorOf([&] { loader.DoLoad(); }), 0);
}

TEST_F(Loader, DescribesAndFindsColumns) {
  Create("(flag TINYINT(1), price DECIMAL(8,2), Name VARCHAR(9))");
  EXPECT_EQ(loader.Columns[0].DataType, dtInt32);
  EXPECT_EQ(loader.Columns[1].Precision * 10 + loader.Columns[1].Scale, 82u);
  EXPECT_EQ(loader.Columns.GetColumnByName("NAME").Size, 9u);
  EXPECT_EQ(MessageOf([&] { loader.Columns.GetColumnByName("x"); }), "Invalid column name");
  // With nothing but names given, CheckColumnsInfo looks up their places in the table: name is the
  // third column, number 2, and an unknown one gets -1.
  loader.Columns = {{"name"}, {"gone"}};
  loader.CheckColumnsInfo();
  EXPECT_EQ(loader.Columns[0].ActualFieldNo, 2);
  EXPECT_EQ(loader.Columns[1].ActualFieldNo, -1);
}

TEST_F(Loader, TakesNamesForNothingButNames) {
  Sql("CREATE TABLE `t; DO 1` (`key` INT)");
  loader.TableName = " ";
  EXPECT_EQ(MessageOf([&] { loader.Prepare(); }), "TableName must be defined");
  // What follows the dot is one table name, semicolon and blanks included.
  loader.TableName = "loader.t; DO 1";
  loader.Columns = {{"key"}};
  loader.SetProp(propQuoteNames, true);
  loader.Prepare();
  Put(1, {7});
  loader.DoLoad();
  EXPECT_EQ(Sql("SELECT * FROM `t; DO 1`"), "7");
}

TEST_F(Loader, TakesRowsOnlyInTheirOrder) {
  Create();
  const auto put = [&](int column, int row) { return MessageOf([&] { loader.PutColumnData(column, row, row); }); };
  EXPECT_EQ(put(0, 1), "The PutColumnData method must be called from the OnPutData event only");
  loader.Prepare();
  for (const int column : {-1, 2}) EXPECT_EQ(put(column, 1), "Invalid column number");
  for (const int row : {0, 2}) EXPECT_EQ(put(0, row), "Invalid row number");
  // A value may go to the current row or to the next one. After row 2, row 1 is over and row 4
  // would skip one. DoLoad closes the current row, but the count goes on, so row 3 comes next.
  for (const int row : {1, 2}) EXPECT_EQ(put(0, row), "");
  for (const int row : {1, 4}) EXPECT_EQ(put(0, row), "Invalid row number");
  loader.DoLoad();
  EXPECT_EQ(put(1, 2), "Invalid row number");
  EXPECT_EQ(put(0, 3), "");
  loader.DoLoad();
  loader.Finish();
  EXPECT_FALSE(loader.IsPutColumnDataAllowed());
  EXPECT_EQ(Sql("SELECT id FROM t"), "1 2 3");
}

TEST_F(Loader, FillsGapsAndForgetsDiscardedRows) {
  for (const bool blank : {true, false}) {
    Create();
    loader.SetProp(propUseBlankValues, blank);
    loader.Prepare();
    loader.DiscardRow();
    Put(1, {1, std::string("a")});
    Put(2, {2, std::string("dropped")});
    loader.DiscardRow();
    // The discarded row gives its number back. Its name is left out this time and becomes NULL
    // with blank values. Without them it repeats the last row that was kept, so a and not dropped.
    Put(2, {3});
    loader.DoLoad();
    EXPECT_EQ(Sql("SELECT * FROM t"), blank ? "1|a 3|NULL" : "1|a 3|a");
  }
}

TEST_F(Loader, LimitsStatementsInRowsAndBytes) {
  // 250 rows at 100 a statement make 3 statements, and 0 sets no limit in rows. The last two cases
  // reach 3 through their size: 40 rows of 10,000 bytes, and 5 rows of 200,000, far below the 100
  // allowed.
  const struct {
    int RowsPerQuery, Rows;
    size_t Bytes;
    int Statements;
  } cases[] = {{100, 250, 1, 3}, {0, 250, 1, 1}, {0, 40, 10'000, 3}, {100, 5, 200'000, 3}};
  for (const auto& c : cases) {
    Create("(note LONGTEXT)");
    const int before = Count("insert");
    loader.SetProp(propRowsPerQuery, c.RowsPerQuery);
    loader.Prepare();
    for (int row = 1; row <= c.Rows; ++row) Put(row, {std::string(c.Bytes, 'x')});
    loader.DoLoad();
    EXPECT_EQ(Count("insert") - before, c.Statements) << &c - cases;
    EXPECT_EQ(Sql("SELECT COUNT(*) FROM t"), std::to_string(c.Rows));
  }
}

TEST_F(Loader, LetsALongRowSetNoLimitForTheOthers) {
  Create("(note LONGTEXT)");
  const int before = Count("insert");
  loader.Prepare();
  // If the first row's 400,000 bytes were taken as the size of each, the 4999 short ones would
  // need far more statements.
  for (int row = 1; row <= 5000; ++row) Put(row, {std::string(row == 1 ? 400'000 : 10, 'x')});
  loader.DoLoad();
  EXPECT_EQ(Count("insert") - before, 3);  // one finds out
  EXPECT_EQ(Sql("SELECT COUNT(*) FROM t"), "5000");
}

TEST_F(Loader, LeavesImpossibleMomentsToTheServerToRefuse) {
  const std::pair<const char*, Variant> kCases[] = {{"DATE", TODBCDate{2023, 2, 30}},
                                                    {"DATE", TODBCDate{2023, 13, 1}},
                                                    {"DATETIME", TSQLTimeStamp{2023, 2, 30, 1, 2, 3, 0}},
                                                    {"TIME", TODBCTime{900, 0, 0}}};
  for (const auto& [type, value] : kCases)
    for (const int good : {0, 1}) {  // as text, or to the prepared statement
      Create(std::string("(a ") + type + ")");
      loader.RowsPerQuery = 1;
      loader.Prepare();
      // A NULL takes the place of the first statement, so that the bad value goes to the second,
      // the prepared one.
      if (good) Put(1, {TNull()});
      Put(good + 1, {value});
      EXPECT_EQ(ErrorOf([&] { loader.DoLoad(); }), 1292) << type << good;
    }
}

TEST_F(Loader, TreatsDuplicatesAsAsked) {
  const auto load = [&](_TMyDuplicateKeys duplicates, const char* engine) {
    Create(std::string("(id INT PRIMARY KEY, name VARCHAR(9)) ENGINE ") + engine);
    loader.SetProp(propDuplicateKeys, static_cast<int>(duplicates));
    loader.Prepare();
    Put(1, {1, std::string("old")});
    Put(2, {1, std::string("new")});
    return ErrorOf([&] { loader.DoLoad(); });
  };
  EXPECT_EQ(load(_dkNone, "InnoDB"), 1062);
  EXPECT_EQ(load(_dkIgnore, "InnoDB"), 0);
  EXPECT_EQ(Sql("SELECT name FROM t"), "old");
  loader.SetProp(propDelayed, true);
  // InnoDB knows no delayed writing and the server says so with 1616. MyISAM does, and there the
  // FLUSH makes the server write the waiting rows before they are read.
  EXPECT_EQ(load(_dkReplace, "InnoDB"), 1616);
  EXPECT_EQ(load(_dkReplace, "MyISAM"), 0);
  EXPECT_EQ(Sql("FLUSH TABLES t; SELECT name FROM t"), "new");
  EXPECT_EQ(loader.GetProp(propDuplicateKeys).ToInt64(), 2);
  EXPECT_THROW(loader.SetProp(propDuplicateKeys, 3), kelvorn::EConvertError);
  EXPECT_THROW(loader.GetProp(propFetchAll), EAssertionFailed);
}

TEST_F(Loader, KeepsNeitherRowsNorLockAfterAFailure) {
  Create();
  loader.SetProp(propLock, true);
  loader.Prepare();
  EXPECT_TRUE(IsLocked());
  Put(1, {1});
  Put(2, {1});
  EXPECT_EQ(ErrorOf([&] { loader.DoLoad(); }), 1062);
  EXPECT_FALSE(IsLocked());
  // The failed rows are gone but their numbers are spent, so the next row is 3. The next DoLoad
  // takes the lock again by itself.
  Put(3, {3});
  loader.DoLoad();
  EXPECT_TRUE(IsLocked());
  loader.Finish();
  EXPECT_FALSE(IsLocked());
  EXPECT_EQ(Sql("SELECT id FROM t"), "3");
}

TEST_F(Loader, LeavesItsLockToTheNextStatementWhenItIsNotFinished) {
  Create();
  for (const bool isPrepared : {false, true}) {
    Command.SetSQL("DO 1");
    // Prepared before the lock is taken, so that Execute is the first statement to follow the
    // unfinished loader.
    if (isPrepared) Command.Prepare();
    {
      TZnLoader unfinished(Connection);
      unfinished.TableName = "t";
      unfinished.Lock = true;
      unfinished.Prepare();
    }
    EXPECT_TRUE(IsLocked());
    Command.Execute();
    EXPECT_FALSE(IsLocked());
  }
}

TEST_F(Loader, LocksAgainInANewSession) {
  Create();
  // USE holds for one session, so the table is named with its database to be found after the
  // reconnect.
  loader.TableName = "loader.t";
  loader.Lock = true;
  loader.Prepare();
  Connection.Disconnect();
  Connection.Connect();
  Put(1, {1});
  loader.DoLoad();
  // The new session counts from zero, so this one is the lock that DoLoad took in place of the
  // lost one.
  EXPECT_EQ(Count("lock_tables"), 1);
  loader.Finish();
}

TEST_F(Loader, CommitsNoTransactionOfItsConnection) {
  Create();
  loader.Lock = true;
  Sql("BEGIN; INSERT INTO t (id) VALUES (1)");
  // LOCK TABLES would commit the open transaction, so Prepare refuses. It does the same with
  // autocommit off, even before a transaction has begun. Without the lock, the loaded rows belong
  // to the transaction and go with its rollback.
  EXPECT_EQ(MessageOf([&] { loader.Prepare(); }), "Can't perform operation on active transaction");
  Sql("ROLLBACK");
  Connection.SetAutoCommit(false);
  EXPECT_EQ(MessageOf([&] { loader.Prepare(); }), "Can't perform operation on active transaction");
  loader.Lock = false;
  loader.Prepare();
  Put(1, {2});
  loader.DoLoad();
  Connection.Rollback();
  EXPECT_EQ(Sql("SELECT id FROM t"), "");
}

}  // namespace
