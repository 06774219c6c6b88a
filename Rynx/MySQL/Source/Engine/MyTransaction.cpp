#include "Engine/MyTransaction.h"

#include <algorithm>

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

bool TMySQLTransaction::AddConnection(TMySQLConnection& connection) {
  if (std::ranges::count(connections_, &connection) > 0) return false;
  connections_.push_back(&connection);
  return true;
}

TMySQLConnection& TMySQLTransaction::OnlyConnection() const {
  if (connections_.empty()) throw Exception("There are no connections in the transaction");
  if (connections_.size() > 1) throw Exception("There are more than one connection in the transaction");
  return *connections_[0];
}

TMySQLConnection& TMySQLTransaction::GetConnection() const {
  TMySQLConnection& connection = OnlyConnection();
  if (!connection.IsConnected()) throw Exception("One of the connections in the transaction is not active");
  return connection;
}

bool TMySQLTransaction::IsNative(const TMySQLConnection& connection) {
  return connection.lenders_.EndedBefore != connection.link_->TransactionsEnded.load();
}

bool TMySQLTransaction::GetInTransaction() const {
  return std::ranges::any_of(connections_, [](const TMySQLConnection* connection) {
    return connection->link_->InTransaction && (IsNative(*connection) || !connection->lenders_.IsLeft);
  });
}

void TMySQLTransaction::CheckActive() const {
  if (!GetInTransaction()) throw Exception("Can't perform operation on inactive transaction");
}

void TMySQLTransaction::CheckInactive() const {
  if (GetInTransaction()) RefuseAsActive();
}

void TMySQLTransaction::StartTransaction() {
  CheckInactive();
  TMySQLConnection& connection = GetConnection();
  TMyLink& link = *connection.link_;
  if (ReadOnly) link.RequireReadOnly();
  const std::string mode = ReadOnly ? "SET TRANSACTION READ ONLY" : "SET " + IsolationClause(IsolationLevel);
  connection.Checked([&] {
    const int timeout = link.Timeout;
    const auto turn = link.TakeTurn(timeout);
    // BEGIN would commit one that a statement has begun, or that is the lender's.
    if (connection.IsServerInTransaction()) RefuseAsActive();
    if (!link.IsServer41()) link.Run(mode, timeout);
    link.Run(link.IsServer41() ? mode + "; BEGIN" : "BEGIN", timeout);
    link.ForgetRollback();
    link.InTransaction = true;
  });
}

void TMySQLTransaction::Commit() {
  CheckActive();
  IsNative(OnlyConnection()) ? GetConnection().Commit() : Reset();
}

void TMySQLTransaction::Rollback() {
  CheckActive();
  IsNative(OnlyConnection()) ? OnlyConnection().Rollback() : Reset();
}

void TMySQLTransaction::Reset() {
  for (TMySQLConnection* connection : connections_)
    if (IsNative(*connection))
      connection->link_->InTransaction = false;
    else
      connection->lenders_.IsLeft = true;
}

void TMySQLTransaction::CommitRetaining() {
  RefuseOperation();
}

void TMySQLTransaction::RunSavepointSQL(std::string_view verb, std::string_view name) {
  CheckActive();
  GetConnection().ExecuteSQL(std::string(verb) + QuoteName(UnquoteName(name)));
}

}  // namespace rynx
