// The statement handle.
#pragma once

#include "ODBC_Descriptors.h"

namespace odbc {

// Functions compare states by their order: above ssParamDataAvailable a cursor is open.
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

class TODBCStatement : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_STMT;

  explicit TODBCStatement(TODBCConnection& connection);

  TODBCConnection& Connection() const;
  TStatementState State() const { return state_; }

  // The descriptors in use: the statement's own, or explicit ones that the application put in their place.
  TAppDescriptors& ARD() { return *ard_; }
  TAppDescriptors& APD() { return *apd_; }
  TIRDescriptors& IRD() { return ird_; }
  TIPDescriptors& IPD() { return ipd_; }
  const TAppDescriptors& OwnARD() const { return ownARD_; }
  const TAppDescriptors& OwnAPD() const { return ownAPD_; }
  // nullptr puts the statement's own back.
  void SetARD(TAppDescriptors* descriptors) { ard_ = descriptors ? descriptors : &ownARD_; }
  void SetAPD(TAppDescriptors* descriptors) { apd_ = descriptors ? descriptors : &ownAPD_; }

  // Makes sure that the IRD describes the result of a statement that is only prepared.
  void DescribeResult() {}

  SQLLEN RowCount() const { return -1; }
  SQLLEN CursorRowCount() const { return 0; }
  // The current row's number in the rowset.
  SQLULEN RowNumber() const { throw EODBCError(ss24000); }

  // The attributes of the statement.
  SQLULEN QueryTimeout = 0;  // seconds; 0: none
  SQLULEN MaxRows = 0;       // 0: all
  TCursorType CursorType = ctForwardOnly;
  TUseBookmarks UseBookmarks = ubOff;
  SQLPOINTER FetchBookmarkPtr = nullptr;
  bool RetrieveData = true;
  bool MetadataId = false;

 private:
  TStatementState state_ = ssInactive;
  TAppDescriptors ownARD_, ownAPD_;
  TIRDescriptors ird_;
  TIPDescriptors ipd_;
  TAppDescriptors* ard_ = &ownARD_;
  TAppDescriptors* apd_ = &ownAPD_;
};

}  // namespace odbc
