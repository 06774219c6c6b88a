/*
 * Reads the select list of a query as text and ties its items to the fields of the result.
 * ParseColumnsInfo splits each item into an alias and either a column name with its table prefix
 * or an expression. RestoreActualNames pairs items with fields mostly by position and puts back
 * names that an alias has hidden, while GetExtFieldsInfo pairs them by name and moves a matched
 * field into the list of its table.
 */
#include "RecordSet/MyColumnsInfo.h"

#include <utility>

#include "SQL/QueryText.h"

namespace rynx {
namespace {

using kelvorn::EqualsNoCase;

bool IsName(const TSQLToken& token) {
  return token.Kind == tkQuotedName || (token.Kind == tkWord && !TSQLParser::IsFunctionOrConst(token.Text));
}

// Takes the alias off the end: a name behind AS, or behind what is whole without it.
std::string TakeAlias(std::vector<TSQLToken>& tokens) {
  if (tokens.size() < 2) return {};
  const TSQLToken alias = tokens.back(), before = tokens[tokens.size() - 2];
  const auto isOperator = [&before](std::string_view word) { return before.Is(word); };
  // Behind an operator the last token is an operand: in a + b or t.id it stays, while in (a) b the
  // bracket closes a whole expression and b is the alias.
  const bool needsOperand = (before.Kind == tkSymbol && !before.Is(")")) ||
                            std::ranges::any_of(std::array{"AND", "BINARY", "COLLATE", "DIV", "IS", "LIKE", "MOD",
                                                           "NOT", "OR", "REGEXP", "XOR"},
                                                isOperator);
  if (needsOperand || alias.Is("END") || !(IsName(alias) || alias.Kind == tkString)) return {};
  // Of a AS b two tokens go and a remains. Of two tokens in all just the last goes, so the list is
  // never left empty.
  tokens.resize(tokens.size() - (before.Is("AS") && tokens.size() > 2 ? 2 : 1));
  return UnquoteName(alias.Text);
}

bool IsDottedName(std::span<const TSQLToken> tokens) {
  // Names or stars stand at even places and dots at odd ones, so db.t.id passes with its five
  // tokens. An empty list fails on its even count and is treated as an expression.
  for (size_t i = 0; i < tokens.size(); ++i)
    if (i % 2 ? !tokens[i].Is(".") : !IsName(tokens[i]) && !tokens[i].Is("*")) return false;
  return tokens.size() % 2 == 1;
}

TZnColumnInfo ReadColumn(TSQLParser item) {
  std::vector<TSQLToken> tokens;
  while (item.GetNext()) tokens.push_back(item.Token());
  TZnColumnInfo column{.Alias = TakeAlias(tokens)};
  if (!IsDottedName(tokens)) {
    // Cut off from the comment behind them, two minus signs begin one themselves.
    column.Expr = item.Text().substr(0, tokens.empty() ? item.Text().npos : tokens.back().EndPosition());
    return column;
  }
  column.Name = UnquoteName(tokens.back().Text);
  column.Table = NormalizeName(item.Text().substr(0, tokens.back().Position), false, true);
  return column;
}

bool IsStar(const TZnColumnInfo& column) {
  return column.Name == "*";
}

// The field that an item with an alias gives. Between two stars only the name tells.
size_t FieldOf(std::span<const TZnColumnInfo> columns, size_t item, const TMySQLFieldDescs& fields) {
  if (std::ranges::none_of(columns.first(item), IsStar)) return item;
  // Counted from the end: for a x, t.*, b y and five fields, item 2 gives 5 - (3 - 2) = 4, the
  // last one. With fewer fields than items left this wraps to a huge index, which the caller's
  // bound check turns away, like the end index of a failed search.
  if (std::ranges::none_of(columns.subspan(item), IsStar)) return fields.size() - (columns.size() - item);
  return std::ranges::find(fields, columns[item].Alias, &TMySQLFieldDesc::Name) - fields.begin();
}

// Of an item that the server takes for a column, as it does (a) and +a.
std::string ColumnNameOf(const TZnColumnInfo& column) {
  std::string name = column.Name;
  for (TSQLParser parser(column.Expr, false); parser.GetNext();)
    if (parser.Token().Kind != tkSymbol) name = UnquoteName(parser.Token().Text);
  return name;
}

// A table that has an alias goes by that alone.
std::optional<size_t> FindTable(const TZnTablesInfo& tables, std::string_view name) {
  for (size_t i = 0; i < tables.Items.size(); ++i) {
    const TMyTableInfo& table = tables.Items[i];
    if (table.TableAlias.empty() ? name == table.TableName || name == table.Database + '.' + table.TableName
                                 : name == table.TableAlias)
      return i;
  }
  return std::nullopt;
}

void MoveField(TZnTablesInfo& tables, size_t field, size_t table) {
  // Erased everywhere first, the target included, so that the field ends up listed once and under
  // one table; upper_bound then keeps that list ascending.
  for (TMyTableInfo& other : tables.Items) std::erase(other.Fields, field);
  std::vector<size_t>& fields = tables.Items.at(table).Fields;
  fields.insert(std::ranges::upper_bound(fields, field), field);
}

// The default table is that of the first "*".
void FillFieldsFromColumnsInfo(TZnColumnsInfo& columns, bool needsExtInfo, std::optional<size_t> defaultTable,
                               TZnTablesInfo& tables, TMySQLFieldDescs& fields) {
  for (size_t i = 0; i < fields.size(); ++i) {
    TMySQLFieldDesc& field = fields[i];
    if (field.FieldDescKind != fdkData) continue;
    const bool mayGuess = !needsExtInfo && !tables.TableOf(i);
    // Used items are passed over, so with a.id, b.id the first field named id takes the first item
    // and the second field the next.
    const auto column = std::ranges::find_if(columns, [&](const TZnColumnInfo& column) {
      return !column.Used && EqualsNoCase(column.Alias, field.Name) && (column.TableIndex || !needsExtInfo);
    });
    if (column == columns.end()) {
      if (mayGuess && defaultTable) MoveField(tables, i, *defaultTable);
      continue;
    }
    field.DefaultExpr = column->Expr;
    // An expression leaves the field's name and table alone and stays unused, so another field of
    // that name can match it too.
    if (column->Name.empty()) continue;
    column->Used = true;
    field.ActualName = column->Name;
    // A column whose prefix matched no table is not moved; one without a prefix falls to the first
    // table when guessing is allowed.
    if (column->TableIndex || (mayGuess && column->Table.empty()))
      MoveField(tables, i, column->TableIndex.value_or(0));
  }
}

}  // namespace

TZnColumnsInfo ParseColumnsInfo(const TSQLParser& query) {
  TZnColumnsInfo columns;
  TSQLParser parser = query;
  for (const std::string_view item : FindSelectList(TQueryClauses(query)).Items) {
    parser.SetText(item);
    columns.push_back(ReadColumn(parser));
  }
  return columns;
}

void RestoreActualNames(const TSQLParser& query, TMySQLFieldDescs& fields) {
  const TZnColumnsInfo columns = ParseColumnsInfo(query);
  for (size_t item = 0; item < columns.size(); ++item) {
    if (columns[item].Alias.empty()) continue;
    const size_t i = FieldOf(columns, item, fields);
    // For id AS name, a field reported as name becomes id again. A field without a table is left
    // as it is.
    if (i < fields.size() && !fields[i].Table.empty() && fields[i].ActualName == columns[item].Alias)
      fields[i].ActualName = ColumnNameOf(columns[item]);
  }
}

void GetExtFieldsInfo(const TSQLParser& query, TZnTablesInfo& tables, TMySQLFieldDescs& fields,
                      const TExtFieldsOptions& options) {
  if (tables.Items.empty()) return;
  TZnColumnsInfo columns = ParseColumnsInfo(query);
  std::optional<size_t> defaultTable;
  bool isUnclear = false, hasStar = false;
  for (TZnColumnInfo& column : columns) {
    if (!column.Table.empty()) column.TableIndex = FindTable(tables, column.Table);
    column.Expr = kelvorn::ToUpper(column.Expr);
    isUnclear |= column.Table.empty() && !column.Name.empty();
    if (!IsStar(column)) {
      if (column.Alias.empty()) column.Alias = column.Name.empty() ? column.Expr : column.Name;
    } else if (!std::exchange(hasStar, true)) {
      defaultTable = column.Table.empty() ? 0 : column.TableIndex;
    } else {
      // In a.*, b.* the second star has another table than the default, so a field that matches no
      // item could belong to either.
      isUnclear |= column.TableIndex != defaultTable;
    }
  }
  const bool needsExtInfo = isUnclear && options.ExtendedFieldsInfo;
  if ((needsExtInfo || options.DefaultValues) && options.RequestFieldsInfo)
    options.RequestFieldsInfo(tables, columns);
  FillFieldsFromColumnsInfo(columns, needsExtInfo, defaultTable, tables, fields);
}

}  // namespace rynx
