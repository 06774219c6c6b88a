// Stored procedures and functions, as they were declared.
#pragma once

#include "Engine/MyCatalogQuery.h"

namespace rynx {

struct TRoutineInfo {
  bool IsFunction = false;
  std::string ParamList = {};  // what stands between the brackets behind the name
  std::string Returns = {};    // the type of a function's value
};

// Of a procedure and a function of one name, the procedure. Throws when there is neither, or when the user may not
// see its text.
TRoutineInfo GetRoutineInfo(TMyCatalogQuery& query, const TMySQLVersion& version, std::string_view database,
                            std::string_view name);

enum class TParamDirection : uint8_t { pdUnknown, pdInput, pdOutput, pdInputOutput, pdResult };
using enum TParamDirection;

struct TParamInfo {
  std::string Name = {};
  TParamDirection Direction = pdInput;
  std::string ParamType = {};  // its word in capitals; for DECIMAL and NUMERIC with their digits: DECIMAL(10,2)
  bool Unsigned = false;
  int32_t Size = -1;  // the first number in brackets behind the type
};

// The value of a function comes first, and is named "Result".
std::vector<TParamInfo> ParseRoutineParams(const TRoutineInfo& routine);

}  // namespace rynx
