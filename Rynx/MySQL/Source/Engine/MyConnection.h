// The engine's connection: one server session with its settings and its transaction.
#pragma once

#include "Columns/MyFieldDesc.h"
#include "Engine/MyConnectionString.h"
#include "Engine/MyEvents.h"
#include "Engine/MyLink.h"
#include "Engine/MyLiterals.h"
#include "Engine/MyStatementRules.h"
#include "Engine/MyTransaction.h"

namespace rynx {

struct TDatabaseMark {
  uint32_t Changes = 0;
  std::optional<std::string> Name = {};  // where it was known
};

// Whether the server has refused just this statement: the session and its transaction go on, and so does the wait of
// whoever sent it. The transaction is that of the connection before the statement.
bool FailedAlone(const EMySqlException& error, const TMySqlOutcome& transaction);

// For what MySQL does not have.
[[noreturn]] void RefuseOperation();

// Any thread may run statements and end transactions; each statement has the session to itself until its first
// answer. Connecting, disconnecting and changing the character set need the connection for themselves. Failures of
// the server and of the line are EMySqlException.
class TMySQLConnection {
 public:
  TMySQLConnection() = default;
  ~TMySQLConnection();

  // ---- Connecting

  // Does nothing when connected. A failed connect leaves the connection closed and ready for another.
  void Connect(const TMySQLSettings& settings);
  void Connect();  // with the settings that it has
  void Disconnect();
  bool IsConnected() const { return link_->Api->Connected(); }
  // As its owner sees it: also while OnReconnectError runs, which may close what depends on the connection first.
  bool GetConnected() const { return IsConnected() || isGivingUp_; }
  void SetConnected(bool on) { on ? Connect() : Disconnect(); }
  // Also notices that the server has gone since the last statement, without asking it.
  bool IsAlive() { return link_->Api->Alive(); }
  // These ask it.
  void Ping();
  bool CheckIsValid();

  // Takes the other's settings and its error handler.
  void Assign(const TMySQLConnection& source);
  // Disconnects, and from then on works in the other's session and transaction, which it never closes or opens
  // again.
  void AssignConnect(const TMySQLConnection* source);

  // ---- Statements

  // Runs the text and hands out its answer. `quotesNames` as in TMySQLCommand::Execute.
  std::unique_ptr<TMySqlAnswer> Query(std::string_view sql, TMySqlPatience patience, bool quotesNames = false);
  std::unique_ptr<TMySqlPrepared> Prepare(std::string_view sql, TMySqlPatience patience);
  std::unique_ptr<TMySqlAnswer> Execute(TMySqlPrepared& prepared, const TMySqlParams& params,
                                        TMySqlPatience patience);
  // Ends the command that has this mark. The session and its transaction go on.
  void Cancel(std::atomic<bool>& mark) { link_->Api->Cancel(mark); }

  // For the driver's own statements, under the connection time-out: one without rows, and one value of the first row
  // (nothing when there is no row or the value is NULL). A SELECT needs a LIMIT of its own there, for the session's
  // may be 0. OpenRecordSet gives all rows.
  void ExecuteSQL(std::string_view sql);
  std::optional<std::string> SingleValue(std::string_view sql, size_t column = 0);
  // For one who can neither wait nor fail: UNLOCK TABLES travels in front of the next statement.
  void UnlockTablesLater() { link_->OwesUnlock = true; }

  // ---- Settings

  // Time-out, database, isolation level, character set and CheckBackslashes act at once, the others with the next
  // connect.
  const TMySQLSettings& Settings() const { return settings_; }
  void SetProp(TPropertyCode code, const Variant& value);
  Variant GetProp(TPropertyCode code);

  int Timeout() const { return link_->Timeout; }
  void SetTimeout(int seconds);
  // The current one, also after the application's own USE; empty when there is none.
  std::string Database();
  void SetDatabase(const std::string& name);
  // Notes the moment without asking the server, for one who may want to know later which database was current then.
  // That is empty when there was a USE before the mark and another behind it.
  TDatabaseMark MarkDatabase();
  std::string DatabaseAt(const TDatabaseMark& mark);
  void SetCharset(const std::string& name);
  void SetUseUnicode(bool on);
  void SetCheckBackslashes(bool on);

  TMyMapRules DataTypeMap;  // for OpenRecordSet
  TMyEvents Events;

  // ---- Transactions

  TZnIsolationLevel IsolationLevel() const { return link_->IsolationLevel; }
  void SetIsolationLevel(TZnIsolationLevel level);
  // Each statement is a read-only transaction of its own then, also with manual commit. Not within a transaction.
  void SetReadOnly(bool on);

  // With manual commit the server begins transactions by itself: with the next statement, also after one that ended
  // the transaction, such as CREATE TABLE or the loser of a deadlock.
  bool AutoCommit() const { return link_->AutoCommit; }
  void SetAutoCommit(bool on, int timeout = 0);  // commits first when it goes on
  // Before each statement of the application: answers whether a transaction begins with it.
  bool StartTransaction();
  // One that the application has begun itself, in spite of autocommit, ends with the session at the latest.
  bool InTransaction() const { return !link_->AutoCommit && link_->InTransaction && IsConnected(); }
  // By the server's last status, which also knows of the application's own BEGIN.
  bool IsServerInTransaction() const { return (link_->Api->ServerStatus() & stInTransaction) != 0; }
  // Read-only, each statement has one of its own, which leaves nothing to be known.
  std::shared_ptr<const TMySqlOutcome> Transaction() const {
    return link_->ReadOnly ? std::make_shared<TMySqlOutcome>() : link_->Api->Transaction();
  }
  // Throws when the transaction was lost with the connection, by an error that nobody read, or with a statement that
  // was stopped. Until the rollback, so does every other statement. After a COMMIT that has failed and lost it, only
  // another COMMIT throws; any other statement begins anew. The time-out is in seconds, 0 for none; when it passes,
  // the outcome is unknown.
  void Commit(int timeout = 0);
  void Rollback(int timeout = 0);
  // After the failure of a statement that began a transaction. False when not all is undone: another thread has
  // worked in that transaction since, or a table without transactions has changed.
  bool RollbackImplicitTransaction(int timeout);
  TMySQLTransaction& GetInternalTransaction() { return transaction_; }

