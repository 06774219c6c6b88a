// The statement handle: a text, its parameters, its results, and how far the application has come with them.
//
// It has a part for each job: the execution runs the text, the cursor moves through a result, the rowset brings the
// values of rows to the application, the positioned part takes changed ones back.
#pragma once

#include "Statement/ODBC_Cursor.h"
#include "Statement/ODBC_Execution.h"
#include "Statement/ODBC_Rowset.h"

namespace odbc {

// How far a statement has come. From ssFetching on a cursor is open.
enum class TStatementState : uint8_t {
  ssInactive,
  ssSqlParsed,
  ssNeedParamData,
  ssExecuted,
  ssParamDataAvailable,
  ssFetching,
  ssNeedColumnData,
  ssFetched,
};
using enum TStatementState;

enum class TCursorType : uint8_t { ctForwardOnly, ctStatic, ctKeysetDriven, ctDynamic };
using enum TCursorType;

enum class TUseBookmarks : uint8_t { ubOff, ubOn, ubVariable };
using enum TUseBookmarks;

// A set of states, to check whether a function may be called.
class TStates {
 public:
  template <class... States>
  constexpr explicit TStates(States... states) : bits_(((1u << static_cast<unsigned>(states)) | ... | 0u)) {}
  constexpr bool Has(TStatementState state) const { return bits_ >> static_cast<unsigned>(state) & 1u; }

 private:
  unsigned bits_;
};

// An execution has stopped half-way, until the application has put or read the values that it goes on with.
constexpr TStates kAwaitingData(ssNeedParamData, ssParamDataAvailable, ssNeedColumnData);
constexpr TStates kNoCursor(ssInactive, ssSqlParsed, ssExecuted);

class TODBCPositioned;

class TODBCStatement : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_STMT;

  explicit TODBCStatement(TODBCConnection& connection);
  ~TODBCStatement() override;

  TODBCConnection& Connection() const;

  // A cancel ends the wait for them, and so does the statement's time-out.
  using TInsideDescriptors = std::array<std::unique_lock<TPresence>, 2>;
  std::optional<TInsideDescriptors> EnterDescriptors() {
    if (ard_ == &ownARD_ && apd_ == &ownAPD_) return {};
    return EnterExplicit();
  }

  TStatementState State() const { return state_; }
  void SetState(TStatementState state) { state_ = state; }
  // Throws HY010 or 24000 when the function may not be called now.
  void CheckState(TStates outOfSequence, TStates wrongCursor) const {
    if (outOfSequence.Has(state_)) throw EODBCError(ssHY010);
    if (wrongCursor.Has(state_)) throw EODBCError(ss24000);
  }

  // The descriptors in use. Explicit ones may stand in for the ARD and the APD; nullptr brings back the implicit one.
  TAppDescriptors& ARD() { return *ard_; }
  TAppDescriptors& APD() { return *apd_; }
  TIRDescriptors& IRD() { return ird_; }
  TIPDescriptors& IPD() { return ipd_; }
  const TAppDescriptors& OwnARD() const { return ownARD_; }
  const TAppDescriptors& OwnAPD() const { return ownAPD_; }
  void SetARD(TAppDescriptors* descriptors) { ard_ = descriptors ? descriptors : &ownARD_; }
  void SetAPD(TAppDescriptors* descriptors) { apd_ = descriptors ? descriptors : &ownAPD_; }
  // For another thread, which frees the descriptor.
  void StopUsing(const TAppDescriptors& descriptors);

  TODBCExecution& Execution() { return execution_; }
  TODBCCursor& Cursor() { return cursor_; }
  TODBCRowset& Rowset() { return rowset_; }
  TODBCPositioned& Positioned();
  rynx::TMySQLCommand& Command() { return command_; }
  rynx::TMySQLRecordSet& RecordSet() { return records_; }
  const rynx::TMySQLRecordSet& RecordSet() const { return records_; }

  // Takes a new text. Ends what is left of the one before.
  void SetSQL(std::string sql);
  const rynx::TStatementText& Text() const { return text_; }
  // Whether it is an INSERT, an UPDATE or a DELETE.
  bool ChangesRows() const;
  SQLUSMALLINT ParameterCount() const { return static_cast<SQLUSMALLINT>(text_.Markers.size()); }
  // Forgets all bindings of parameters, with the types that came with them.
  void ResetParameters();

  // Makes sure that the IRD describes the result of a statement that is only prepared.
  void DescribeResult();
  const rynx::TMySQLFieldDescs& Fields() const { return records_.Fields(); }
  void SetFields(const rynx::TMySqlFieldInfos& infos);
  // Runs the query, given with its values, for a cursor that keeps keys. False when the cursor is of another type, or
  // the query cannot carry it: the query is still to be run then.
  bool OpenSmartFetch(std::string_view sql);
  // Opens the cursor on the result that the execution has given, if there is one.
  void OpenResult();
  // Opens a result that the driver makes itself, for a statement without a text.
  void OpenRows(rynx::TMySQLFieldDescs fields, rynx::TMemData rows);
  // Forgets the current result; those behind it still wait at the command.
  void LeaveResult();
  // Closes the cursor. The text stays.
  void Close();
  // The same for who has retired the statement.
  void CloseForGood();
  // For SQLCancel. Ends what another thread is doing here.
  void Break();
  // Where none is: closes the cursor, or gives up an execution that awaits data.
  void CancelIdle();

  // Rows that the last execution changed; -1 where there is nothing to count. Any thread may read it.
  std::atomic<SQLLEN> RowCount = -1;

  // The attributes of the statement.
  SQLULEN QueryTimeout;  // seconds; 0: none
  TCursorType CursorType = ctForwardOnly;
  TUseBookmarks UseBookmarks = ubOff;
  SQLPOINTER FetchBookmarkPtr = nullptr;
  bool RetrieveData = true;
  bool MetadataId;

 private:
  TInsideDescriptors EnterExplicit();
  void UseOwnFor(const TAppDescriptors& freed);
  void ReadSQL();
  rynx::TFieldContext FieldContext() const;
  // Whether the text is one query, and nothing else.
  bool IsQuery() const;
  void ForgetFields();
  void OpenCursor();

  TStatementState state_ = ssInactive;

  std::string sql_;
  rynx::TStatementText text_;
  rynx::TMySQLCommand command_;
  rynx::TMySQLRecordSet records_;
  bool isDescribed_ = false;  // the fields are those of the text, which has not run yet

  TAppDescriptors ownARD_, ownAPD_;
  TIRDescriptors ird_;
  TIPDescriptors ipd_;
  std::atomic<TAppDescriptors*> ard_ = &ownARD_;
  std::atomic<TAppDescriptors*> apd_ = &ownAPD_;

  TODBCExecution execution_{*this};
  TODBCRowset rowset_{*this};
  TODBCCursor cursor_{*this};
  std::unique_ptr<TODBCPositioned> positioned_;  // made at first use
};

}  // namespace odbc
