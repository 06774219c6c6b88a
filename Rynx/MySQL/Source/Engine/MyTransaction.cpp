#include "Engine/MyTransaction.h"

#include "Engine/MyConnection.h"
#include "Engine/MyDialect.h"

namespace rynx {
namespace {

using kelvorn::Exception;

constexpr TProperty<TMySQLTransaction> kProperties[] = {
    Property<&TMySQLTransaction::IsolationLevel>(propIsolationLevel),
    Property<&TMySQLTransaction::ReadOnly>(propTransactionReadOnly),
};

[[noreturn]] void RefuseAsActive() {
  throw Exception("Can't perform operation on active transaction");
}

}  // namespace

void TMySQLTransaction::SetProp(TPropertyCode code, const Variant& value) {
  SetProperty(kProperties, *this, code, value);
}

Variant TMySQLTransaction::GetProp(TPropertyCode code) {
  return GetProperty(kProperties, *this, code);
}

void TMySQLTransaction::AssignConnect() {
  const TMyLink& link = *connection_.link_;
  lenders_ = link.InTransaction ? std::optional(link.TransactionsEnded.load()) : std::nullopt;
  hasLeft_ = false;
}

bool TMySQLTransaction::IsNative() const {
  return lenders_ != connection_.link_->TransactionsEnded.load();
}

bool TMySQLTransaction::GetInTransaction() const {
  return connection_.link_->InTransaction && (IsNative() || !hasLeft_);
}

void TMySQLTransaction::CheckActive() const {
  if (!GetInTransaction()) throw Exception("Can't perform operation on inactive transaction");
}

void TMySQLTransaction::CheckInactive() const {
  if (GetInTransaction()) RefuseAsActive();
}

void TMySQLTransaction::CheckConnected() const {
  if (!connection_.IsConnected()) throw Exception("One of the connections in the transaction is not active");
}

void TMySQLTransaction::StartTransaction() {
  CheckInactive();
  CheckConnected();
  TMyLink& link = *connection_.link_;
  if (ReadOnly) link.RequireReadOnly();
  const std::string mode = ReadOnly ? "SET TRANSACTION READ ONLY" : "SET " + IsolationClause(IsolationLevel);
  connection_.Checked([&] {
    const int timeout = link.Timeout;
    const auto turn = link.TakeTurn(timeout);
    // BEGIN would commit one that a statement has begun, or that is the lender's.
    if (connection_.IsServerInTransaction()) RefuseAsActive();
    if (!link.IsServer41()) link.Run(mode, timeout);
    link.Run(link.IsServer41() ? mode + "; BEGIN" : "BEGIN", timeout);
    link.ForgetRollback();
    link.InTransaction = true;
  });
}

void TMySQLTransaction::Commit() {
  CheckActive();
  if (!IsNative()) return Reset();
  CheckConnected();
  connection_.Commit();
}

void TMySQLTransaction::Rollback() {
  CheckActive();
  if (!IsNative()) return Reset();
  connection_.Rollback();
}

void TMySQLTransaction::Reset() {
  if (IsNative())
    connection_.link_->InTransaction = false;
  else
    hasLeft_ = true;
}

void TMySQLTransaction::CommitRetaining() {
  RefuseOperation();
}

void TMySQLTransaction::RunSavepointSQL(std::string_view verb, std::string_view name) {
  CheckActive();
  CheckConnected();
  connection_.ExecuteSQL(std::string(verb) + QuoteName(UnquoteName(name)));
}

}  // namespace rynx
