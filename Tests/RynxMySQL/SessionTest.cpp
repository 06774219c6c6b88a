// Statements and their answers on a real server, through every back end.
#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "BackEnds.h"
#include "Support/Child.h"
#include "Support/Folder.h"
#include "Support/MessageOf.h"
#include "Support/Repeated.h"
#include "Support/Waiting.h"

using namespace rynx;

namespace {

// Runs the same session tests against each back end: columns, several results, spooling, timeouts,
// cancelling, forks, threads and local files. One connection can have several answers open, and a
// new statement moves the unread rest of the earlier ones out of its way. Many tests therefore end
// with a small query on the same connection, which shows that it is still in step with the server.
// A session variable such as @kept shows that it is also still the same session.
constexpr int kGone = 2006;
// The statement that is under way when the link breaks gets this error; later ones get kGone until
// the connection is opened again.
constexpr int kLost = 2013;

// Endless for our purposes: a server sends it for minutes.
constexpr auto kHugeResult = "SELECT a.seq, REPEAT('x', 100) FROM seq_1_to_100000 a, seq_1_to_100000 b";
constexpr auto kHasAllRows = "The embedded server has all rows before it hands out the first";

}  // namespace

FOR_EVERY_BACK_END(Session);

TEST_P(Session, DescribesColumnsAndCounts) {
  TMySQLAPI& connection = Connect();
  connection.Query("CREATE TEMPORARY TABLE t (id INT UNSIGNED AUTO_INCREMENT PRIMARY KEY, name VARCHAR(10))", 0);
  const auto insert = connection.Query("INSERT INTO t (name) VALUES ('a'), (NULL), ('')", 0);
  EXPECT_TRUE(insert->Fields().empty());
  EXPECT_EQ(insert->AffectedRows(), 3u);
  // For an insert of several rows the server reports the first generated id, not the last.
  EXPECT_EQ(insert->InsertId(), 1u);
  EXPECT_EQ(insert->Info(), "Records: 3  Duplicates: 0  Warnings: 0");
  // Rows that match count, changed or not.
  EXPECT_EQ(connection.Query("UPDATE t SET name = 'a'", 0)->AffectedRows(), 3u);

  // The division by zero makes the condition true and also leaves the warnings checked below.
  const auto answer = connection.Query("SELECT id, name AS n, 1 + 1 FROM t AS x WHERE 1 / 0 IS NULL", 0);
  ASSERT_EQ(answer->Fields().size(), 3u);
  const TMySqlFieldInfo &id = answer->Fields()[0], &name = answer->Fields()[1], &sum = answer->Fields()[2];
  EXPECT_EQ(id.MyType, mtLong);
  EXPECT_EQ(id.Flags & (ffPrimaryKey | ffUnsigned | ffNumber), ffPrimaryKey | ffUnsigned | ffNumber);
  EXPECT_FALSE(name.Flags & ffNumber);
  EXPECT_EQ(std::tie(name.Name, name.OrgName, name.Table, name.OrgTable, name.Database),
            std::make_tuple("n", "name", "x", "t", "test"));
  // The length is in bytes: 10 characters of up to 4 bytes each.
  EXPECT_EQ(name.Length, 40u);
  // An expression has no column behind it, so its text stands for both names and the table is
  // empty.
  EXPECT_EQ(std::tie(sum.Name, sum.OrgName, sum.Table), std::make_tuple("1 + 1", "1 + 1", ""));
  EXPECT_EQ(Rows(*answer), "1|a|2 2|a|2 3|a|2");
  EXPECT_GT(answer->Warnings(), 0);
  EXPECT_FALSE(answer->Fetch());
}

