// The engine's connection: one server session with its settings and its transaction.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "Engine/MyConnectionString.h"
#include "Engine/MyLiterals.h"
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
  std::optional<std::string> SingleValue(std::string_view sql, size_t column = 0);

  // The current one, also after the application's own USE; empty when there is none.
  std::string Database();
  void SetDatabase(const std::string& name);

  // For the statements that follow: at once when connected, else with the next connect.
  void SetIsolationLevel(TZnIsolationLevel level);
  void SetReadOnly(bool on);

  // With manual commit the server begins transactions by itself: with the next statement, also after one that ended
  // the transaction, such as CREATE TABLE or the loser of a deadlock.
  bool AutoCommit() const { return autoCommit_; }
  void SetAutoCommit(bool on);  // commits first when it goes on
  // Before each statement of the application: answers whether a transaction begins with it.
  bool StartTransaction() { return !autoCommit_ && !inTransaction_.exchange(true); }
  bool InTransaction() const { return inTransaction_ && IsConnected(); }
  // Throws when the transaction was lost with the connection.
  void Commit();
  void Rollback();

  const TMySQLVersion& Version() const { return version_; }
  int MaxCharacterBytes() const { return GetCharsetMaxLength(options_.Charset); }
  // Whether a backslash in a text literal stands for itself.
  bool NoBackslashEscapes() const { return (api_->ServerStatus() & stNoBackslashEscapes) != 0; }
  TMyLiterals Literals() const { return TMyLiterals(NoBackslashEscapes()); }

 private:
  std::string CharsetSQL(const std::string& charset) const;
  std::string AccessModeSQL(bool readOnly) const;
  void Execute(std::string_view sql, int timeout);
  void EndTransaction(std::string_view sql);
  // Has a statement of our own travel in front of the next one.
  void Precede(std::string_view sql);
  void ForgetPrologue();
  std::unique_ptr<TMySqlAnswer> QueryBehindPrologue(std::string_view sql, TMySqlPatience patience);
  void SendPrologue();
  void KeepDatabase(std::string name);

  std::unique_ptr<TMySQLAPI> api_;
  TMySqlOptions options_;
  TMySQLVersion version_;
  std::mutex databaseLock_;
  std::string database_;
  std::atomic<bool> isDatabaseChanged_ = false;  // perhaps, by a USE since it was last asked for
  TZnIsolationLevel isolationLevel_ = ilReadCommitted;
  bool readOnly_ = false;
  std::atomic<bool> autoCommit_ = true;
  std::atomic<bool> inTransaction_ = false;

  // Statements of our own that wait for the next one of the application, to travel with it: setting up a session
  // costs no round trip. No other statement may overtake them.
  std::timed_mutex prologueLock_;
  std::atomic<int> prologueStatements_ = 0;
  std::string prologue_;
};

}  // namespace rynx
