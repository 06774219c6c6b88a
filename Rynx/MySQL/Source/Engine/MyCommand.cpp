#include "Engine/MyCommand.h"

namespace rynx {

TMySqlFieldInfos TMySQLCommand::Describe(std::string_view sql) {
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

void TMySQLCommand::Execute(std::string_view sql) {
  Close();
  rowsAffected_ = 0;
  resultsDone_ = 0;
  Take(connection_.Query(sql, Patience()));
}

void TMySQLCommand::Execute(TMySqlPrepared& prepared, const TMySqlParams& params) {
  Close();
  rowsAffected_ = 0;
  resultsDone_ = 0;
  Take(connection_.Execute(prepared, params, Patience()));
}

bool TMySQLCommand::NextResult() {
  auto answer = std::move(answer_);
  if (!answer || !answer->NextResult()) return false;
  Take(std::move(answer));
  return HasResult();
}

void TMySQLCommand::Take(std::unique_ptr<TMySqlAnswer> answer) {
  rowsAffected_ = static_cast<int64_t>(answer->AffectedRows());
  insertId_ = answer->InsertId();
  while (answer->Fields().empty()) {
    ++resultsDone_;
    if (!answer->NextResult()) return;
    rowsAffected_ += static_cast<int64_t>(answer->AffectedRows());
  }
  answer_ = std::move(answer);
}

}  // namespace rynx
