// The values of rows on their way to the application: into the bound columns, or one by one through SQLGetData, which
// stands in ODBC_GetData.cpp. Where a row comes from is the caller's business.
#pragma once

#include <span>

#include "Descriptors/ODBC_Descriptors.h"
#include "Values/ODBC_ColumnReader.h"

namespace odbc {

// A column whose values go to the application's buffers with each fetched row.
struct TBoundColumn {
  size_t Index;  // in the server's row
  TColumnReader Reader;
  SQLLEN Capacity;  // bytes of one value's buffer
  TBoundBuffer Buffer;

  TSQLState Convert(const rynx::TWireValue& value, SQLULEN row, SQLLEN offset);
  // Whether the row's buffer is as a fetch of this value leaves it, or marked as ignored.
  bool IsUntouched(const rynx::TWireValue& value, SQLULEN row, SQLLEN offset);
};

// The status of a row or of a set of parameters whose worst condition this is.
constexpr SQLUSMALLINT RowStatusOf(TSQLState state) {
  return state == ssSuccess ? SQL_ROW_SUCCESS : IsWarning(state) ? SQL_ROW_SUCCESS_WITH_INFO : SQL_ROW_ERROR;
}

class TODBCRowset {
 public:
  explicit TODBCRowset(TODBCStatement& statement) : statement_(statement) {}

  // Before rows are converted. False when a bound column has a type that its values cannot take.
  bool PlanColumns();
  TBoundColumn PlanColumn(const TAppDescriptors& buffers, SQLUSMALLINT number, SQLSMALLINT cType) const;
  // Fills a row of the application's arrays, counted from 0, and answers its status.
  SQLUSMALLINT ConvertRow(std::span<const rynx::TWireValue> values, SQLULEN row);
  // Whether the application has left a bound column of a row as it was fetched: with this value.
  bool IsUntouched(size_t column, const rynx::TWireValue& value, SQLULEN row);

  // Reads a column of the current row; a long value piece by piece, call after call.
  SQLRETURN GetData(std::span<const rynx::TWireValue> values, SQLUSMALLINT number, SQLSMALLINT cType,
                    SQLPOINTER buffer, SQLLEN capacity, SQLLEN* length);
  // Another row is the current one now.
  void LeaveRow() { getData_ = {}; }

  // Forgets what was worked out for the columns of this result.
  void Close();

 private:
  TODBCStatement& statement_;

  // The bound columns, and the version of the ARD that they were planned for.
  std::vector<TBoundColumn> plan_;
  uint64_t plannedVersion_ = 0;
  SQLLEN offset_ = 0;  // to their places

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
