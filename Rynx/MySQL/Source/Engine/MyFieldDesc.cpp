#include "Engine/MyFieldDesc.h"

#include <algorithm>

#include "Base/Text.h"

namespace rynx {
namespace {

constexpr uint32_t kLongestVarchar = 65535;
constexpr uint32_t kUnknownTextLength = 65530;

// The server counts bytes of the connection's character set.
uint32_t LengthOf(const TMySqlFieldInfo& info, const TFieldContext& context) {
  if (info.CharsetNr != kBinaryCharset) return info.Length / context.MaxCharacterBytes;
  if (info.MyType != mtDecimal && info.MyType != mtNewDecimal) return info.Length;
  const uint32_t sign = info.Flags & ffUnsigned ? 0 : 1;
  const uint32_t point = info.Scale ? 1 : 0;
  return info.Length > sign + point ? info.Length - sign - point : 0;
}

uint16_t ScaleOf(const TMySqlFieldInfo& info, TDBType type) {
  constexpr uint8_t kMostFractionDigits = 6;
  switch (type) {
    case dbDecimal:
      return info.Scale;
    case dbTime:
    case dbDatetime:
    case dbTimestamp:
      return std::min(info.Scale, kMostFractionDigits);
    default:
      return 0;
  }
}

TDataType UsualType(const TMySQLFieldDesc& field, const TMySqlFieldInfo& info, const TFieldContext& context) {
  // The longest texts and byte strings that an expression can give have no better type at the server.
  const bool isLong = info.Table.empty() && info.Length == kLongestVarchar;
  if (isLong && field.DBType == dbVarbinary) return dtBlob;
  return MySQLTypeToDataType(isLong && field.DBType == dbVarchar ? dbText : field.DBType, field.Length,
                             context.UseUnicode);
}

// SHOW announces some texts as much shorter than they are. For its other short texts the length in bytes is taken as
// one in characters.
uint32_t LengthInShow(const TMySQLFieldDesc& field, uint32_t bytes) {
  constexpr uint32_t kShort = 80;
  constexpr uint32_t kErrorText = 2048;
  if (field.DBType != dbVarchar || field.Length >= kShort) return field.Length;
  if (field.Length <= 10 && kelvorn::EqualsNoCase(field.Name, "status")) return kLongestVarchar;
  for (const char* error : {"last_error", "last_io_error", "last_sql_error"})
    if (kelvorn::EqualsNoCase(field.Name, error)) return kErrorText;
  return bytes;
}

TMySQLFieldDesc Describe(const TMySqlFieldInfo& info, const TFieldContext& context) {
  TMySQLFieldDesc field;
  field.Name = info.Name;
  field.ActualName = info.OrgName;
  field.Table = info.Table;
  field.ActualTable = info.OrgTable;
  field.Database = info.Database;

  field.Length = LengthOf(info, context);
  field.DBType = GetDBType(info.MyType, field.Length, info.Flags, info.CharsetNr);
  field.DataType = context.Rules.Detect(field.Name, field.DBType, field.Length, info.Scale);
  if (field.DataType == dtUnknown) field.DataType = UsualType(field, info, context);
  field.SubDataType = GetSubDataType(field.DBType, field.Length);
  field.Scale = ScaleOf(info, field.DBType);
  if (context.IsShowStatement) field.Length = LengthInShow(field, info.Length);
  if (field.Length == 0 && (field.DataType == dtAStr || field.DataType == dtWStr) && field.DBType != dbJSON)
    field.Length = kUnknownTextLength;

  field.Fixed = field.DBType == dbChar || field.DBType == dbBinary || field.DBType == dbEnum || field.DBType == dbSet;
  field.IsUnsigned = info.Flags & ffUnsigned;
  field.IsAutoIncrement = info.Flags & ffAutoIncrement;
  field.Nullable = !(info.Flags & ffNotNull);
  field.Required = !field.Nullable && !field.IsAutoIncrement && info.MyType != mtTimestamp;
  field.IsBinary = info.Flags & ffBinary;
  field.IsKey = info.Flags & (ffPrimaryKey | ffUniqueKey | ffMultipleKey | ffPartOfKey);
  field.IsPrimaryKey = info.Flags & ffPrimaryKey;
  field.IsCurrentTimestamp = info.Flags & ffTimestamp && (info.Flags & ffOnUpdateNow || !context.FlagsOnUpdate);
  field.ReadOnly = info.MyType == mtNull;
  return field;
}

}  // namespace

bool TMySQLFieldDesc::IsLargeObject() const {
  const TDBTypeInfo* type = FindTypeInfo(DBType);
  return type && (type->DataType == dtBlob || type->DataType == dtMemo);
}

void TMySQLFieldDesc::SetReadOnlyByTable(bool setFieldsReadOnly, bool isOfUpdatingTable) {
  if (FieldDescKind != fdkData) return;
  ReadOnly = setFieldsReadOnly && (ReadOnly || !isOfUpdatingTable);
  if (!setFieldsReadOnly && !isOfUpdatingTable) Required = false;
}

TMySQLFieldDescs DescribeFields(const TMySqlFieldInfos& infos, const TFieldContext& context) {
  TMySQLFieldDescs fields;
  fields.reserve(infos.size());
  for (const TMySqlFieldInfo& info : infos) {
    fields.push_back(Describe(info, context));
    fields.back().ActualFieldNo = static_cast<int>(fields.size() - 1);
  }

  std::vector<TFieldDesc*> pointers;
  for (TMySQLFieldDesc& field : fields) pointers.push_back(&field);
  MakeNamesUnique(pointers);
  return fields;
}

}  // namespace rynx
