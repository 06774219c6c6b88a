// Stored procedures and functions: their parameters as the server has them, and the text that calls them.
#pragma once

#include "Engine/MyCommand.h"
#include "SQL/NamedParams.h"

namespace rynx {

struct TRoutineOptions {
  // The embedded server, and those from 5.0.0 to 5.0.3, are asked through the table mysql.proc.
  TMySQLVersion Server = {5, 1, 0};
  bool IsEmbedded = false;
  bool EnableBoolean = false;  // TINYINT(1) is one
  bool UseUnicode = false;

  // With what the connection knows of its server.
  static TRoutineOptions Of(const TMySQLConnection& connection) {
    return {
        .Server = connection.Version(), .IsEmbedded = connection.IsEmbedded(), .UseUnicode = connection.UseUnicode()};
  }
};

// The two texts are in the author's words.
struct TRoutineInfo {
  bool IsFunction = false;
  std::string ParamList;
  std::string Returns;
  std::string Mode;  // the sql_mode that it was created in
};
// The name is taken as an application writes it. Raises an error when there is no such routine, or when the user may
// call it but not see it. The command gives up any result that it stands at.
TRoutineInfo GetRoutineInfo(TMySQLCommand& command, std::string_view name, const TRoutineOptions& options);

struct TParamInfo {
  std::string Name;
  TParamDirection Direction = pdInput;
  std::string ParamType;  // its usual name, in upper case; a decimal with its digits: DECIMAL(10,2)
  bool Unsigned = false;
  int32_t Size = -1;  // the first number in brackets
  TDataType DataType = dtUnknown;
};
using TParamInfos = std::vector<TParamInfo>;

// Reads a ParamList, or a Returns as the parameter "Result". Data types are found where options are given, and a type
// that the driver does not know is an error then.
TParamInfos ParseRoutineParams(TSQLParser text, bool isResult, const TRoutineOptions* options);
// Both of them, the result first.
TParamInfos ParseRoutineParams(const TRoutineInfo& info, const TRoutineOptions* options);

// Outputs pass through variables, which a query reads at the end. The markers are those of the parameters that go
// both ways, then those of the inputs.
struct TProcCall {
  std::string SQL;      // with "?"
  std::string UserSQL;  // with :name
  TParamInfos Params;   // a function's result is the first
};
// Leaves the text with the command, as one of a stored procedure, and describes its parameters anew. Without that the
// caller's stay, and have to be those of the routine.
TProcCall CreateProcCall(TMySQLCommand& command, std::string_view name, const TRoutineOptions& options,
                         bool needDescribe = true);
TProcCall CreateProcCallByParams(std::string_view name, bool isFunction, TParamInfos params, bool quoteNames = false);

}  // namespace rynx
