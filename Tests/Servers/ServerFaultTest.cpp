// Whichever exchange with the server fails, and however: the application has been told what has become of its rows.
#include <functional>
#include <future>
#include <optional>
#include <span>

#include "Driver/Cursor.h"
#include "Support/Arguments.h"
#include "Support/FaultyLine.h"

namespace {

// Each step is repeated with one fault at its first exchange with the server, then at the second,
// until it has no further one. TTrial resets the table, lets a TApplication play the step through
// a TFaultyLine and then compares the table, read over a connection of its own, with what the
// application believes. TApplication keeps that belief in two tables, one for its open transaction
// and one for what is committed, and Hear changes them by the outcome of each call. The first
// three ways equal ODBC's cursor types, which Change passes on.
enum TWay : SQLULEN {
  kKeyset = SQL_CURSOR_KEYSET_DRIVEN,
  kDynamic = SQL_CURSOR_DYNAMIC,
  kStatic = SQL_CURSOR_STATIC,
  kText,
  kPrepared,
  kArray,
  kCommit,
  kRollBack,
  kSwitchAutoCommit,
  kLeaveRows
};
enum TEffect { kChanges, kBegins, kCommits, kRollsBack };
constexpr int kGone = 0;

// Something that an application does. It gives these rows the value.
struct TStep {
  TWay Way;
  std::string SQL = {};
  std::vector<int> Rows = {};
  int Value = kGone;
  TEffect Effect = kChanges;
};

constexpr const char* kAll = "SELECT id, v FROM t ORDER BY id";

// Rows serve twice: they are the ids to be checked and, for prepared statements and arrays, the
// values bound to the parameter. A step without a value deletes its rows.
const TStep kSteps[] = {
    {kText, "INSERT INTO t VALUES (6, 7)", {6}, 7},
    {kText, "UPDATE t SET v = 7 WHERE id < 3", {1, 2}, 7},
    {kText, "DELETE FROM t WHERE id = 1", {1}},
    {kText, "INSERT INTO t VALUES (6, 7); INSERT INTO t VALUES (7, 7)", {6, 7}, 7},
    {kText, "CALL put(6)", {6}, 7},
    {kText, "CALL put_and_commit(6)", {6}, 7, kCommits},
    {kText, "CREATE TABLE IF NOT EXISTS t (id INT)", {}, 0, kCommits},
    {kText, "BEGIN", {}, 0, kBegins},
    {kText, "START TRANSACTION", {}, 0, kBegins},
    {kText, "ROLLBACK", {}, 0, kRollsBack},
    {kPrepared, "INSERT INTO t VALUES (?, 7)", {6, 7}, 7},
    {kPrepared, "REPLACE INTO t VALUES (?, 7)", {1}, 7},
    {kPrepared, "INSERT INTO t VALUES (?, 1) ON DUPLICATE KEY UPDATE v = 7", {1}, 7},
    {kPrepared, "UPDATE t SET v = 7 WHERE id = ?", {1, 2}, 7},
    {kPrepared, "DELETE FROM t WHERE id = ?", {1}},
    {kPrepared, "{CALL put(?)}", {6, 7}, 7},
    {kPrepared, "{CALL put_and_commit(?)}", {6, 7}, 7, kCommits},
    {kArray, "INSERT INTO t VALUES (?, 7)", {6, 7}, 7},
    {kArray, "REPLACE INTO t VALUES (?, 7)", {1, 6}, 7},
    {kArray, "INSERT INTO t VALUES (?, 1) ON DUPLICATE KEY UPDATE v = 7", {1, 2}, 7},
    {kArray, "UPDATE t SET v = 7 WHERE id = ?", {1, 2}, 7},
    {kArray, "DELETE FROM t WHERE id = ?", {1, 2}},
    {kArray, "{CALL put(?)}", {6, 7}, 7},
    {kStatic, kAll, {1, 2}, 7},
    {kStatic, kAll, {6}, 7},
    {kKeyset, kAll, {1, 2}, 7},
    {kKeyset, kAll, {1}},
    {kDynamic, kAll, {1}, 7},
    {kCommit},
    {kCommit, "COMMIT"},
    {kRollBack},
    {kSwitchAutoCommit},
    {kLeaveRows, kAll},
};

// What an application does before and after it.
const struct TFrame {
  std::string Name;
  std::vector<TStep> Before, After;
} kFrames[] = {
    {"autocommit", {}, {}},
    {"own_begin", {{kText, "BEGIN", {}, 0, kBegins}}, {}},
    {"beside_rows", {{kSwitchAutoCommit}, {kLeaveRows, kAll}}, {{kText, "START TRANSACTION", {}, 0, kBegins}}},
};

// The value of each row; there are five at first.
using TTable = std::array<int, 10>;
constexpr TTable kFirst = {0, 1, 1, 1, 1, 1};
constexpr int kUnknown = -1;

// Believes what it is told, and goes on after each error.
class TApplication {
 public:
  TApplication(const TFaultyLine& line, const std::string& database)
      : line_(line), client_("Server=127.0.0.1;Port=" + std::to_string(line.Port()) + ";Database=" + database) {}

