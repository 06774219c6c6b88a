#include "Engine/MyConnection.h"

#include "Engine/MyCommand.h"
#include "SQL/QueryText.h"
#include "SQL/StatementText.h"

namespace rynx {
namespace {

// Also in quotes and comments: the server may see them end elsewhere, and runs what stands in some.
bool MayHoldUse(std::string_view sql) {
  for (size_t at = 0; at + 3 < sql.size(); ++at) {
    const char next = kelvorn::AsciiLower(sql[at + 3]);
    if ((next < 'a' || next > 'z') && kelvorn::EqualsNoCase(sql.substr(at, 3), "USE")) return true;
  }
  return false;
}

}  // namespace

void RefuseOperation() {
  throw kelvorn::Exception("Operation is not supported by the database");
}

void TMySQLConnection::Ping() {
  Checked([this] { link_->Api->Ping(); });
}

// The first answer may have been on its way when the server went.
bool TMySQLConnection::CheckIsValid() {
  try {
    link_->Api->Ping();
    link_->Api->Ping();
    return true;
  } catch (const EMySqlException&) {
    return false;
  }
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::Query(std::string_view sql, TMySqlPatience patience,
                                                      bool quotesNames) {
  return Checked([&] {
    const auto turn = link_->TakeTurn(patience);
    return RunText(sql, patience, quotesNames);
  });
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::RunText(std::string_view sql, TMySqlPatience patience,
                                                        bool quotesNames) {
  TMyLink& link = *link_;
  const TSQLParser text(sql, !NoBackslashEscapes());
  TSQLParser parser = text;
  parser.GetNext();
  const TSQLToken verb = parser.Token();
  // These commit first, unless their syntax is wrong or they say TEMPORARY, and can fail after that. So a transaction
  // that ends with one is taken for committed: wrongly, if the commit itself was stopped.
  const bool isDefinition = IsKeyword(parser, {"CREATE", "ALTER", "DROP", "RENAME", "TRUNCATE", "LOCK", "FLUSH"});
  const bool isFullRollback = verb.Is("ROLLBACK") && !parser.ToLexem({"TO"});
  const bool isBlock = verb.Is("BEGIN") && parser.GetNext() && parser.Token().Is("NOT");  // ATOMIC
  const bool commits = verb.Is("COMMIT") || verb.Is("START") || (verb.Is("BEGIN") && !isBlock);
  if (!verb.Is("COMMIT")) link.BeginAnew();
  if (!isFullRollback) CheckNothingLost(patience);

  const auto isQuery = [&text] {
    const TStatementText scanned = ScanStatement(text);
    return scanned.Type == qtSelect && !scanned.HasSeveralStatements;
  };
  const auto send = [&] { return link.Send(sql, patience, quotesNames); };
  const auto transaction = isDefinition ? link.Api->Transaction() : nullptr;
  TAnswer answer;
  const auto run = [&] { answer = RunForApplication(link.ReadOnly && !isQuery(), std::ref(send)); };
  try {
    commits ? RunCommit(run) : run();
  } catch (const EMySqlException&) {
    if (transaction) {
      transaction->IsCommitted = transaction->HasEnded.load();
      link.ForgetRollback();  // it was committed, not lost
    }
    throw;
  }

  if (transaction) transaction->IsCommitted = transaction->HasEnded.load();
  if (isFullRollback) link.ForgetRollback();
  if (verb.Is("ROLLBACK")) link.Api->EndTransaction();  // also when it was only a part, by ROLLBACK TO
  // A later statement of the same text may be one, too.
  if (verb.Is("USE") || (answer->MoreResults() && MayHoldUse(sql))) {
    link.IsDatabaseChanged = true;
    ++databaseChanges_;
  }
  if (!answer->Fields().empty())
    answer->AllowInterruptionIf([kept = std::string(sql), escapes = text.BackslashEscapes] {
      return IsPlainSelect(TSQLParser(kept, escapes));
    });
  return answer;
}

std::unique_ptr<TMySqlPrepared> TMySQLConnection::Prepare(std::string_view sql, TMySqlPatience patience) {
  if (IsConnected() && !IsServer41())
    throw kelvorn::Exception("Prepare/UnPrepare is not supported by this MySQL server version");
  return Checked([&] {
    const auto turn = link_->TakeTurn(patience);
    link_->SendPrologue(patience);
    link_->LastAnswer = nullptr;
    return link_->Api->Prepare(sql, patience);
  });
}

std::unique_ptr<TMySqlAnswer> TMySQLConnection::Execute(TMySqlPrepared& prepared, const TMySqlParams& params,
                                                        TMySqlPatience patience) {
  const auto send = [&] {
    link_->SendPrologue(patience);
    return prepared.Execute(params, patience);
  };
  return Checked([&] {
    const auto turn = link_->TakeTurn(patience);
    link_->BeginAnew();
    CheckNothingLost(patience);
    return RunForApplication(link_->ReadOnly, std::ref(send));
  });
}

void TMySQLConnection::ExecuteSQL(std::string_view sql) {
  TMySQLCommand command(*this);
  command.Begin(Timeout());
  command.Execute(sql, /*quotesNames=*/true);
  command.Close();
}

std::optional<std::string> TMySQLConnection::SingleValue(std::string_view sql, size_t column) {
  return Checked([&] {
    const auto turn = link_->TakeTurn(Timeout());
    return link_->SingleValue(sql, column, Timeout());
  });
}

TEscapeRules TMySQLConnection::AskEscapeRules(TMySqlPatience patience) {
  return Checked([&] {
    const auto turn = link_->TakeTurn(patience);
    return link_->AskEscapeRules(patience);
  });
}

TFieldContext TMySQLConnection::FieldContext(const TMyMapRules& rules) const {
  return {.Rules = rules,
          .UseUnicode = UseUnicode(),
          .MaxCharacterBytes = MaxCharacterBytes(),
          .FlagsOnUpdate = Version().IsAtLeast(5, 1, 23),
          .Types = {.OptimizedBigInt = settings_.OptimizedBigInt},
          .NullForZeroDelphiDate = settings_.NullForZeroDelphiDate,
          .Server = Version()};
}

TMyLiterals TMySQLConnection::Literals() const {
  TMyLiterals literals;
  literals.HasIntroducers = !link_->Number || IsServer41();
  literals.BooleanAsBit = settings_.BooleanAsBit && Version().Major >= 5;
  return literals;
}

TMyLiterals TMySQLConnection::RowLiterals() const {
  TMyLiterals literals = Literals();
  if (literals.HasIntroducers && UsedCharset() != link_->WireCharset)
    literals.TextIntroducer = '_' + link_->WireCharset;
  return literals;
}

void TMySQLConnection::SetTimeout(int seconds) {
  link_->Timeout = settings_.ConnectionTimeout = seconds;
  link_->Api->SetTimeout(seconds);
}

std::string TMySQLConnection::Database() {
  if (IsConnected() && link_->IsDatabaseChanged) {
    Checked([this] {
      const auto turn = link_->TakeTurn(Timeout());
      link_->KeepDatabase(link_->SingleValue("SELECT DATABASE() LIMIT 1", 0, Timeout()).value_or(""));
      link_->IsDatabaseChanged = false;
    });
  }
  return link_->KnownDatabase();
}

void TMySQLConnection::SetDatabase(const std::string& name) {
  if (name != Database() && IsConnected() && !name.empty())
    Checked([&] {
      const auto turn = link_->TakeTurn(Timeout());
      link_->Api->SelectDatabase(name);
    });
  link_->KeepDatabase(name);
  settings_.Database = name;
  ++databaseChanges_;
}

TDatabaseMark TMySQLConnection::MarkDatabase() {
  return {databaseChanges_, link_->IsDatabaseChanged ? std::nullopt : std::optional(link_->KnownDatabase())};
}

std::string TMySQLConnection::DatabaseAt(const TDatabaseMark& mark) {
  if (mark.Name) return *mark.Name;
  return mark.Changes == databaseChanges_ ? Database() : "";
}

}  // namespace rynx