  // There are neither distributed transactions nor object types.
  [[noreturn]] static void Enlist();
  [[noreturn]] static void UnEnlist() { Enlist(); }
  [[noreturn]] static void CreateObject() { RefuseOperation(); }

  // ---- What is known of the server and the session

  const TMySQLVersion& Version() const { return link_->Version; }
  std::string GetServerVersion() const { return link_->ServerVersion(); }  // the three numbers
  std::string GetServerVersionFull() const { return link_->Number ? link_->Api->ServerVersion() : ""; }
  std::string GetClientVersion() const;
  bool IsEmbedded() const { return link_->Api->IsEmbedded(); }
  // Older ones know no character sets, prepare nothing, and take one statement in a text.
  bool IsServer41() const { return link_->IsServer41(); }
  bool IsFractionSupported() const { return Version().HasFractions(); }
  uint32_t GetThreadId() const { return link_->Api->ThreadId(); }
  // What was prepared under another number is gone.
  uint32_t SessionNumber() const { return link_->Number; }
  // The last number that an AUTO_INCREMENT column got; 0: none.
  uint64_t LastInsertId() const { return link_->LastInsertId; }

  bool UseUnicode() const { return settings_.UseUnicode && (!link_->Number || IsServer41()); }
  // The one that the server turns literals into.
  const std::string& UsedCharset() const { return link_->UsedCharset; }
  int MaxCharacterBytes() const { return GetCharsetMaxLength(link_->WireCharset); }
  TFieldContext FieldContext(const TMyMapRules& rules) const;
  TMyLiterals Literals() const;
  // For values of rows: of their texts UsedCharset may lack characters, which would arrive as question marks.
  TMyLiterals RowLiterals() const;

  // Whether a backslash in a text literal stands for itself, by the server's last status. That can be wrong: after a
  // procedure that sets sql_mode it is. What must be safe asks.
  bool NoBackslashEscapes() const { return (link_->Api->ServerStatus() & stNoBackslashEscapes) != 0; }
  TEscapeRules AskEscapeRules(TMySqlPatience patience);
  // What sql_mode said when CheckBackslashes had it read; else true.
  bool NeedBackslashes() const { return link_->NeedBackslashes; }

  // ---- Errors and warnings

  uint16_t GetLastWarningCount() const { return link_->LastWarningCount; }
  TMyErrors ShowWarnings();
  // Whether the last reconnect has succeeded.
  bool Reconnected() const { return reconnected_; }

  // For those who read answers. A step on the server, whose failure the error handler hears of.
  template <class TStep>
  auto Checked(TStep step) {
    try {
      return step();
    } catch (const EMySqlException& error) {
      if (Events.OnError) MySQLError(error);
      throw;
    }
  }
  void NoteResult(const TMySqlAnswer& answer) { link_->NoteResult(answer); }
  // Gives the handler those of this answer, or of a statement that has failed without one. Errors alone are none.
  void ReportWarnings(const TMySqlAnswer* answer);

 private:
  friend class TMySQLTransaction;
  using TAnswer = std::unique_ptr<TMySqlAnswer>;

  void Open();
  void InitCharset(const TMySQLSettings& settings);

  // Throws when something else is to be thrown than the error.
  void MySQLError(const EMyError& error);
  // Answers whether the operation still fails.
  bool DoError(const EMyError& error);
  bool GiveUpSession(const EMyError& error);
  bool TryReconnect();
  void GiveUpReconnecting();

  // The rest is for the thread whose turn it is.
  void SetUpSession();
  TAnswer RunText(std::string_view sql, TMySqlPatience patience, bool quotesNames);
  TAnswer RunForApplication(bool needsReadOnlyTransaction, const std::function<TAnswer()>& send);
  TAnswer RunReadOnly(const std::function<TAnswer()>& send);
  std::string TransactionModeSQL(bool readOnly) const;
  void RestoreReadOnly();
  void NoteStatement();
  bool HasTransaction() const;
  void CheckNothingLost(TMySqlPatience patience) const;
  void RunCommit(const std::function<void()>& run);
  void CommitNow(int timeout);
  void EndTransaction(std::string_view sql, int timeout);
  void RollbackNow(int timeout);

  TMySQLSettings settings_;
  std::shared_ptr<TMyLink> link_ = std::make_shared<TMyLink>();
  bool isNative_ = true;  // the link is not borrowed
  TMySQLTransaction transaction_{*this};
  TLendersTransaction lenders_;
  std::atomic<bool> inProcessError_ = false;
  std::atomic<bool> isGivingUp_ = false;
  bool reconnected_ = false;
  std::atomic<uint32_t> databaseChanges_ = 0;
};

using TZnConnection = TMySQLConnection;

}  // namespace rynx
