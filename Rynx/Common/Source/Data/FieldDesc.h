// The columns of rows.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "Data/DataTypes.h"

namespace rynx {

struct TFieldDesc {
  std::string Name;
  std::string ActualName;          // of the table's column, where there is one
  TDataType DataType = dtUnknown;  // the type that its values have for conversions
  uint32_t Length = 0;             // characters, bytes of binary columns, digits of decimals
  uint16_t Scale = 0;              // digits after the point, or of a second's fraction
};
using TFieldDescs = std::vector<TFieldDesc>;

// The index of the first field with this name, in any letter case, or else of the first whose column has it. Raises
// an error when there is none.
size_t FieldByName(const TFieldDescs& fields, std::string_view name);

// Numbers the names that stand several times, and those that are missing: ID, id, ID, "" become ID, id_1, ID_2, _0.
// No field gets a name that is taken, here or by a column.
void MakeNamesUnique(const std::vector<TFieldDesc*>& fields);

}  // namespace rynx
