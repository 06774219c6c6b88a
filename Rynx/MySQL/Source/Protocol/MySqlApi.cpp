#include "Protocol/MySqlApi.h"

#include "Protocol/MySqlResultSet.h"
#include "Protocol/MySqlStmt.h"

namespace rynx {

TMySQLAPI::TMySQLAPI() = default;

TMySQLAPI::~TMySQLAPI() {
  Close();  // answers would keep the session
}

void TMySQLAPI::Connect(const TMySqlOptions& options, const std::function<void()>& setUp) {
  Close();
  // The embedded server is no peer, and may take long to start.
  const TDeadline deadline = TDeadline::OfSeconds(IsEmbedded() ? 0 : options.ConnectTimeout);
  auto session = std::make_shared<TMySqlSession>(LogIn(options), options);
  {
    const std::lock_guard guard(replacing_);
    session_.swap(session);
  }
  const TDeadlineScope connecting = session_->HoldTo(deadline);
  try {
    if (setUp) setUp();
  } catch (...) {
    Close();
    throw;
  }
}

void TMySQLAPI::Close() {
  if (session_) session_->Close();
}

bool TMySQLAPI::Connected() const {
  return session_ && session_->Connected();
}

bool TMySQLAPI::Alive() {
  return session_ && session_->Alive();
}

const std::shared_ptr<TMySqlSession>& TMySQLAPI::Session() const {
  if (!session_) throw EMySqlException(2006);
  return session_;
}

std::unique_ptr<TMySqlAnswer> TMySQLAPI::Query(std::string_view sql, TMySqlPatience patience) {
  return TMySqlResultSet::Open(Session(), scQuery, sql, patience, sql);
}

std::unique_ptr<TMySqlPrepared> TMySQLAPI::Prepare(std::string_view sql, TMySqlPatience patience) {
  return std::make_unique<TMySqlStmt>(Session(), sql, patience);
}

void TMySQLAPI::FinishAnswer(TMySqlPatience patience) {
  Session()->FinishAnswer(patience);
}

void TMySQLAPI::Cancel(std::atomic<bool>& mark) {
  mark = true;
  std::shared_ptr<TMySqlSession> session;
  {
    const std::lock_guard guard(replacing_);
    session = Session();
  }
  session->Cancel(mark);
}

void TMySQLAPI::SetTimeout(int seconds) {
  if (session_) session_->SetShortTimeout(seconds);
}

void TMySQLAPI::SelectDatabase(std::string_view name) {
  Session()->Run(scInitDb, name);
}

void TMySQLAPI::Ping() {
  Session()->Run(scPing, {});
}

bool TMySQLAPI::KillQuery(uint32_t threadId) {
  const std::string id = std::to_string(threadId);
  const int timeout = Session()->ShortTimeout();
  const bool mayBeHandled =
      ParseMySQLVersion(ServerVersion()).IsMariaDB &&
      !Query("SELECT 1 FROM information_schema.PROCESSLIST WHERE COMMAND = 'Sleep' AND ID = " + id, timeout)->Fetch();
  Query("KILL QUERY " + id, timeout);  // by itself, or a proxy does not see whose number that is
  return mayBeHandled;
}

void TMySQLAPI::Kill(uint32_t threadId) {
  Query("KILL " + std::to_string(threadId), Session()->ShortTimeout());
}

std::string TMySQLAPI::Statistics() {
  return Session()->Run(scStatistics, {});
}

uint32_t TMySQLAPI::ThreadId() const {
  return Session()->Login().ThreadId;
}

const std::string& TMySQLAPI::ServerVersion() const {
  return Session()->Login().ServerVersion;
}

const std::string& TMySQLAPI::HostInfo() const {
  return Session()->Login().HostInfo;
}

uint16_t TMySQLAPI::ServerStatus() const {
  return Session()->Status();
}

std::shared_ptr<TMySqlOutcome> TMySQLAPI::Transaction() const {
  return Session()->Transaction();
}

void TMySQLAPI::EndTransaction() {
  Session()->EndTransaction();
}

std::optional<std::string> TMySQLAPI::TakeUnnoticedRollback() {
  return session_ ? session_->TakeUnnoticedRollback() : std::nullopt;
}

TLogin TMySQLAPIDirect::LogIn(const TMySqlOptions& options) const {
  return rynx::LogIn(options);
}

}  // namespace rynx
