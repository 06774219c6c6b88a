// The engine's connection: one server session with its settings and its transaction.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <thread>

#include "Engine/MyConnectionString.h"
#include "Engine/MyLiterals.h"
#include "Engine/MyStatementRules.h"
#include "Engine/MyTypeMap.h"
#include "Protocol/MySqlApi.h"

namespace rynx {

enum class TZnIsolationLevel : uint8_t { ilReadUnCommitted, ilReadCommitted, ilRepeatableRead, ilIsolated };
using enum TZnIsolationLevel;

// Any thread may call any function; each statement that runs here has the session to itself until its first answer.
// Failures of the server and of the line are EMySqlException.
class TMySQLConnection {
 public:
  TMySQLConnection();

  // Does nothing when connected. A failed connect leaves the connection closed and ready for another.
  void Connect(const TMySQLSettings& settings);
  void Disconnect();
  bool IsConnected() const { return api_->Connected(); }
  // Also notices that the server has gone since the last statement, without asking it.
  bool IsAlive() { return api_->Alive(); }

  // Runs the text and hands out its answer.
  std::unique_ptr<TMySqlAnswer> Query(std::string_view sql, TMySqlPatience patience);
  std::unique_ptr<TMySqlPrepared> Prepare(std::string_view sql, TMySqlPatience patience);
  std::unique_ptr<TMySqlAnswer> Execute(TMySqlPrepared& prepared, const TMySqlParams& params,
                                        TMySqlPatience patience);
  // Ends the command that has this mark. The session and its transaction go on.
  void Cancel(std::atomic<bool>& mark) { api_->Cancel(mark); }
  // For the driver's own statements, under the connection time-out: one without rows, and one value of the first row
  // (nothing when there is no row or the value is NULL).
  void Execute(std::string_view sql);
  std::optional<std::string> SingleValue(std::string_view sql, size_t column = 0) {
    return SingleValue(sql, column, Timeout());
  }
  void SetTimeout(int seconds);
  int Timeout() const { return timeout_; }

  // The current one, also after the application's own USE; empty when there is none.
  std::string Database();
  void SetDatabase(const std::string& name);

  // For the statements that follow: at once when connected, else with the next connect.
  void SetIsolationLevel(TZnIsolationLevel level);
  // Each statement is a read-only transaction of its own then, also with manual commit. Not within a transaction.
  void SetReadOnly(bool on);

  // With manual commit the server begins transactions by itself: with the next statement, also after one that ended
  // the transaction, such as CREATE TABLE or the loser of a deadlock.
  bool AutoCommit() const { return autoCommit_; }
  void SetAutoCommit(bool on, int timeout = 0);  // commits first when it goes on
  // Before each statement of the application: answers whether a transaction begins with it.
  bool StartTransaction();
  bool InTransaction() const { return inTransaction_ && IsConnected(); }
  // By the server's last status, which also knows of the application's own BEGIN.
  bool IsServerInTransaction() const { return (api_->ServerStatus() & stInTransaction) != 0; }
  // Throws when the transaction was lost, with the connection or by an error that nobody read, and goes on doing so
  // until the rollback. The time-out is in seconds, 0 for none; when it passes, the outcome is unknown.
  void Commit(int timeout = 0);
  void Rollback(int timeout = 0);
  // These need a transaction. The name may stand in quotes.
  void Savepoint(std::string_view name) { RunSavepointSQL("SAVEPOINT ", name); }
  void ReleaseSavepoint(std::string_view name) { RunSavepointSQL("RELEASE SAVEPOINT ", name); }
  void RollbackToSavepoint(std::string_view name) { RunSavepointSQL("ROLLBACK TO SAVEPOINT ", name); }
  // The server cannot commit and keep the transaction.
  [[noreturn]] void CommitRetaining();
  // After the failure of a statement that began a transaction. False, and nothing is undone, when another thread has
  // worked in that transaction since.
  bool RollbackImplicitTransaction(int timeout);

  bool IsEmbedded() const { return api_->IsEmbedded(); }
  const TMySQLVersion& Version() const { return version_; }
  // The one that the server turns literals into.
  const std::string& UsedCharset() const { return usedCharset_; }
  int MaxCharacterBytes() const { return GetCharsetMaxLength(options_.Charset); }
  // Whether a backslash in a text literal stands for itself, by the server's last status. That can be wrong: after a
  // procedure that sets sql_mode it is. What must be safe asks.
  bool NoBackslashEscapes() const { return (api_->ServerStatus() & stNoBackslashEscapes) != 0; }
  TEscapeRules AskEscapeRules(TMySqlPatience patience);

 private:
  using TTurn = std::unique_lock<std::timed_mutex>;
  using TAnswer = std::unique_ptr<TMySqlAnswer>;

  TTurn TakeTurn(TMySqlPatience patience);
  std::optional<std::string> SingleValue(std::string_view sql, size_t column, TMySqlPatience patience);
  void KeepDatabase(std::string name);
  void RunSavepointSQL(std::string_view verb, std::string_view name);
  std::string CharsetSQL(const std::string& charset) const;
  std::string TransactionModeSQL(bool autoCommit, bool readOnly) const;

  // The rest is for the thread whose turn it is.
  void SetUpSession(const std::string& charset);
  // Has a statement of our own travel in front of the next one.
  void Precede(std::string_view sql);
  void ForgetPrologue();
  void SendPrologue(TMySqlPatience patience);
  TAnswer Send(std::string_view sql, TMySqlPatience patience);
  void Run(std::string_view sql, TMySqlPatience patience);

  TAnswer RunForApplication(bool needsReadOnlyTransaction, const std::function<TAnswer()>& send);
  TAnswer RunReadOnly(const std::function<TAnswer()>& send);
  void RestoreReadOnly();
  void NoteStatement();
  void EndTransaction(std::string_view sql, int timeout);
  void RollbackNow(int timeout);
  void CheckNotRolledBack();
  void ForgetRollback();

  std::unique_ptr<TMySQLAPI> api_;
  TMySqlOptions options_;
  TMySQLVersion version_;
  std::string usedCharset_;
  std::atomic<int> timeout_ = TMySqlOptions::kUsualTimeout;
  std::mutex databaseLock_;
  std::string database_;
  std::atomic<bool> isDatabaseChanged_ = false;  // perhaps, by a USE since it was last asked for
  TZnIsolationLevel isolationLevel_ = ilReadCommitted;
  std::atomic<bool> readOnly_ = false;
  std::atomic<bool> autoCommit_ = true;
  std::atomic<bool> inTransaction_ = false;
  std::atomic<std::thread::id> soleWorker_;  // the thread that began the transaction, until another takes part

  // Held from before a statement is sent until its first answer. It guards all below.
  std::timed_mutex turn_;
  // Statements of our own that wait for the next one of the application, to travel with it: setting up a session
  // costs no round trip. They stay until the server has run them, so they must bear being run twice.
  std::string prologue_;
  int prologueStatements_ = 0;
  bool mayHaveLeftReadOnly_ = false;
  std::optional<std::string> rolledBackBy_;  // the error that nobody read
};

}  // namespace rynx
