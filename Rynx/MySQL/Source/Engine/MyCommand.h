// A statement's conversation with the server: its text goes out, its results come in one after the other.
#pragma once

#include "Engine/MyConnection.h"
#include "Engine/MyFieldDesc.h"

namespace rynx {

// Belongs to one thread, apart from BreakExec.
class TMySQLCommand {
 public:
  explicit TMySQLCommand(TMySQLConnection& connection) : connection_(connection) {}

  // For whatever the owner does next: the time that each command to the server has, in seconds, 0 for any. A break
  // that came before is forgotten.
  void Begin(int timeout) {
    timeout_ = timeout;
    isBroken_ = false;
  }

  // The columns that a text would return. Asks the server without running it; nothing for texts that it cannot
  // prepare.
  TMySqlFieldInfos Describe(std::string_view sql);

  // Runs the text and stands at its first result that has columns, or behind the last one. Results without columns
  // are passed over, their changed rows counted.
  void Execute(std::string_view sql);
  void Execute(TMySqlPrepared& prepared, const TMySqlParams& params);
  // Moves on to the next result that has columns. False when there is none; the command is closed then.
  bool NextResult();
  // Gives up what is left of the results, and throws an error among them. The command is closed in any case.
  void Close() {
    if (const auto answer = std::move(answer_)) answer->Close();
  }

  // An answer stands here whose rows can be fetched.
  bool HasResult() const { return answer_ != nullptr; }
  const TMySqlFieldInfos& Fields() const { return answer_->Fields(); }
  bool Fetch() { return answer_->Fetch(); }
  std::span<const TWireValue> Row() const { return answer_->Row(); }

  int64_t RowsAffected() const { return rowsAffected_; }
  // The number that the first statement has given an AUTO_INCREMENT column; 0: none.
  uint64_t InsertId() const { return insertId_; }
  // How many results without columns the last execution has passed, also when it failed then.
  size_t ResultsDone() const { return resultsDone_; }

  std::unique_ptr<TMySqlPrepared> Prepare(std::string_view sql);
  TMyLiterals Literals() const { return {}; }
  TEscapeRules AskEscapeRules() { return connection_.AskEscapeRules(Patience()); }

  // For another thread: ends what this command is running or reading.
  void BreakExec() { connection_.Cancel(isBroken_); }

 private:
  TMySqlPatience Patience() const { return {timeout_, &isBroken_}; }
  void Take(std::unique_ptr<TMySqlAnswer> answer);

  TMySQLConnection& connection_;
  int64_t rowsAffected_ = 0;
  uint64_t insertId_ = 0;
  size_t resultsDone_ = 0;
  int timeout_ = 0;
  std::atomic<bool> isBroken_ = false;
  std::unique_ptr<TMySqlAnswer> answer_;
};

}  // namespace rynx
