// The columns of a result as the driver sees them.
#pragma once

#include <string>
#include <vector>

#include "Data/FieldDesc.h"
#include "Engine/MyMapRules.h"

namespace rynx {

struct TMySQLFieldDesc : TFieldDesc {
  std::string Table;        // the alias that the statement uses; empty for an expression
  std::string ActualTable;  // the table itself
  std::string Database;

  TDBType DBType = dbUnknown;
  TSubDataType SubDataType = stNone;

  bool IsUnsigned = false;
  bool Nullable = true;
};
using TMySQLFieldDescs = std::vector<TMySQLFieldDesc>;

// What the descriptions depend on besides the server's own.
struct TFieldContext {
  const TMyMapRules& Rules;
  bool UseUnicode = false;       // texts are held in UTF-16
  int MaxCharacterBytes = 4;     // of the connection's character set
  bool IsShowStatement = false;  // SHOW describes some of its texts too short
};

TMySQLFieldDescs DescribeFields(const TMySqlFieldInfos& infos, const TFieldContext& context);

}  // namespace rynx