  void Do(const TStep& step) try {
    switch (step.Way) {
      case kText:
        Hear(step, step.Rows, [&] { client_.Run(step.SQL); });
        break;
      case kPrepared:
      case kArray:
        Execute(step);
        break;
      case kCommit:
        Insist(kCommits, [&] { step.SQL.empty() ? client_.Commit() : client_.Run(step.SQL); });
        break;
      case kRollBack:
        Hear(kRollsBack, [&] { client_.Rollback(); });
        break;
      case kSwitchAutoCommit:
        // Switching autocommit off commits nothing here, switching it on commits what is open. The
        // flag follows only a success, so after a refused switch later rows are still judged by
        // the old mode.
        if (Insist(autoCommit_ ? kChanges : kCommits, [&] { client_.SetAutoCommit(!autoCommit_); }))
          autoCommit_ = !autoCommit_;
        break;
      case kLeaveRows:
        unread_.emplace(client_);
        Hear(kChanges, [&] { unread_->Execute(step.SQL), unread_->Fetch(); });
        break;
      default:
        Change(step);
    }
  } catch (const TOdbcFailure&) {  // a lost connection has no more statements
  }

  TTable Stored = kFirst;
  std::string Errors;

 private:
  void Execute(const TStep& step) {
    // An array sends all rows in one execution, a prepared statement one row in each. Rows {6, 7}
    // thus give sets = 2 and a single round, or sets = 1 and two rounds with the same statement.
    const size_t sets = step.Way == kArray ? step.Rows.size() : 1;
    const TStatement statement(client_);
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_PARAMSET_SIZE, Number(sets), 0);
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_PARAM_STATUS_PTR, statuses_, 0);
    Hear(kChanges, [&] { statement.Prepare(step.SQL); });
    for (size_t i = 0; i < step.Rows.size(); i += sets) {
      const std::span rows(&step.Rows[i], sets);
      SQLBindParameter(statement.Handle(), 1, SQL_PARAM_INPUT, SQL_C_SLONG, SQL_INTEGER, 0, 0,
                       const_cast<int*>(rows.data()), 0, nullptr);
      Hear(step, rows, [&] { statement.Execute(); });
    }
  }

  // Deletes, updates or adds the rows of a rowset.
  void Change(const TStep& step) {
    std::optional<TCursor> cursor;
    Hear(kChanges, [&] {
      cursor.emplace(client_, step.Way, step.Rows.size(), step.SQL);
      cursor->Scroll(SQL_FETCH_FIRST);
    });
    if (!cursor) return;
    for (size_t i = 0; i < step.Rows.size(); ++i)
      cursor->Put(i + 1, step.Rows[i], std::to_string(step.Value).c_str());
    // Only the first row decides, so the rows of a step must be of one kind. {1} without a value
    // is deleted, {6} with 7 is added since kFirst[6] is 0, {1, 2} with 7 are updated.
    const auto [operation, done] = step.Value == kGone             ? std::pair(SQL_DELETE, SQL_ROW_DELETED)
                                   : kFirst[step.Rows[0]] == kGone ? std::pair(SQL_ADD, SQL_ROW_ADDED)
                                                                   : std::pair(SQL_UPDATE, SQL_ROW_UPDATED);
    Hear(step, step.Rows, [&] {
      const SQLRETURN code = SQLSetPos(cursor->Handle(), 0, operation, SQL_LOCK_NO_CHANGE);
      // Has to come before Check, whose exception would leave the statuses silent and give each
      // row the fate of the whole call.
      for (size_t i = 0; i < step.Rows.size(); ++i)
        statuses_[i] = cursor->Status[i] == done ? SQL_PARAM_SUCCESS : FailedStatus();
      cursor->Check(code);
    });
  }

  bool Insist(TEffect effect, const std::function<void()>& call) {
    // A transaction whose commit failed may still be open, so the call is tried once more. After a
    // second failure a rollback is to put seen_ back to Stored.
    if (Hear(effect, call) || Hear(effect, call)) return true;
    Hear(kRollsBack, [&] { client_.Rollback(); });
    return false;
  }

  bool Hear(TEffect effect, const std::function<void()>& call) { return Hear({kText, "", {}, 0, effect}, {}, call); }

  // Makes a call, and notes what it tells of these rows.
  bool Hear(const TStep& step, std::span<const int> rows, const std::function<void()>& call) {
    // No ODBC parameter status has this value, so a row that still shows it was not mentioned by
    // the driver and shares the outcome of the whole call.
    constexpr SQLUSMALLINT kSilent = 99;
    std::ranges::fill(statuses_, kSilent);
    SQLUSMALLINT whole = SQL_PARAM_SUCCESS;
    try {
      call();
    } catch (const TOdbcFailure& failure) {
      const std::string error = failure.what();
      Errors += error + '\n';
      whole = FailedStatus();
      // InnoDB rolls back the whole transaction of a deadlock's victim, so the earlier rows must
      // go back before the rows of this call are noted.
      if (error.find("Deadlock") != error.npos) End(kRollsBack);
      // The answer to a commit can be lost after the server has done it. With row 8 at 1 in seen_
      // and 0 in Stored, either may be true, so both become unknown.
      if (line_.IsCut() && step.Effect != kChanges)
        for (size_t row = 0; row < Stored.size(); ++row)
          if (Stored[row] != seen_[row]) Stored[row] = seen_[row] = kUnknown;
    }
    for (size_t i = 0; i < rows.size(); ++i) {
      const SQLUSMALLINT status = statuses_[i] == kSilent ? whole : statuses_[i];
      if (status == SQL_PARAM_ERROR || status == SQL_PARAM_UNUSED) continue;
      int& value = seen_[rows[i]] = status == SQL_PARAM_DIAG_UNAVAILABLE ? kUnknown : step.Value;
      // Outside a transaction a change is stored at once. An unknown one is passed on even within
      // a transaction, as a procedure like put_and_commit may have committed it.
      if ((autoCommit_ && !hasBegun_) || value == kUnknown) Stored[rows[i]] = value;
    }
    if (whole == SQL_PARAM_SUCCESS) End(step.Effect);
    return whole == SQL_PARAM_SUCCESS;
  }

  // An error that arrives over a living line says that the row was not changed. Over a cut line
  // the work may have been done and only the answer lost.
  SQLUSMALLINT FailedStatus() const { return line_.IsCut() ? SQL_PARAM_DIAG_UNAVAILABLE : SQL_PARAM_ERROR; }

  void End(TEffect effect) {
    if (effect == kChanges) return;
    // A BEGIN goes the way of a commit here, as the server implicitly commits the open transaction
    // before it starts another.
    effect == kRollsBack ? seen_ = Stored : Stored = seen_;
    hasBegun_ = effect == kBegins;
  }

  const TFaultyLine& line_;
  TClient client_;
  std::optional<TStatement> unread_;
  TTable seen_ = kFirst;  // within the transaction
  bool autoCommit_ = true, hasBegun_ = false;
  SQLUSMALLINT statuses_[10];
};

