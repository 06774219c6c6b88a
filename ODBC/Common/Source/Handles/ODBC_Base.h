// What every ODBC handle is: an object in the tree of handles with diagnostic records of its own.
#pragma once

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <unordered_map>

#include "Base/Process.h"
#include "Handles/ODBC_Diagnostics.h"

namespace odbc {

// Who is inside the functions of a handle: one thread at work, for which this is a mutex, and cancels beside it. It
// leaves after them, so that a cancel ends the call that it has met and never a later one.
class TPresence {
 public:
  // Waits for the thread at work; `checkPatience` may end that by an exception. False when the handle is freed.
  bool Enter(const std::function<void()>& checkPatience = {});
  void unlock();
  // Turns away who waits, now and later. Comes back when nobody is inside any more.
  void Close();

  // A cancel never waits. Where nobody is at work it has the lock. It comes too late for a thread that is leaving,
  // and must not touch the handle then.
  enum TCancelPlace { cpTooLate, cpBesideWork, cpAlone };
  TCancelPlace EnterToCancel();
  void Leave(TCancelPlace place);
  // Whether one has met the thread at work.
  bool IsCancelled() const { return present_ & kIsCancelled; }

 private:
  static constexpr int kIsLeaving = 1 << 30;
  static constexpr int kIsClosed = 1 << 29;
  static constexpr int kIsCancelled = 1 << 28;
  static constexpr int kCount = kIsCancelled - 1;

  std::atomic<int> present_ = 0;  // how many, and the flags
  std::atomic<int> waiting_ = 0;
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

  // The same for who frees it: of several threads that want to, one gets it. From then on nobody finds the handle,
  // and nobody is inside or waits to be.
  template <class THandle>
  static THandle* Retire(SQLHANDLE handle) {
    const auto object = static_cast<THandle*>(Unregister(handle, THandle::kHandleType));
    if (object && !object->IsInherited()) object->presence_.Close();
    return object;
  }

  SQLHANDLE Handle() { return this; }
  SQLSMALLINT HandleType() const { return type_; }
  TODBCObject* Parent() const { return parent_; }
  TDiagnostics& Diagnostics() { return diagnostics_; }

  // One thread at a time is inside the functions of a handle. Who has to be inside several enters them in this order,
  // or two threads could wait for each other: the environment, a connection, statements, explicit descriptors; of two
  // of a kind first the one with the lower address. The implicit descriptors are entered with their statement.
  // The answer is empty when the handle is freed meanwhile, which is not to be touched any more then.
  std::unique_lock<TPresence> Enter(const std::function<void()>& checkPatience = {}) {
    if (!presence_.Enter(checkPatience)) return {};
    return {presence_, std::adopt_lock};
  }
  // The explicit descriptors that a call needs, too. Only statements use any.
  static std::nullptr_t EnterDescriptors() { return nullptr; }
  // Whether this is a forked child, which has none of the threads that were inside.
  bool IsInherited() const { return process_.IsInherited(); }

 protected:
  TODBCObject(SQLSMALLINT type, TODBCObject* parent);

  TPresence& Presence() { return presence_; }

 private:
  friend class TCancelling;

  static TODBCObject* Unregister(SQLHANDLE handle, SQLSMALLINT type);

  const SQLSMALLINT type_;
  bool isRetired_ = false;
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

// The child handles that a handle owns. Several threads may add and free them.
template <class T>
class TChildren {
 public:
  template <class... Args>
  T* Create(Args&&... args) {
    auto child = std::make_unique<T>(std::forward<Args>(args)...);
    T* const handle = child.get();
    const std::lock_guard guard(lock_);
    items_.emplace(handle, std::move(child));
    return handle;
  }

  // For the thread that has retired the child.
  void Free(T* child) {
    const std::lock_guard guard(lock_);
    items_.erase(child);
    isFreed_.notify_all();
  }

  // Closes and frees them all, but for those that other threads are freeing: waits until they are gone.
  void FreeAll(const std::function<void(T&)>& close = [](T&) {}) {
    std::unique_lock guard(lock_);
    while (!items_.empty()) {
      const auto found = std::find_if(items_.begin(), items_.end(), [](const auto& item) {
        return TODBCObject::Retire<T>(item.first->Handle()) || item.first->IsInherited();
      });
      if (found == items_.end()) {
        const kelvorn::TUncancellable uncancellable;
        isFreed_.wait(guard);
      } else {
        const auto freed = items_.extract(found);  // also when the host cancels the thread that closes it
        close(*freed.mapped());
      }
    }
  }

  // Holds the lock, so that no child dies meanwhile.
  template <class TVisit>
  void ForEach(TVisit&& visit) const {
    const std::lock_guard guard(lock_);
    for (const auto& [handle, child] : items_) visit(*child);
  }

 private:
  mutable std::mutex lock_;
  std::condition_variable isFreed_;
  std::unordered_map<T*, std::unique_ptr<T>> items_;
};

}  // namespace odbc
