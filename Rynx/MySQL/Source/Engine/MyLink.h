// A server session and all that the engine knows of it. Connections that share the one share the other.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <thread>

#include "Engine/MyStatementRules.h"
#include "Protocol/MySqlApi.h"

namespace rynx {

// The server has the first four.
enum class TZnIsolationLevel : uint8_t {
  ilReadCommitted,
  ilReadUnCommitted,
  ilRepeatableRead,
  ilIsolated,
  ilSnapshot,
  ilCustom
};
using enum TZnIsolationLevel;
constexpr TZnIsolationLevel LastOf(TZnIsolationLevel) {
  return ilCustom;
}
// "TRANSACTION ISOLATION LEVEL" and its name. Raises an error for one that the server does not have.
std::string IsolationClause(TZnIsolationLevel level);

// With this character set texts come and go as the bytes that they are stored in.
inline constexpr const char* kRawCharset = "binary";

class TMyLink {
 public:
  using TTurn = std::unique_lock<std::timed_mutex>;

  TMyLink();

  void Close();

  bool IsServer41() const { return Version.IsAtLeast(4, 1, 0); }
  std::string ServerVersion() const;
  // Raises an error for a server without read-only transactions.
  void RequireReadOnly() const;

  std::string KnownDatabase();
  void KeepDatabase(std::string name);
  // Of each result, when it has ended.
  void NoteResult(const TMySqlAnswer& answer) {
    if (answer.InsertId()) LastInsertId.store(answer.InsertId(), std::memory_order_relaxed);
    LastWarningCount.store(answer.Warnings(), std::memory_order_relaxed);
  }
  // Of the transaction.
  void NoteEnd() {
    InTransaction = false;
    SoleWorker = std::thread::id();
    ++TransactionsEnded;
  }

  std::unique_ptr<TMySQLAPI> Api;
  uint32_t Number = 0;  // no other session of the process has it; 0 before the first
  bool IsOpen = false;  // or lost: we have not closed it
  TMySQLVersion Version;
  std::string WireCharset = TMySqlOptions().Charset;
  std::string UsedCharset;
  bool NeedBackslashes = true;
  std::atomic<int> Timeout = TMySqlOptions::kUsualTimeout;
  std::atomic<bool> IsDatabaseChanged = false;  // perhaps, by a USE since it was last asked for
  std::atomic<bool> OwesUnlock = false;         // joins the statements that go before the next one
  std::atomic<uint64_t> LastInsertId = 0;
  std::atomic<uint16_t> LastWarningCount = 0;

  TZnIsolationLevel IsolationLevel = ilReadCommitted;
  std::atomic<bool> ReadOnly = false;
  std::atomic<bool> AutoCommit = true;
  std::atomic<bool> InTransaction = false;
  std::atomic<uint32_t> TransactionsEnded = 0;
  std::atomic<std::thread::id> SoleWorker;  // the thread that began the transaction, until another takes part

  // Held from before a statement is sent until its first answer. All below is for the thread whose turn it is.
  TTurn TakeTurn(TMySqlPatience patience);
  TTurn TryTakeTurn();

  // After each login: forgets what held for the session before.
  void BeginSession();

  // Has a statement of our own travel in front of the next one: setting up a session costs no round trip. It stays
  // until the server has run it, so it must bear being run twice. A server before 4.1 gets it at once.
  void Precede(std::string_view sql);
  void SendPrologue(TMySqlPatience patience);
  // `quotesNames` as in TMySQLCommand::Execute.
  std::unique_ptr<TMySqlAnswer> Send(std::string_view sql, TMySqlPatience patience, bool quotesNames = false);
  void Run(std::string_view sql, TMySqlPatience patience);
  std::optional<std::string> SingleValue(std::string_view sql, size_t column, TMySqlPatience patience);
  TEscapeRules AskEscapeRules(TMySqlPatience patience);

  // From now until a rollback, CheckNotRolledBack throws. `how` continues "The transaction was".
  void LoseTransaction(std::string_view how, std::string_view error);
  bool HasLostTransaction();
  // Notes a loss that only the session knows of so far. A read-only connection had nothing to lose.
  void TakeUpLoss();
  void CheckNotRolledBack();
  void ForgetRollback();

  // Before any statement but COMMIT: whoever was told that one has failed may do the work again.
  void BeginAnew() {
    if (HasFailedToCommit) ForgetRollback();
  }

  bool HasFailedToCommit = false;  // and lost the transaction
  bool MayHaveLeftReadOnly = false;
  // The server's warnings are those of this one; null after a failure. Only ever compared.
  const TMySqlAnswer* LastAnswer = nullptr;

 private:
  void TakeUpUnlock();
  void ForgetPrologue();

  std::mutex databaseLock_;
  std::string database_;
  std::timed_mutex turn_;
  std::string prologue_;
  int prologueStatements_ = 0;
  std::optional<std::string> loss_;
};

}  // namespace rynx
