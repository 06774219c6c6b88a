// The transaction of a connection, for callers that begin it themselves or set savepoints in it.
#pragma once

#include "Engine/MyLink.h"
#include "SQL/Properties.h"

namespace rynx {

class TMySQLConnection;

// With manual commit it is the one that a statement has begun. Belongs to one thread at a time.
class TMySQLTransaction {
 public:
  explicit TMySQLTransaction(TMySQLConnection& connection) : connection_(connection) {}
  TMySQLTransaction(const TMySQLTransaction&) = delete;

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
  friend class TMySQLConnection;

  // The connection has another link now.
  void AssignConnect();
  bool IsNative() const;
  void CheckConnected() const;
  void RunSavepointSQL(std::string_view verb, std::string_view name);

  TMySQLConnection& connection_;
  std::optional<uint32_t> lenders_;  // how many had ended before the one that is the lender's
  bool hasLeft_ = false;             // that one
};

using TZnTransaction = TMySQLTransaction;

}  // namespace rynx
