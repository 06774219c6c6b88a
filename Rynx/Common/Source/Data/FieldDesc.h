// The columns of rows.
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "Data/DataTypes.h"

namespace rynx {

class TFieldConstraint;
struct TObjectType;

enum class TFieldDescKind : uint8_t {
  fdkData,
  fdkCached,        // stored with the row, but unknown to the server
  fdkCalculated,    // never stored
  fdkInternalCalc,  // calculated, and stored with the row
};
using enum TFieldDescKind;

// A field is named by its index in its list.
struct TFieldDesc {
  std::string Name;
  std::string ActualName;          // of the table's column, where there is one
  TDataType DataType = dtUnknown;  // the type that its values have for conversions
  uint32_t Length = 0;             // characters, bytes of binary columns, digits of decimals
  uint16_t Scale = 0;              // digits after the point, or of a second's fraction

  TFieldDescKind FieldDescKind = fdkData;
  bool IsKey = false;
  bool IsAutoIncrement = false;
  bool Fixed = false;  // a text that is filled up with blanks
  bool Hidden = false;
  bool ReadOnly = false;
  bool Updateable = true;  // may be written back to its table
  int ActualFieldNo = -1;  // the server's number of the column; calculated fields are numbered apart, from 1

  std::optional<size_t> ParentField = {};  // the object field that this is an attribute of
  std::shared_ptr<const TObjectType> ObjectType = {};
  std::shared_ptr<TFieldConstraint> CustomConstraint = {};  // checks the values that are put into the field

  bool IsCalculated() const { return FieldDescKind == fdkCalculated || FieldDescKind == fdkInternalCalc; }
  // Whether records hold its values.
  bool IsStored() const { return FieldDescKind != fdkCalculated && !ParentField; }
};
using TFieldDescs = std::vector<TFieldDesc>;

// The first field with this name, in any letter case; or else the first attribute of an object that has it, or field
// whose column has it.
std::optional<size_t> FindField(const TFieldDescs& fields, std::string_view name);
// Raises an error when there is none.
size_t FieldByName(const TFieldDescs& fields, std::string_view name);
std::optional<size_t> FieldByActualFieldNo(const TFieldDescs& fields, int actualFieldNo);

bool HasFields(const TFieldDescs& fields, std::initializer_list<TDataType> types);
// Whether a value can go from one field to the other as it is.
bool IsEqualDataType(const TFieldDesc& a, const TFieldDesc& b);

// Numbers the names that stand several times, and those that are missing: ID, id, ID, "" become ID, id_1, ID_2, _0.
// No field gets a name that is taken, here or by a column. Attributes of objects keep theirs.
void MakeNamesUnique(const std::vector<TFieldDesc*>& fields);

}  // namespace rynx
