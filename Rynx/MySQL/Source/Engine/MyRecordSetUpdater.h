// Writes the changes of a record set's rows to their table.
#pragma once

#include "Engine/MyBatch.h"
#include "Engine/MySQLGenerator.h"

namespace rynx {

// For the rows of one result.
class TMyUpdater {
 public:
  TMyUpdater(TMySQLCommand& command, TGeneratorSource source) : command_(command), batch_(command), source_(source) {}

  // Answers the rows that the statement has hit; nothing when there is no statement for the change. `old` is empty
  // for an insert.
  std::optional<int64_t> Send(_TStatementType kind, TRowValues old, TNewValues values);
  // The row after the change that was sent last, as far as that is known without asking: defaults of columns are not.
  TRecord ChangedRecord(TRowValues old, TNewValues values) const;

 private:
  // Answers whether the statement is the one that was sent last.
  bool Generate(_TStatementType kind, TRowValues old, TNewValues values);

  TMySQLCommand& command_;
  TMyBatch batch_;
  const TGeneratorSource source_;
  TGeneratedSQL generated_;
  std::string shape_;  // all that its text depends on
};

}  // namespace rynx