TEST_P(Session, KeepsLongAndEmptyValues) {
  // The global value applies to connections opened later, so the ones under test are made after
  // it.
  Connect().Query("SET GLOBAL max_allowed_packet = 1 << 26", 0);
  auto options = Options();
  for (const bool compress : {false, true}) {
    options.Compress = compress;
    TMySQLAPI& connection = Connect(options);
    EXPECT_EQ(RowsOf(connection, "SELECT '', NULL, REPEAT('y', 300) = REPEAT('y', 300)"), "|NULL|1");
    // The last two make the statement and then the row fill a packet to its last byte, so that an empty one follows.
    for (const size_t size : {250, 251, 65536, 0xFFFFFF - 10, 0xFFFFFF - 4}) {
      // With compression the client library loses its connection over such a row, whoever calls it.
      if (compress && GetParam() == beClient && size == 0xFFFFFF - 4) continue;
      // Lengths up to 250 take one byte in the protocol, 251 needs two more and 65536 three more.
      // A packet holds 0xFFFFFF bytes: the command byte, "SELECT '" and the closing quote make up
      // 10, and the length before the value in a row makes up 4.
      const std::string text(size, 'z');
      const auto answer = connection.Query("SELECT '" + text + "'", 0);
      ASSERT_TRUE(answer->Fetch()) << size;
      EXPECT_TRUE(answer->Row()[0].Text() == text) << size;
      EXPECT_FALSE(answer->Fetch());
    }
  }
}

TEST_P(Session, WalksAllResultsAndEndsAtAnError) {
  TMySQLAPI& connection = Connect();
  const auto answer = connection.Query("SELECT 1 UNION SELECT 2; DO 1; SELECT 3; SELECT nothing; SELECT 4", 0);
  EXPECT_TRUE(answer->MoreResults());
  EXPECT_TRUE(answer->Fetch());  // the second row is never asked for
  // Moving on drops the unread second row of the first result.
  EXPECT_TRUE(answer->NextResult());
  EXPECT_TRUE(answer->Fields().empty());
  EXPECT_TRUE(answer->NextResult());
  EXPECT_EQ(Rows(*answer), "3");
  EXPECT_EQ(ErrorOf([&] { answer->NextResult(); }), 1054);
  // The server stops the text at the error, so SELECT 4 does not run and no result is left.
  EXPECT_FALSE(answer->NextResult());
  EXPECT_FALSE(answer->Fetch());
  EXPECT_EQ(RowsOf(connection, "SELECT 5"), "5");
}

TEST_P(Session, RunsEveryStatementOfAnAbandonedText) {
  TMySQLAPI& connection = Connect();
  // The answer is dropped after one row. Its remaining rows must be read through rather than cut
  // off, or the SET behind them would not run.
  connection.Query("SELECT seq, REPEAT('x', 1000) FROM seq_1_to_10000; SET @after = 7", 0)->Fetch();
  EXPECT_EQ(RowsOf(connection, "SELECT @after"), "7");
}

TEST_P(Session, SpoolsWhatIsInTheWay) {
  TMySQLAPI& connection = Connect();
  const auto outer = connection.Query("SELECT seq, IF(seq < 5, 'low', 'high') FROM seq_1_to_8; SELECT 'next'", 0);
  ASSERT_TRUE(outer->Fetch());
  // A view into the current row. The next query moves the remaining rows aside, and must not move
  // or overwrite this one.
  const std::string_view current = outer->Row()[1].Text();
  const auto inner = connection.Query("SELECT 'inner' UNION SELECT 'row'", 0);
  EXPECT_EQ(current, "low");  // still where it was
  connection.Ping();
  EXPECT_EQ(Rows(*inner), "inner row");
  // Row 1 was fetched before the inner query, so the rest begins with 2.
  EXPECT_EQ(Rows(*outer), "2|low 3|low 4|low 5|high 6|high 7|high 8|high");
  EXPECT_TRUE(outer->NextResult());
  EXPECT_EQ(Rows(*outer), "next");
  EXPECT_FALSE(outer->NextResult());
}

TEST_P(Session, DeliversASpooledErrorToItsOwner) {
  TMySQLAPI& connection = Connect();
  const auto answer = connection.Query("SELECT 1; SELECT nothing", 0);
  // Making room for this query brings in the error of the earlier text. It must not be thrown here
  // but wait for the answer it belongs to.
  EXPECT_EQ(RowsOf(connection, "SELECT 2"), "2");
  EXPECT_EQ(Rows(*answer), "1");
  EXPECT_EQ(ErrorOf([&] { answer->NextResult(); }), 1054);
}

