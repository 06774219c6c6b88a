#include "RecordSet/MyRecordSetSmartFetch.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "RecordSet/MyColumnsInfo.h"

namespace rynx {
namespace {

constexpr size_t kLongestRun = 1000;     // the server takes ever longer to plan a condition with more keys
constexpr size_t kBytesAhead = 1 << 18;  // that may be read in vain

void RequireSameFields(bool holds) {
  if (!holds) throw ESmartFetchError("Fields of received result set do not correspond to fields of source dataset");
}

// The server describes an expression anew for each statement, and names no database for what passes a temporary
// table.
bool IsSameColumn(const TMySQLFieldDesc& own, const TMySQLFieldDesc& received) {
  if (own.ActualTable.empty()) return true;
  return own.ActualName == received.ActualName && own.DBType == received.DBType && own.Scale == received.Scale &&
         (own.Database.empty() || received.Database.empty() || own.Database == received.Database);
}

}  // namespace

TSmartFetchInfo::TSmartFetchInfo(const TGeneratorSource& source, const TFieldContext& context,
                                 TSmartFetchOptions options, TFieldEncryption* encryption)
    : source_(source),
      context_(context),
      options_(std::move(options)),
      encryption_(encryption),
      byKey_(PrepareSmartFetchDataByKeySQL(source)),
      keptFields_(FieldDescsByNames(source.Fields, options_.PrefetchedFields, true)) {
  keptFields_.insert(keptFields_.end(), source.Keys.Keys.begin(), source.Keys.Keys.end());
}

bool TSmartFetchInfo::IsFieldPrefetched(size_t field) const {
  return !options_.PrefetchedFields.empty() && std::ranges::count(keptFields_, field) > 0;
}

TMemData TSmartFetchInfo::FetchKeys(TMySQLCommand& command, size_t maxRows) const {
  const bool isGiven = !options_.KeyValuesSQL.empty();
  command.Execute(isGiven ? options_.KeyValuesSQL : GenerateSmartFetchKeyOnlySQL(source_, keptFields_),
                  /*quotesNames=*/true);
  const std::vector<size_t> columns = SyncKeyFields(command.HasResult() ? command.Fields() : TMySqlFieldInfos());

  // What the data take for keys is what a released row keeps.
  TFieldDescs fields(source_.Fields.begin(), source_.Fields.end());
  for (size_t i = 0; i < fields.size(); ++i) fields[i].IsKey = std::ranges::count(keptFields_, i) > 0;
  TMemData data(std::move(fields));

  const bool mayRepeat = isGiven || source_.Keys.Tables.IsJoin;
  std::unordered_set<std::string> seen;
  std::vector<TWireValue> row(source_.Fields.size());
  while ((maxRows == 0 || data.RecordCount() < maxRows) && command.Fetch()) {
    for (size_t i = 0; i < columns.size(); ++i) row[keptFields_[i]] = command.Row()[columns[i]];
    if (mayRepeat && !seen.insert(KeyOf(row)).second) throw ESmartFetchError("The query gives a key twice");
    StoreRecord(encryption_, row, [&data](TRowValues keys) { return data.AppendKeys(keys); });
  }
  // Behind the limit, another row with one of these keys might be taken for the one that is meant.
  if (mayRepeat && maxRows != 0 && data.RecordCount() == maxRows && command.Fetch())
    throw ESmartFetchError("The query may give a key twice");
  command.Close();
  return data;
}

std::vector<size_t> TSmartFetchInfo::SyncKeyFields(const TMySqlFieldInfos& infos) const {
  const TMySQLFieldDescs received = DescribeFields(infos, context_);
  std::vector<size_t> columns;
  for (const size_t field : keptFields_) {
    const TMySQLFieldDesc& own = source_.Fields[field];
    const auto column = std::ranges::find_if(
        received, [&](const TMySQLFieldDesc& other) { return kelvorn::EqualsNoCase(other.Name, own.Name); });
    if (column == received.end()) throw ESmartFetchError("Key fields not found");
    RequireSameFields(IsSameColumn(own, *column) && own.DBType == column->DBType && own.Length == column->Length);
    columns.push_back(column - received.begin());
  }
  return columns;
}

void TSmartFetchInfo::SyncDataFields(const TMySqlFieldInfos& infos) const {
  TMySQLFieldDescs received = DescribeFields(infos, context_);
  RestoreActualNames(source_.Query, received);
  RequireSameFields(std::ranges::equal(source_.Fields, received, IsSameColumn));
}

std::vector<TItem> TSmartFetchInfo::FetchItemData(TMySQLCommand& command, TMemData& data, TItem item, size_t rows) {
  // Before the release, or reading backwards would load the rows just left again and again.
  const std::vector<TItem> run = RunAround(data, item, std::min(rows, kBytesAhead / (bytesInRow_ + 1)));
  if (options_.LiveBlockOnSmartFetch) {
    ReleaseRuns(data);
    loaded_.insert(loaded_.end(), run.begin(), run.end());
  }
  return FetchDataByKey(command, data, run);
}

std::vector<TItem> TSmartFetchInfo::RunAround(const TMemData& data, TItem item, size_t rows) const {
  std::vector<TItem> run = {item};
  for (const TItem other : rowset_)
    if (run.size() < kLongestRun && other != item && HoldsKeysOnly(data, other)) run.push_back(other);
  rows = std::min(rows, kLongestRun);
  const size_t place = data.RecordNoOf(item);
  for (const int step : {1, -1})  // forwards first, for that is how most read
    for (size_t next = place + step; run.size() < rows && HoldsKeysOnly(data, data.ItemAt(next)); next += step)
      if (!std::ranges::binary_search(rowset_, data.ItemAt(next))) run.push_back(data.ItemAt(next));
  return run;
}

std::vector<TItem> TSmartFetchInfo::FetchDataByKey(TMySQLCommand& command, TMemData& data,
                                                   std::span<const TItem> run) {
  std::vector<std::vector<TWireValue>> keys;
  std::unordered_map<std::string, TItem> awaited;
  for (const TItem item : run) awaited.emplace(KeyOf(keys.emplace_back(data.GetRecord(item)->Values())), item);
  const std::vector<TRowValues> rows(keys.begin(), keys.end());
  command.Execute(GenerateSmartFetchDataByKeySQL(byKey_, rows, command.GetConnection().RowLiterals()),
                  /*quotesNames=*/true);
  SyncDataFields(command.HasResult() ? command.Fields() : TMySqlFieldInfos());
  size_t bytes = 0;
  while (command.Fetch()) {
    for (const TWireValue& value : command.Row()) bytes += value.Length;
    if (const auto match = awaited.extract(KeyOf(command.Row())))
      StoreRecord(encryption_, command.Row(), [&](TRowValues row) {
        data.LoadRecord(match.mapped(), TRecord(row));
        return match.mapped();
      });
  }
  command.Close();
  bytesInRow_ = bytes / run.size();

  std::vector<TItem> vanished;
  for (const auto& [key, item] : awaited) vanished.push_back(item);
  return vanished;
}

void TSmartFetchInfo::SetRowset(std::vector<TItem> items) {
  rowset_ = std::move(items);
  std::ranges::sort(rowset_);
  rowset_.erase(std::ranges::unique(rowset_).begin(), rowset_.end());
}

void TSmartFetchInfo::ReleaseRuns(TMemData& data) {
  std::erase_if(loaded_, [&](TItem item) {
    if (std::ranges::binary_search(rowset_, item)) return false;
    if (data.IsLoaded(item) && data.GetUpdateStatus(item) == isUnmodified) data.ReleaseRecord(item);
    return true;
  });
}

std::string TSmartFetchInfo::KeyOf(TRowValues row) const {
  std::string key;
  for (const size_t field : source_.Keys.Keys)
    key.append(row[field].IsNull() ? "-" : std::to_string(row[field].Length)).append(":").append(row[field].Text());
  return key;
}

}  // namespace rynx
