#include "RecordSet/MySQLGenerator.h"

#include <charconv>

#include "Columns/MyRowReader.h"
#include "RecordSet/MyTableSQL.h"
#include "SQL/QueryEditing.h"
#include "SQL/Quotes.h"

namespace rynx {
namespace {

using kelvorn::Exception;
using kelvorn::Join;

constexpr std::string_view kMacro = "&";
constexpr const char* kWhere = "\r\nWHERE\r\n  ";

template <class T>
std::optional<T> Parse(std::string_view text) {
  T number;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

// Writes one statement. Its pieces must be made in the order of the text, for they note their parameters.
class TWriter {
 public:
  TWriter(_TStatementType kind, const TGeneratorSource& source, TRowValues old, TNewValues values,
          const TGeneratorOptions& options)
      : kind_(kind),
        source_(source),
        keys_(source.Keys),
        table_(*keys_.GetUpdatingTableInfo()),
        old_(old),
        values_(values),
        options_(options) {}

  TGeneratedSQL Write() && {
    if (table_.TableName.empty()) throw Exception("TableInfo name must be provided");
    std::string text = Text();
    return {std::move(text), std::move(params_)};
  }

 private:
  std::string Text() {
    switch (kind_) {
      case _stInsert:
        return GenerateInsertSQL();
      case _stUpdate:
        return GenerateUpdateSQL();
      case _stDelete:
        return "DELETE FROM " + table_.GetTableNameFull() + kWhere + GenerateConditions();
      case _stLock:
        return GenerateLockSQL();
      case _stRefresh:
        return GenerateRefreshSQL();
      case _stRefreshQuick:
        return GenerateRefreshQuickSQL();
      case _stRefreshCheckDeleted:
        return GenerateRefreshCheckDeletedSQL();
      case _stRecCount:
        return GenerateRecCountSQL(source_.Query);
      default:
        throw Exception("Bad statement type");
    }
  }

  std::string GenerateInsertSQL() {
    if (keys_.Data.empty()) return {};
    const std::vector<size_t> fields = SuppliedFields();
    return "INSERT INTO " + table_.GetTableNameFull() + "\r\n  (" +
           Join(fields, ", ", [this](size_t i) { return Name(i); }) + ")\r\nVALUES\r\n  (" +
           Join(fields, ", ", [this](size_t i) { return AddParam(i, false); }) + ')';
  }

  std::string GenerateUpdateSQL() {
    const std::string list =
        Join(SuppliedFields(), ", ", [this](size_t i) { return Name(i) + " = " + AddParam(i, false); });
    if (list.empty()) return {};
    return "UPDATE " + table_.GetTableNameFull() + "\r\nSET\r\n  " + list + kWhere + GenerateConditions();
  }

  std::string GenerateLockSQL() {
    return SelectFromTable() + kWhere + GenerateConditions() +
           (options_.LockRecordType == ilrImmediately ? "\r\nFOR UPDATE" : "\r\nLOCK IN SHARE MODE");
  }

  // The query keeps its own condition, which may be what joins its tables. A CALL or HANDLER takes none.
  std::string GenerateRefreshSQL() {
    if (options_.FullRefresh && TQueryClauses(source_.Query).Has({"FROM"}))
      return AddSQLWhere(source_.Query, "\r\n  " + GenerateConditions(), kMacro);
    const std::string alias = table_.TableAlias.empty() ? "" : ' ' + QuoteName(table_.TableAlias);
    return SelectFromTable() + alias + kWhere + GenerateConditions();
  }

  std::string GenerateRefreshQuickSQL() const {
    if (!table_.TimestampField) throw Exception("Timestamp field required");
    std::string condition = GetActualFieldName(source_, *table_.TimestampField, true) + " >= ";
    AppendQuoted(condition, std::max<std::string_view>(table_.MaxTimestamp, "1899-12-30 00:00:00"), '\'');
    return AddSQLWhere(source_.Query, condition, kMacro);
  }

  std::string GenerateRefreshCheckDeletedSQL() const {
    if (keys_.Keys.empty()) throw Exception("Key fields not found");
    const TQueryClauses clauses(source_.Query);
    if (!clauses.Has({"FROM"})) return {};
    const std::string_view head = clauses.Text().substr(0, clauses.All().front().PreviousEnd);
    std::string text = std::string(head) + "SELECT " + GenerateSelectItems(source_, keys_.Keys) + " FROM ";
    text += GetSQLFrom(source_.Query, kMacro);
    if (const std::string_view where = GetSQLWhere(source_.Query, kMacro); !where.empty())
      text.append(" WHERE ") += where;
    return text + " ORDER BY " +
           Join(keys_.Keys, ", ", [this](size_t i) { return GetActualFieldName(source_, i, true); });
  }

  std::string SelectFromTable() const {
    const auto item = [this](size_t i) {
      return options_.DesignMode ? Name(i) : Name(i) + " AS _" + std::to_string(i);
    };
    return "SELECT " + Join(keys_.Data.empty() ? keys_.Keys : keys_.Data, ", ", item) + " FROM " +
           table_.GetTableNameFull();
  }

  std::string GenerateConditions() {
    std::vector<size_t> fields = keys_.Keys;
    const bool checksVersion = options_.CheckRowVersion && (kind_ == _stUpdate || kind_ == _stDelete);
    const bool hasVersion = checksVersion && table_.TimestampField && !IsOldNull(*table_.TimestampField);
    const bool doesKeyDo = kind_ == _stRefresh ? !fields.empty() : IsFoundByKey(source_);
    if (!doesKeyDo || (checksVersion && !hasVersion)) {
      for (const size_t i : keys_.Data)
        if (CanBeCompared(source_.Fields[i]) && std::ranges::count(keys_.Keys, i) == 0) fields.push_back(i);
    } else if (hasVersion) {
      fields.push_back(*table_.TimestampField);
    }
    if (fields.empty()) throw Exception("Key fields not found");
    return Join(fields, " AND ", [this](size_t i) { return Condition(i); });
  }

  // A row that is read again may have got a new key.
  std::string Condition(size_t field) {
    const bool isOld = kind_ != _stRefresh || !IsSupplied(field);
    const bool isNull = isOld ? IsOldNull(field) : std::holds_alternative<std::monostate>(*values_[field]);
    const std::string name = GetActualFieldName(source_, field, kind_ == _stRefresh && options_.FullRefresh);
    if (isNull && !options_.DesignMode) return name + " IS NULL";
    const TWireValue old = isOld && !IsOldNull(field) ? old_[field] : TWireValue();
    std::string condition = GenerateComparison(source_.Fields[field], old, name, AddParam(field, isOld));
    // Outside a key, texts that the collation takes for equal may be those of different rows. COALESCE brings the
    // value into the character set of the column.
    const TDBType type = source_.Fields[field].DBType;
    if ((type == dbChar || type == dbVarchar) && std::ranges::count(keys_.Keys, field) == 0)
      condition += " AND HEX(" + name + ") = HEX(COALESCE(" + AddParam(field, isOld) + ", " + name + "))";
    return condition;
  }

  std::string AddParam(size_t field, bool isOld) {
    const std::string& own = source_.Fields[field].Name;
    std::string name = options_.Index < 0 ? "" : "P_" + std::to_string(options_.Index) + '_';
    name.append(isOld ? "Old_" : "") += own;
    params_.push_back({field, isOld, QuotesNeeded(own) ? QuoteName(name) : name});
    return options_.SubstituteParamName ? "?" : ':' + params_.back().ParamName;
  }

  std::vector<size_t> SuppliedFields() const {
    std::vector<size_t> fields = keys_.Data;
    std::erase_if(fields, [this](size_t i) { return !IsSupplied(i); });
    return fields;
  }

  bool IsSupplied(size_t field) const { return field < values_.size() && values_[field]; }
  bool IsOldNull(size_t field) const { return field >= old_.size() || old_[field].IsNull(); }
  std::string Name(size_t field) const { return GetActualFieldName(source_, field, false); }

  const _TStatementType kind_;
  const TGeneratorSource& source_;
  const TKeyAndDataFields& keys_;
  const TMyTableInfo& table_;
  const TRowValues old_;
  const TNewValues values_;
  const TGeneratorOptions& options_;
  std::vector<TRyParamInfo> params_;
};

}  // namespace

TGeneratedSQL GenerateSQL(_TStatementType kind, const TGeneratorSource& source, TRowValues old, TNewValues values,
                          const TGeneratorOptions& options) {
  return source.Keys.UpdatingTable ? TWriter(kind, source, old, values, options).Write() : TGeneratedSQL();
}

std::vector<TParamValue> ParamValues(const TGeneratedSQL& generated, const TMySQLFieldDescs& fields, TRowValues old,
                                     TNewValues values) {
  std::vector<TParamValue> params;
  params.reserve(generated.Params.size());
  for (const TRyParamInfo& param : generated.Params)
    params.push_back(param.Old ? ToParamValue(fields[param.Field], old[param.Field]) : *values[param.Field]);
  return params;
}

bool CanBeCompared(const TMySQLFieldDesc& field) {
  return !field.IsLargeObject() && field.DBType != dbFloat && !field.IsEncrypted;
}

bool IsFoundByKey(const TGeneratorSource& source) {
  const auto isFloat = [&source](size_t i) { return source.Fields[i].DBType == dbFloat; };
  return !source.Keys.Keys.empty() && std::ranges::none_of(source.Keys.Keys, isFloat);
}

bool HasFixedScale(const TMySQLFieldDesc& field) {
  constexpr uint16_t kNoScale = 31;
  return (field.DBType == dbFloat || field.DBType == dbDouble) && field.DBScale < kNoScale;
}

bool IsImpossibleDate(const TMySQLFieldDesc& field, TWireValue value) {
  const bool isDate = field.DBType == dbDate || field.DBType == dbDatetime || field.DBType == dbTimestamp;
  return isDate && !value.IsNull() && !IsValidDate(ReadDate(value.Text()));
}

// Compared with a text, a long number would be rounded to a double first, and could equal its neighbours.
TParamValue ToParamValue(const TMySQLFieldDesc& field, TWireValue value) {
  if (value.IsNull()) return {};
  const std::string_view text = value.Text();
  if (field.DBType == dbBit) {
    uint64_t bits = 0;
    for (const char byte : text) bits = bits << 8 | static_cast<uint8_t>(byte);
    return bits;
  }
  if (field.DBType == dbFloat || field.DBType == dbDouble) {
    if (const auto number = Parse<double>(text)) return *number;
  } else if ((field.DBType >= dbTinyint && field.DBType <= dbDecimal) || field.DBType == dbYear) {
    if (const auto number = Parse<int64_t>(text)) return *number;
    if (const auto number = Parse<uint64_t>(text)) return *number;
    if (Parse<double>(text)) return TDecimalValue{text};
  }
  const TMyTypeInfo* type = FindTypeInfo(field.DBType);
  if (type && (type->DataType == dtBytes || type->DataType == dtVarBytes || type->DataType == dtBlob))
    return TBytesValue{text};
  return TTextValue{text};
}

std::string GenerateComparison(const TMySQLFieldDesc& field, TWireValue value, const std::string& column,
                               const std::string& operand) {
  // Of a FLOAT, in a key, only its text is known.
  if (field.DBType == dbFloat || IsImpossibleDate(field, value)) return "CONCAT(" + column + ") = " + operand;
  // A DOUBLE(9,2) holds what the server's own rounding makes of a decimal, which may be the next number to it.
  if (HasFixedScale(field))
    return column + " = CAST(" + operand + " AS DECIMAL(65, " + std::to_string(field.DBScale) + "))";
  // MariaDB's UUID and its like, the only strings without a sign: their text as bytes would be another value.
  if (field.DBType == dbBinary && field.IsUnsigned) return column + " = CONVERT(" + operand + " USING latin1)";
  return column + " = " + operand;
}

std::string GetActualFieldName(const TGeneratorSource& source, size_t field, bool useTablePrefix) {
  const std::string name = QuoteName(source.Fields[field].ActualName);
  const TMyTableInfo* table =
      useTablePrefix && source.Keys.Tables.IsJoin ? source.Keys.Tables.TableOf(field) : nullptr;
  return table ? table->Qualifier() + '.' + name : name;
}

std::string GenerateSelectItems(const TGeneratorSource& source, std::span<const size_t> fields) {
  return Join(fields, ", ", [&source](size_t i) {
    const TMySQLFieldDesc& field = source.Fields[i];
    const bool isRenamed = !kelvorn::EqualsNoCase(field.Name, field.ActualName);
    return GetActualFieldName(source, i, true) + (isRenamed ? " AS " + QuoteName(field.Name) : "");
  });
}

int DecodeFieldIndex(std::string_view name) {
  return name.starts_with('_') ? Parse<int>(name.substr(1)).value_or(-1) : -1;
}

}  // namespace rynx
