// Smart fetch: a record set keeps the keys of all its rows, and reads the rest in runs of neighbours when it is
// needed.
#pragma once

#include <functional>

#include "Data/MemData.h"
#include "RecordSet/MyFieldEncryption.h"
#include "RecordSet/MySmartFetchSQL.h"

namespace rynx {

struct TSmartFetchOptions {
  // The runs before are released when one is read, so that their rows are seen anew when their turn comes again; rows
  // that have vanished from the server drop out. Without it they keep their places, empty.
  bool LiveBlockOnSmartFetch = true;
  std::string PrefetchedFields = {};  // that come with the keys: names with ";" between them
  std::string KeyValuesSQL = {};      // reads these in place of the statement that is made from the query
};

// A row holds its keys only, or is loaded. Its status says whether it has vanished, or was changed by the owner: such
// a one stays loaded, for the query might not find it any more. Failures of its own are ESmartFetchError.
class TSmartFetchInfo {
 public:
  // What the source refers to must stay in place, and so must the encryption, which may be null.
  TSmartFetchInfo(const TGeneratorSource& source, const TFieldContext& context, TSmartFetchOptions options,
                  TFieldEncryption* encryption);

  // Reads the keys of so many rows at most; 0: of all.
  TMemData FetchKeys(TMySQLCommand& command, size_t maxRows) const;
  // Whether the field is read without loading its row.
  bool IsFieldPrefetched(size_t field) const;

  // Loads a row that holds its keys only, with others of that kind: those of the rowset, and the next ones up to
  // `rows` in all, unless rows are long. Answers those that did not come.
  std::vector<TItem> FetchItemData(TMySQLCommand& command, TMemData& data, TItem item, size_t rows);
  const TSmartFetchOptions& Options() const { return options_; }
  // These rows are not released.
  void SetRowset(std::vector<TItem> items);

 private:
  // Where the result that the command stands at has each of the kept fields.
  std::vector<size_t> SyncKeyFields(const TMySqlFieldInfos& infos) const;
  void SyncDataFields(const TMySqlFieldInfos& infos) const;
  std::vector<TItem> RunAround(const TMemData& data, TItem item, size_t rows) const;
  std::vector<TItem> FetchDataByKey(TMySQLCommand& command, TMemData& data, std::span<const TItem> run);
  void ReleaseRuns(TMemData& data);
  std::string KeyOf(TRowValues row) const;

  const TGeneratorSource source_;
  const TFieldContext context_;
  const TSmartFetchOptions options_;
  TFieldEncryption* const encryption_;
  const TDataByKeySQL byKey_;
  std::vector<size_t> keptFields_;  // keys and prefetched ones
  std::vector<TItem> loaded_;       // and to be released
  std::vector<TItem> rowset_;       // sorted
  size_t bytesInRow_ = 0;           // of the last run, on average
};

// One that was deleted has no more to load, unless its deletion is only cached.
inline bool HoldsKeysOnly(const TMemData& data, TItem item) {
  return data.GetRecord(item) && !data.IsLoaded(item) &&
         (data.CachedUpdates() || data.GetUpdateStatus(item) != isDeleted);
}

}  // namespace rynx
