#include "Engine/MyConnection.h"

#include <algorithm>

#include "Base/Files.h"
#include "Base/Text.h"
#include "Protocol/MySqlSession.h"
#include "SQL/Lexer.h"

namespace rynx {
namespace {

using kelvorn::Exception;

std::string IsolationSQL(TZnIsolationLevel level) {
  constexpr const char* kNames[] = {"READ UNCOMMITTED", "READ COMMITTED", "REPEATABLE READ", "SERIALIZABLE"};
  return std::string("SET SESSION TRANSACTION ISOLATION LEVEL ") + kNames[static_cast<size_t>(level)];
}

// A comma may follow, and the name of a shared memory, which this system's servers do not offer.
std::string HostOf(const std::string& server) {
  return server.substr(0, server.find(','));
}

constexpr const char* kRaw = "binary";  // texts come and go as the bytes that they are stored in

// The character set that the application asks for, or nothing. The name becomes part of a statement.
std::string CharsetOf(const TMySQLSettings& settings) {
  if (settings.UseUnicode) return {};
  std::string charset = kelvorn::ToLower(settings.Charset);
  const bool isName = std::all_of(charset.begin(), charset.end(),
                                  [](char c) { return (c >= 'a' && c <= 'z') || kelvorn::IsDigit(c) || c == '_'; });
  if (!isName) throw EMySqlException(2019, {}, {charset, ""});
  return charset;
}

TMySqlOptions OptionsOf(const TMySQLSettings& settings) {
  TMySqlOptions options;
  options.Host = HostOf(settings.Server);
  options.Port = settings.Port;
  if (settings.Protocol == mpPipe) options.Protocol = MYSQL_PROTOCOL_PIPE;
  if (settings.Protocol == mpTCP) options.Protocol = MYSQL_PROTOCOL_TCP;
  if (settings.Protocol == mpMemory) options.Protocol = MYSQL_PROTOCOL_MEMORY;
  options.User = settings.Username;
  options.Password = settings.Password;
  options.Database = settings.Database;
  if (CharsetOf(settings) == kRaw) options.Charset = kRaw;
  options.ConnectTimeout = settings.ConnectionTimeout;
  options.Compress = settings.Compress;
  options.Interactive = settings.Interactive;
  options.IPVersion = settings.IPVersion;
  options.Proxy = settings.Proxy;
  options.Http = settings.Http;
  options.Http.Enabled |= settings.Protocol == mpHttp || settings.Protocol == mpSSLHttp;
  options.SSH = settings.SSH;
  options.SSL = settings.SSL;
  if (settings.Protocol == mpSSL || settings.Protocol == mpSSLHttp) {
    options.SSL.Enabled = true;
    for (std::string* file : {&options.SSL.CA, &options.SSL.Cert, &options.SSL.Key})
      std::ranges::replace(*file, '\\', '/');
  }
  // A cancel connects again, when the program may have changed its current folder.
  for (std::string* file : {&options.SSL.CA, &options.SSL.Cert, &options.SSL.Key, &options.SSH.ClientKey,
                            &options.SSH.ServerKey, &options.SSH.Path})
    *file = kelvorn::AbsolutePath(*file);
  return options;
}

void KillQueryOf(TMySqlOptions options, uint32_t threadId) {
  options.Database.clear();
  options.Interrupt = nullptr;
  if (options.ConnectTimeout <= 0) options.ConnectTimeout = TMySqlOptions::kUsualTimeout;
  TMySQLAPIDirect other;
  other.Connect(options);
  other.KillQuery(threadId);
}

}  // namespace

TMySQLConnection::TMySQLConnection() : api_(std::make_unique<TMySQLAPIDirect>()) {}

void TMySQLConnection::Connect(const TMySQLSettings& settings) {
  if (IsConnected()) return;
  options_ = OptionsOf(settings);
  KeepDatabase(options_.Database);
  isDatabaseChanged_ = false;
  inTransaction_ = false;
  // The copy knows the way to the server for as long as the session lasts.
  options_.Interrupt = [options = options_](uint32_t threadId) { KillQueryOf(options, threadId); };
  api_->Connect(options_);
  version_ = ParseMySQLVersion(api_->ServerVersion());
  ForgetPrologue();
  if (options_.Charset != kRaw && !version_.IsAtLeast(5, 5, 3)) options_.Charset = "utf8";
  const std::string charset = CharsetOf(settings);
  // The server gives up on an application that pauses in the middle of a result; a minute is short for that.
  const std::string setup =
      CharsetSQL(charset) + ", net_write_timeout = 3600, autocommit = " + (autoCommit_ ? "1" : "0");
  try {
    if (charset.empty())
      Precede(setup);
    else
      Execute(setup);  // a name that the server does not know ends the connect
    if (isolationLevel_ != ilReadCommitted || !autoCommit_) Precede(IsolationSQL(isolationLevel_));
    if (readOnly_) Execute(AccessModeSQL(true));
  } catch (...) {
    api_->Close();
    throw;
  }
}

// We speak UTF-8 with every server, whatever character set the application asks for: the server turns literals into
// it. So no text can be taken for another, or end its literal, in a character set where bytes have several meanings.
std::string TMySQLConnection::CharsetSQL(const std::string& charset) const {
  const std::string& wire = options_.Charset;
  if (charset.empty() || charset == wire) return "SET NAMES " + wire;
  return "SET NAMES " + charset + ", character_set_client = " + wire + ", character_set_results = " + wire;
}

void TMySQLConnection::Disconnect() {
  api_->Close();
  inTransaction_ = false;
}

void TMySQLConnection::Precede(std::string_view sql) {
  const std::lock_guard guard(prologueLock_);
  prologue_.append(sql).append("; ");
  ++prologueStatements_;
}

void TMySQLConnection::ForgetPrologue() {
  prologue_.clear();
  prologueStatements_ = 0;
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::Query(std::string_view sql, TMySqlPatience patience) {
  auto answer = QueryBehindPrologue(sql, patience);
  TSQLParser parser(sql);
  // A later statement of the same text may be one, too.
  if (answer->MoreResults() || (parser.GetNext() && parser.Token().Is("USE"))) isDatabaseChanged_ = true;
  return answer;
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::QueryBehindPrologue(std::string_view sql, TMySqlPatience patience) {
  if (prologueStatements_ == 0 || sql.empty()) return api_->Query(sql, patience);
  const auto turn = WaitFor(prologueLock_, patience);
  int done = 0;  // statements of the prologue
  try {
    auto answer = api_->Query(prologue_ + std::string(sql), patience);
    while (done < prologueStatements_) {
      ++done;
      answer->NextResult();
    }
    ForgetPrologue();
    return answer;
  } catch (const EMySqlException& error) {
    // A prologue that was interrupted, or not even sent, goes with the next statement: without its "SET autocommit"
    // a rollback would undo nothing. One that the server refuses would only fail again.
    const bool wasGivenUp = error.IsTimeout() || error.ErrorCode() == kInterrupted;
    if (done == prologueStatements_ || !wasGivenUp) ForgetPrologue();
    throw;
  }
}

std::unique_ptr<TMySqlPrepared> TMySQLConnection::Prepare(std::string_view sql, TMySqlPatience patience) {
  SendPrologue();
  return api_->Prepare(sql, patience);
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::Execute(TMySqlPrepared& prepared, const TMySqlParams& params,
                                                        TMySqlPatience patience) {
  SendPrologue();
  return prepared.Execute(params, patience);
}

void TMySQLConnection::SendPrologue() {
  if (prologueStatements_ != 0) Execute("DO 0");
}

void TMySQLConnection::Execute(std::string_view sql) {
  Execute(sql, options_.ConnectTimeout);
}

void TMySQLConnection::Execute(std::string_view sql, int timeout) {
  const auto answer = Query(sql, timeout);
  while (answer->NextResult()) {
  }
}

std::optional<std::string> TMySQLConnection::SingleValue(std::string_view sql, size_t column) {
  const auto answer = Query(sql, options_.ConnectTimeout);
  if (column >= answer->Fields().size() || !answer->Fetch()) return std::nullopt;
  const TWireValue& value = answer->Row()[column];
  if (value.IsNull()) return std::nullopt;
  return std::string(value.Text());
}

std::string TMySQLConnection::Database() {
  if (IsConnected() && isDatabaseChanged_.exchange(false)) {
    try {
      KeepDatabase(SingleValue("SELECT DATABASE()").value_or(""));
    } catch (...) {
      isDatabaseChanged_ = true;  // still to be found out
      throw;
    }
  }
  const std::lock_guard guard(databaseLock_);
  return database_;
}

void TMySQLConnection::KeepDatabase(std::string name) {
  const std::lock_guard guard(databaseLock_);
  database_ = std::move(name);
}

void TMySQLConnection::SetDatabase(const std::string& name) {
  if (name == Database()) return;
  if (IsConnected() && !name.empty()) api_->SelectDatabase(name);
  KeepDatabase(name);
}

void TMySQLConnection::SetIsolationLevel(TZnIsolationLevel level) {
  if (IsConnected()) Execute(IsolationSQL(level));
  isolationLevel_ = level;
}

void TMySQLConnection::SetReadOnly(bool on) {
  if (on == readOnly_) return;
  if (IsConnected()) Execute(AccessModeSQL(on));
  readOnly_ = on;
}

std::string TMySQLConnection::AccessModeSQL(bool readOnly) const {
  if (!version_.IsAtLeast(5, 6, 5))
    throw Exception(
        kelvorn::Format("Readonly transactions are not supported by the database. Server version: %d.%d.%d",
                        version_.Major, version_.Minor, version_.Release));
  return readOnly ? "SET SESSION TRANSACTION READ ONLY" : "SET SESSION TRANSACTION READ WRITE";
}

void TMySQLConnection::SetAutoCommit(bool on) {
  if (on == autoCommit_) return;
  if (on) Commit();
  if (IsConnected()) {
    if (!on) Precede(IsolationSQL(isolationLevel_));
    Precede(on ? "SET autocommit = 1" : "SET autocommit = 0");
  }
  autoCommit_ = on;
}

void TMySQLConnection::Commit() {
  if (!inTransaction_) return;
  if (IsConnected()) return EndTransaction("COMMIT");
  inTransaction_ = false;
  throw EMySqlException(2006);
}

void TMySQLConnection::Rollback() {
  if (InTransaction()) EndTransaction("ROLLBACK");
  inTransaction_ = false;
}

// However long it takes: given up half-way, nobody could say what has become of the transaction.
void TMySQLConnection::EndTransaction(std::string_view sql) {
  Execute(sql, 0);
  inTransaction_ = false;
}

}  // namespace rynx
