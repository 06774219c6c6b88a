// The transaction of a connection, for callers that begin it themselves or set savepoints in it.
#pragma once

#include <vector>

#include "Engine/MyLink.h"
#include "SQL/Properties.h"

namespace rynx {

class TMySQLConnection;

// The transaction that was running when a connection borrowed its session.
struct TLendersTransaction {
  static TLendersTransaction In(const TMyLink& link) {
    return {link.InTransaction ? std::optional(link.TransactionsEnded.load()) : std::nullopt};
  }

  std::optional<uint32_t> EndedBefore = {};  // how many others; nothing when there was none
  bool IsLeft = false;                       // by the borrower
};

// A session has one transaction, whichever object began it; with manual commit a statement does. Belongs to one
// thread at a time.
class TMySQLTransaction {
 public:
  TMySQLTransaction() = default;
  explicit TMySQLTransaction(TMySQLConnection& connection) : connections_{&connection} {}
  TMySQLTransaction(const TMySQLTransaction&) = delete;

  // Answer whether the list has changed. A connection must stay in place while it is in there.
  bool AddConnection(TMySQLConnection& connection);
  bool RemoveConnection(TMySQLConnection& connection) { return std::erase(connections_, &connection) > 0; }
  // Raises an error unless there is exactly one, which is connected: the server has no transactions over several.
  TMySQLConnection& GetConnection() const;

  // For the next start. A read-only transaction has the session's level.
  TZnIsolationLevel IsolationLevel = ilReadCommitted;
  bool ReadOnly = false;
  void SetProp(TPropertyCode code, const Variant& value);
  Variant GetProp(TPropertyCode code);

  // Also when it went with the connection, until the rollback.
  bool GetInTransaction() const;
  bool DetectInTransaction() const { return GetInTransaction(); }
  void CheckActive() const;
  void CheckInactive() const;

  void StartTransaction();
  // It stays active when these fail. Of one that was running when the session was borrowed they only take leave: the
  // lender ends it.
  void Commit();
  void Rollback();
  // Forgets it, and tells the server nothing.
  void Reset();

  // The name may stand in quotes.
  void Savepoint(std::string_view name) { RunSavepointSQL("SAVEPOINT ", name); }
  void ReleaseSavepoint(std::string_view name) { RunSavepointSQL("RELEASE SAVEPOINT ", name); }
  void RollbackToSavepoint(std::string_view name) { RunSavepointSQL("ROLLBACK TO SAVEPOINT ", name); }

  // The server cannot end a transaction and keep it, or take it up in another session.
  [[noreturn]] static void CommitRetaining();
  [[noreturn]] static void RollbackRetaining() { CommitRetaining(); }
  static bool CanRestoreAfterFailover() { return false; }
  static int64_t GetMultiTransactionID() { return 0; }

 private:
  static bool IsNative(const TMySQLConnection& connection);
  TMySQLConnection& OnlyConnection() const;
  void RunSavepointSQL(std::string_view verb, std::string_view name);

  std::vector<TMySQLConnection*> connections_;
};

using TZnTransaction = TMySQLTransaction;

}  // namespace rynx
