#include "Library/MySqlLibraryConnection.h"

#include <algorithm>
#include <charconv>

#include "Protocol/MySqlTransport.h"
#include "SQL/Quotes.h"

namespace rynx {
namespace {

const char* TextOrNull(const std::string& text) {
  return text.empty() ? nullptr : text.c_str();
}

// An error of the server gets its SQLSTATE in front, as on the wire. A routine may signal a number from the ranges
// that the libraries use, but their own failures have no SQLSTATE other than the general one.
[[noreturn]] void Throw(int32_t code, const char* state, const char* message) {
  if (code == 0) throw EMySqlException(2000);
  const bool isOwn = (code / 1000 == 2 || code / 1000 == 5) && std::string_view(state) == "HY000";
  throw EMySqlException::FromServer(code, isOwn ? message : std::string("#") + state + message);
}

MYSQL* NewHandle(const TMySqlLibrary& library) {
  MYSQL* const handle = library.mysql_thread_init() ? nullptr : library.mysql_init(nullptr);
  if (!handle) throw EMySqlException(2008);
  return handle;
}

}  // namespace

bool IsLibraryError(const EMySqlException& error) {
  const bool isServers = error.IsServerError() && error.Message().starts_with('#');
  return !isServers && error.ErrorCode() != kColumnsHaveChanged;
}

void CheckRoute(const TMySqlLibrary& library, const TMySqlOptions& options) {
  const TSSLOptions& tls = options.SSL;
  const bool wantsTls = tls.Enabled || options.Protocol == MYSQL_PROTOCOL_SSL;
  const bool namesServer = !tls.ServerCertDN.empty() || !tls.IdentityDNSName.empty();
  const bool hasWallet = !tls.WalletPath.empty() || !tls.WalletReg.empty();
  const std::pair<bool, const char*> lacks[] = {
      {options.Http.Enabled, "an HTTP tunnel"},
      {options.SSH.Enabled, "SSH"},
      {!options.Proxy.Hostname.empty(), "a proxy"},
      {options.Protocol == MYSQL_PROTOCOL_MEMORY, "shared memory"},
      {wantsTls && (library.IsEmbedded() || !library.IsMariaDB()), "TLS"},
      {wantsTls && (!tls.Enabled || namesServer || hasWallet), "these TLS options"},
  };
  for (const auto& [isAsked, what] : lacks)
    if (isAsked)
      throw kelvorn::EZnError(2046,
                              kelvorn::Format("Wrong protocol: the %s cannot be used with %s",
                                              library.IsEmbedded() ? "embedded server" : "client library", what));
}

TLibraryConnection::TLibraryConnection(const TMySqlLibrary& library) : Library(library), Handle(NewHandle(library)) {}

TLibraryConnection::~TLibraryConnection() {
  try {
    Library.mysql_close(Handle);
    Library.mysql_thread_end();
  } catch (const std::exception&) {
    // Without these functions there is nothing that could be done.
  }
}

void TLibraryConnection::Connect(const TMySqlOptions& options) {
  Check(Library.mysql_options(Handle, MYSQL_SET_CHARSET_NAME, options.Charset.c_str()));
  Set(MYSQL_OPT_CONNECT_TIMEOUT, std::max(options.ConnectTimeout, 0));
  Set(MYSQL_OPT_LOCAL_INFILE, 1);
  unsigned long flags = capFoundRows | capMultiStatements | capMultiResults;
  if (options.Interactive) flags |= capInteractive;

  // With a host or a protocol the embedded library would turn to a server outside.
  const char *host = nullptr, *socket = nullptr;
  if (!Library.IsEmbedded()) {
    if (options.Host.starts_with('/')) socket = options.Host.c_str();
    host = socket || options.Host.empty() || options.Host == "." ? "localhost" : options.Host.c_str();
    Set(MYSQL_OPT_PROTOCOL, UsesLocalSocket(options) ? MYSQL_PROTOCOL_SOCKET : MYSQL_PROTOCOL_TCP);
    if (options.Compress) flags |= capCompress;
  }
  if (options.SSL.Enabled) AskForTls(options.SSL);
  Check(!Library.mysql_real_connect(Handle, host, options.User.c_str(), options.Password.c_str(),
                                    TextOrNull(options.Database), options.Port, socket, flags));
  if (options.SSL.Enabled && !Library.mysql_get_ssl_cipher(Handle))
    throw EMySqlException(2026, "The server does not offer TLS");
}

// The certificate is checked even where the options would trust any: only then does the library refuse to log in to a
// server that offers no TLS.
void TLibraryConnection::AskForTls(const TSSLOptions& tls) {
  Library.mysql_ssl_set(Handle, TextOrNull(tls.Key), TextOrNull(tls.Cert), TextOrNull(tls.CA), nullptr,
                        TextOrNull(tls.Cipher));
  const char on = 1;
  Check(Library.mysql_options(Handle, MYSQL_OPT_SSL_VERIFY_SERVER_CERT, &on));
}

void TLibraryConnection::Set(TMySqlOption option, unsigned value) {
  Check(Library.mysql_options(Handle, option, &value));
}

void TLibraryConnection::Query(std::string_view sql) {
  Check(Library.mysql_real_query(Handle, sql.data(), sql.size()));
}

// A library takes no status from the answer to a ping, and an error may have ended the transaction since the last
// one.
void TLibraryConnection::Ping() {
  if (Status() & stInTransaction)
    Query("DO 0");
  else
    Check(Library.mysql_ping(Handle));
}

// The embedded library does not tell why such a command has failed, but it does for a statement. There a backquote in
// the name might end it, in some character sets that the session may have.
void TLibraryConnection::SelectDatabase(std::string_view name) {
  if (!Library.IsEmbedded() || name.find('`') != name.npos)
    return Check(Library.mysql_select_db(Handle, std::string(name).c_str()));
  std::string sql = "USE ";
  AppendQuoted(sql, name, '`');
  Query(sql);
}

// The embedded library does not know the number of its connection.
uint32_t TLibraryConnection::ThreadId() {
  if (!Library.IsEmbedded()) return Library.mysql_thread_id(Handle);
  Query("SELECT CONNECTION_ID() LIMIT 1");
  MYSQL_RES* const result = Library.mysql_use_result(Handle);
  Check(!result);
  uint32_t id = 0;
  if (char** const row = Library.mysql_fetch_row(result))
    std::from_chars(*row, *row + *Library.mysql_fetch_lengths(result), id);
  Library.mysql_free_result(result);
  return id;
}

std::string TLibraryConnection::HostInfo() const {
  const char* const info = Library.mysql_get_host_info(Handle);
  return info ? info : "Embedded server";
}

void TLibraryConnection::Check(bool hasFailed) const {
  if (hasFailed) Throw(Library.mysql_errno(Handle), Library.mysql_sqlstate(Handle), Library.mysql_error(Handle));
}

void TLibraryConnection::Check(MYSQL_STMT* statement, bool hasFailed) const {
  if (hasFailed)
    Throw(Library.mysql_stmt_errno(statement), Library.mysql_stmt_sqlstate(statement),
          Library.mysql_stmt_error(statement));
}

}  // namespace rynx
