// The settings of a connection, its transaction object, and servers before 4.1.
#include <gtest/gtest.h>

#include "Engine.h"
#include "Engine/MyDialect.h"
#include "RecordSet/MyRecordSet.h"
#include "SQL/ParamList.h"

using namespace rynx;

namespace {

struct MySettings : testing::Test, TTestDatabase {
  MySettings() : TTestDatabase("my_settings") { Sql("CREATE TABLE t (a INT AUTO_INCREMENT KEY) ENGINE=InnoDB"); }

  // Base classes are constructed before members, so Connection exists when this reference is
  // bound.
  TMySQLTransaction& transaction = Connection.GetInternalTransaction();
};

TEST_F(MySettings, SomeActAtOnce) {
  const struct {
    TPropertyCode Code;
    Variant Value;
    const char *Question, *Answer;
  } kCases[] = {
      {propCharset, "LATIN1", "SELECT HEX('é'), 'é'", "E9|é"},
      {propUseUnicode, true, "SELECT HEX('é')", "C3A9"},
      {propUseUnicode, false, "SELECT HEX('é')", "E9"},
      {propDatabase, "test", "SELECT DATABASE()", "test"},
      {propIsolationLevel, 3, "SELECT @@tx_isolation", "SERIALIZABLE"},
      {propAutoCommit, false, "SELECT @@autocommit", "0"},
  };
  // The cases build on each other. Switching Unicode off in the third gives E9 again because the
  // first has set latin1, and the database chosen in the fourth stays for the rest.
  for (const auto& c : kCases) {
    Connection.SetProp(c.Code, c.Value);
    EXPECT_EQ(Sql(c.Question), c.Answer);
  }
  EXPECT_EQ(ErrorOf([&] { Connection.SetProp(propCharset, "none"); }), 1115);
  // A character set that the server refuses leaves the former one in place, and it is reported in
  // lower case.
  EXPECT_EQ(Connection.GetProp(propCharset).ToText(), "latin1");
  EXPECT_EQ(MessageOf([&] { Connection.SetIsolationLevel(ilSnapshot); }), "Unsupported transaction isolation level");
  EXPECT_THROW(Connection.GetProp(propCheckPrecision), EAssertionFailed);

  Sql("SET sql_mode = 'NO_BACKSLASH_ESCAPES'");
  // The mode was changed by plain SQL, which the connection does not notice by itself. The answer
  // becomes false once propCheckBackslashes makes it look at the session.
  EXPECT_EQ(Connection.GetProp(propNeedBackslashes).ToBool(), true);
  Connection.SetProp(propCheckBackslashes, true);
  EXPECT_EQ(Connection.GetProp(propNeedBackslashes).ToBool(), false);
}

TEST_F(MySettings, AnswersForTheSession) {
  // The table is still empty, and a query without rows gives a null pointer instead of an empty
  // record set.
  EXPECT_EQ(OpenRecordSet(Connection, "SELECT * FROM t"), nullptr);
  Command.Execute("DO 1; INSERT INTO t VALUES (41); INSERT INTO t VALUES (NULL); DO 2");
  // The row after 41 gets 42 from the counter. The DO behind it must not reset the value.
  EXPECT_EQ(Connection.GetProp(propLastInsertId).ToInt64(), 42);
  const auto records = OpenRecordSet(Connection, "SELECT * FROM t");
  // Record numbers start at 1, so number 2 is the last of the two rows.
  ASSERT_TRUE(records->SetRecordNo(2));
  EXPECT_EQ(records->Row()[0].Text(), "42");
  // The version is reported without the suffix that the server puts behind a hyphen.
  EXPECT_TRUE(Sql("SELECT VERSION()").starts_with(Connection.GetServerVersion() + '-'));
  // The database is left out where it equals the third argument: the calls give `a b`.t and t,
  // which are joined here.
  EXPECT_EQ(QualifyTableName("a b", "t", "c") + QualifyTableName("c", "t", "c"), "`a b`.tt");
}

TEST_F(MySettings, ATransactionHasItsOwnMode) {
  EXPECT_EQ(MessageOf([&] { transaction.Commit(); }), "Can't perform operation on inactive transaction");
  // An unsupported level is accepted by the property and refused at the start, before the
  // transaction counts as active.
  transaction.SetProp(propIsolationLevel, ToVariant(ilCustom));
  EXPECT_EQ(MessageOf([&] { transaction.StartTransaction(); }), "Unsupported transaction isolation level");
  transaction.SetProp(propTransactionReadOnly, true);
  transaction.StartTransaction();
  EXPECT_EQ(MessageOf([&] { transaction.StartTransaction(); }), "Can't perform operation on active transaction");
  // This error comes from the server, so the read-only mode has really reached it.
  EXPECT_EQ(ErrorOf([&] { Sql("INSERT INTO t VALUES (1)"); }), 1792);
  transaction.Rollback();

  transaction.ReadOnly = false;
  transaction.IsolationLevel = ilReadUnCommitted;
  transaction.StartTransaction();
  TTestConnection other;
  other.ExecuteSQL("BEGIN; INSERT INTO my_settings.t VALUES (5)");
  // The 5 is visible before the other session has committed it, which proves the level of this
  // transaction.
  EXPECT_EQ(Sql("INSERT INTO t VALUES (1); SELECT * FROM t"), "1 5");
  EXPECT_THROW(other.GetInternalTransaction().StartTransaction(), kelvorn::Exception);  // would commit the 5
  transaction.Commit();
  // After the commit the ROLLBACK has nothing to undo, so the 1 stays. The 5 is out of sight
  // because the level applied to that one transaction.
  EXPECT_EQ(Sql("ROLLBACK; SELECT * FROM t"), "1");
}

TEST_F(MySettings, ATransactionNeedsExactlyOneOpenConnection) {
  TZnTransaction own;
  TMySQLConnection closed;
  const auto start = [&] { return MessageOf([&] { own.StartTransaction(); }); };
  EXPECT_EQ(start(), "There are no connections in the transaction");
  EXPECT_TRUE(own.AddConnection(closed));
  // Adding a connection twice and removing one that was not added both return false, so neither
  // changes the list.
  EXPECT_FALSE(own.AddConnection(closed) || own.RemoveConnection(Connection));
  EXPECT_EQ(start(), "One of the connections in the transaction is not active");
  // The closed connection is still in the list, yet the number is what is complained about: it is
  // checked before the state of the connections.
  own.AddConnection(Connection);
  EXPECT_EQ(start(), "There are more than one connection in the transaction");
  EXPECT_TRUE(own.RemoveConnection(closed));
  EXPECT_EQ(start(), "");

  Sql("INSERT INTO t VALUES (1)");
  own.AddConnection(closed);
  // The rule holds at the end as well. A refused commit leaves the transaction open, so that the
  // rollback below can still undo the row.
  EXPECT_EQ(MessageOf([&] { own.Commit(); }), "There are more than one connection in the transaction");
  own.RemoveConnection(closed);
  own.Rollback();
  EXPECT_EQ(Sql("SELECT * FROM t"), "");
}

TEST_F(MySettings, RefusesWhatTheServerDoesNotHave) {
  // These are static functions, so they can be called through plain pointers, without a connection
  // or a transaction.
  for (void (*const refused)() : {TZnConnection::Enlist, TZnConnection::UnEnlist})
    EXPECT_EQ(MessageOf(refused), "MS DTC transactions not supported");
  for (void (*const refused)() :
       {TZnConnection::CreateObject, TZnCommand::SetCursor, TZnTransaction::RollbackRetaining})
    EXPECT_EQ(MessageOf(refused), "Operation is not supported by the database");
}

TEST_F(MySettings, ABorrowerLeavesSessionAndTransactionToTheLender) {
  transaction.StartTransaction();
  {
    TMySQLConnection borrower;
    // From here both objects use one session, so the INSERT falls into the lender's transaction.
    borrower.AssignConnect(&Connection);
    borrower.ExecuteSQL("INSERT INTO t VALUES (1)");
    // Ends the transaction for the borrower alone and sends no COMMIT: the lender can still roll
    // the row back below.
    borrower.GetInternalTransaction().Commit();
    EXPECT_FALSE(borrower.GetInternalTransaction().GetInTransaction());
    borrower.Disconnect();
    // After giving the session back, the borrower opens one of its own, hence the other thread id.
    borrower.Connect();
    EXPECT_NE(borrower.GetThreadId(), Connection.GetThreadId());
  }
  EXPECT_EQ(Sql("SELECT * FROM t"), "1");
  transaction.Rollback();
  EXPECT_EQ(Sql("SELECT * FROM t"), "");
}

TEST(BackEnd, IsChosenByItsCodes) {
  TMySQLConnection connection;
  EXPECT_EQ(connection.GetClientVersion(), "8.0.0 Direct");
  connection.SetProp(propDirect, false);
  connection.SetProp(propEmbedded, true);
  connection.SetProp(propEmbParams, " --datadir=a\\b\n--skip-innodb\n");
  EXPECT_TRUE(connection.Settings().Embedded && !connection.Settings().Direct);
  // Each line is one parameter. Blanks around it and the empty last line are dropped, and
  // backslashes become slashes.
  EXPECT_EQ(connection.Settings().EmbParams, (std::vector<std::string>{"--datadir=a/b", "--skip-innodb"}));
  // These parameters can be set but not read back through the property.
  EXPECT_THROW(connection.GetProp(propEmbParams), EAssertionFailed);
}

TEST(Dialog, TheConnectionsHandlerAnswersTheServer) {
  using namespace std::string_literals;
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Send(TGreeting().Packet());
    client.Receive();
    client.Send("\xFE"s + "dialog\0\5PIN: "s);
    // The handler is given the question without the byte in front of it, and its answer goes out
    // with a closing zero.
    client.Expect("<PIN: >\0"s);
    client.Send(OkPacket());
    client.StaySilent();
  }});
  TMySQLConnection connection;
  connection.SetProp(propServer, "127.0.0.1");
  connection.SetProp(propPort, server.Port());
  connection.Events.OnDialogAuthPlugin = [](const std::string& question) { return "<" + question + ">"; };
  connection.Connect();
  EXPECT_TRUE(connection.IsConnected());
}

