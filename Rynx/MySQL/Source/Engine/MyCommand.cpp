#include "Engine/MyCommand.h"

#include "SQL/QueryEditing.h"
#include "SQL/StatementText.h"

namespace rynx {
namespace {

// Nothing for a text that would do more than return rows.
std::optional<std::string> QueryForColumns(std::string_view sql) {
  const TSQLParser parser(sql);
  const TStatementText scanned = ScanStatement(parser);
  const TParsedSQLType type = ParseSQLType(parser);
  if (scanned.HasSeveralStatements || (type != qtSelect && type != qtSelectProc)) return std::nullopt;
  std::string query(sql);
  for (auto marker = scanned.Markers.rbegin(); marker != scanned.Markers.rend(); ++marker)
    query.replace(*marker, 1, " NULL ");
  return SetLimit0(TSQLParser(query));
}

}  // namespace

TMySqlFieldInfos TMySQLCommand::Describe(std::string_view sql) {
  if (connection_.IsConnected() && !connection_.IsServer41()) {
    const auto query = QueryForColumns(sql);
    return query ? connection_.Query(*query, Patience())->Fields() : TMySqlFieldInfos();
  }
  constexpr int32_t kNotForPreparing = 1295;
  try {
    return Prepare(sql)->Fields();
  } catch (const EMySqlException& e) {
    if (e.ErrorCode() != kNotForPreparing) throw;
    return {};
  }
}

std::unique_ptr<TMySqlPrepared> TMySQLCommand::Prepare(std::string_view sql) {
  return connection_.Prepare(sql, Patience());
}

void TMySQLCommand::Start() {
  Close();
  rowsAffected_ = 0;
  resultsDone_ = resultsWithChanges_ = 0;
  wasInterrupted_ = false;
  awaitsWarnings_ = static_cast<bool>(connection_.Events.OnWarning);
}

void TMySQLCommand::Execute(std::string_view sql, bool quotesNames) {
  Start();
  Take(Checked(nullptr, [&] { return connection_.Query(sql, Patience(), quotesNames); }));
}

void TMySQLCommand::Execute(TMySqlPrepared& prepared, const TMySqlParams& params) {
  Start();
  Take(Checked(nullptr, [&] { return connection_.Execute(prepared, params, Patience()); }));
}

bool TMySQLCommand::NextResult() {
  auto answer = std::move(answer_);
  if (!answer || !Advance(*answer)) return false;
  Take(std::move(answer));
  return HasResult();
}

void TMySQLCommand::Take(std::unique_ptr<TMySqlAnswer> answer) {
  rowsAffected_ = static_cast<int64_t>(answer->AffectedRows());
  insertId_ = answer->InsertId();
  warnings_ = answer->Warnings();
  while (answer->Fields().empty()) {
    resultsWithChanges_ += resultsWithChanges_ == resultsDone_ && answer->AffectedRows() > 0;
    ++resultsDone_;
    if (!Advance(*answer)) return;
    rowsAffected_ += static_cast<int64_t>(answer->AffectedRows());
  }
  answer_ = std::move(answer);
}

bool TMySQLCommand::Advance(TMySqlAnswer& answer) {
  const bool hasNext = Checked(&answer, [&] { return answer.NextResult(); });
  connection_.NoteResult(answer);
  if (!hasNext && answer.Warnings() != 0) ReportWarnings(&answer);
  return hasNext;
}

void TMySQLCommand::NoteEndOfRows() {
  connection_.NoteResult(*answer_);
  if (!answer_->MoreResults() && answer_->Warnings() != 0) ReportWarnings(answer_.get());
}

// The count of warnings stands behind the rows that nobody reads. Without it, the server's list may be an older one.
void TMySQLCommand::CloseAnswer() {
  const auto answer = std::move(answer_);
  Checked(answer.get(), [&] { answer->Close(); });
}

void TMySQLCommand::ReportWarnings(const TMySqlAnswer* answer) {
  if (std::exchange(awaitsWarnings_, false)) connection_.ReportWarnings(answer);
}

}  // namespace rynx
