#include "RecordSet/MyTablesInfo.h"

#include "Base/ListIndex.h"
#include "SQL/QueryText.h"

namespace rynx {
namespace {

using kelvorn::EqualsNoCase;

// A subquery gives one without a name.
TMyTableInfo TableOf(const TTableReference& reference) {
  TObjectName name = SplitObjectName(reference.Name);
  return {std::move(name.Name), UnquoteName(reference.Alias), std::move(name.Database)};
}

template <class TFits>
std::optional<size_t> IndexWhere(const std::vector<TMyTableInfo>& tables, TFits fits) {
  const auto found = std::ranges::find_if(tables, fits);
  return found == tables.end() ? std::nullopt : std::optional<size_t>(found - tables.begin());
}

// The one entry that the server's description of a column can mean. Whether letter case counts is a setting of the
// server, which may report names in lower case if it does not.
TMyTableInfo* FindOwner(std::vector<TMyTableInfo>& tables, const TMySQLFieldDesc& field) {
  for (const bool isExact : {true, false}) {
    const auto same = [isExact](std::string_view a, std::string_view b) {
      return isExact ? a == b : EqualsNoCase(a, b);
    };
    std::vector<TMyTableInfo*> found;
    for (TMyTableInfo& table : tables)
      if (same(table.TableAlias.empty() ? table.TableName : table.TableAlias, field.Table)) found.push_back(&table);
    if (found.size() > 1)
      std::erase_if(found,
                    [&](auto* table) { return !table->Database.empty() && !same(table->Database, field.Database); });
    if (found.size() == 1) return found[0];
    if (!found.empty()) break;
  }
  return nullptr;
}

// The statement knows the table only by the name that it was opened under. MySQL reports no other, so that the same
// text must have opened it there.
TMyTableInfo TableOfHandler(TSQLParser text, const TMySQLFieldDesc& field) {
  if (field.Database != "*any*") return {field.ActualTable, field.Table, field.Database};
  for (; text.GetNext(); text.ToLexem({";"})) {
    const size_t start = text.Token().EndPosition();
    do text.GetNext();
    while (text.GetNext() && text.Token().Is("."));
    if (!text.Token().Is("OPEN")) continue;
    const std::string_view name = text.Text().substr(start, text.PreviousEnd() - start);
    TSQLParser alias = text;
    if (alias.GetNext() && alias.Token().Is("AS")) alias.GetNext();
    TMyTableInfo table = TableOf({name, alias.Token().Is(";") ? "" : alias.Token().Text});
    if (EqualsNoCase(table.TableAlias.empty() ? table.TableName : table.TableAlias, field.Table)) return table;
  }
  return {};
}

}  // namespace

void TMyTableInfo::NoteTimestamp(std::span<const TWireValue> row) {
  if (TimestampField && row[*TimestampField].Text() > MaxTimestamp) MaxTimestamp = row[*TimestampField].Text();
}

std::string TMyTableInfo::GetTableNameFull() const {
  return QuoteName(TObjectName{Database, TableName});
}

std::string TMyTableInfo::Qualifier() const {
  return TableAlias.empty() ? GetTableNameFull() : QuoteName(TableAlias);
}

bool TZnTablesInfo::IsSame(std::string_view a, std::string_view b) const {
  return CaseSensitive ? a == b : EqualsNoCase(a, b);
}

const TMyTableInfo& TZnTablesInfo::GetItem(int64_t index) const {
  return kelvorn::ItemAt(Items, static_cast<size_t>(index));
}

std::optional<size_t> TZnTablesInfo::IndexByName(std::string_view name) const {
  return IndexWhere(Items, [&](const TMyTableInfo& table) { return IsSame(table.TableName, name); });
}

std::optional<size_t> TZnTablesInfo::IndexByAlias(std::string_view alias) const {
  return IndexWhere(Items, [&](const TMyTableInfo& table) { return IsSame(table.TableAlias, alias); });
}

const TMyTableInfo* TZnTablesInfo::FindByName(std::string_view name) const {
  const auto index = IndexByName(name);
  return index ? &Items[*index] : nullptr;
}

const TMyTableInfo* TZnTablesInfo::FindByNameAndAlias(std::string_view name, std::string_view alias,
                                                      bool strictCheckTableAlias) const {
  const auto index = IndexWhere(Items, [&](const TMyTableInfo& table) {
    return IsSame(table.TableName, name) &&
           (IsSame(table.TableAlias, alias) || (!strictCheckTableAlias && table.TableAlias.empty()));
  });
  return index ? &Items[*index] : nullptr;
}

std::optional<size_t> TZnTablesInfo::GetSQLObjectIndex(std::string_view text) const {
  const TObjectName name = SplitObjectName(text);
  const auto index = IndexWhere(Items, [&](const TMyTableInfo& table) {
    return IsSame(table.TableName, name.Name) && (name.Database.empty() || IsSame(table.Database, name.Database));
  });
  return index || !name.Database.empty() ? index : IndexByAlias(name.Name);
}

const TMyTableInfo* TZnTablesInfo::TableOf(size_t field) const {
  const auto index =
      IndexWhere(Items, [field](const auto& table) { return std::ranges::binary_search(table.Fields, field); });
  return index ? &Items[*index] : nullptr;
}

void ParseTablesInfo(const TSQLParser& query, TZnTablesInfo& tables) {
  for (const TTableReference& reference : FindTables(query)) {
    TMyTableInfo table = TableOf(reference);
    const TMyTableInfo* known = tables.FindByNameAndAlias(table.TableName, table.TableAlias, false);
    if (!table.TableName.empty() && !(known && known->Database == table.Database))
      tables.Items.push_back(std::move(table));
  }
}

bool IsHandlerText(TSQLParser text) {
  bool hasOne = false;
  for (; text.GetNext(); text.ToLexem({";"}), hasOne = true)
    if (!text.Token().Is("HANDLER")) return false;
  return hasOne;
}

TZnTablesInfo DetectTablesFromSQL(const TSQLParser& query, const TMySQLFieldDescs& fields, std::string_view database,
                                  bool useHandler) {
  // An INSERT returns rows of its own table, not of those that its SELECT reads.
  if (TSQLParser start = query; start.ToLexem({"SELECT", "INSERT", "REPLACE"}) && !start.Token().Is("SELECT"))
    return {};
  std::vector<TMyTableInfo> tables;
  if (useHandler && !fields.empty() && IsHandlerText(query)) tables.push_back(TableOfHandler(query, fields[0]));
  const std::vector<std::string_view> common = FindCommonTables(query);
  for (const TTableReference& reference : FindTables(query)) {
    TMyTableInfo& table = tables.emplace_back(TableOf(reference));
    const auto isThis = [&table](std::string_view name) { return EqualsNoCase(UnquoteName(name), table.TableName); };
    if (!table.Database.empty() || std::ranges::none_of(common, isThis)) continue;
    table = {"", table.TableAlias.empty() ? table.TableName : table.TableAlias};
  }

  for (size_t i = 0; i < fields.size(); ++i)
    if (TMyTableInfo* table = fields[i].Table.empty() ? nullptr : FindOwner(tables, fields[i])) {
      table->Fields.push_back(i);
      if (fields[i].IsCurrentTimestamp) table->TimestampField = i;
    }
  const bool isJoin = tables.size() > 1;
  std::erase_if(tables, [](const TMyTableInfo& table) { return table.TableName.empty(); });
  for (TMyTableInfo& table : tables) {
    const TMySQLFieldDesc* first = table.Fields.empty() ? nullptr : &fields[table.Fields[0]];
    table.IsView = !first || !EqualsNoCase(first->ActualTable, table.TableName);
    // The application may choose another database while the result is open.
    if (table.Database.empty()) table.Database = database;
    if (table.Database.empty() && !table.IsView) table.Database = first->Database;
  }
  std::ranges::stable_sort(tables, {},
                           [](const auto& table) { return table.Fields.empty() ? SIZE_MAX : table.Fields[0]; });
  return {.Items = std::move(tables), .IsJoin = isJoin};
}

}  // namespace rynx
