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
  const TRunning running(*this);
  return connection_.Prepare(sql, Timeout);
}

void TMySQLCommand::Execute(std::string_view sql) {
  Close();
  rowsAffected_ = 0;
  resultsDone_ = 0;
  const TRunning running(*this);
  Take(connection_.Query(sql, Timeout));
}

void TMySQLCommand::Execute(TMySqlPrepared& prepared, const TMySqlParams& params) {
  Close();
  rowsAffected_ = 0;
  resultsDone_ = 0;
  const TRunning running(*this);
  Take(connection_.Execute(prepared, params, Timeout));
}

void TMySQLCommand::Open(std::unique_ptr<TMySqlAnswer> answer) {
  Close();
  answer_ = std::move(answer);
}

bool TMySQLCommand::NextResult() {
  auto answer = std::move(answer_);
  if (!answer) return false;
  const TRunning running(*this);
  if (!answer->NextResult()) return false;
  Take(std::move(answer));
  return HasResult();
}

void TMySQLCommand::Take(std::unique_ptr<TMySqlAnswer> answer) {
  rowsAffected_ = static_cast<int64_t>(answer->AffectedRows());
  while (answer->Fields().empty()) {
    ++resultsDone_;
    if (!answer->NextResult()) return;
    rowsAffected_ += static_cast<int64_t>(answer->AffectedRows());
  }
  answer_ = std::move(answer);
}

void TMySQLCommand::Close() {
  if (!answer_) return;
  const TRunning running(*this);
  answer_.reset();
}

void TMySQLCommand::BreakExec() {
  const std::lock_guard guard(breakLock_);
  isBreaking_ = true;
  try {
    if (isRunning_) connection_.KillQuery();
  } catch (...) {
    isBreaking_ = false;
    throw;
  }
  isBreaking_ = false;
}

}  // namespace rynx
