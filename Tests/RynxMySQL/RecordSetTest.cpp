// What the record set does beyond the cursors of ODBC.
#include "Engine/MyRecordSet.h"

#include <gtest/gtest.h>

#include "Engine.h"

using namespace rynx;

namespace {

struct RecordSet : testing::Test, TTestDatabase {
  RecordSet() : TTestDatabase("record_set") {
    Sql("CREATE TABLE t (id INT PRIMARY KEY, name VARCHAR(9), note TEXT) "
        "SELECT seq id, CONCAT('n', seq) name, 'x' note FROM seq_1_to_10");
  }
  void Open(TFetchMode mode, std::string_view sql = "SELECT * FROM t ORDER BY id") {
    Command.Execute(sql);
    records.Open(sql, context, mode);
  }
  // The first values of the rows that are left.
  std::string Rest() {
    std::string text;
    while (records.GetNextRecord()) text.append(records.Row()[0].Text()) += ' ';
    return text;
  }

  TMyMapRules rules;
  TFieldContext context{rules};
  TMySQLRecordSet records{Connection, Command};
};

TEST_F(RecordSet, StoresBlocksAsThePositionComesToThem) {
  int before = 0, after = 0;
  records.FetchRows = 3;
  records.OnBeforeFetch = [&] { return ++before < 3; };
  records.OnAfterFetch = [&] { ++after; };
  Open(fmOnDemand);
  EXPECT_TRUE(records.GetNextRecord());
  EXPECT_EQ(records.RecordCount(), 3u);
  EXPECT_EQ(Rest(), "2 3 4 5 6 ");
  records.FetchAll();
  EXPECT_EQ(before * 10 + after, 32);
  EXPECT_TRUE(records.GetPriorRecord());
  EXPECT_EQ(records.GetField(records.CurrentItem(), 1).Text(), "n6");
}

TEST_F(RecordSet, SortsAndGoesBackOnlyWhereRowsAreStored) {
  Open(fmOnDemand);
  records.SetIndexFieldNames("id DESC");
  EXPECT_EQ(Rest(), "10 9 8 7 6 5 4 3 2 1 ");
  Open(fmUniDirectional);
  EXPECT_TRUE(records.GetNextRecord() && records.GetNextRecord());
  EXPECT_FALSE(records.GetPriorRecord());
  EXPECT_EQ(MessageOf([&] { records.SetIndexFieldNames("id"); }),
            "IndexFieldNames must be empty when UniDirectional is True");
  EXPECT_EQ(MessageOf([&] { Open(fmFetchAll, "DO 1"); }), "SQL statement doesn't return rows");
}

TEST_F(RecordSet, ReopensInItsMode) {
  Open(fmFetchAll);
  Sql("DELETE FROM t WHERE id > 3");
  records.Reopen();
  EXPECT_EQ(records.RecordCount(), 3u);
  records.OpenSmartFetch("SELECT * FROM t ORDER BY id", context, {});
  Sql("INSERT INTO t (id) VALUES (7)");
  records.Reopen();
  EXPECT_TRUE(records.IsSmartFetch());
  EXPECT_EQ(Rest(), "1 2 3 7 ");
}

TEST_F(RecordSet, ReadsPrefetchedFieldsWithoutTheirRows) {
  records.OpenSmartFetch("SELECT * FROM t ORDER BY id", context, {.PrefetchedFields = "name"});
  Sql("DELETE FROM t WHERE id = 1");
  EXPECT_EQ(records.GetField(1, 1).Text(), "n1");
  EXPECT_EQ(MessageOf([&] { records.GetField(1, 2); }), "Record is not found");
  EXPECT_EQ(records.RecordCount(), 9u);
}

TEST_F(RecordSet, ChecksTheKeysThatAStatementOfItsOwnerGives) {
  const auto open = [&](const char* keys) {
    return MessageOf([&] { records.OpenSmartFetch("SELECT * FROM t", context, {.KeyValuesSQL = keys}); });
  };
  EXPECT_EQ(open("SELECT name FROM t"), "Key fields not found");
  EXPECT_EQ(open("SELECT name AS id FROM t"),
            "Fields of received result set do not correspond to fields of source dataset");
  EXPECT_EQ(open("SELECT id FROM t WHERE id % 4 = 0 ORDER BY id DESC"), "");
  EXPECT_EQ(Rest(), "8 4 ");
}

TEST_F(RecordSet, SendsNothingAfterABreak) {
  records.OpenSmartFetch("SELECT * FROM t", context, {});
  records.BreakFetch();
  EXPECT_EQ(ErrorOf([&] { records.GetRecord(1); }), kInterrupted);
  records.Begin(0);
  EXPECT_FALSE(records.GetRecord(1).empty());
}

TEST_F(RecordSet, HasItsChangesUndoneUpToASavepoint) {
  TMySQLTransaction& transaction = Connection.GetInternalTransaction();
  EXPECT_EQ(MessageOf([&] { transaction.Savepoint("a"); }), "Can't perform operation on inactive transaction");
  Connection.SetAutoCommit(false);
  Open(fmFetchAll);
  for (TItem item : {1, 2}) {
    EXPECT_EQ(records.Apply(_stDelete, item, {}), 1);
    if (item == 1) transaction.Savepoint("a; b");
  }
  transaction.RollbackToSavepoint("`a; b`");
  EXPECT_EQ(Sql("SELECT MIN(id) FROM t"), "2");
  transaction.ReleaseSavepoint("a; b");
  EXPECT_NE(ErrorOf([&] { transaction.RollbackToSavepoint("a; b"); }), 0);
  EXPECT_EQ(MessageOf([&] { transaction.CommitRetaining(); }), "Operation is not supported by the database");
}

}  // namespace
