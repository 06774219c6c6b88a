// What every ODBC handle is: an object in the tree of handles with diagnostic records of its own.
#pragma once

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>
#include <vector>

#include "Base/Process.h"
#include "Handles/ODBC_Diagnostics.h"

namespace odbc {

// Who is inside the functions of a handle: one thread at work, for which this is a mutex, and cancels beside it. It
// leaves after them, so that a cancel ends the call that it has met and never a later one.
class TPresence {
 public:
  void lock();
  void unlock();

  // A cancel never waits. Where nobody is at work it has the lock. It comes too late for a thread that is leaving,
  // and must not touch the handle then.
  enum TCancelPlace { cpTooLate, cpBesideWork, cpAlone };
  TCancelPlace EnterToCancel();
  void Leave(TCancelPlace place);

 private:
  static constexpr int kIsLeaving = 1 << 30;

  std::atomic<int> present_ = 0;  // how many, and the flag for the one at work
};

class TODBCObject {
 public:
  TODBCObject(const TODBCObject&) = delete;
  TODBCObject& operator=(const TODBCObject&) = delete;
  virtual ~TODBCObject();

  // The live object behind a handle value, or nullptr: for values that were never allocated or are freed, and for
  // handles of another type. The usual call, on the same handle as before, takes no lock.
  template <class THandle>
  static THandle* Find(SQLHANDLE handle) {
    return static_cast<THandle*>(Find(handle, THandle::kHandleType));
  }
  static TODBCObject* Find(SQLHANDLE handle, SQLSMALLINT type);

  SQLHANDLE Handle() { return this; }
  SQLSMALLINT HandleType() const { return type_; }
  TODBCObject* Parent() const { return parent_; }
  TDiagnostics& Diagnostics() { return diagnostics_; }

  // One thread at a time is inside the functions of a handle.
  std::unique_lock<TPresence> Enter() { return std::unique_lock(presence_); }

 protected:
  TODBCObject(SQLSMALLINT type, TODBCObject* parent);
  // From now on nobody finds the handle, and nobody is inside.
  void Retire();

 private:
  friend class TCancelling;

  void Unregister();

  const SQLSMALLINT type_;
  TODBCObject* const parent_;
  const kelvorn::TProcessMark process_;
  TPresence presence_;
  TDiagnostics diagnostics_;
};

// The way into a handle for a cancel. The handle is not freed while it is there.
class TCancelling {
 public:
  TCancelling(SQLHANDLE handle, SQLSMALLINT type);
  TCancelling(const TCancelling&) = delete;
  ~TCancelling();

  TODBCObject* Object() const { return object_; }  // nullptr: there is no such handle
  TPresence::TCancelPlace Place() const { return place_; }

 private:
  TODBCObject* object_ = nullptr;
  TPresence::TCancelPlace place_ = TPresence::cpTooLate;
};

// The child handles that a handle owns, in the order of their creation. Several threads may add and free them.
template <class T>
class TChildren {
 public:
  template <class... Args>
  T* Create(Args&&... args) {
    auto child = std::make_unique<T>(std::forward<Args>(args)...);
    const std::lock_guard guard(lock_);
    return items_.emplace_back(std::move(child)).get();
  }

  // The child is destroyed outside the lock.
  void Free(T* child) {
    std::unique_ptr<T> freed;
    {
      const std::lock_guard guard(lock_);
      const auto found =
          std::find_if(items_.begin(), items_.end(), [&](const auto& item) { return item.get() == child; });
      if (found == items_.end()) return;
      freed = std::move(*found);
      items_.erase(found);
    }
  }

  void FreeAll() {
    std::vector<std::unique_ptr<T>> freed;
    const std::lock_guard guard(lock_);
    freed.swap(items_);
  }

  // Holds the lock, so that no child dies meanwhile.
  template <class TVisit>
  void ForEach(TVisit&& visit) const {
    const std::lock_guard guard(lock_);
    for (const auto& item : items_) visit(*item);
  }

 private:
  mutable std::mutex lock_;
  std::vector<std::unique_ptr<T>> items_;
};

}  // namespace odbc
