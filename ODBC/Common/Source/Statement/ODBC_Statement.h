// The statement handle: a text, its parameters, its results, and how far the application has come with them.
//
// What it does stands in several files: ODBC_Execute.cpp runs the text, ODBC_Fetch.cpp fills the application's rows,
// ODBC_GetData.cpp reads single values.
#pragma once

#include "Engine/MyBatch.h"
#include "Statement/ODBC_Parameters.h"
#include "Statement/ODBC_ProcedureCall.h"
#include "Values/ODBC_ColumnReader.h"
#include "Values/ODBC_TypeInfo.h"

namespace odbc {

// How far a statement has come. From ssFetching on a cursor is open.
enum class TStatementState : uint8_t {
  ssInactive,
  ssSqlParsed,
  ssPrepared,
  ssNeedParamData,
  ssBoundParams,
  ssExecuted,
  ssParamDataAvailable,
  ssFetching,
  ssNeedColumnData,
  ssBoundColumns,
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

// A column whose values go to the application's buffers with each fetched row.
struct TBoundColumn {
  size_t Index;  // in the server's row
  TColumnReader Reader;
  SQLLEN Capacity;  // bytes of one value's buffer
  TBoundBuffer Buffer;
};

// The status of a row or of a set of parameters whose worst condition this is.
constexpr SQLUSMALLINT RowStatusOf(TSQLState state) {
  return state == ssSuccess ? SQL_ROW_SUCCESS : IsWarning(state) ? SQL_ROW_SUCCESS_WITH_INFO : SQL_ROW_ERROR;
}

class TODBCStatement : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_STMT;

  explicit TODBCStatement(TODBCConnection& connection);

  TODBCConnection& Connection() const;
  TStatementState State() const { return state_; }
  // Throws HY010 or 24000 when the function may not be called now.
  void CheckState(TStates outOfSequence, TStates wrongCursor) const;

  // The descriptors in use. Explicit ones may stand in for the ARD and the APD; nullptr brings back the implicit one.
  TAppDescriptors& ARD() { return *ard_; }
  TAppDescriptors& APD() { return *apd_; }
  TIRDescriptors& IRD() { return ird_; }
  TIPDescriptors& IPD() { return ipd_; }
  const TAppDescriptors& OwnARD() const { return ownARD_; }
  const TAppDescriptors& OwnAPD() const { return ownAPD_; }
  void SetARD(TAppDescriptors* descriptors) { ard_ = descriptors ? descriptors : &ownARD_; }
  void SetAPD(TAppDescriptors* descriptors) { apd_ = descriptors ? descriptors : &ownAPD_; }

  // Takes a new text. Ends what is left of the one before.
  void SetSQL(std::string sql);
  // Makes sure that the IRD describes the result of a statement that is only prepared.
  void DescribeResult();
  // Runs the text with the values of the bound parameters, for each of their sets. The server may be asked to prepare
  // it. SQL_NEED_DATA: it goes on when ParamData has asked for all values that are to come.
  // SQL_PARAM_DATA_AVAILABLE: ParamData moves on to the next value that is there for GetData.
  SQLRETURN Execute(bool mayPrepare);
  SQLRETURN ParamData(SQLPOINTER* token);
  void PutData(SQLPOINTER data, SQLLEN length);
  // Opens a result that the driver makes itself, in place of the statement's text.
  void OpenRows(std::span<const TCatalogColumn> columns, std::vector<TCatalogRow> rows);
  // Moves to the next result; SQL_NO_DATA behind the last one.
  SQLRETURN MoreResults();
  // Closes the cursor. The text stays.
  void Close();
  // For any thread: ends what another one is doing here, or else closes the cursor.
  void Cancel();

  // Forgets all bindings of parameters, with the types that came with them.
  void ResetParameters();
  SQLUSMALLINT ParameterCount() const { return static_cast<SQLUSMALLINT>(text_.Markers.size()); }
  // Rows that the last execution changed; -1 where there is nothing to count.
  SQLLEN RowCount() const { return rowCount_; }

  // Fills one rowset.
  SQLRETURN Fetch();
  // The same as ODBC 2.x knows it: with a rowset size and status values of its own.
  SQLRETURN ExtendedFetch(SQLULEN* fetched, SQLUSMALLINT* statuses);
  SQLRETURN GetData(SQLUSMALLINT column, SQLSMALLINT cType, SQLPOINTER buffer, SQLLEN capacity, SQLLEN* length);
  // Rows of the current result that were fetched so far.
  SQLLEN CursorRowCount() const { return static_cast<SQLLEN>(rowsRead_); }

