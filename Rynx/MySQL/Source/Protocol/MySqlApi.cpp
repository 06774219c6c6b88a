#include "Protocol/MySqlApi.h"

#include "Protocol/MySqlResultSet.h"
#include "Protocol/MySqlStmt.h"

namespace rynx {

TMySQLAPIDirect::TMySQLAPIDirect() = default;

TMySQLAPIDirect::~TMySQLAPIDirect() {
  Close();  // answers would keep the session
}

void TMySQLAPIDirect::Connect(const TMySqlOptions& options) {
  Close();
  session_ = std::make_shared<TMySqlSession>(options);
}

void TMySQLAPIDirect::Close() {
  if (session_) session_->Close();
}

bool TMySQLAPIDirect::Connected() const {
  return session_ && session_->Connected();
}

bool TMySQLAPIDirect::Alive() {
  return session_ && session_->Alive();
}

const std::shared_ptr<TMySqlSession>& TMySQLAPIDirect::Session() const {
  if (!session_) throw EMySqlException(2006);
  return session_;
}

std::unique_ptr<TMySqlAnswer> TMySQLAPIDirect::Query(std::string_view sql, TMySqlPatience patience) {
  return TMySqlResultSet::Open(Session(), scQuery, sql, patience);
}

std::unique_ptr<TMySqlPrepared> TMySQLAPIDirect::Prepare(std::string_view sql, TMySqlPatience patience) {
  return std::make_unique<TMySqlStmt>(Session(), sql, patience);
}

void TMySQLAPIDirect::Cancel(std::atomic<bool>& mark) {
  mark = true;
  Session()->Cancel(mark);
}

void TMySQLAPIDirect::SetTimeout(int seconds) {
  if (session_) session_->SetShortTimeout(seconds);
}

void TMySQLAPIDirect::SelectDatabase(std::string_view name) {
  Session()->Run(scInitDb, name);
}

void TMySQLAPIDirect::Ping() {
  Session()->Run(scPing, {});
}

void TMySQLAPIDirect::KillQuery(uint32_t threadId) {
  Query("KILL QUERY " + std::to_string(threadId), Session()->ShortTimeout());
}

uint32_t TMySQLAPIDirect::ThreadId() const {
  return Session()->Login().ThreadId;
}

const std::string& TMySQLAPIDirect::ServerVersion() const {
  return Session()->Login().ServerVersion;
}

const std::string& TMySQLAPIDirect::HostInfo() const {
  return Session()->Login().HostInfo;
}

uint16_t TMySQLAPIDirect::ServerStatus() const {
  return Session()->Status();
}

std::optional<std::string> TMySQLAPIDirect::TakeUnnoticedRollback() {
  return session_ ? session_->TakeUnnoticedRollback() : std::nullopt;
}

}  // namespace rynx