TEST_P(Session, InterruptsALargeResultThatNobodyReads) {
  if (IsEmbedded()) GTEST_SKIP() << kHasAllRows;
  TMySQLAPI& connection = Connect();
  const auto open = [&](const char* sql) {
    auto answer = connection.Query(sql, 0);
    answer->AllowInterruptionIf([] { return true; });
    answer->Fetch();
    return answer;
  };
  EXPECT_LT(SecondsOf([&] {
              open(kHugeResult);  // left to the next statement
              // The last five rows would sleep 500 s in all, so closing in time means that the
              // statement was interrupted and not read to its end.
              open("SELECT REPEAT('x', 50000), SLEEP(IF(seq < 5, 0, 100)) FROM seq_1_to_9")->Close();
            }),
            20);
  // An interruption that arrived late would hit this query.
  EXPECT_EQ(RowsOf(connection, "SELECT 1"), "1");
}

TEST_P(Session, KeepsNobodyWaitingForSlowRows) {
  if (IsEmbedded()) GTEST_SKIP() << kHasAllRows;
  TMySQLAPI& connection = Connect();
  // They take 100 s, and what the server sends at once ends inside a row.
  const auto slow = connection.Query("SELECT seq, REPEAT('x', 3000), SLEEP(0.1) FROM seq_1_to_1000", 0);
  slow->AllowInterruptionIf([] { return true; });
  // Set from the start, so the query below must give up while it is still waiting for the slow
  // rows.
  const std::atomic<bool> isCancelled = true;
  EXPECT_LT(SecondsOf([&] {
              // The second runs out while the slow answer is being moved aside. Rows already taken
              // in, and the part of a row at the end, must be kept for their owner.
              EXPECT_TRUE(TimesOut([&] { connection.Query("SELECT 1", 1); }));
              EXPECT_EQ(ErrorOf([&] { connection.Query("SELECT 1", {0, &isCancelled}); }), kInterrupted);
              // Row numbers and sizes show that the two failed queries neither lost, repeated nor
              // cut a row.
              for (int row = 1; row <= 20; ++row) {
                ASSERT_TRUE(slow->Fetch());
                EXPECT_EQ(slow->Row()[0].Text(), std::to_string(row));
                EXPECT_EQ(slow->Row()[1].Text().size(), 3000u);
              }
              slow->Close();
            }),
            30);
  EXPECT_EQ(RowsOf(connection, "SELECT 1"), "1");
}

TEST_P(Session, GivesUpAStatementWhoseTimeHasPassed) {
  TMySQLAPI& connection = Connect();
  connection.Query("SET @kept = 'kept'", 0);
  // The three differ in where the time passes: before a row, in a statement without a result, and
  // in a later statement of the text.
  for (const auto* sql : {"SELECT SLEEP(20)", "DO SLEEP(20)", "SELECT 1; SELECT SLEEP(20)"}) {
    bool isTimeout = false;
    const double seconds = SecondsOf([&] { isTimeout = TimesOut([&] { connection.Query(sql, 1)->NextResult(); }); });
    EXPECT_TRUE(isTimeout) << sql;
    EXPECT_LT(seconds, 10) << sql;
    EXPECT_EQ(RowsOf(connection, "SELECT @kept"), "kept");
  }
}

TEST_P(Session, ClosesWhenItCannotInterrupt) {
  auto options = Options();
  // With no way to interrupt the statement, closing the connection is what remains.
  options.Interrupt = nullptr;
  TMySQLAPI& connection = Connect(options);
  EXPECT_EQ(ErrorOf([&] { connection.Query("SELECT SLEEP(5)", 1); }), kLost);
  EXPECT_FALSE(connection.Connected());
  EXPECT_EQ(ErrorOf([&] { connection.Query("SELECT 1", 0); }), kGone);
  // The same object can be connected again after the loss.
  connection.Connect(options);
  EXPECT_EQ(RowsOf(connection, "SELECT 1"), "1");
}

TEST_P(Session, TellsThatTheServerWentAway) {
  if (IsEmbedded()) GTEST_SKIP() << kHasAllRows;
  TMySQLAPI &connection = Connect(), &killer = Connect();
  // The result is so large that rows are still under way when the connection is killed.
  const auto answer = connection.Query(kHugeResult, 0);
  killer.Query("KILL " + std::to_string(connection.ThreadId()), 0);
  // Rows that have already arrived may still be delivered, so the loop reads until the error
  // shows.
  EXPECT_EQ(ErrorOf([&] {
              while (answer->Fetch()) {
              }
            }),
            kLost);
  EXPECT_EQ(ErrorOf([&] { connection.Ping(); }), kGone);
}

