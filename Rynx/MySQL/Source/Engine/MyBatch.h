// A statement with parameters on its way to the server, with one set of values or with many at once.
#pragma once

#include <vector>

#include "Engine/MyCommand.h"
#include "Engine/MyLiterals.h"
#include "Protocol/MySqlParams.h"
#include "SQL/StatementText.h"

namespace rynx {

// Sets are added until there is no room for more, then sent: an INSERT gets a row for each of them, UPDATEs and
// DELETEs become one text of several statements, from server 4.1 on. Any other statement takes one set at a time.
class TMyBatch {
 public:
  // One that is for the values of rows writes them as the connection's RowLiterals do.
  explicit TMyBatch(TMySQLCommand& command, bool isForRows = false) : command_(command), isForRows_(isForRows) {}

  // The text must stay in place. What the server has prepared for the one before is given up.
  // One that is rewritten is not the application's own, and is right only if its quotes were read as the server does.
  void SetSQL(TSQLParser parser, const TStatementText& scanned, bool isRewritten = false);

  // Begins a new execution with that many sets. The server prepares the statement when that is asked for and
  // possible; else the values are written into the text, unless it is not certain where its quotes end.
  void Start(size_t sets, bool prepare);

  // Has the server prepare it for that many sets, and throws its refusal.
  void Prepare(size_t sets);
  void Unprepare() { prepared_.reset(); }
  bool IsPrepared() const { return prepared_ != nullptr; }

  bool TakesMany() const { return shape_ != TShape::Single; }
  bool HasRoomFor(std::span<const TParamValue> values) const;
  // One value for each parameter of the text, in their order.
  void Add(std::span<const TParamValue> values);
  // A text that has its values already, for statements that take one set at a time.
  void Add(std::string text);
  size_t Count() const { return count_; }
  // The bytes that they take so far.
  size_t Size() const { return prepared_ ? params_.Values().size() + params_.Types().size() : Text().size(); }
  // Whether several go as rows of one INSERT, and so have one outcome.
  bool IsMerged() const { return shape_ == TShape::Rows && count_ > 1; }
  // What Send would run, where nothing is prepared; and giving it up, for one who has run it in another way.
  std::string_view Text() const { return text_.empty() ? part_ : text_; }
  void Drop() { count_ = 0; }

  // Sends the sets that were added. The command stands at the answer then.
  void Send();
  // How many of the sets that were sent last are surely in the database although sending them failed.
  size_t CountDone() const;
  // Whether nobody knows which of the others are.
  bool IsUncertain() const;

 private:
  enum class TShape : uint8_t { Single, Rows, Statements };

  // Whether it is INSERT ... VALUES (?, ?).
  bool HasOnlyMarkers() const;
  // Sets that one prepared text can take.
  size_t MostPrepared() const;
  size_t ChunkOf(size_t sets) const;
  void CheckReading();
  bool IsForMySQL() const { return !command_.GetConnection().Version().IsMariaDB; }
  TMyLiterals LiteralsFor(std::span<const TParamValue> values);
  void AppendText(std::span<const TParamValue> values);
  std::string_view Separator() const { return shape_ == TShape::Rows ? "," : "\n;"; }

  TMySQLCommand& command_;
  bool isForRows_;
  TSQLParser parser_{{}};  // as the markers were found
  bool isOneStatement_ = true;
  bool isRewritten_ = false;
  bool isDelete_ = false;
  std::optional<bool> hasEscapes_;  // of the literals in this execution, once one needs to know
  TShape shape_ = TShape::Single;
  std::string_view head_;  // what precedes the part that is repeated for each set
  std::string_view part_;
  std::string_view tail_;        // what follows the last one
  std::vector<size_t> markers_;  // in the part

  std::unique_ptr<TMySqlPrepared> prepared_;
  size_t chunk_ = 1;  // sets that go to it at a time, at most
  size_t preparedSets_ = 0;
  uint32_t preparedSession_ = 0;
  std::string types_;  // of its markers' last values, as TMySqlParams has them
  size_t count_ = 0;
  std::string text_;     // of the sets added, where nothing is prepared; empty while the part goes as it stands
  TMySqlParams params_;  // of the sets added, where the statement is
};

}  // namespace rynx
