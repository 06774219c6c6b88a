// The columns of a result as the driver sees them.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "Columns/MyMapRules.h"
#include "Data/FieldDesc.h"

namespace rynx {

struct TMySQLFieldDesc : TFieldDesc {
  std::string Table;        // the alias that the statement uses; empty for an expression
  std::string ActualTable;  // the table itself
  std::string Database;
  std::string DefaultExpr;  // the text of an expression, once GetExtFieldsInfo has looked

  TDBType DBType = dbUnknown;
  TSubDataType SubDataType = stNone;
  uint32_t DBLength = 0;  // the column's own, whatever type holds it
  uint16_t DBScale = 0;

  bool IsUnsigned = false;
  bool IsBinary = false;
  bool Nullable = true;
  bool Required = false;            // a new row needs a value for it
  bool IsPrimaryKey = false;        // like IsKey, also of a column that is only a part of one
  bool IsCurrentTimestamp = false;  // the server sets it whenever the row changes
  bool IsEncrypted = false;         // by the driver: its values are of no use in conditions

  // Of the server's types, whatever holds the values here.
  bool IsLargeObject() const;
  // See SetFieldsReadOnly.
  void SetReadOnlyByTable(bool setFieldsReadOnly, bool isOfUpdatingTable);
};
using TMySQLFieldDescs = std::vector<TMySQLFieldDesc>;

// What the descriptions depend on besides the server's own.
struct TFieldContext {
  const TMyMapRules& Rules;      // the connection's
  bool UseUnicode = false;       // texts are held in UTF-16
  int MaxCharacterBytes = 4;     // of the connection's character set
  bool IsShowStatement = false;  // SHOW describes some of its texts too short
  bool FlagsOnUpdate = true;     // servers before 5.1.23 do not say which TIMESTAMP they set on an update
  TTypeOptions Types = {};
  bool NullForZeroDelphiDate = false;       // see TReadOptions
  TMySQLVersion Server = {10, 0, 0, true};  // an old one has no fractions of seconds: they would be cut off

  // A record set adds these.
  const TMyMapRules* OwnRules = nullptr;
  std::span<const std::string> EncryptedFields = {};

  // Rules for its name go before those for its type, and among each the own ones first. Null when none fits.
  const TMapRule* GetMapRule(const TMySQLFieldDesc& field) const;
  // What holds the column's values for that rule; null when it keeps its usual type.
  const TFetchConverter* GetMapFetchConverter(const TMySQLFieldDesc& field) const;
};

TMySQLFieldDescs DescribeFields(const TMySqlFieldInfos& infos, const TFieldContext& context);

}  // namespace rynx
