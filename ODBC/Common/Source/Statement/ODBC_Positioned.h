// What SQLSetPos and SQLBulkOperations do with the rows in the application's buffers.
#pragma once

#include "Statement/ODBC_Cursor.h"
#include "Statement/ODBC_Parameters.h"

namespace odbc {

// Each row succeeds or fails by itself; a call fails when all its rows do. SQL_NEED_DATA: nothing is sent until
// ParamData has asked for all values that are to come.
class TODBCPositioned {
 public:
  explicit TODBCPositioned(TODBCStatement& statement);

  // Rows are counted from 1; 0 means all of the rowset.
  SQLRETURN SetPos(SQLULEN rowNumber, SQLUSMALLINT operation);
  SQLRETURN BulkOperations(SQLSMALLINT operation);

  SQLRETURN ParamData(SQLPOINTER* token);
  void PutData(SQLPOINTER data, SQLLEN length);
  void CancelNeedPutData();

 private:
  // The operation under way. Its rows are counted from 0, and end before EndRow.
  struct TBindInfo {
    int Operation;
    bool IsBulk;
    SQLULEN StartRow;
    SQLULEN EndRow;

    bool IsByBookmark() const { return Operation >= SQL_UPDATE_BY_BOOKMARK; }
    bool WritesValues() const {
      return Operation == SQL_ADD || Operation == SQL_UPDATE || Operation == SQL_UPDATE_BY_BOOKMARK;
    }
    bool Deletes() const { return Operation == SQL_DELETE || Operation == SQL_DELETE_BY_BOOKMARK; }
  };

  SQLRETURN Start(const TBindInfo& info);
  void BindColumns();
  bool IgnoreRecord(SQLULEN row) const;
  SQLRETURN Run();
  std::vector<rynx::TItem> MarkedRows() const;

  // These answer the row's status.
  SQLUSMALLINT TryRow(SQLULEN row, const rynx::TMySqlOutcome& transaction);
  SQLUSMALLINT RunRow(SQLULEN row);
  SQLUSMALLINT AddRecord(SQLULEN row);
  SQLUSMALLINT UpdateRecord(SQLULEN row, rynx::TItem item);
  SQLUSMALLINT RefreshRecord(SQLULEN row, rynx::TItem item);

  // These two answer whether the row goes on; its records say why not.
  bool PutRowData(SQLULEN row, rynx::TRowValues old);
  bool Apply(rynx::_TStatementType kind, SQLULEN row, rynx::TItem& item);
  void Report(TSQLState state, SQLULEN row, std::string message = {}, std::optional<size_t> column = {});
  void UpdateRecordStatus(SQLULEN row, SQLUSMALLINT status);
  void FailRowsBefore(SQLULEN end);

  TODBCStatement& statement_;
  TODBCCursor& cursor_;
  rynx::TMySQLRecordSet& records_;
  TBindInfo info_ = {};

  std::vector<size_t> columns_;  // that are bound and can be written
  TODBCParameters buffers_;      // of these
  std::vector<size_t> others_;   // that are bound
  std::vector<std::optional<rynx::TParamValue>> values_;
  bool keepsValue_ = false;  // the row has a column that would lose some of it
  SQLULEN askedRow_ = 0;     // whose values are being put
  bool wasAtEnd_ = false;    // the cursor, before they were asked for
};

}  // namespace odbc