TEST_P(Session, KillsAnotherConnection) {
  TMySQLAPI &connection = Connect(), &killer = Connect();
  EXPECT_TRUE(connection.Alive());
  // The server's answer for an id that no connection has.
  EXPECT_EQ(ErrorOf([&] { killer.Kill(INT32_MAX); }), 1094);
  killer.Kill(connection.ThreadId());
  // The embedded server shows the kill to the next statement, so one is sent here before the loop
  // waits for Alive to turn false.
  if (IsEmbedded()) {  // which has no link to close
    EXPECT_NE(ErrorOf([&] { connection.Query("SELECT 1", 0); }), 0);
  }
  while (connection.Alive()) std::this_thread::yield();
  EXPECT_EQ(ErrorOf([&] { connection.Query("SELECT 1", 0); }), kGone);
  EXPECT_EQ(killer.Statistics().substr(0, 8), IsEmbedded() ? "" : "Uptime: ");
}

TEST_P(Session, IsCancelledAndGoesOn) {
  TMySQLAPI &connection = Connect(), &watcher = Connect();
  connection.Query("SET @kept = 'kept'", 0);
  std::atomic<bool> mark = false;
  for (int i = 0; i < 5; ++i) {
    // The thread is joined at the end of the round, so it may still be inside Cancel when the next
    // query starts.
    const std::jthread canceller([&] {
      // Waits until the server itself reports the sleep; an earlier cancel would not meet a
      // running statement.
      const std::string state = "SELECT state FROM information_schema.processlist WHERE id = ";
      while (RowsOf(watcher, state + std::to_string(connection.ThreadId())) != "User sleep")
        std::this_thread::yield();
      connection.Cancel(mark);
    });
    EXPECT_EQ(ErrorOf([&] { connection.Query("SELECT SLEEP(100)", {0, &mark}); }), kInterrupted);
    // The owner's next command has the same mark.
    mark = false;
    // An undisturbed SLEEP answers 0, so a cancel that strikes late would show here as another
    // value or an error. Five rounds give this race several chances.
    EXPECT_EQ(Rows(*connection.Query("SELECT SLEEP(0.3)", {0, &mark})), "0");
  }
  EXPECT_EQ(RowsOf(connection, "SELECT @kept"), "kept");
}

TEST_P(Session, ReportsErrorsInWhatIsNotRead) {
  TMySQLAPI& connection = Connect();
  connection.Query("BEGIN", 0);
  // Closing the answer reads the rest of its text, which brings up the error of the second
  // statement.
  EXPECT_EQ(MessageOf([&] { connection.Query("SELECT 1; SELECT * FROM nothing", 0)->Close(); }),
            "#42S02Table 'test.nothing' doesn't exist");
  // A missing table does not end the transaction, so there is nothing to report.
  EXPECT_FALSE(connection.TakeUnnoticedRollback());
  // Like the loser of a deadlock, this statement fails and takes the transaction with it.
  connection.Query("SELECT 1; BEGIN NOT ATOMIC ROLLBACK; SIGNAL SQLSTATE '40001' SET MESSAGE_TEXT = 'lost'; END", 0);
  // The ping reads the dropped answer to its end. The error has no owner left to be thrown to, so
  // it is kept until it is asked for.
  connection.Ping();
  EXPECT_EQ(connection.TakeUnnoticedRollback(), "#40001lost");
}

TEST_P(Session, IsLeftAloneByAForkedChild) {
  TMySQLAPI& connection = Connect();
  connection.Query("SET @kept = 'kept'", 0);
  EXPECT_TRUE(SucceedsInChild([&] {
    // The child shares the parent's socket. Anything it sent would run in the parent's session and
    // mix up its answers.
    const int error = ErrorOf([&] { connection.Query("SET @kept = 'changed'", 0); });
    // Closing in the child must not tell the server to end the session, which the parent still
    // uses.
    connection.Close();
    return error == kGone;
  }));
  EXPECT_EQ(RowsOf(connection, "SELECT @kept"), "kept");
}