  // The current row's number in the rowset, counted from 1. Always 1: SQLSetPos, which moves it, is not there yet.
  SQLULEN GetPosition() const;

  // The attributes of the statement.
  SQLULEN QueryTimeout;  // seconds; 0: none
  SQLULEN MaxRows = 0;   // 0: all
  TCursorType CursorType = ctForwardOnly;
  TUseBookmarks UseBookmarks = ubOff;
  SQLPOINTER FetchBookmarkPtr = nullptr;
  bool RetrieveData = true;
  bool MetadataId;

 private:
  // Whether it is an INSERT, an UPDATE or a DELETE.
  bool ChangesRows() const;
  SQLRETURN RunSets();
  void SendBatch();
  // What a call has given back: it stands in the last of its results.
  bool StandsAtOutputs() const;
  void StoreOutputs(SQLULEN set);
  void LeaveOutputs();
  SQLRETURN NextStream(SQLPOINTER* token);
  void FailSetsFrom(SQLULEN first);
  void ReportProcessed(SQLULEN sets);
  // Of parameters. An array size of 0 would run nothing, and nobody would notice.
  SQLULEN SetCount() const { return std::max<SQLULEN>(1, apd_->ArraySize); }
  // Whether any from set_ on is to run.
  bool HasMoreSets() const;
  bool IsIgnored(SQLULEN set) const;
  void MarkSets(SQLULEN first, SQLULEN end, SQLUSMALLINT status);
  void SetFields(const rynx::TMySqlFieldInfos& infos);
  void OpenResult();
  // Forgets the current result; those behind it still wait at the command.
  void LeaveResult();
  // False when a bound column has a type that its values cannot take.
  bool PlanColumns();
  SQLRETURN Fetch(SQLULEN rowCount, SQLULEN* fetched, SQLUSMALLINT* statuses);
  void KeepRow(bool withBytes);
  TBoundColumn PlanColumn(const TAppDescriptors& buffers, SQLUSMALLINT number, SQLSMALLINT cType);
  SQLUSMALLINT ConvertRow(SQLULEN row, SQLLEN offset);
  TSQLState ConvertColumn(TBoundColumn& column, const rynx::TWireValue& value, SQLULEN row, SQLLEN offset);

  TStatementState state_ = ssInactive;

  std::string sql_;
  rynx::TStatementText text_;
  std::optional<TProcedureCall> call_;
  rynx::TMySQLCommand command_;
  rynx::TMyBatch batch_;
  TODBCParameters parameters_;
  SQLULEN set_ = 0;          // of parameters, that is to be read next
  SQLULEN firstSet_ = 0;     // in the batch
  SQLUSMALLINT stream_ = 0;  // the parameter whose value SQLGetData reads
  rynx::TMySQLFieldDescs fields_;
  bool isDescribed_ = false;  // the fields are those of the text, which has not run yet
  SQLLEN rowCount_ = -1;

  TAppDescriptors ownARD_, ownAPD_;
  TIRDescriptors ird_;
  TIPDescriptors ipd_;
  TAppDescriptors* ard_ = &ownARD_;
  TAppDescriptors* apd_ = &ownAPD_;

  // The bound columns of the current result, and the version of the ARD that they were planned for.
  std::vector<TBoundColumn> plan_;
  uint64_t plannedVersion_ = 0;
  // The row that SQLGetData reads, and its bytes where the rowset has more rows.
  std::vector<rynx::TWireValue> currentRow_;
  rynx::TRecord keptRow_;
  SQLULEN rowsRead_ = 0;     // of the current result
  SQLULEN rowsFetched_ = 0;  // in the current rowset

  // SQLGetData: how each column was read last, as the next rows mostly are, too.
  struct TGetDataType {
    SQLSMALLINT CType = SQL_ARD_TYPE;  // which stands for none here
    SQLSMALLINT Precision = 0;
    SQLSMALLINT Scale = 0;
    bool operator==(const TGetDataType&) const = default;
  };
  std::vector<std::pair<TGetDataType, TColumnReader>> getDataReaders_;
  // The column that is being read, and how far it is.
  struct TGetDataInfo {
    SQLUSMALLINT Column = 0;
    SQLSMALLINT CType = SQL_UNKNOWN_TYPE;
    bool IsReturned = false;
    TPieces Pieces = {};
  } getData_;
};

}  // namespace odbc