TEST(OldServer, GetsOneStatementAtATimeAndPreparesNothing) {
  using namespace std::string_literals;
  const TScriptedServer server({[](TScriptedClient& client) {
    // The suffix s keeps the zeros inside the literal; as a C string it would end at the first
    // one.
    const std::string ok = "\0\1\0\2\0"s;
    client.Send(
        TGreeting{.Version = "4.0.30", .Capabilities = 0x202C, .Plugin = "", .Challenge = "12345678"}.Packet());
    client.Receive();
    client.Send(ok);
    // Each statement must arrive in a packet of its own and in this order, because the script
    // answers them one at a time. The two DELETEs are one batch, and so are the two rows of the
    // INSERT, which share one statement.
    for (const char* sql : {"SET autocommit = 1", "SET TRANSACTION ISOLATION LEVEL READ COMMITTED", "BEGIN",
                            "DELETE FROM t WHERE a = 1", "DELETE FROM t WHERE a = 2", "INSERT t VALUES (1),('x')"}) {
      client.Expect("\3"s + sql);
      client.Send(ok);
    }
    // What Describe sends where it cannot prepare: NULL takes the place of the marker and LIMIT 0
    // keeps the rows away, so only the columns come back.
    client.Expect("\3SELECT * FROM t WHERE a =  NULL LIMIT 0 ");
    client.Send("\2");
    client.Send("\1t\1b\3\xFF\xFF\0\1\xFC\3\x90\0\0"s);
    client.Send("\1t\1c\3\x0C\0\0\1\xFE\3\x80\0\0"s);
    client.Send("\xFE");
    client.Send("\xFE");
    client.StaySilent();
  }});
  TMySQLConnection connection;
  connection.SetProp(propServer, "127.0.0.1");
  connection.SetProp(propPort, server.Port());
  connection.SetProp(propUseUnicode, true);
  connection.Connect();
  // Unicode was asked for above, but the connection falls back to what this server can do.
  EXPECT_FALSE(connection.UseUnicode() || connection.IsFractionSupported());

  TMySQLTransaction& transaction = connection.GetInternalTransaction();
  transaction.ReadOnly = true;
  // Refused without a word to the server; the script would otherwise meet a statement that it does
  // not expect.
  EXPECT_EQ(MessageOf([&] { transaction.StartTransaction(); }),
            "Readonly transactions are not supported by the database. Server version: 4.0.30");
  transaction.ReadOnly = false;
  transaction.StartTransaction();

  TMySQLCommand command(connection);
  command.SetSQL("DELETE FROM t WHERE a = :a");
  // A failed Prepare leaves the text and its parameters usable. The batch below writes the values
  // into the SQL.
  EXPECT_EQ(MessageOf([&] { command.Prepare(); }), "Prepare/UnPrepare is not supported by this MySQL server version");
  command.Params()[0].SetValue(std::vector<Variant>{1, 2});
  command.ExecuteBatch(2, 0);
  // The script reports one row for each DELETE, and the command adds them up.
  EXPECT_EQ(command.RowsAffected(), 2);
  command.SetSQL("INSERT t VALUES (:a)");
  command.Params()[0].SetValue(std::vector<Variant>{1, kelvorn::TBytes{'x'}});
  command.ExecuteBatch(2, 0);

  // Nothing is sent for a statement without a result: the script has no answer for a DELETE here.
  EXPECT_TRUE(command.Describe("DELETE FROM t").empty());
  const auto fields = DescribeFields(command.Describe("SELECT * FROM t WHERE a = ?"),
                                     connection.FieldContext(connection.DataTypeMap));
  EXPECT_EQ(fields.at(0).DBType, dbBlob);
  EXPECT_EQ(fields.at(1).DBType, dbChar);
  EXPECT_EQ(fields.at(1).Length, 12u);
}

}  // namespace
