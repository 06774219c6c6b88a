// Running a statement's text with its sets of parameters, and moving through its results.
//
// What calls give back in their parameters stands in ODBC_Outputs.cpp.
#pragma once

#include "Engine/MyBatch.h"
#include "Statement/ODBC_Parameters.h"
#include "Statement/ODBC_ProcedureCall.h"

namespace odbc {

class TODBCExecution {
 public:
  explicit TODBCExecution(TODBCStatement& statement);

  // The text must stay in place.
  void SetSQL(rynx::TSQLParser parser, const rynx::TStatementText& scanned, bool isRewritten, bool isStoredProc);
  bool IsProcedureCall() const { return call_.has_value(); }

  // Runs the text with the values of the bound parameters, for each of their sets. The server may be asked to prepare
  // it. SQL_NEED_DATA: it goes on when ParamData has asked for all values that are to come.
  // SQL_PARAM_DATA_AVAILABLE: ParamData moves on to the next value that is there for GetData.
  SQLRETURN Execute(bool mayPrepare);
  SQLRETURN ParamData(SQLPOINTER* token);
  void PutData(SQLPOINTER data, SQLLEN length);
  // Moves to the next result; SQL_NO_DATA behind the last one.
  SQLRETURN MoreResults();

  // The values that a call has given back, one for each parameter, while they are there for SQLGetData.
  std::span<const rynx::TWireValue> Outputs() const { return command_.Row(); }
  void LeaveOutputs();

 private:
  SQLRETURN RunSets();
  // Goes on inside SQLParamData, which also names the value that it stops at: the driver manager allows no second
  // call.
  SQLRETURN RunSetsAndAsk(SQLPOINTER* token);
  void SendBatch();
  void FailSetsFrom(SQLULEN first, bool isUnknown);
  void FailAllSets();
  void ReportProcessed(SQLULEN sets);
  // An array size of 0 would run nothing, and nobody would notice. A statement without parameters has one set, which
  // is not ignored, whatever array the application has used before.
  SQLULEN SetCount() const;
  // Whether any from set_ on is to run.
  bool HasMoreSets() const;
  bool IsIgnored(SQLULEN set) const;
  void MarkSets(SQLULEN first, SQLULEN end, SQLUSMALLINT status);

  // What a call has given back stands in the last of its results.
  bool StandsAtOutputs() const;
  void StoreOutputs(SQLULEN set);
  // Behind the last one of a set of parameters, the next sets run.
  SQLRETURN NextStream(SQLPOINTER* token);

  TODBCStatement& statement_;
  rynx::TMySQLCommand& command_;
  rynx::TMyBatch batch_;
  std::optional<TProcedureCall> call_;
  TODBCParameters parameters_;
  SQLULEN set_ = 0;          // of parameters, that is to be read next
  SQLULEN firstSet_ = 0;     // in the batch
  SQLUSMALLINT stream_ = 0;  // the parameter whose value SQLGetData reads
};

}  // namespace odbc
