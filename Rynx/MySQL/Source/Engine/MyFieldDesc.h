// The columns of a result as the driver sees them.
#pragma once

#include <string>
#include <vector>

#include "Engine/MyMapRules.h"

namespace rynx {

struct TMySQLFieldDesc {
  std::string Name;
  std::string ActualName;   // of the table's column, where there is one
  std::string Table;        // the alias that the statement uses; empty for an expression
  std::string ActualTable;  // the table itself
  std::string Database;

  TMySqlFieldType MyType = mtDecimal;  // how its values travel
  TDBType DBType = dbUnknown;
  TDataType DataType = dtUnknown;  // the type that its values have for conversions
  TSubDataType SubDataType = stNone;
  uint32_t Length = 0;  // characters, bytes of binary columns, digits of decimals
  uint16_t Scale = 0;   // digits after the point, or of a second's fraction

  bool IsUnsigned = false;
  bool IsKey = false;  // part of any key
  bool IsPrimaryKey = false;
  bool IsAutoIncrement = false;
  bool Nullable = true;
  bool ReadOnly = false;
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
