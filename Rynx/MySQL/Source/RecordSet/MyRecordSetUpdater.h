// Writes the changes of a record set's rows to their table.
#pragma once

#include <unordered_map>

#include "Data/MemData.h"
#include "Engine/MyBatch.h"
#include "RecordSet/MyFieldEncryption.h"

namespace rynx {

// Whether the server would send another value than the stored one for a field that has taken this.
bool Changes(const TMySQLFieldDesc& field, const TParamValue& value, const TWireValue& stored);

// For the rows of one result.
class TMyUpdater {
 public:
  TMyUpdater(TMySQLCommand& command, TGeneratorSource source);

  // The values as they are to be sent and stored, in place until the next call: one for each column, also where the
  // result has it twice, and no fractions of seconds that servers round in different ways.
  TNewValues Settle(TRowValues old, TNewValues values);

  // Answers the rows that the statement has hit; nothing when there is no statement for the change. `old` is empty
  // for an insert.
  std::optional<int64_t> Send(_TStatementType kind, TRowValues old, TNewValues values);
  // The row after the change that was sent last, as far as that is known without asking: defaults of columns are not.
  TRecord ChangedRecord(TRowValues old, TNewValues values) const;

  // Where the server has put values of its own into columns that find the row, what is stored would find none, or
  // another; and the NULL that is stored for a default would replace it when the row is written back. Such a row is
  // noted after its insert or update, and must be completed before it is changed again.
  void NoteServerValues(_TStatementType kind, TItem item, TNewValues values);
  // Likewise a row of which no more is certain than what finds it.
  void Doubt(TItem item);
  bool IsIncomplete(TItem item) const { return unknown_.contains(item); }
  // Asks for the one row that has its key, or else all the other values; no record when there are several, or none.
  TRecord Complete(TItem item, TRowValues row, TFieldEncryption* encryption);
  // The row stays incomplete for good: the application may have seen its NULLs by now, and would write them back.
  void GiveUp(TItem item) { unknown_.at(item).clear(); }

 private:
  bool IsRowOfTable(TRowValues row) const;
  // Answers whether the statement is the one that was sent last.
  bool Generate(_TStatementType kind, TRowValues old, TNewValues values);

  TMySQLCommand& command_;
  TMyBatch batch_;
  const TGeneratorSource source_;
  const bool combinesRows_;
  const bool showsOtherRows_;
  // Fields that the server may set on each update, though it flags none of them.
  const std::vector<size_t> setOnUpdate_;
  std::vector<size_t> firstOfColumn_;  // for each field
  std::vector<std::optional<TParamValue>> settled_;
  std::unordered_map<TItem, std::vector<size_t>> unknown_;  // the fields of incomplete rows
  TGeneratedSQL generated_;
  std::string shape_;  // all that its text depends on
};

}  // namespace rynx
