#include "Engine/MyConnection.h"

#include <algorithm>
#include <typeinfo>

#include "Base/Files.h"
#include "Base/Text.h"
#include "Engine/MyBackEnds.h"
#include "Protocol/MySqlSession.h"
#include "SQL/StatementText.h"

namespace rynx {
namespace {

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
  options.EmbParams = settings.EmbParams;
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

void KillQueryOf(TMySQLAPI& other, TMySqlOptions options, uint32_t threadId) {
  options.Database.clear();
  options.Interrupt = nullptr;
  if (options.ConnectTimeout <= 0) options.ConnectTimeout = TMySqlOptions::kUsualTimeout;
  other.Connect(options, [&] { other.KillQuery(threadId); });
}

}  // namespace

TMySQLConnection::TMySQLConnection() : api_(SelectMySQLAPI({})) {}

void TMySQLConnection::Connect(const TMySQLSettings& settings) {
  if (IsConnected()) return;
  options_ = OptionsOf(settings);
  KeepDatabase(options_.Database);
  isDatabaseChanged_ = false;
  inTransaction_ = false;
  timeout_ = options_.ConnectTimeout;
  // The copy knows the way to the server for as long as the session lasts.
  options_.Interrupt = [settings, options = options_](uint32_t threadId) {
    KillQueryOf(*SelectMySQLAPI(settings), options, threadId);
  };
  // A back end that stays is not replaced: other threads may be asking it whether it is connected.
  if (auto api = SelectMySQLAPI(settings); typeid(*api) != typeid(*api_)) api_ = std::move(api);
  api_->Connect(options_, [&] {
    const TTurn turn = TakeTurn(0);
    SetUpSession(CharsetOf(settings));
  });
}

void TMySQLConnection::SetUpSession(const std::string& charset) {
  version_ = ParseMySQLVersion(api_->ServerVersion());
  if (options_.Charset != kRaw && !version_.IsAtLeast(5, 5, 3)) options_.Charset = "utf8";
  usedCharset_ = charset.empty() ? options_.Charset : charset;
  ForgetPrologue();
  ForgetRollback();
  mayHaveLeftReadOnly_ = false;
  // The server gives up on an application that pauses in the middle of a result; a minute is short for that.
  const std::string setup =
      CharsetSQL(charset) + ", net_write_timeout = 3600, autocommit = " + (autoCommit_ ? "1" : "0");
  if (charset.empty())
    Precede(setup);
  else
    Run(setup, Timeout());  // a name that the server does not know ends the connect
  if (isolationLevel_ != ilReadCommitted || !autoCommit_) Precede(IsolationSQL(isolationLevel_));
  if (readOnly_) Run(TransactionModeSQL(autoCommit_, true), Timeout());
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

void TMySQLConnection::SetTimeout(int seconds) {
  timeout_ = seconds;
  api_->SetTimeout(seconds);
}

TMySQLConnection::TTurn TMySQLConnection::TakeTurn(TMySqlPatience patience) {
  return WaitFor(turn_, patience);
}

void TMySQLConnection::Precede(std::string_view sql) {
  prologue_ += std::string(sql) + "; ";
  prologueStatements_ += 1 + std::ranges::count(sql, ';');
}

void TMySQLConnection::ForgetPrologue() {
  prologue_.clear();
  prologueStatements_ = 0;
}

void TMySQLConnection::SendPrologue(TMySqlPatience patience) {
  if (prologueStatements_ != 0) Run("DO 0", patience);
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::Send(std::string_view sql, TMySqlPatience patience) {
  if (prologueStatements_ == 0 || sql.empty()) return api_->Query(sql, patience);
  auto answer = api_->Query(prologue_ + std::string(sql), patience);
  for (int done = 1; done < prologueStatements_; ++done) answer->NextResult();
  ForgetPrologue();
  answer->NextResult();
  return answer;
}

void TMySQLConnection::Run(std::string_view sql, TMySqlPatience patience) {
  Send(sql, patience)->Close();
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::Query(std::string_view sql, TMySqlPatience patience) {
  const TTurn turn = TakeTurn(patience);
  const TSQLParser text(sql, !NoBackslashEscapes());
  TSQLParser parser = text;
  parser.GetNext();
  const TSQLToken verb = parser.Token();
  if (verb.Is("COMMIT")) CheckNotRolledBack();

  const auto isQuery = [&text] {
    const TStatementText scanned = ScanStatement(text);
    return scanned.Type == qtSelect && !scanned.HasSeveralStatements;
  };
  const auto send = [&] { return Send(sql, patience); };
  auto answer = RunForApplication(readOnly_ && !isQuery(), std::ref(send));

  if (verb.Is("COMMIT")) CheckNotRolledBack();
  if (verb.Is("BEGIN") || verb.Is("START") || (verb.Is("ROLLBACK") && !parser.ToLexem({"TO"}))) ForgetRollback();
  // A later statement of the same text may be one, too.
  if (answer->MoreResults() || verb.Is("USE")) isDatabaseChanged_ = true;
  if (!answer->Fields().empty())
    answer->AllowInterruptionIf([kept = std::string(sql), escapes = text.BackslashEscapes] {
      return IsPlainSelect(TSQLParser(kept, escapes));
    });
  return answer;
}

std::unique_ptr<TMySqlPrepared> TMySQLConnection::Prepare(std::string_view sql, TMySqlPatience patience) {
  const TTurn turn = TakeTurn(patience);
  SendPrologue(patience);
  return api_->Prepare(sql, patience);
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::Execute(TMySqlPrepared& prepared, const TMySqlParams& params,
                                                        TMySqlPatience patience) {
  const TTurn turn = TakeTurn(patience);
  const auto send = [&] {
    SendPrologue(patience);
    return prepared.Execute(params, patience);
  };
  return RunForApplication(readOnly_, std::ref(send));
}

void TMySQLConnection::Execute(std::string_view sql) {
  Query(sql, Timeout())->Close();
}

std::optional<std::string> TMySQLConnection::SingleValue(std::string_view sql, size_t column,
                                                         TMySqlPatience patience) {
  const TTurn turn = TakeTurn(patience);
  const auto answer = Send(sql, patience);
  std::optional<std::string> value;
  if (column < answer->Fields().size() && answer->Fetch() && !answer->Row()[column].IsNull())
    value = answer->Row()[column].Text();
  answer->Close();
  return value;
}

TEscapeRules TMySQLConnection::AskEscapeRules(TMySqlPatience patience) {
  // Without a limit of its own it would have the session's, which may be 0.
  return TEscapeRules::OfMode(SingleValue("SELECT @@session.sql_mode LIMIT 1", 0, patience).value_or(""));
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

void TMySQLConnection::SetAutoCommit(bool on, int timeout) {
  if (on == autoCommit_) return;
  if (on) Commit(timeout);
  const TTurn turn = TakeTurn(timeout);
  if (IsConnected()) {
    if (!on) Precede(IsolationSQL(isolationLevel_));
    if (!readOnly_) Precede(on ? "SET autocommit = 1" : "SET autocommit = 0");
  }
  ForgetRollback();
  autoCommit_ = on;
}

}  // namespace rynx
