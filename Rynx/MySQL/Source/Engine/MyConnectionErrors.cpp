// What TMySQLConnection tells its handlers, and the reconnect that they can ask for.
#include <algorithm>

#include "Async/Events.h"
#include "Engine/MyConnection.h"

namespace rynx {
namespace {

// For the thread whose turn it is.
TMyErrors ReadWarnings(TMyLink& link) {
  enum { kLevel, kCode, kMessage };
  TMyErrors warnings;
  if (!link.IsServer41()) return warnings;
  // Without the statements that wait: they would put their own in place of these.
  const auto answer = link.Api->Query("SHOW WARNINGS", link.Timeout.load());
  while (answer->Fields().size() > kMessage && answer->Fetch()) {
    const auto row = answer->Row();
    if (row[kMessage].IsNull()) continue;
    const auto code = static_cast<int32_t>(Variant(row[kCode].Text()).ToInt64().value_or(0));
    const std::string_view level = row[kLevel].IsNull() ? "Warning" : row[kLevel].Text();
    warnings.push_back(EMyError::Warning(code, std::string(row[kMessage].Text()), std::string(level)));
  }
  answer->Close();
  return warnings;
}

bool Succeeds(const std::function<void()>& step) {
  try {
    if (step) step();
    return true;
  } catch (const std::exception&) {
    return false;
  }
}

}  // namespace

TMyErrors TMySQLConnection::ShowWarnings() {
  return Checked([this] {
    const auto turn = link_->TakeTurn(Timeout());
    return ReadWarnings(*link_);
  });
}

void TMySQLConnection::ReportWarnings(const TMySqlAnswer* answer) {
  TMyErrors warnings;
  try {
    const auto turn = link_->TakeTurn(Timeout());
    if (link_->LastAnswer == answer) warnings = ReadWarnings(*link_);
  } catch (const EMySqlException&) {
    // The statement has had its outcome, and nothing that happens here may pass for that.
  }
  if (std::ranges::any_of(warnings, [](const EMyError& warning) { return warning.ErrorLevel() != "Error"; }))
    Events.OnWarning(warnings);
}

void TMySQLConnection::MySQLError(const EMyError& error) {
  if (!DoError(error)) throw kelvorn::EAbort("Operation aborted");
}

bool TMySQLConnection::DoError(const EMyError& error) {
  if (inProcessError_.exchange(true)) return true;
  const struct TInProcess {
    std::atomic<bool>& Flag;
    ~TInProcess() { Flag = false; }
  } inProcess{inProcessError_};

  TErrorDecision decision;
  bool mayRepeat = false;
  for (int attempt = 0;; ++attempt) {
    decision = {.Fail = decision.Fail, .Reconnect = attempt > 0};
    Events.OnError(error, attempt, decision);
    if (!decision.Reconnect || !isNative_) {
      if (attempt > 0) GiveUpReconnecting();
      return decision.Fail;
    }
    if (attempt == 0) mayRepeat = GiveUpSession(error);
    if (!TryReconnect()) continue;
    if (decision.Reexecute && mayRepeat) throw EFailOver(decision.ConnLostCause, error);
    return decision.Fail;
  }
}

// Answers whether a statement would do the same in a new one.
bool TMySQLConnection::GiveUpSession(const EMyError& error) {
  TMyLink& link = *link_;
  const auto turn = link.TakeTurn(0);
  // With autocommit, only the server knows of a transaction that a statement has begun.
  const bool isBegun = link.IsOpen && link.AutoCommit && !link.ReadOnly && IsServerInTransaction();
  if (!link.HasLostTransaction() && (link.InTransaction || isBegun))
    link.LoseTransaction("lost with its session", error.Message());
  const bool mayRepeat = !link.HasLostTransaction() && !link.IsDatabaseChanged;
  settings_.Database = link.KnownDatabase();
  link.Api->SetTimeout(1);  // a server that has failed is not waited for
  link.Close();
  return mayRepeat;
}

bool TMySQLConnection::TryReconnect() {
  reconnected_ = Succeeds([this] { Open(); }) && Succeeds(Events.OnReconnectSuccess);
  return reconnected_;
}

void TMySQLConnection::GiveUpReconnecting() {
  link_->Close();  // it is open when OnReconnectSuccess has failed
  isGivingUp_ = true;
  Succeeds(Events.OnReconnectError);
  isGivingUp_ = false;
}

}  // namespace rynx
