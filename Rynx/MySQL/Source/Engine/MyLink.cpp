#include "Engine/MyLink.h"

#include <algorithm>

#include "Protocol/MySqlSession.h"

namespace rynx {
namespace {

// The server's character sets in which a backquote can be the second half of a character.
constexpr struct TDoubleByteCharset {
  std::string_view Names;
  bool (*IsFirstHalf)(uint8_t);
} kDoubleByteCharsets[] = {
    {"'big5'", [](uint8_t c) { return c >= 0xA1 && c <= 0xF9; }},
    {"'gb18030', 'gbk'", [](uint8_t c) { return c >= 0x81 && c <= 0xFE; }},
    {"'cp932', 'sjis'", [](uint8_t c) { return (c >= 0x81 && c <= 0x9F) || (c >= 0xE0 && c <= 0xFC); }},
};

bool HidesBackquote(std::string_view sql, const TDoubleByteCharset& charset) {
  for (size_t at = 0; at + 1 < sql.size(); ++at)
    if (charset.IsFirstHalf(sql[at]) && sql[++at] == '`') return true;
  return false;
}

// Goes in front of a text, so that it costs no round trip and nothing can come between. The server's error has what
// it found: Unknown character set: 'gbk, where names must be in utf8mb4'. A raw text comes in the application's own
// set, and passes in each that shows all its backquotes.
std::string RefuseHiddenBackquotes(std::string_view sql, bool isRaw) {
  std::string charsets;
  for (const TDoubleByteCharset& charset : kDoubleByteCharsets)
    if (!isRaw || HidesBackquote(sql, charset)) charsets.append(charsets.empty() ? "" : ", ").append(charset.Names);
  if (charsets.empty()) return {};
  return "SET character_set_client = IF(@@character_set_client IN (" + charsets +
         "), CONCAT(@@character_set_client, ', where names must be in utf8mb4'), @@character_set_client); ";
}

}  // namespace

std::string IsolationClause(TZnIsolationLevel level) {
  constexpr const char* kNames[] = {"READ COMMITTED", "READ UNCOMMITTED", "REPEATABLE READ", "SERIALIZABLE"};
  if (level > ilIsolated) throw kelvorn::Exception("Unsupported transaction isolation level");
  return std::string("TRANSACTION ISOLATION LEVEL ") + kNames[static_cast<size_t>(level)];
}

TMyLink::TMyLink() : Api(std::make_unique<TMySQLAPIDirect>()) {}

void TMyLink::BeginSession() {
  static std::atomic<uint32_t> sessions = 0;
  Number = ++sessions;
  IsOpen = true;
  Version = ParseMySQLVersion(Api->ServerVersion());
  LastInsertId = 0;
  LastWarningCount = 0;
  LastAnswer = nullptr;
  MayHaveLeftReadOnly = OwesUnlock = false;
  ForgetPrologue();
}

void TMyLink::Close() {
  Api->Close();
  IsOpen = false;
}

std::string TMyLink::ServerVersion() const {
  return kelvorn::Format("%d.%d.%d", Version.Major, Version.Minor, Version.Release);
}

void TMyLink::RequireReadOnly() const {
  if (Version.IsAtLeast(5, 6, 5)) return;
  throw kelvorn::Exception("Readonly transactions are not supported by the database. Server version: " +
                           ServerVersion());
}

std::string TMyLink::KnownDatabase() {
  const std::lock_guard guard(databaseLock_);
  return database_;
}

void TMyLink::KeepDatabase(std::string name) {
  const std::lock_guard guard(databaseLock_);
  database_ = std::move(name);
}

TMyLink::TTurn TMyLink::TakeTurn(TMySqlPatience patience) {
  return WaitFor(turn_, patience);
}

TMyLink::TTurn TMyLink::TryTakeTurn() {
  return TTurn(turn_, std::try_to_lock);
}

void TMyLink::Precede(std::string_view sql) {
  if (!IsServer41()) return Run(sql, Timeout.load());
  prologue_ += std::string(sql) + "; ";
  prologueStatements_ += 1 + std::ranges::count(sql, ';');
}

void TMyLink::TakeUpUnlock() {
  if (OwesUnlock && OwesUnlock.exchange(false)) Precede("UNLOCK TABLES");
}

void TMyLink::ForgetPrologue() {
  prologue_.clear();
  prologueStatements_ = 0;
}

void TMyLink::SendPrologue(TMySqlPatience patience) {
  TakeUpUnlock();
  if (prologueStatements_ != 0) Run("DO 0", patience);
}

std::unique_ptr<TMySqlAnswer> TMyLink::Send(std::string_view sql, TMySqlPatience patience, bool quotesNames) {
  TakeUpUnlock();
  LastAnswer = nullptr;
  const bool hasPrologue = prologueStatements_ != 0;
  std::string check;
  if (quotesNames && IsServer41() && MayHideBackquote(sql))
    check = RefuseHiddenBackquotes(sql, /*isRaw=*/WireCharset == kRawCharset);
  const bool isChecked = !check.empty();
  if ((!hasPrologue && !isChecked) || sql.empty()) return Api->Query(sql, patience);
  auto answer = Api->Query((prologue_ + check).append(sql), patience);
  for (int done = 1; done < prologueStatements_; ++done) answer->NextResult();
  ForgetPrologue();
  if (hasPrologue && isChecked) answer->NextResult();
  answer->NextResult();
  return answer;
}

void TMyLink::Run(std::string_view sql, TMySqlPatience patience) {
  Send(sql, patience)->Close();
}

std::optional<std::string> TMyLink::SingleValue(std::string_view sql, size_t column, TMySqlPatience patience) {
  const auto answer = Send(sql, patience);
  std::optional<std::string> value;
  if (column < answer->Fields().size() && answer->Fetch() && !answer->Row()[column].IsNull())
    value = answer->Row()[column].Text();
  answer->Close();
  return value;
}

TEscapeRules TMyLink::AskEscapeRules(TMySqlPatience patience) {
  // An old server always escapes in texts, and does not say whether double quotes make one.
  if (Api->Connected() && !IsServer41()) return {.InApostrophes = true, .InDoubleQuotes = false};
  // Without a limit of its own it would have the session's, which may be 0.
  return TEscapeRules::OfMode(SingleValue("SELECT @@session.sql_mode LIMIT 1", 0, patience).value_or(""));
}

void TMyLink::LoseTransaction(std::string_view how, std::string_view error) {
  loss_ = kelvorn::Format("The transaction was %s, and can only be rolled back: %s", how, error);
  InTransaction = true;  // with autocommit, too: or Rollback would have nothing to do
}

void TMyLink::TakeUpLoss() {
  if (const auto error = Api->TakeUnnoticedRollback(); error && !ReadOnly)
    LoseTransaction("ended by an error", *error);
}

bool TMyLink::HasLostTransaction() {
  TakeUpLoss();
  return loss_.has_value();
}

void TMyLink::CheckNotRolledBack() {
  if (HasLostTransaction()) throw EMySqlException(0, *loss_);
}

void TMyLink::ForgetRollback() {
  Api->TakeUnnoticedRollback();
  loss_.reset();
  HasFailedToCommit = false;
}

}  // namespace rynx