// The steps within a frame, in a database of its own.
class TTrial {
 public:
  explicit TTrial(const TFrame& frame) : frame_(frame) {
    client_.Run("DROP DATABASE IF EXISTS " + frame.Name + "; CREATE DATABASE " + frame.Name + "; USE " + frame.Name +
                "; CREATE TABLE t (id INT PRIMARY KEY, v INT)");
    client_.Run("CREATE PROCEDURE put(n INT) INSERT INTO t VALUES (n, 7)");
    client_.Run("CREATE PROCEDURE put_and_commit(n INT) BEGIN INSERT INTO t VALUES (n, 7); COMMIT; END");
  }

  // False when the step has no such exchange.
  bool Fail(int exchange, TLineFault fault, const TStep& step) const {
    client_.Run("DELETE FROM t");
    client_.Run("INSERT INTO t VALUES (1, 1), (2, 1), (3, 1), (4, 1), (5, 1)");
    TFaultyLine line;
    std::optional<TApplication> application(std::in_place, line, frame_.Name);
    for (const TStep& before : frame_.Before) application->Do(before);
    application->Do({kText, "INSERT INTO t VALUES (8, 1)", {8}, 1});
    line.FailAt(exchange, fault);
    application->Do(step);
    // Asked before the statements that follow, which could meet the fault themselves and make the
    // step seem to have one more exchange.
    const bool hasFailed = line.HasFailed();
    application->Do({kPrepared, "INSERT INTO t VALUES (?, 1)", {9}, 1});
    for (const TStep& after : frame_.After) application->Do(after);
    application->Do({kCommit});
    const TTable told = application->Stored;
    const std::string errors = application->Errors;
    // Ends the session, so that the server gives up its locks and what it left uncommitted. The
    // copies above are needed because this destroys Stored and Errors.
    application.reset();

    TTable found = {};
    for (const TTextRow& row : client_.Ask("SELECT * FROM t LOCK IN SHARE MODE"))  // waits for a lost session's end
      found[std::stoi(row[0])] = std::stoi(row[1]);
    for (size_t row = 0; row < found.size(); ++row)
      if (told[row] == kUnknown) found[row] = kUnknown;
    EXPECT_EQ(found, told) << frame_.Name << ", step " << &step - kSteps << " " << step.SQL << ", fault " << fault
                           << " at exchange " << exchange << ":\n"
                           << errors;
    return hasFailed;
  }

 private:
  const TFrame& frame_;
  const TClient client_;
};

TEST(ServerFaults, LeaveItPlainWhatIsDone) {
  // With the first connection the driver manager looks up where its files are, which only one thread may do.
  const TClient first;
  const auto run = [](const TFrame& frame) {
    const TTrial trial(frame);
    for (const TStep& step : kSteps) {
      bool isThere = true;
      // A step with two exchanges gets its faults at 1 and at 2. At 3 the first one is not
      // reached, and that ends both loops.
      for (int exchange = 1; isThere; ++exchange)
        for (int fault = 0; fault < lfNone && isThere; ++fault)
          if (fault != lfKillOfAVictim || !step.Rows.empty())  // or it waits for no lock
            isThere = trial.Fail(exchange, static_cast<TLineFault>(fault), step);
    }
  };
  std::vector<std::future<void>> trials;
  for (const TFrame& frame : kFrames) trials.push_back(std::async(std::launch::async, run, std::cref(frame)));
  for (std::future<void>& trial : trials) trial.get();
}

}  // namespace
