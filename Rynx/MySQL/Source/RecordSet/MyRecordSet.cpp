/*
 * Holds the rows of a query's result and brings them in as they are needed. Open reads from the
 * command's pending result, with FetchBlock as the source that the row store calls for more;
 * OpenSmartFetch loads keys first, and CheckFetched gets the other values when a row is asked for.
 * A plain one-way result has no row store and is served from the few rows it keeps. Each way of
 * opening starts with Close, which resets the state they share.
 */
#include "RecordSet/MyRecordSet.h"

#include <algorithm>

#include "Data/FieldValue.h"

namespace rynx {

using kelvorn::Exception;

namespace {

[[noreturn]] void RefuseSorting() {
  throw Exception("IndexFieldNames must be empty when UniDirectional is True");
}

// Behind a bracket there may be a subquery, or the arguments of a stored function.
bool MayUseCurrentDatabase(TSQLParser query) {
  const auto isUnqualified = [](const TTableReference& table) {
    return SplitObjectName(table.Name).Database.empty();
  };
  // One table name without a database is enough, since its meaning changes with the current
  // database.
  return std::ranges::any_of(FindTables(query), isUnqualified) || query.ToLexem("(");
}

}  // namespace

void TMySQLRecordSet::Open(std::string_view sql, const TFieldContext& context, TFetchMode mode) {
  Close();
  if (!command_.HasResult()) throw Exception("SQL statement doesn't return rows");
  sql_ = sql;
  try {
    InitFields(command_.Fields(), context);
    // Checked inside the try, so that a refused sorting leaves the set closed like any other
    // failure here.
    if (mode == fmUniDirectional && !indexFieldNames_.empty()) RefuseSorting();
  } catch (...) {
    Close();
    throw;
  }
  database_ = connection_.MarkDatabase();
  mode_ = mode;
  isActive_ = true;
  isFetched_ = isAtNextResult_ = false;
  // Rows that need neither decryption nor mapping can be passed on as they arrive, so data_ stays
  // empty. Later code takes that as the mark of a plain one-way result.
  if (mode == fmUniDirectional && !encryption_ && mappings_.empty()) return;
  data_.emplace(TFieldDescs(fields_.begin(), fields_.end()), [this](TMemData& data) { return FetchBlock(data); });
  try {
    ExecFetch([this] {
      if (mode_ == fmFetchAll) FetchAll();
      if (!indexFieldNames_.empty()) SortItems(indexFieldNames_);
    });
  } catch (...) {
    Close();
    throw;
  }
}

void TMySQLRecordSet::ExecFetch(const std::function<void()>& fetch) {
  try {
    fetch();
  } catch (...) {
    if (AfterExecFetch) AfterExecFetch(false);
    throw;
  }
  // Outside the try: if this handler itself throws, it is not called a second time with false.
  if (AfterExecFetch) AfterExecFetch(true);
}

void TMySQLRecordSet::OpenSmartFetch(std::string sql, const TFieldContext& context, TSmartFetchOptions options) {
  Close();
  sql_ = ownSQL_ = std::move(sql);
  database_ = connection_.MarkDatabase();
  const auto transaction = connection_.Transaction();
  try {
    InitFields(command_.Describe(sql_), context);
    keys_ = fetchKeys_ = DetectKeyAndDataFields(command_, Options.Keys);
    database_ = connection_.MarkDatabase();  // its name is known by now
    smartFetch_ = std::make_unique<TSmartFetchInfo>(TGeneratorSource{fields_, *fetchKeys_, Query()}, *context_,
                                                    std::move(options), encryption_.get());
    ExecFetch([this] {
      data_ = smartFetch_->FetchKeys(command_, MaxRows);
      data_->SetCheckFetched([this](TMemData&, TItem item) { CheckFetched(item, FetchRows); });
      if (!indexFieldNames_.empty()) SortItems(indexFieldNames_);
      // Set before ExecFetch reports success, so that AfterExecFetch already sees an active set.
      isActive_ = true;
    });
  } catch (const EMySqlException& error) {
    Close();
    // What it has refused is not the query, which may well run.
    if (FailedAlone(error, *transaction)) throw ESmartFetchError(error.Message());
    throw;
  } catch (...) {
    Close();
    throw;
  }
}

void TMySQLRecordSet::Open(TMySQLFieldDescs fields, TMemData rows) {
  Close();
  fields_ = std::move(fields);
  mappings_.clear();
  isActive_ = true;
  data_.emplace(std::move(rows));
  // Record numbers start at 1. With MaxRows 2 and five rows, the third is deleted three times, as
  // the next one moves up each time; a MaxRows of 0 keeps them all.
  if (MaxRows)
    while (data_->RecordCount() > MaxRows) data_->DeleteRecord(data_->ItemAt(MaxRows + 1));
  data_->SetToBegin();
}

void TMySQLRecordSet::Close() {
  updater_.reset();
  // It was handed a plain pointer to the encryption, so it goes before that does.
  smartFetch_.reset();
  encryption_.reset();
  keys_.reset();
  fetchKeys_.reset();
  written_.clear();
  writing_.reset();
  isActive_ = false;
  exec_ = nullptr;
  sql_ = {};
  data_.reset();
  rowsRead_ = 0;
  // With nothing open there is nothing left to fetch, so FetchBlock gives up at once and
  // CanDisconnect is not held back.
  isFetched_ = true;
  valuesItem_ = 0;
  BeginRowset(0);
}

void TMySQLRecordSet::SkipResults() {
  // Set before the command closes, so that no later block is read from it.
  isFetched_ = true;
  command_.Close();
}

void TMySQLRecordSet::Disconnect() {
  SkipResults();
  command_.Unprepare();
}

// Servers before 4.1 have no other way to a HANDLER's rows than its session.
bool TMySQLRecordSet::CanDisconnect() const {
  // Rows known by their keys alone need the server again, so smart fetch can do without the
  // connection just when there is a handler to bring it back.
  return isFetched_ && (!smartFetch_ || OnConnectRequest) && (!Options.Keys.UseHandler || connection_.IsServer41());
}

void TMySQLRecordSet::BreakFetch() {
  command_.BreakExec();
  sideCommand_.BreakExec();
}

bool TMySQLRecordSet::FetchBlock(TMemData& data) {
  // A refusal ends the fetching for good, not just for this block.
  if (!isFetched_ && OnBeforeFetch && !OnBeforeFetch()) isFetched_ = true;
  if (isFetched_) return false;
  const size_t rows = std::max<size_t>(1, FetchRows);
  size_t obtained = 0;
  try {
    // The count is tested before ReadRow, or a full block would read one row more and lose it.
    for (; obtained < rows && ReadRow(); ++obtained) {
      StoreRecord(encryption_.get(), command_.Row(), [&data](TRowValues row) { return data.AppendRecord(row); });
      if (keys_) NoteTimestamps(command_.Row());
    }
  } catch (...) {
    isFetched_ = true;  // or it would go on with a row missing
    throw;
  }
  if (OnAfterFetch) OnAfterFetch();
  return obtained > 0;
}

void TMySQLRecordSet::SetIndexFieldNames(const std::string& names) {
  // While active, a missing data_ shows that the rows cannot be sorted; while closed, the option
  // tells what the next opening will be.
  if (!names.empty() && (isActive_ ? !data_ : Options.UniDirectional)) RefuseSorting();
  if (data_) SortItems(names);
  // Stored last, so a sorting that fails leaves the former names in place.
  indexFieldNames_ = names;
}

void TMySQLRecordSet::SortItems(std::string_view names) {
  if (smartFetch_)
    for (const TSortColumn& column : ParseIndexFieldNames(names, data_->Fields()))
      if (!data_->Fields()[column.Field].IsKey)
        throw ESmartFetchError("Only keys and prefetched fields can be sorted by");
  data_->Options().DefaultSortType = connection_.Settings().DefaultSortType;
  data_->SetIndexFieldNames(names);
}

bool TMySQLRecordSet::LoadRowset(size_t recordNo, size_t rows) {
  if (!smartFetch_ && !(data_ && updater_)) return true;
  std::vector<TItem> items;
  while (items.size() < rows && data_->ItemAt(recordNo) != 0) items.push_back(data_->ItemAt(recordNo++));
  for (const TItem item : items) CompleteRecord(item);
  if (!smartFetch_) return true;
  smartFetch_->SetRowset(items);
  const size_t count = RecordCount();
  // The first call asks for at least the whole rowset, so later items are often loaded by then and
  // return at once. The result is false when the row count changed on the way, and the record
  // numbers may no longer fit.
  for (const TItem item : items) CheckFetched(item, std::max(rows, FetchRows));
  return RecordCount() == count;
}

void TMySQLRecordSet::CheckFetched(TItem item, size_t rows) {
  if (!HoldsKeysOnly(*data_, item)) return;
  // Each request to connect is paired with one to disconnect, whether the fetch succeeds or
  // throws.
  if (OnConnectRequest) OnConnectRequest();
  try {
    ExecFetch([&] { FetchDataByKey(item, rows); });
  } catch (...) {
    if (OnDisconnectRequest) OnDisconnectRequest();
    throw;
  }
  if (OnDisconnectRequest) OnDisconnectRequest();
}

void TMySQLRecordSet::FetchDataByKey(TItem item, size_t rows) {
  // Unqualified names would now be looked up in another database than at opening, so the fetch is
  // refused rather than filled with rows of other tables.
  const std::string database = connection_.DatabaseAt(database_);
  if (!database.empty() && database != connection_.Database() && MayUseCurrentDatabase(Query()))
    throw ESmartFetchError("The cursor reads its rows only while the current database is " + database);
  // The values gathered for the last row may be about to change, so ValuesOf has to build them
  // anew.
  valuesItem_ = 0;
  connection_.StartTransaction();
  // Keys whose rows no longer exist come back here: they are either removed from the set or kept
  // and marked as deleted.
  for (const TItem vanished : smartFetch_->FetchItemData(sideCommand_, *data_, item, rows)) {
    if (smartFetch_->Options().LiveBlockOnSmartFetch)
      RemoveRecord(vanished);
    else
      data_->SetUpdateStatus(vanished, isDeleted);
  }
}

TWireValue TMySQLRecordSet::GetField(TItem item, size_t field) {
  // A prefetched field is answered from the keys-only row, which spares a trip to the server.
  if (smartFetch_ && smartFetch_->IsFieldPrefetched(field) && HoldsKeysOnly(*data_, item))
    return data_->GetField(item, field);
  const TRowValues row = GetRecord(item);
  if (row.empty()) throw ESmartFetchError("Record is not found");
  return row[field];
}

std::optional<std::string> TMySQLRecordSet::GetFieldData(TItem item, size_t field) {
  const TMySQLFieldDesc& desc = fields_.at(field);
  const TWireValue value = GetField(item, field);
  if (value.IsNull()) return std::nullopt;
  return connection_.Settings().ConvertEOL ? ConvertEOL(desc, value.Text()) : std::string(value.Text());
}

TRowValues TMySQLRecordSet::FindRecord(TItem item) {
  if (smartFetch_) {
    CheckFetched(item, FetchRows);
    if (!data_->IsLoaded(item)) return {};
  }
  if (data_) return ValuesOf(item, data_->GetRecord(item));
  // For an item before the kept ones the difference wraps to a huge number and fails the test:
  // with firstKept_ 10, item 9 gives no record.
  return ValuesOf(item, item - firstKept_ < kept_.size() ? &kept_[item - firstKept_] : nullptr);
}

TRowValues TMySQLRecordSet::ValuesOf(TItem item, const TRecord* record) {
  if (!record || !*record) return {};
  // Repeated reads of one row reuse values_. Code that changes a row has to set valuesItem_ to 0,
  // unless the data is shared, when they are rebuilt each time.
  if (item != valuesItem_ || isDataShared_) {
    values_.resize(fields_.size());
    for (size_t i = 0; i < values_.size(); ++i) values_[i] = (*record)[i];
    valuesItem_ = item;
  }
  return values_;
}

size_t TMySQLRecordSet::RecordNoOf(TItem item) {
  // Without a row store an item serves as its own record number, as long as its row can still be
  // had.
  if (!data_) return GetRecord(item).empty() ? 0 : item;
  return data_->RecordNoOf(item);
}

}  // namespace rynx
