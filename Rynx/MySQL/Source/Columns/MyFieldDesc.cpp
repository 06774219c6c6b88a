/*
 * Turns what the server announces about the columns of a result into field descriptions. Describe
 * works column by column in a fixed order: the length first, from it the server's type, and from
 * both the type that holds the values, for which mapping rules in the context are asked before the
 * usual choice. Results of SHOW are then widened by the names of their columns. Names are made
 * unique at the very end, because the widening has to find them as the server gave them.
 */
#include "Columns/MyFieldDesc.h"

#include <algorithm>

#include "Base/Text.h"
#include "Data/Bcd.h"

namespace rynx {
namespace {

constexpr uint32_t kLongestVarchar = 65535;
constexpr uint32_t kUnknownTextLength = 65530;

// The server counts bytes of the connection's character set.
uint32_t LengthOf(const TMySqlFieldInfo& info, const TFieldContext& context) {
  if (info.CharsetNr == 0) return info.Length;  // the protocol before 4.1 has none
  // With 4 bytes a character, a VARCHAR(10) is announced as 40 and becomes 10 again.
  if (info.CharsetNr != kBinaryCharset) return info.Length / context.MaxCharacterBytes;
  if (info.MyType != mtDecimal && info.MyType != mtNewDecimal) return info.Length;
  // A signed DECIMAL(10,2) is announced as 12, with room for sign and point, and gives 10 digits.
  // The comparison below keeps a very small length from wrapping around zero.
  const uint32_t sign = info.Flags & ffUnsigned ? 0 : 1;
  const uint32_t point = info.Scale ? 1 : 0;
  return info.Length > sign + point ? info.Length - sign - point : 0;
}

// Decimals keep the announced scale. For times it is the number of fraction digits, cut to 6, so
// an announced 31 becomes 6; a server without fractions gives 0.
uint16_t ScaleOf(const TMySqlFieldInfo& info, TDBType type, const TMySQLVersion& server) {
  constexpr uint8_t kMostFractionDigits = 6;
  switch (type) {
    case dbDecimal:
      return info.Scale;
    case dbTime:
    case dbDatetime:
    case dbTimestamp:
      return server.HasFractions() ? std::min(info.Scale, kMostFractionDigits) : 0;
    default:
      return 0;
  }
}

bool IsAskedForAsText(const TMySQLFieldDesc& field, const TTypeOptions& options) {
  if (options.FieldsAsString && !field.IsLargeObject()) return true;
  // This relies on the order of TDBType: whatever stands between dbBit and dbYear counts as a
  // number, so a new type must be put on the right side of them.
  return options.NumberFieldsAsString && field.DBType >= dbBit && field.DBType <= dbYear;
}

TDataType UsualType(const TMySQLFieldDesc& field, const TMySqlFieldInfo& info, const TFieldContext& context) {
  constexpr uint32_t kShortestMemo = 256;
  // The longest texts and byte strings that an expression can give have no better type at the server.
  if (info.Table.empty() && info.Length == kLongestVarchar) {
    if (field.DBType == dbVarbinary) return dtBlob;
    if (field.DBType == dbVarchar) return context.UseUnicode ? dtWideMemo : dtMemo;
  }
  const TDataType type = IsAskedForAsText(field, context.Types)
                             ? dtAStr
                             : MySQLTypeToDataType(field.DBType, field.Length, context.UseUnicode, context.Types);
  // Without LongStrings a text of 255 characters stays a string and one of 256 becomes a memo.
  // Types that are neither dtAStr nor dtWStr pass unchanged.
  if (context.Types.LongStrings || field.Length < kShortestMemo) return type;
  return type == dtAStr ? dtMemo : type == dtWStr ? dtWideMemo : type;
}

// The characters of the longest value, however wide the column is shown.
uint32_t LengthAsText(const TMySQLFieldDesc& field, const TMySqlFieldInfo& info) {
  // A row covers the whole range of TDBType from First to Last. The lengths leave room for the
  // sign: -128 takes 4 characters, -32768 takes 6 and -2147483648 takes 11.
  constexpr struct {
    TDBType First, Last;
    uint32_t Length;
  } kLengths[] = {{dbTinyint, dbTinyintUnsigned, 4},
                  {dbSmallint, dbSmallintUnsigned, 6},
                  {dbMediumint, dbMediumintUnsigned, 9},
                  {dbInteger, dbIntegerUnsigned, 11},
                  {dbBigint, dbBigintUnsigned, 20},
                  {dbFloat, dbFloat, 24},
                  {dbDouble, dbDouble, 34}};
  for (const auto& row : kLengths)
    if (field.DBType >= row.First && field.DBType <= row.Last) return row.Length;
  // LengthOf has taken sign and point off a decimal's field.Length, but the text needs them: a
  // signed DECIMAL(10,2) has 10 digits and up to 12 characters.
  return field.DBType == dbDecimal ? info.Length : field.Length;  // with sign and point
}

// Looks at DataType as well as at the server's type, so DataType must have been chosen before. A
// DATETIME that is not held as dtSQLTimeStamp gets no subtype.
TSubDataType SubTypeOf(const TMySQLFieldDesc& field) {
  if (field.DBType == dbTime && field.DataType == dtDateTime) return stTimeAsDateTime;
  if (field.DBType == dbDatetime && field.DataType != dtSQLTimeStamp) return stNone;
  return GetSubDataType(field.DBType, field.Length);
}

void MoveToHeap(TMySQLFieldDesc& field) {
  constexpr uint32_t kShortestInHeap = 32;
  // Strings of 1 to 31 stay in place. A length of 0 tells nothing about the size, so it goes to
  // the heap like those from 32 on.
  if (field.Length > 0 && field.Length < kShortestInHeap) return;
  if (field.DataType == dtAStr) field.DataType = dtExtAStr;
  if (field.DataType == dtWStr) field.DataType = dtExtWStr;
  if (field.DataType != dtBytes && field.DataType != dtVarBytes) return;
  // Both kinds of byte strings end up as dtExtVarBytes, so the subtype has to keep which of them
  // it was. It must be set before DataType is overwritten.
  field.SubDataType = field.DataType == dtBytes ? stExtBinary : stExtVarbinary;
  field.DataType = dtExtVarBytes;
}

// The steps build on each other: the subtype needs DataType, and the length as text is worked out
// last because the choice of type and the move to the heap go by the length of the server's type.
void DetectFieldType(TMySQLFieldDesc& field, const TMySqlFieldInfo& info, const TFieldContext& context) {
  const TFetchConverter* const converter = context.GetMapFetchConverter(field);
  field.DataType = converter ? converter->InternalDataType : UsualType(field, info, context);
  field.SubDataType = SubTypeOf(field);
  field.Scale = ScaleOf(info, field.DBType, context.Server);
  field.Fixed = field.DBType == dbChar || field.DBType == dbBinary;
  if (!converter && context.Types.FieldsAsString) field.Fixed = false;
  // MySQL's own collations tell a text from the same one with blanks behind it: a value that we filled up would not
  // find its row.
  if (context.Server.IsMySQL8()) field.Fixed = false;
  if (!context.Types.FlatBuffers) MoveToHeap(field);
  if (IsTextDataType(field.DataType) && IsAskedForAsText(field, context.Types))
    field.Length = LengthAsText(field, info);
  // The length of a decimal is its number of digits, and a TBcd holds no more than kMaxDigits.
  if (field.DataType == dtFMTBCD) field.Length = std::min<uint32_t>(field.Length, TBcd::kMaxDigits);
}

// SHOW announces some texts as much shorter than they are. For its other short texts the length in bytes is taken as
// one in characters.
uint32_t LengthInShow(const TMySQLFieldDesc& field, uint32_t bytes) {
  constexpr uint32_t kShort = 80;
  constexpr uint32_t kErrorText = 2048;
  // With 3 bytes a character, 192 bytes gave 64 characters; that is under 80, so the length
  // becomes 192. 300 bytes gave 100 characters, which stay.
  if (field.DBType != dbVarchar || field.Length >= kShort) return field.Length;
  for (const char* error : {"last_error", "last_io_error", "last_sql_error"})
    if (kelvorn::EqualsNoCase(field.Name, error)) return kErrorText;
  return bytes;
}

bool IsListedAsEncrypted(const TMySqlFieldInfo& info, const TFieldContext& context) {
  // Either name will do, the alias or the column's own, and case does not count.
  return std::ranges::any_of(context.EncryptedFields, [&info](const std::string& name) {
    return kelvorn::CompareNoCase(name, info.Name) == 0 || kelvorn::CompareNoCase(name, info.OrgName) == 0;
  });
}

// A table that is joined to itself has two aliases.
bool IsSameColumn(const TMySqlFieldInfo& a, const TMySqlFieldInfo& b) {
  // An expression has no original name and so equals no other column. That is why IsEncrypted
  // compares a column with itself by address.
  if (a.OrgName.empty() || kelvorn::CompareNoCase(a.OrgName, b.OrgName) != 0) return false;
  return a.Table == b.Table || (!a.OrgTable.empty() && a.OrgTable == b.OrgTable && a.Database == b.Database);
}

// A column that the result has under two names must not be written in the clear under the other.
bool IsEncrypted(const TMySqlFieldInfo& info, const TMySqlFieldInfos& all, const TFieldContext& context) {
  // Each column is held against the whole result, which grows with the square of their number; the
  // test for an empty list spares results without encryption.
  return !context.EncryptedFields.empty() && std::ranges::any_of(all, [&](const TMySqlFieldInfo& other) {
    return (&other == &info || IsSameColumn(other, info)) && IsListedAsEncrypted(other, context);
  });
}

TMySQLFieldDesc Describe(const TMySqlFieldInfo& info, bool isEncrypted, const TFieldContext& context) {
  TMySQLFieldDesc field;
  field.Name = info.Name;
  field.ActualName = info.OrgName;
  field.Table = info.Table;
  field.ActualTable = info.OrgTable;
  field.Database = info.Database;
  field.IsEncrypted = isEncrypted;

  // DBLength keeps this value for the mapping rules, while Length may still be changed by the
  // steps below.
  field.Length = field.DBLength = LengthOf(info, context);
  field.DBScale = info.Scale;
  field.DBType = GetDBType(info.MyType, field.Length, info.Flags, info.CharsetNr);
  DetectFieldType(field, info, context);
  if (context.IsShowStatement) field.Length = LengthInShow(field, info.Length);
  // Comes after the corrections for SHOW, so that it catches a text that still has no length. JSON
  // keeps its 0.
  if (field.Length == 0 && IsTextDataType(field.DataType) && field.DBType != dbJSON)
    field.Length = kUnknownTextLength;

  field.IsUnsigned = info.Flags & ffUnsigned;
  field.IsAutoIncrement = info.Flags & ffAutoIncrement;
  field.Nullable = !(info.Flags & ffNotNull);
  // A new row need not bring a value for a column that takes NULL, counts by itself or is a
  // TIMESTAMP.
  field.Required = !field.Nullable && !field.IsAutoIncrement && info.MyType != mtTimestamp;
  field.IsBinary = info.Flags & ffBinary;
  field.IsKey = info.Flags & (ffPrimaryKey | ffUniqueKey | ffMultipleKey | ffPartOfKey);
  field.IsPrimaryKey = info.Flags & ffPrimaryKey;
  field.IsCurrentTimestamp = info.Flags & (context.FlagsOnUpdate ? ffOnUpdateNow : ffTimestamp);
  field.ReadOnly = info.MyType == mtNull;
  return field;
}

// In the results of SHOW COLUMNS and DESCRIBE, the declaration of an ENUM may be longer than servers announce.
void WidenTypeColumn(TMySQLFieldDescs& fields, const TTypeOptions& options) {
  constexpr uint32_t kLeast = 256;
  // The result is recognised by its first two names, spelled exactly so; any other is left alone.
  if (fields.size() < 2 || fields[0].Name != "Field" || fields[1].Name != "Type") return;
  fields[1].Length = std::max(fields[1].Length, kLeast);
  if (!options.LongStrings) fields[1].DataType = dtMemo;
}

// Some are known by their names, more of them from servers 4.0 and 5.x.
void WidenByName(TMySQLFieldDescs& fields, const TMySQLVersion& server) {
  const bool is5 = server.Major == 5, isOld = server.Major <= 5;
  const bool isEngineStatus = !fields.empty() && fields[0].Name == "Type";
  // Holds tells whether a row applies to this server and result. The length is a minimum: a column
  // that is announced longer keeps its own.
  const struct {
    const char* Name;
    bool Holds;
    uint32_t Length;
  } lengths[] = {{"create table", is5 || (server.Major == 4 && server.Minor == 0), kLongestVarchar},
                 {"create procedure", is5, kLongestVarchar},
                 {"create function", is5, kLongestVarchar},
                 {"type", server.Major <= 4, kLongestVarchar - 1},
                 {"status", isEngineStatus, kLongestVarchar},
                 {"privilege", true, 40},
                 {"context", true, 40},
                 {"slave_io_state", true, 80},
                 {"replica_io_state", true, 80},
                 {"user", is5 && server.Release > 51, 16},
                 {"host", is5 && server.Release > 51, 60}};
  const bool isEngines = is5 && server.Minor == 0 && !fields.empty() && fields[0].Name == "Engine";
  // The factor comes before the minimum, so a length of 30 for "state" becomes 90. For the list of
  // engines the last step applies to every column: 64 becomes 193. As lengths are multiplied, this
  // may run just once over a description.
  for (TMySQLFieldDesc& field : fields) {
    for (const auto& [name, holds] :
         {std::pair("state", true), {"command", true}, {"slave_io_running", isOld}, {"slave_sql_running", isOld}})
      if (holds && kelvorn::EqualsNoCase(field.Name, name)) field.Length *= 3;
    for (const auto& row : lengths)
      if (row.Holds && kelvorn::EqualsNoCase(field.Name, row.Name)) field.Length = std::max(field.Length, row.Length);
    if (isEngines) field.Length = 3 * field.Length + 1;
  }
}

}  // namespace

const TMapRule* TFieldContext::GetMapRule(const TMySQLFieldDesc& field) const {
  // The first hit stays, since later lookups are skipped once rule is set. They go by DBLength and
  // DBScale, so changes to Length and Scale do not alter which rule fits.
  const TMapRule* rule = nullptr;
  for (const TMyMapRules* rules : {OwnRules, &Rules})
    if (rules && !rule) rule = rules->DetectFieldNameMapRule(field.Name, field.DBType, field.DBLength, field.DBScale);
  for (const TMyMapRules* rules : {OwnRules, &Rules})
    if (rules && !rule) rule = rules->DetectDBTypeMapRule(field.DBType, field.DBLength, field.DBScale);
  return rule;
}

const TFetchConverter* TFieldContext::GetMapFetchConverter(const TMySQLFieldDesc& field) const {
  // An encrypted column gets no converter and keeps its usual type, so IsEncrypted must be set
  // before DetectFieldType asks.
  const TMapRule* const rule = field.IsEncrypted ? nullptr : GetMapRule(field);
  if (!rule) return nullptr;
  return TMyMapRules::GetConverterManager().DetectFetchConverter(field.DBType, field.DBLength, field.DBScale,
                                                                 rule->DataType);
}

bool TMySQLFieldDesc::IsLargeObject() const {
  const TMyTypeInfo* type = FindTypeInfo(DBType);
  // A server type without an entry counts as not large.
  return type && (type->DataType == dtBlob || type->DataType == dtMemo);
}

void TMySQLFieldDesc::SetReadOnlyByTable(bool setFieldsReadOnly, bool isOfUpdatingTable) {
  if (FieldDescKind != fdkData) return;
  // With the option, columns of other tables become read-only besides those that already were.
  // Without it none is, and columns of other tables are no longer demanded of a new row.
  ReadOnly = setFieldsReadOnly && (ReadOnly || !isOfUpdatingTable);
  if (!setFieldsReadOnly && !isOfUpdatingTable) Required = false;
}

TMySQLFieldDescs DescribeFields(const TMySqlFieldInfos& infos, const TFieldContext& context) {
  TMySQLFieldDescs fields;
  fields.reserve(infos.size());
  for (const TMySqlFieldInfo& info : infos) {
    fields.push_back(Describe(info, IsEncrypted(info, infos, context), context));
    fields.back().ActualFieldNo = static_cast<int>(fields.size() - 1);
  }
  if (context.IsShowStatement) {
    WidenTypeColumn(fields, context.Types);
    WidenByName(fields, context.Server);
  }

  // The addresses are taken when the vector has its final size; growth would have moved the
  // fields.
  std::vector<TFieldDesc*> pointers;
  for (TMySQLFieldDesc& field : fields) pointers.push_back(&field);
  MakeNamesUnique(pointers);
  return fields;
}

}  // namespace rynx