TEST_P(Session, ServesSeveralThreads) {
  TMySQLAPI& connection = Connect();
  // The threads count mismatches here, and the one check is made after they have been joined.
  std::atomic<int> wrong = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&, number = std::to_string(i)] {
      for (int round = 0; round < 30; ++round) {
        // With four threads on one connection, a new query may find another thread's answer half
        // read, and no row may reach the wrong thread.
        const auto answer = connection.Query("SELECT " + number + " FROM seq_1_to_1000", 0);
        int rows = 0;
        for (; answer->Fetch(); ++rows) wrong += answer->Row()[0].Text() != number;
        wrong += rows != 1000;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
}

TEST_P(Session, FollowsTheServersState) {
  TMySQLAPI& connection = Connect();
  EXPECT_EQ(connection.ServerStatus() & (stInTransaction | stAutocommit | stNoBackslashEscapes), stAutocommit);
  // The status comes with each statement's answer, so the second result must be reached before the
  // open transaction shows.
  connection.Query("SET sql_mode = CONCAT(@@sql_mode, ',NO_BACKSLASH_ESCAPES'); BEGIN", 0)->NextResult();
  EXPECT_EQ(connection.ServerStatus() & (stInTransaction | stNoBackslashEscapes),
            stInTransaction | stNoBackslashEscapes);
  connection.SelectDatabase("information_schema");
  EXPECT_EQ(RowsOf(connection, "SELECT DATABASE()"), "information_schema");
  EXPECT_EQ(ErrorOf([&] { connection.SelectDatabase("nowhere"); }), 1049);
  // The failed change leaves the earlier database selected.
  EXPECT_EQ(RowsOf(connection, "SELECT DATABASE()"), "information_schema");
}

TEST_P(Session, LoadsLocalFiles) {
  const TFolder folder;
  // 3000 lines of 100 bytes each make a file of 300000 bytes.
  const std::string path = folder.Write("it's local.txt", Repeated(std::string(99, 'q') + "\n", 3000));
  folder.Write("a\tb\\_c\\de", "one line");
  const std::string odd = folder.Write("back\\slash.txt", "one line");
  auto options = Options();
  for (const bool compress : {false, true}) {
    options.Compress = compress;
    TMySQLAPI& connection = Connect(options);
    connection.Query("CREATE TEMPORARY TABLE t (a VARCHAR(100))", 0);
    // The client has to recognise the statement and its file name despite the quote and dashes in
    // the comment and the apostrophe inside the double quotes.
    const std::string load = "LOAD /* -- ' */ DATA local INFILE \"" + path + "\" INTO TABLE t";
    EXPECT_EQ(connection.Query(load, 0)->AffectedRows(), 3000u);
    // As a later statement of its text, read while another one waits.
    const auto answer = connection.Query("SELECT 1; " + load + "; SELECT COUNT(*) FROM t", 0);
    // 3000 rows from each load. The query runs after the waiting text has been carried out, its
    // load included.
    EXPECT_EQ(RowsOf(connection, "SELECT COUNT(*), MIN(a) = MAX(a) FROM t"), "6000|1");
    EXPECT_TRUE(answer->NextResult() && answer->NextResult());
    EXPECT_EQ(Rows(*answer), "6000");

    const std::string escaped = "LOAD DATA LOCAL INFILE '" + folder / "a\\tb\\_c\\\\d\\e" + "' INTO TABLE t";
    EXPECT_EQ(connection.Query(escaped, 0)->AffectedRows(), 1u);
    // From here a backslash stands for itself; read as an escape, "\s" would lose it and the file
    // would not be found.
    connection.Query("SET sql_mode = 'NO_BACKSLASH_ESCAPES'", 0);
    EXPECT_EQ(connection.Query("LOAD DATA LOCAL INFILE '" + odd + "' INTO TABLE t", 0)->AffectedRows(), 1u);

    const auto missing =
        ErrorOf([&] { connection.Query("LOAD DATA LOCAL INFILE '/no/such' INTO TABLE t; SELECT 1", 0); });
    // The embedded server opens files itself, and its versions differ in what they answer.
    EXPECT_TRUE(IsEmbedded() ? missing == 13 || missing == 1290 : missing == 2) << missing;
    // The server waits for the file's contents even when there is no file, so the client must
    // still finish that exchange before the next query can work.
    EXPECT_EQ(RowsOf(connection, "SELECT 2"), "2");
  }
}
