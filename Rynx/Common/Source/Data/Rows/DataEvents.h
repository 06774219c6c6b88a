// Where rows come from, and what their owner is told. Every function may be left out.
#pragma once

#include <functional>

#include "Base/EnumSet.h"
#include "Data/FieldDesc.h"

namespace rynx {

class TMemData;
class TRecordBuffer;

// Names a row for as long as the data are open, wherever it moves. Rows are counted from 1 as they come; a number is
// never given again. 0 is no row.
using TItem = uint64_t;

enum class TItemStatus : uint8_t { isUnmodified, isUpdated, isAppended, isDeleted };
using enum TItemStatus;
using TItemTypes = kelvorn::TEnumSet<TItemStatus>;

enum class TUpdateRecKind : uint8_t { ukUpdate, ukInsert, ukDelete };
using enum TUpdateRecKind;
using TUpdateRecKinds = kelvorn::TEnumSet<TUpdateRecKind>;

// How applying a change ended. urSuspended: it ends as the next one does that is not suspended, and urRetry there
// begins again with the first of them. urNone: it was not tried.
enum class TUpdateRecAction : uint8_t { urFail, urAbort, urSkip, urRetry, urApplied, urNone, urSuspended };
using enum TUpdateRecAction;

struct TRowSource {
  std::function<void()> Prepare = {}, UnPrepare = {}, Open = {}, Close = {};
  // Asked at each opening. Without it the data keep the fields that they have.
  std::function<TFieldDescs()> InitFields = {};
  // Appends the next rows; false when there are no more.
  std::function<bool(TMemData&)> Fetch = {};
  // Loads a row of which only the keys are known, before it is edited, deleted or judged by a filter.
  std::function<void(TMemData&, TItem)> CheckFetched = {};
};

struct TDataEvents {
  // Before a change that is not cached; an error that they raise prevents it.
  std::function<void()> OnAppend, OnUpdate, OnDelete;

  // Brings one cached change to the server; its row is the current one. What it puts into the new values is stored,
  // unless it answers urSkip. The last item is the last of its kind.
  std::function<TUpdateRecAction(TUpdateRecKind kind, TRecordBuffer& newValues, const TRecordBuffer& oldValues,
                                 bool lastItem)>
      OnApplyRecord;
  // When all have been tried; then, with the position restored.
  std::function<void()> AfterApplyUpdates, OnCacheApplied;
  // Before all changes are undone; after each one was.
  std::function<void()> OnCacheCanceled, OnCacheChanged;

  // May add fields to those of the source, before their names are made unique.
  std::function<void(TFieldDescs&)> OnGetCachedFields;
  std::function<void()> OnFieldsChanged;
  // Of a clone: called in place of closing it when its source closes or is destroyed. It must not throw.
  std::function<void()> OnClose;
};

template <class... TArgs>
void Fire(const std::function<void(TArgs...)>& event, std::type_identity_t<TArgs>... args) {
  if (event) event(args...);
}

}  // namespace rynx
