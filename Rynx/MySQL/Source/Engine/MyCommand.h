// A statement's conversation with the server: its text goes out, its results come in one after the other.
#pragma once

#include "Columns/MyFieldDesc.h"
#include "Engine/MyConnection.h"

namespace rynx {

enum class TCompressBlobMode : uint8_t;
struct TParamDescs;

// Belongs to one thread, apart from BreakExec.
class TMySQLCommand {
 public:
  explicit TMySQLCommand(TMySQLConnection& connection) : connection_(connection) {}

  TMySQLConnection& GetConnection() const { return connection_; }

  // For whatever the owner does next: the time that each command to the server has, in seconds, 0 for any. A break
  // that came before is forgotten.
  void Begin(int timeout) {
    timeout_ = timeout;
    isBroken_ = false;
  }
  int Timeout() const { return timeout_; }

  // The columns that a text would return. Asks the server without running it; nothing for texts that it cannot
  // prepare. A server before 4.1 is asked for none of the rows of a query.
  TMySqlFieldInfos Describe(std::string_view sql);

  // Runs the text and stands at its first result that has columns, or behind the last one. Results without columns
  // are passed over, their changed rows counted.
  // quotesNames: the driver has put names between backquotes that others have chosen. The server refuses the text
  // where a name might not end at its backquote, as the session reads another character set than the driver writes.
  void Execute(std::string_view sql, bool quotesNames = false);
  void Execute(TMySqlPrepared& prepared, const TMySqlParams& params);
  // Moves on to the next result that has columns. False when there is none; the command is closed then.
  bool NextResult();
  // Gives up what is left of the results, and throws an error among them. The command is closed in any case.
  void Close() {
    if (answer_) CloseAnswer();
  }

  // An answer stands here whose rows can be fetched.
  bool HasResult() const { return answer_ != nullptr; }
  const TMySqlFieldInfos& Fields() const { return answer_->Fields(); }
  bool Fetch() {
    if (Checked(answer_.get(), [this] { return answer_->Fetch(); })) return true;
    NoteEndOfRows();
    return false;
  }
  std::span<const TWireValue> Row() const { return answer_->Row(); }

  int64_t RowsAffected() const { return rowsAffected_; }
  // The number that the first statement has given an AUTO_INCREMENT column; 0: none.
  uint64_t InsertId() const { return insertId_; }
  // How many the server has about the first statement, where that has no rows.
  uint16_t Warnings() const { return warnings_; }
  // How many results without columns the last execution has passed, also when it failed then.
  size_t ResultsDone() const { return resultsDone_; }
  // How many there were before the first that has changed no rows.
  size_t ResultsWithChanges() const { return resultsWithChanges_; }
  // Whether it failed after a break or a time-out.
  bool WasInterrupted() const { return wasInterrupted_; }

  std::unique_ptr<TMySqlPrepared> Prepare(std::string_view sql);
  TMyLiterals Literals() const { return connection_.Literals(); }
  TEscapeRules AskEscapeRules() { return connection_.AskEscapeRules(Patience()); }

  // For another thread: ends what this command is running or reading.
  void BreakExec() { connection_.Cancel(isBroken_); }
  // The server hands out no cursors.
  [[noreturn]] static void SetCursor() { RefuseOperation(); }

  // ---- For callers that leave the text and the values of its parameters with the command

  // Finds the parameters, which may have names, and gives up what was prepared.
  void SetSQL(std::string sql);
  const std::string& SQL();     // with a "?" for each
  std::string SQLWithValues();  // those of the set that the options name first
  TParamDescs& Params();

  void Prepare();
  void Unprepare();
  bool GetPrepared() const;
  // With the sets of values that the options name.
  void Execute();
  // Of an INSERT, UPDATE or DELETE. The sets that went before a failure stay done. The rows of RETURNING are
  // counted and not shown, here and wherever several sets are executed.
  bool IsValidBatchSQL();
  void ExecuteBatch(size_t iters, size_t offset);
  size_t ParamsProcessed() const { return paramsProcessed_; }
  // Whether the result at hand has the values of a procedure's outputs.
  bool IsSelectParams() const;

  struct TOptions {
    bool ScanParams = true;         // SetSQL makes the parameters anew; else they are the caller's, in their order
    bool DisableParamScan = false;  // likewise, and the text is taken as it is
    bool StoredProc = false;        // the markers are those of the parameters that go both ways, then of the inputs
    bool CanReadParams = false;
    bool QuoteNames = false;  // CreateProcCall quotes the name of any routine
    bool EnableBCD = false;
    bool EnableFMTBCD = false;
    bool AutoCommit = false;
    TCompressBlobMode CompressBlob{};
    uint32_t BatchIters = 1;  // SetSQL resets these two
    uint32_t BatchOffset = 0;
  } Options;
  void SetScanParams(bool on);
  void SetProp(TPropertyCode code, const Variant& value);
  Variant GetProp(TPropertyCode code);

 private:
  struct TOwnText;

  TMySqlPatience Patience() const { return {timeout_, &isBroken_}; }
  // A step of the answer, or the one that brings it. The connection's handlers hear of its failure.
  template <class TStep>
  std::invoke_result_t<TStep> Checked(const TMySqlAnswer* answer, TStep step) {
    try {
      return answer ? connection_.Checked(step) : step();
    } catch (const EMySqlException& error) {
      wasInterrupted_ = isBroken_ || error.IsTimeout();
      if (error.IsServerError()) ReportWarnings(answer);
      throw;
    } catch (const EFailOver& failOver) {
      if (!answer) throw;
      throw failOver.Error;
    }
  }
  void Start();
  void Take(std::unique_ptr<TMySqlAnswer> answer);
  bool Advance(TMySqlAnswer& answer);
  void CloseAnswer();
  void NoteEndOfRows();
  void ReportWarnings(const TMySqlAnswer* answer);

  TOwnText& OwnText();
  void ExecuteSets(size_t iters, size_t offset, bool isBatch);
  void SendSets(int64_t& rowsAffected, bool countsRows);

  TMySQLConnection& connection_;
  int64_t rowsAffected_ = 0;
  uint64_t insertId_ = 0;
  uint16_t warnings_ = 0;
  size_t resultsDone_ = 0;
  size_t resultsWithChanges_ = 0;
  bool wasInterrupted_ = false;
  size_t paramsProcessed_ = 0;
  int timeout_ = 0;
  bool awaitsWarnings_ = false;  // there is a handler, and it has not had those of this execution
  std::atomic<bool> isBroken_ = false;
  std::unique_ptr<TMySqlAnswer> answer_;
  std::shared_ptr<TOwnText> ownText_;  // from the first SetSQL on
};

using TZnCommand = TMySQLCommand;

}  // namespace rynx
