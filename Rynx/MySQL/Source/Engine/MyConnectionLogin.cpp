// How TMySQLConnection comes by its session and sets it up.
#include <algorithm>
#include <typeinfo>

#include "Base/Files.h"
#include "Base/Text.h"
#include "Engine/MyBackEnds.h"
#include "Engine/MyConnection.h"
#include "Transport/Addresses.h"

namespace rynx {
namespace {

// A comma may follow, and the name of a shared memory, which this system's servers do not offer.
std::string HostOf(const std::string& server) {
  return server.substr(0, server.find(','));
}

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
  if (CharsetOf(settings) == kRawCharset) options.Charset = kRawCharset;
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
  // A cancel connects again: to the address that answers now, to the SSH server that was believed now, also where its
  // key could not be stored, and when the program may have changed its current folder.
  options.ReachedAddress = std::make_shared<TSocketAddress>();
  if (options.SSH.Enabled) options.SSH.AcceptedKey = std::make_shared<std::string>();
  for (std::string* file : {&options.SSL.CA, &options.SSL.Cert, &options.SSL.Key, &options.SSH.ClientKey,
                            &options.SSH.ServerKey, &options.SSH.Path})
    *file = kelvorn::AbsolutePath(*file);
  return options;
}

bool KillQueryOf(TMySQLAPI& other, TMySqlOptions options, uint32_t threadId) {
  options.Database.clear();
  options.Interrupt = nullptr;
  if (options.ConnectTimeout <= 0) options.ConnectTimeout = TMySqlOptions::kUsualTimeout;
  bool mayBeHandled = false;
  other.Connect(options, [&] { mayBeHandled = other.KillQuery(threadId); });
  return mayBeHandled;
}

// We speak UTF-8 with every server, whatever character set the application asks for: the server turns literals into
// it. So no text can be taken for another, or end its literal, in a character set where bytes have several meanings.
struct TCharsets {
  TCharsets(const TMySQLSettings& settings, const TMySQLVersion& server) : Used(CharsetOf(settings)) {
    Wire = Used == kRawCharset ? kRawCharset : server.IsAtLeast(5, 5, 3) ? "utf8mb4" : "utf8";
    if (Used.empty()) Used = Wire;
  }

  std::string SQL() const {
    if (Used == Wire) return "SET NAMES " + Wire;
    return "SET NAMES " + Used + ", character_set_client = " + Wire + ", character_set_results = " + Wire;
  }
  void NoteIn(TMyLink& link) const {
    link.UsedCharset = Used;
    link.WireCharset = Wire;
  }

  std::string Used;
  std::string Wire;
};

}  // namespace

TMySQLConnection::~TMySQLConnection() {
  if (isNative_) link_->Close();
}

void TMySQLConnection::Connect(const TMySQLSettings& settings) {
  if (IsConnected()) return;
  settings_ = settings;
  Connect();
}

void TMySQLConnection::Connect() {
  if (IsConnected()) return;
  Disconnect();
  link_->ForgetRollback();
  try {
    Checked([this] { Open(); });
  } catch (const EFailOver&) {
    // The handler has had it opened.
  } catch (...) {
    Disconnect();
    throw;
  }
}

void TMySQLConnection::Open() {
  TMySqlOptions options = OptionsOf(settings_);
  options.OnDialogAuthPlugin = Events.OnDialogAuthPlugin;
  link_->KeepDatabase(options.Database);
  link_->IsDatabaseChanged = false;
  link_->Timeout = options.ConnectTimeout;
  // The copy knows the way to the server for as long as the session lasts.
  options.Interrupt = [settings = settings_, options](uint32_t threadId) {
    return KillQueryOf(*SelectMySQLAPI(settings), options, threadId);
  };
  // A back end that stays is not replaced: another thread may be cancelling a command in it.
  link_->Close();
  auto api = SelectMySQLAPI(settings_);
  if (const auto& wanted = *api, &present = *link_->Api; typeid(wanted) != typeid(present))
    link_->Api = std::move(api);
  link_->Api->Connect(options, [this] { SetUpSession(); });
}

std::string TMySQLConnection::GetClientVersion() const {
  return IsConnected() ? link_->Api->ClientVersion() : SelectMySQLAPI(settings_)->ClientVersion();
}

void TMySQLConnection::SetUpSession() {
  TMyLink& link = *link_;
  const auto turn = link.TakeTurn(0);
  link.BeginSession();
  const std::string autoCommit = link.AutoCommit ? "autocommit = 1" : "autocommit = 0";
  if (IsServer41()) {
    const TCharsets charsets(settings_, link.Version);
    // The server gives up on an application that pauses in the middle of a result; a minute is short for that.
    const std::string setup = charsets.SQL() + ", net_write_timeout = 3600, " + autoCommit;
    if (CharsetOf(settings_).empty())
      link.Precede(setup);
    else
      link.Run(setup, Timeout());  // a name that the server does not know ends the connect
    charsets.NoteIn(link);
  } else {
    link.Precede("SET " + autoCommit);
    link.WireCharset = kRawCharset;
    link.UsedCharset.clear();
  }
  link.NeedBackslashes = !settings_.CheckBackslashes || link.AskEscapeRules(Timeout()).InApostrophes;
  if (link.IsolationLevel != ilReadCommitted || !link.AutoCommit)
    link.Precede("SET SESSION " + IsolationClause(link.IsolationLevel));
  if (link.ReadOnly) link.Run(TransactionModeSQL(true), Timeout());
}

void TMySQLConnection::InitCharset(const TMySQLSettings& settings) {
  if (IsConnected() && IsServer41())
    Checked([&] {
      const TCharsets charsets(settings, Version());
      const auto turn = link_->TakeTurn(Timeout());
      link_->Run(charsets.SQL(), Timeout());
      charsets.NoteIn(*link_);
    });
  settings_ = settings;
}

void TMySQLConnection::SetCharset(const std::string& name) {
  TMySQLSettings changed = settings_;
  changed.Charset = kelvorn::ToLower(name);
  if (changed.Charset != settings_.Charset) InitCharset(changed);
}

void TMySQLConnection::SetUseUnicode(bool on) {
  TMySQLSettings changed = settings_;
  changed.UseUnicode = on;
  if (on != settings_.UseUnicode) InitCharset(changed);
}

void TMySQLConnection::SetCheckBackslashes(bool on) {
  if (IsConnected()) link_->NeedBackslashes = !on || AskEscapeRules(Timeout()).InApostrophes;
  settings_.CheckBackslashes = on;
}

void TMySQLConnection::Disconnect() {
  if (isNative_) {
    link_->Close();
    link_->NoteEnd();
  } else {
    link_ = std::make_shared<TMyLink>();
    link_->Timeout = settings_.ConnectionTimeout;
    link_->KeepDatabase(settings_.Database);
    isNative_ = true;
  }
  lenders_ = {};
}

void TMySQLConnection::Assign(const TMySQLConnection& source) {
  settings_ = source.settings_;
  Events.OnError = source.Events.OnError;
  if (IsConnected()) return;
  link_->Timeout = settings_.ConnectionTimeout;
  link_->KeepDatabase(settings_.Database);
}

void TMySQLConnection::AssignConnect(const TMySQLConnection* source) {
  if (source == this) return;
  Disconnect();
  if (!source) return;
  Assign(*source);
  isNative_ = link_ == source->link_;  // our own may come back from a borrower
  link_ = source->link_;
  lenders_ = TLendersTransaction::In(*link_);
}

}  // namespace rynx
