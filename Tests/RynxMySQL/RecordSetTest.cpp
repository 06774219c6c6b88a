// What the record set does beyond the cursors of ODBC.
#include "RecordSet.h"

#include "Data/FieldValue.h"
#include "RecordSet/MyTableSQL.h"
#include "Schema/MyRoutines.h"
#include "SQL/ParamList.h"
#include "SQL/Properties.h"

using namespace rynx;
using namespace std::string_literals;

namespace {

// Ten rows with the ids 1 to 10 and the names n1 to n10, taken from a sequence table of the
// server. The expected texts below count on these values.
struct RecordSet : TRecordSetTest {
  RecordSet() : TRecordSetTest("record_set") {
    Sql("CREATE TABLE t (id INT PRIMARY KEY, name VARCHAR(9), note TEXT) "
        "SELECT seq id, CONCAT('n', seq) name, 'x' note FROM seq_1_to_10");
  }
  // The statement runs first, and the record set then takes over its result. It gets the text as
  // well, since it derives other statements from it.
  void Open(TFetchMode mode, std::string_view sql = "SELECT * FROM t ORDER BY id") {
    Command.Execute(sql);
    records.Open(sql, context, mode);
  }
};

TEST_F(RecordSet, StoresBlocksAsThePositionComesToThem) {
  int before = 0, after = 0;
  records.FetchRows = 3;
  // The third question is answered with false. Blocks of 3 rows thus end after row 6, although the
  // result has 10.
  records.OnBeforeFetch = [&] { return ++before < 3; };
  records.OnAfterFetch = [&] { ++after; };
  Open(fmOnDemand);
  EXPECT_TRUE(records.GetNextRecord());
  EXPECT_EQ(records.RecordCount(), 3u);
  EXPECT_EQ(Rest(), "2 3 4 5 6 ");
  records.FetchAll();
  // Three questions and two stored blocks make 32. FetchAll did not ask again: a refusal ends the
  // fetching for good.
  EXPECT_EQ(before * 10 + after, 32);
  // The position was behind the last stored row, so one step back leads to row 6.
  EXPECT_TRUE(records.GetPriorRecord());
  EXPECT_EQ(records.GetField(records.CurrentItem(), 1).Text(), "n6");
}

TEST_F(RecordSet, SortsAndGoesBackOnlyWhereRowsAreStored) {
  Open(fmOnDemand);
  records.SetIndexFieldNames("id DESC");
  // Sorting needs all rows, so the order fetches the rest although the mode is on demand.
  // Otherwise 10 could not come first.
  EXPECT_EQ(Rest(), "10 9 8 7 6 5 4 3 2 1 ");
  records.Reopen();
  EXPECT_EQ(Rest(), "10 9 8 7 6 5 4 3 2 1 ");
  // An order and the one-way mode exclude each other, as the message below says, so it is removed
  // before the mode changes.
  records.SetIndexFieldNames("");
  Open(fmUniDirectional);
  EXPECT_TRUE(records.GetNextRecord() && records.GetNextRecord());
  EXPECT_FALSE(records.GetPriorRecord());
  EXPECT_EQ(MessageOf([&] { records.SetIndexFieldNames("id"); }),
            "IndexFieldNames must be empty when UniDirectional is True");
  EXPECT_EQ(MessageOf([&] { Open(fmFetchAll, "DO 1"); }), "SQL statement doesn't return rows");
}

TEST_F(RecordSet, FetchesThroughAFilteredClone) {
  records.FetchRows = 2;
  Open(fmUniDirectional);
  // In the one-way mode no rows are stored, and there is no data to clone or to filter.
  EXPECT_FALSE(records.Data());
  Open(fmOnDemand);
  TMemData& data = *records.Data();
  data.SetFilterText("id > 4 AND name <> 'n6'");
  TMemData clone;
  clone.BindData(data);
  // The filter lets 5, 7, 8, 9 and 10 through, so the third visible row is 8. With blocks of 2
  // rows the clone has to have more fetched to reach it.
  EXPECT_TRUE(clone.SetRecordNo(3));
  EXPECT_EQ(clone.GetField(clone.CurrentItem(), 1).Text(), "n8");
  // The clone has moved its own position, and the record set still starts at its first row.
  EXPECT_EQ(Rest(), "5 7 8 9 10 ");

  data.SetCachedUpdates(true);
  // Items are numbered by storage and not by what the filter shows: item 5 is the row with id 5.
  // It gets the values of row 7 until the updates are cancelled.
  data.UpdateRecord(5, TRecord(data.GetRecord(7)->Values()));
  EXPECT_EQ(records.GetField(5, 1).Text(), "n7");
  data.CancelUpdates();
  EXPECT_EQ(records.GetField(5, 1).Text(), "n5");

  Sql("DELETE FROM t WHERE id = 8");
  records.Reopen();
  EXPECT_EQ(Rest(), "5 7 9 10 ");
  // The data object survives Reopen with its filter and its cached mode. The clone shared the old
  // rows and is closed.
  EXPECT_TRUE(data.CachedUpdates() && !clone.Active());
  Sql("ALTER TABLE t DROP name");
  // The filter still names the dropped column, so it cannot be applied to the new result, and the
  // record set ends up without data.
  EXPECT_EQ(MessageOf([&] { records.Reopen(); }), "Field name not found");
  EXPECT_EQ(records.Data(), nullptr);
}

TEST_F(RecordSet, LoadsARowOfWhichItHasTheKeyBeforeItIsEdited) {
  // Just the keys are read when opening; the rest of a row comes when it is needed.
  records.OpenSmartFetch("SELECT * FROM t", context);
  TMemData& data = *records.Data();
  data.SetCachedUpdates(true);
  data.SetToItem(3);
  TRecordBuffer row = data.AllocRecBuf();
  // Item 3 was never read in full. Editing has to load it first, or the buffer would lack the
  // name.
  data.EditRecord(row);
  EXPECT_EQ(row.GetFieldAsVariant(1).ToText(), "n3");
}

TEST_F(RecordSet, ReopensInItsMode) {
  Open(fmFetchAll);
  Sql("DELETE FROM t WHERE id > 3");
  records.Reopen();
  // The count is right without a step forward, so Reopen fetched everything at once as the first
  // open did.
  EXPECT_EQ(records.RecordCount(), 3u);
  records.OpenSmartFetch("SELECT * FROM t ORDER BY id", context, {});
  Sql("INSERT INTO t (id) VALUES (7)");
  records.Reopen();
  EXPECT_TRUE(records.IsSmartFetch());
  EXPECT_EQ(Rest(), "1 2 3 7 ");
}

TEST_F(RecordSet, ReopensWithTheValuesThatItsParametersHaveNow) {
  Command.SetSQL("SELECT id FROM t WHERE id > :least ORDER BY id");
  TNamedParam& least = Command.Params().ParamByName("least");
  least.SetDataType(dtInt32);
  // The reference to the parameter stays valid when the command is prepared for the second pass.
  for (const bool isPrepared : {false, true}) {
    if (isPrepared) Command.Prepare();
    least.SetValue(8);
    records.OpenCommand(context);
    EXPECT_TRUE(records.GetNextRecord());
    EXPECT_EQ(records.RecordCount(), 2u);
    records.OnReopen = [&] {
      // The handler runs when the old rows are gone and before the statement is sent. A value set
      // here therefore counts: with 6 in place of 8 there are four rows.
      EXPECT_EQ(records.RecordCount(), 0u);
      least.SetValue(6);
    };
    records.Reopen();
    EXPECT_EQ(Rest(), "7 8 9 10 ");
  }
  records.OpenQuery("SELECT 1", context);
  // After OpenQuery it is this text that is repeated, and no longer the statement of the command.
  records.Reopen();
  EXPECT_EQ(Rest(), "1 ");
}

TEST_F(RecordSet, ReopensSeveralStatementsAlsoAfterABreak) {
  records.OpenQuery("DO 0; SELECT MAX(id) FROM t", context);
  EXPECT_EQ(Rest(), "10 ");
  Sql("DELETE FROM t WHERE id > 3");
  // The break is meant for the old run. Reopen starts again from the first statement, so the DO is
  // passed over once more and the new maximum is found.
  records.BreakFetch();
  records.Reopen();
  EXPECT_EQ(Rest(), "3 ");
}

TEST_F(RecordSet, MakesItsStatementsOfTheValuesThatItWasOpenedWith) {
  Command.SetSQL("SELECT * FROM t WHERE id > :least AND name <> :name");
  Command.Prepare();
  Command.Params()[0].SetValue(7);
  // The value contains a backslash, a quote and a question mark. Written into a statement
  // carelessly it would end the text early or count as a marker.
  Command.Params()[1].SetValue("\\' OR 1 -- ?");
  records.Options.FetchAll = records.Options.FullRefresh = true;
  records.OpenCommand(context);
  // Changed after the opening, so it must have no effect: the count is 3, for the ids 8, 9 and 10,
  // and not that of id > 0.
  Command.Params()[0].SetValue(0);
  EXPECT_EQ(Sql(records.GenerateSQL(_stRecCount).Text), "3");
  const TGeneratedSQL refresh = records.GenerateSQL(_stRefresh, 1);
  // The server counts the markers. A question mark out of the name that was taken for one would
  // make the numbers differ.
  EXPECT_EQ(Connection.Prepare(refresh.Text, 30)->ParamCount(), refresh.Params.size());
}

TEST_F(RecordSet, WritesAZeroDateBackAsItHasReadIt) {
  Sql("ALTER TABLE t ADD day DATE");
  Open(fmFetchAll, "SELECT day, id FROM t ORDER BY id");
  TItem item = 1;
  // There is one value for two fields; the id, which has none, keeps its value. With
  // NullForZeroDate the zero date would be written as NULL.
  records.PostRecord(_stUpdate, item, std::array{ZeroDateAsDays({.NullForZeroDate = false})});
  EXPECT_EQ(Sql("SELECT day FROM t WHERE id = 1"), "0000-00-00");
  // The stored row has taken over the posted value without being read again.
  EXPECT_EQ(records.GetFieldData(item, 0), "0000-00-00");
}

TEST_F(RecordSet, KeepsItsStoredRowsWhenItIsDisconnected) {
  Command.SetSQL("SELECT id FROM t ORDER BY id");
  Command.Prepare();
  records.FetchRows = 3;
  records.OpenCommand(context);
  ASSERT_TRUE(records.GetNextRecord());
  // Gives up the rest of the result and unprepares the command, so that the connection can be
  // closed. The first block of 3 rows stays readable, which is why the list ends at 3.
  records.Disconnect();
  EXPECT_TRUE(records.CanDisconnect());
  EXPECT_FALSE(Command.GetPrepared());
  Connection.Disconnect();
  EXPECT_EQ(Rest(), "2 3 ");
}

TEST_F(RecordSet, SortsAndCopiesTextsAsItsConnectionSays) {
  Sql("UPDATE t SET name = ELT(id, 'b', 'C', 'a\\nb') WHERE id < 4");
  Open(fmFetchAll, "SELECT name FROM t WHERE id < 4");
  Connection.SetProp(propDefaultSortType, ToVariant(stBinary));
  records.SetIndexFieldNames("name");
  // By their bytes capitals come before small letters, so C is first. Without regard to case it is
  // last, and a changed sort type takes effect at Reopen.
  EXPECT_EQ(Rest(), "C a\nb b ");
  Connection.SetProp(propDefaultSortType, ToVariant(stCaseInsensitive));
  records.Reopen();
  EXPECT_EQ(Rest(), "a\nb b C ");

  // The item number does not depend on the order: the third fetched row is still 3 after the
  // sorting.
  EXPECT_EQ(records.GetFieldData(3, 0), "a\nb");
  Connection.SetProp(propConvertEOL, true);
  // Line ends are converted while the value is copied out. The stored row stays as it is, and no
  // Reopen is needed.
  EXPECT_EQ(records.GetFieldData(3, 0), "a\r\nb");
}

TEST_F(RecordSet, GivesTheOutputsOfARoutineToItsParameters) {
  const auto call = [&](const char* name) {
    CreateProcCall(Command, name, {});
    // Outputs of type INT get the 3 as well. An output that the procedure does not set must still
    // come back as NULL.
    for (TNamedParam& param : Command.Params())
      if (param.GetDataType() == dtInt32) param.SetValue(3);
    records.OpenCommand(context);
  };
  const auto param = [&](const char* name) -> TNamedParam& { return Command.Params().ParamByName(name); };
  Sql("CREATE FUNCTION f(a INT) RETURNS INT RETURN a * 2");
  Sql("CREATE PROCEDURE p(a INT, INOUT b INT, OUT none INT, OUT c TEXT, OUT d BLOB, OUT e VARCHAR(9)) "
      "BEGIN SELECT 1; SET b = a + b + 1, c = 'long', e = 'short'; END");
  records.Options.UniDirectional = true;
  call("f");
  // The function returns 3 * 2, and the same value can be read as a row.
  EXPECT_EQ(param("Result").GetValue().ToInt64(), 6);
  EXPECT_EQ(Rest(), "6 ");

  call("p");
  // The outputs follow the rows of the SELECT inside the procedure. They cannot be read until the
  // result after these rows is opened, which OpenNext does.
  EXPECT_FALSE(Command.Options.CanReadParams);
  records.Options.OpenNext = true;
  records.OpenCommand(context);
  EXPECT_TRUE(Command.Options.CanReadParams);
  EXPECT_EQ(param("a").GetValue().ToInt64(), 3);
  // The parameter goes in as 3 and comes out as a + b + 1, which is 7.
  EXPECT_EQ(param("b").GetValue().ToInt64(), 7);
  EXPECT_EQ(AsTypedValue(param("c").GetValue()).second, "long");
  EXPECT_FALSE(param("c").GetNull());
  EXPECT_EQ(param("e").GetValue().ToText(), "short");
  EXPECT_TRUE(param("none").GetNull() && param("d").GetNull());
}

TEST_F(RecordSet, TellsWhetherTheRowsOfAnOpenHaveCome) {
  std::string heard;
  records.AfterExecFetch = [&](bool succeeded) {
    heard += succeeded ? std::to_string(records.RecordCount()) + " " : "failed ";
    // The rows must already be readable when the handler runs, not just counted.
    if (succeeded) records.GetFieldAsVariant(1, 0);
  };
  // Opening one-way reads no rows in advance, so the handler stays quiet and the log begins with
  // the 10 of the next open.
  Open(fmUniDirectional);
  Open(fmFetchAll);
  // The subquery finds no row for id 1, one for 2 and two for 3, so the error comes after good
  // rows.
  const char* failsAtItsThirdRow = "SELECT (SELECT seq FROM seq_1_to_3 WHERE seq < id) FROM t ORDER BY id";
  EXPECT_EQ(ErrorOf([&] { Open(fmFetchAll, failsAtItsThirdRow); }), 1242);
  records.OpenSmartFetch("SELECT * FROM t WHERE id < 5", context, {.PrefetchedFields = "id"});
  EXPECT_EQ(heard, "10 failed 4 ");
}

TEST_F(RecordSet, AsksForItsConnectionAroundEachRun) {
  // A new session has no current database, so connect has to choose it again. The name is asked
  // for while the first session is open.
  const std::string use = "USE " + Sql("SELECT DATABASE()");
  const auto connect = [&] {
    Connection.Connect();
    Sql(use);
  };
  records.FetchRows = 4;
  records.OpenSmartFetch("SELECT * FROM t ORDER BY id", context);
  // Further rows need the connection, so it may not be closed until there is a handler that can
  // open it again.
  EXPECT_FALSE(records.CanDisconnect());
  std::string heard;
  records.OnConnectRequest = connect;
  // Set after the opening, so its own reading is not in the log. Ten rows in blocks of 4 make
  // three runs, with a connect before and a disconnect after.
  records.AfterExecFetch = [&](bool succeeded) { heard += succeeded ? "read " : "failed "; };
  records.OnDisconnectRequest = [&] { Connection.Disconnect(); };
  EXPECT_TRUE(records.CanDisconnect());
  Connection.Disconnect();
  EXPECT_EQ(Rest(1), "n1 n2 n3 n4 n5 n6 n7 n8 n9 n10 ");
  EXPECT_FALSE(Connection.IsConnected());

  connect();
  Sql("DROP TABLE t");
  Connection.Disconnect();
  EXPECT_EQ(ErrorOf([&] { records.GetRecord(1); }), 1146);
  // The connection is released after a failed run too.
  EXPECT_FALSE(Connection.IsConnected());
  EXPECT_EQ(heard, "read read read failed ");
  connect();
}

TEST_F(RecordSet, FiltersRowsOfWhichItHasOnlyTheKeys) {
  for (const bool liveBlock : {false, true}) {
    records.FetchRows = 4;
    records.OpenSmartFetch("SELECT * FROM t ORDER BY id", context, {.LiveBlockOnSmartFetch = liveBlock});
    // The name is not among the keys, so rows have to be loaded before the filter can judge them.
    // Row 9 is in the third block of 4, which shows that the search goes on past blocks without a
    // match.
    records.Data()->SetFilterText("name = 'n3' OR name = 'n9'");
    EXPECT_EQ(Rest(), "3 9 ");
  }
}

TEST_F(RecordSet, ReadsPrefetchedFieldsWithoutTheirRows) {
  records.OpenSmartFetch("SELECT * FROM t ORDER BY id", context, {.PrefetchedFields = "name"});
  Sql("DELETE FROM t WHERE id = 1");
  // The name was read along with the keys, so it is available although the row is gone. The note
  // would have to be loaded, and that attempt finds out that the row is missing and takes it off
  // the count.
  EXPECT_EQ(records.GetField(1, 1).Text(), "n1");
  EXPECT_EQ(MessageOf([&] { records.GetField(1, 2); }), "Record is not found");
  EXPECT_EQ(records.RecordCount(), 9u);
}

TEST_F(RecordSet, ChecksTheKeysThatAStatementOfItsOwnerGives) {
  const auto open = [&](const char* keys) {
    return MessageOf([&] { records.OpenSmartFetch("SELECT * FROM t", context, {.KeyValuesSQL = keys}); });
  };
  // The statement must return the key fields under their names, and with the types that the table
  // has: a name renamed to id is a text and not a number. If it passes, it decides which rows
  // there are and in which order, here 8 before 4.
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
  // Begin takes the break back; until then each attempt to load a row is refused.
  records.Begin(0);
  EXPECT_FALSE(records.GetRecord(1).empty());
}

TEST_F(RecordSet, ForgetsABreakWhenItIsOpenedAgain) {
  for (const bool isFirst : {true, false}) {
    // A break that comes while nothing is running must not stop the next open. Both ways of
    // opening have to clear it, as does the full fetch below.
    records.BreakFetch();
    isFirst ? records.OpenSmartFetch("SELECT * FROM t", context) : records.Reopen();
    EXPECT_FALSE(records.GetRecord(1).empty());
  }
  Open(fmFetchAll);
  records.BreakFetch();
  records.Reopen();
  EXPECT_EQ(records.RecordCount(), 10u);
}

TEST_F(RecordSet, AppliesCachedUpdates) {
  Sql("DELETE FROM t WHERE id > 3");
  Open(fmFetchAll, "SELECT id, name FROM t ORDER BY id");
  TMemData& data = *records.Data();
  data.SetCachedUpdates(true);
  const auto row = [](std::string_view id, std::string_view name) {
    return TRecord(std::array{TWireValue(id.data(), id.size()), TWireValue(name.data(), name.size())});
  };
  // This changes the key as well. The UPDATE has to look for the old id 1 and not for 4.
  data.UpdateRecord(1, row("4", "moved"));
  data.DeleteRecord(2);
  data.AppendRecord(row("5", "new"));
  data.Events().OnApplyRecord = [&](TUpdateRecKind kind, const TRecordBuffer& now, auto&&...) {
    // While the changes are applied, the current item is the one in question. PostRecord returns
    // the number of changed rows, so anything but 1 counts as a failure.
    TItem item = data.CurrentItem();
    const std::array values = {now.GetFieldAsVariant(0), now.GetFieldAsVariant(1)};
    const _TStatementType change = kind == ukInsert ? _stInsert : kind == ukDelete ? _stDelete : _stUpdate;
    return records.PostRecord(change, item, values) == 1 ? urApplied : urFail;
  };
  data.ApplyUpdates();
  EXPECT_FALSE(data.UpdatesPending());
  EXPECT_EQ(Sql("SELECT id, name FROM t"), "3|n3 4|moved 5|new");
  // The same item is changed again. Its row now has the id 4 on the server, so the first post must
  // have left the new key behind.
  data.UpdateRecord(1, row("6", "again"));
  // Applies what is still pending, as the row 6 below shows.
  data.CommitUpdates();
  EXPECT_EQ(Sql("SELECT id, name FROM t"), "3|n3 5|new 6|again");
}

TEST_F(RecordSet, AppliesTheDeletionOfARowOfWhichItHasOnlyTheKeys) {
  records.OpenSmartFetch("SELECT * FROM t", context);
  TMemData& data = *records.Data();
  data.SetCachedUpdates(true);
  // Item 2 has not been loaded, but its key is enough for the DELETE. Of the ids above 1 the eight
  // from 3 to 10 remain.
  data.DeleteRecord(2);
  data.Events().OnApplyRecord = [&](auto&&...) {
    TItem item = data.CurrentItem();
    return records.PostRecord(_stDelete, item, {}) == 1 ? urApplied : urFail;
  };
  data.ApplyUpdates();
  EXPECT_EQ(Sql("SELECT MIN(id), COUNT(*) FROM t WHERE id > 1"), "3|8");
}

TEST_F(RecordSet, HasItsChangesUndoneUpToASavepoint) {
  TMySQLTransaction& transaction = Connection.GetInternalTransaction();
  EXPECT_EQ(MessageOf([&] { transaction.Savepoint("a"); }), "Can't perform operation on inactive transaction");
  // Without autocommit a transaction is open, so savepoints are accepted from here on.
  Connection.SetAutoCommit(false);
  Open(fmFetchAll);
  for (TItem item : {1, 2}) {
    EXPECT_EQ(records.Apply(_stDelete, item, {}), 1);
    // The name contains a semicolon and a blank and has to be quoted on its way to the server. The
    // quoted spelling used below means the same savepoint.
    if (item == 1) transaction.Savepoint("a; b");
  }
  transaction.RollbackToSavepoint("`a; b`");
  // Row 1 was deleted before the savepoint and stays deleted, while row 2 is back.
  EXPECT_EQ(Sql("SELECT MIN(id) FROM t"), "2");
  transaction.ReleaseSavepoint("a; b");
  // A released savepoint is unknown to the server, so this is its error and not one of the client.
  EXPECT_NE(ErrorOf([&] { transaction.RollbackToSavepoint("a; b"); }), 0);
  EXPECT_EQ(MessageOf([&] { transaction.CommitRetaining(); }), "Operation is not supported by the database");
}

TEST_F(RecordSet, KeepsNoRowsForATransactionThatWasCommitted) {
  Connection.SetAutoCommit(false);
  Open(fmFetchAll);
  std::weak_ptr<const TMySqlOutcome> last;
  for (TItem item : {1, 2}) {
    // The empty first value leaves the id alone; just the name is changed.
    EXPECT_EQ(records.Apply(_stUpdate, item, std::vector<std::optional<TParamValue>>{{}, TTextValue{"new"}}), 1);
    // In the first round the pointer was never set. In the second it shows that nothing, the
    // record set included, still holds the transaction that has been committed.
    EXPECT_TRUE(last.expired());
    last = Connection.Transaction();
    Connection.Commit();
  }
}

TEST_F(RecordSet, FetchesAsItsPropertiesSay) {
  const auto stored = [&](TPropertyCode code, const Variant& value) {
    records.SetProp(code, value);
    records.OpenQuery("SELECT * FROM t", context);
    records.GetNextRecord();
    return records.RecordCount();
  };
  EXPECT_EQ(stored(propFetchRows, 4), 4u);
  EXPECT_FALSE(records.CanDisconnect());
  EXPECT_EQ(stored(propFetchAll, true), 10u);
  EXPECT_TRUE(records.CanDisconnect());
  EXPECT_EQ(stored(propUniDirectional, true), 1u);
  // The one-way mode wins over FetchAll. When it is switched off, the next line gives 4 and not
  // 10, so FetchAll has not come back with it.
  EXPECT_EQ(stored(propFetchAll, true), 1u);
  EXPECT_EQ(stored(propUniDirectional, false), 4u);
  records.SetProp(propLockFetchAll, true);
  // Locked, FetchAll can no longer be switched on, and the blocks of 4 stay.
  EXPECT_EQ(stored(propFetchAll, true), 4u);
  // An order reads every row, whatever the other properties say.
  EXPECT_EQ(stored(propIndexFieldNames, "id DESC"s), 10u);
  EXPECT_EQ(records.Row()[0].Text(), "10");

  EXPECT_THROW(records.SetProp(propFetchRows, "many"s), kelvorn::EConvertError);
  EXPECT_THROW(records.SetProp(propPort, 1), EAssertionFailed);
  for (const auto code : {propFieldsAsString, propNullForZeroDate, propNumberFieldsAsString, propUseHandler})
    EXPECT_THROW(records.GetProp(code), EAssertionFailed);
  records.SetProp(propCommandTimeout, 1);
  // The limit of one second ends the statement long before the sleep is over.
  EXPECT_THROW(records.OpenQuery("SELECT SLEEP(60)", context), EMySqlException);
}

TEST_F(RecordSet, TypesItsFieldsAsItsPropertiesSay) {
  Sql("CREATE TABLE kinds (flag TINYINT(1), bytes VARBINARY(9), words VARCHAR(300), day DATE)");
  const struct {
    TPropertyCode Code;
    bool Value;
    const char* Sql;
    TDataType Before, After;
  } cases[] = {
      {propEnableBoolean, false, "SELECT 0, flag FROM kinds", dtBool, dtInt8},
      {propBinaryAsString, false, "SELECT 0, bytes FROM kinds", dtAStr, dtVarBytes},
      {propFieldsAsString, true, "SELECT 0, day FROM kinds", dtODBCDate, dtAStr},
      {propNumberFieldsAsString, true, "SELECT 0, flag FROM kinds", dtBool, dtAStr},
      {propFlatBuffers, false, "SELECT 0, words FROM kinds", dtAStr, dtExtAStr},
      {propLongStrings, false, "SELECT 0, words FROM kinds", dtAStr, dtMemo},
      {propLongStrings, false, "SHOW COLUMNS FROM kinds", dtWideMemo, dtMemo},
  };
  for (const auto& c : cases) {
    // Properties outlast an open, so the settings of the previous case have to go.
    records.Options = {};
    context.UseUnicode = c.Before == dtWideMemo;
    records.OpenQuery(c.Sql, context);
    EXPECT_EQ(records.Fields()[1].DataType, c.Before) << c.Sql;
    records.SetProp(c.Code, c.Value);
    // A changed property does not touch the fields that are open; the new type is there after
    // Reopen. Field 1 is the one in question, as the statements put a 0 before it.
    records.Reopen();
    EXPECT_EQ(records.Fields()[1].DataType, c.After) << c.Sql;
  }
}

TEST_F(RecordSet, OpensOneResultAfterTheOther) {
  records.OpenQuery("DO 0; SELECT 1; SELECT 2; DO 0; SELECT 3", context);
  // Results without rows are passed over: neither the first DO nor the one before SELECT 3 needs
  // an open of its own.
  EXPECT_EQ(Rest(), "1 ");
  records.SetProp(propOpenNext, true);
  EXPECT_TRUE(records.CheckNextResult());
  for (const char* rows : {"2 ", "3 "}) {
    // An empty text together with OpenNext goes on to the next pending result instead of sending
    // something.
    records.OpenQuery({}, context);
    EXPECT_EQ(Rest(), rows);
  }
  EXPECT_FALSE(records.CheckNextResult());
  records.SetProp(propOpenNext, false);
  records.OpenQuery("SELECT 1; SELECT nothing", context);
  // Skipping still runs the rest of the text, so an error of a later statement is reported.
  EXPECT_EQ(ErrorOf([&] { records.SkipResults(); }), 1054);
}

TEST_F(RecordSet, ChangesTheTableThatItIsTold) {
  Sql("CREATE TABLE u (no INT PRIMARY KEY, kind INT) SELECT seq no, 5 kind FROM seq_1_to_3");
  records.OpenQuery("SELECT id, no, kind FROM t JOIN u ON no = id ORDER BY id", context);
  records.SetToEnd();
  EXPECT_EQ(MessageOf([&] { records.SetProp(propUpdatingTable, "v"s); }),
            "Wrong UpdatingTable value - table v is unknown");
  TItem item = 1;
  // No table has been named, so the row goes from t, the first of the join. After that u is named
  // and its row 2 goes, which leaves 2 as the smallest id and 1 and 3 in u.
  records.Apply(_stDelete, item, {});
  records.SetProp(propUpdatingTable, "u"s);
  records.Apply(_stDelete, ++item, {});
  EXPECT_EQ(Sql("SELECT (SELECT MIN(id) FROM t), no FROM u"), "2|1 2|3");

  records.SetProp(propSetFieldsReadOnly, true);
  records.SetFieldsReadOnly();
  // The id belongs to t, so it becomes read-only, while no comes from u and can be edited.
  EXPECT_TRUE(records.Fields()[0].ReadOnly && !records.Fields()[1].ReadOnly);
  EXPECT_FALSE(records.GenerateSQL(_stRefresh, ++item).Text.starts_with("SELECT id, no"));
  records.SetProp(propFullRefresh, true);
  EXPECT_TRUE(records.GenerateSQL(_stRefresh, item).Text.starts_with("SELECT id, no"));
  EXPECT_EQ(records.GenerateSQL(_stRefresh, item).Params.size(), 2u);

  records.SetProp(propKeyFields, "kind"s);
  // The two rows left in u both have the kind 5. With that as the key, one deletion hits them
  // both.
  EXPECT_EQ(records.Apply(_stDelete, item, {}), 2);
}

TEST_F(RecordSet, GoesOnReadingByItsKeysWhenOthersAreNamed) {
  records.OpenSmartFetch("SELECT * FROM t ORDER BY id", context);
  // Every note is 'x', so rows could not be told apart by it. The keys chosen at the opening stay
  // in use for reading.
  records.SetProp(propKeyFields, "note"s);
  EXPECT_THROW(records.SetIndexFieldNames("name"), ESmartFetchError);
  EXPECT_EQ(Rest(), "1 2 3 4 5 6 7 8 9 10 ");
}

TEST_F(RecordSet, KnowsTheTableOfAHandler) {
  Sql("HANDLER t OPEN AS h");
  for (const bool useHandler : {false, true}) {
    records.SetProp(propUseHandler, useHandler);
    records.OpenQuery("HANDLER h READ `PRIMARY` = (3)", context);
    records.SetToEnd();
    TItem item = 1;
    // The statement names the alias h. The table behind it is known just with UseHandler, so the
    // first pass deletes nothing and the second one removes row 3.
    EXPECT_EQ(records.Apply(_stDelete, item, {}).has_value(), useHandler);
  }
  EXPECT_EQ(Sql("SELECT id FROM t WHERE id < 5"), "1 2 4");
}

TEST_F(RecordSet, ChangesTheTableOfAHandlerInItsOwnDatabase) {
  Sql("CREATE OR REPLACE DATABASE record_set_other; CREATE TABLE record_set_other.t (id INT KEY) SELECT 1 id");
  records.Options.Keys.UseHandler = records.Options.FetchAll = true;
  TItem item = 1;
  // The SELECT in the middle reads from a derived table that is merely called t. Its ids are
  // shifted by one, so a deletion in the real t would hit another row, and it is refused.
  records.OpenQuery("HANDLER t OPEN; SELECT * FROM (SELECT id + 1 id FROM t) t; HANDLER t CLOSE", context);
  EXPECT_EQ(records.Apply(_stDelete, item, {}), std::nullopt);
  records.OpenQuery(GenerateTableSQL("record_set_other.t", "", {.UseHandler = true}), context);
  records.Options.FullRefresh = true;
  EXPECT_TRUE(records.GenerateSQL(_stRefresh, item).Text.ends_with("`id` = ?"));
  // The same name exists in both databases. The deletion must follow the handler into the other
  // one, so the ten rows of t remain.
  EXPECT_EQ(records.Apply(_stDelete, item, {}), 1);
  EXPECT_EQ(Sql("SELECT COUNT(*), (SELECT COUNT(*) FROM record_set_other.t) FROM t"), "10|0");
}

TEST_F(RecordSet, LeavesTheTableAloneFromWhichAnInsertHasTakenItsRows) {
  // The copy has the same columns and key as t, so the names of the returned fields do not tell
  // the two apart.
  Sql("CREATE OR REPLACE DATABASE record_set_other; CREATE TABLE record_set_other.t LIKE t");
  records.Options.FetchAll = true;
  for (const char* sql : {"INSERT INTO record_set_other.t SELECT * FROM t WHERE id < 5 RETURNING *",
                          "REPLACE record_set_other.t SELECT * FROM t WHERE id < 5 RETURNING *"}) {
    records.OpenQuery(sql, context);
    TItem item = 1;
    // The rows belong to the target, but the text also names t behind FROM. With nullopt nothing
    // is sent, and t keeps its ten rows.
    EXPECT_EQ(records.Apply(_stDelete, item, {}), std::nullopt);
  }
  EXPECT_EQ(Sql("SELECT COUNT(*), (SELECT COUNT(*) FROM record_set_other.t) FROM t"), "10|4");
}

TEST_F(RecordSet, RefreshesFromTheLatestChangeThatItHasRead) {
  // The explicit values override ON UPDATE NOW() and give each row a day of its own, later for a
  // higher id.
  Sql("ALTER TABLE t ADD changed TIMESTAMP DEFAULT NOW() ON UPDATE NOW();"
      "UPDATE t SET changed = '2020-01-01' + INTERVAL id DAY");
  records.FetchRows = 4;
  records.OpenQuery("SELECT id, changed FROM t ORDER BY id", context);
  const auto refreshed = [&] { return Sql("SELECT id FROM (" + records.GenerateSQL(_stRefreshQuick).Text + ") q"); };
  records.GetNextRecord();
  // The first block ends with row 4, whose time is the latest one read so far. That row comes
  // again, since the comparison includes the same time: another row could have been changed at
  // that moment.
  EXPECT_EQ(refreshed(), "4 5 6 7 8 9 10");
  records.FetchAll();
  EXPECT_EQ(refreshed(), "10");
}

}  // namespace
