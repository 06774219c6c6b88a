#include "Handles/ODBC_Base.h"

#include <sys/single_threaded.h>

#include <chrono>
#include <shared_mutex>
#include <thread>
#include <unordered_set>

namespace odbc {
namespace {

// The live handles of the process. Made on first use and never destroyed: threads may still call the driver while
// the process exits.
struct TRegistry {
  std::shared_mutex Lock;
  std::unordered_set<const void*> Live;
  // Raised whenever a handle dies, so that no thread trusts what it remembers of the handles before.
  std::atomic<uint64_t> Deaths = 1;
};

TRegistry& Registry() {
  static TRegistry& registry = *new TRegistry;
  return registry;
}

// The handle that this thread used last, known to be alive as long as no handle died since.
struct TLastHandle {
  const void* Handle = nullptr;
  uint64_t Deaths = 0;
};
thread_local TLastHandle lastHandle;

constexpr std::chrono::milliseconds kMoment(1);

}  // namespace

// Like the system's mutexes, both save the atomic operation in a process with one thread. It would be the dearest
// part of a small call.
bool TPresence::Enter(const std::function<void()>& checkPatience) {
  if (__libc_single_threaded) {
    present_.store(1, std::memory_order_relaxed);
    return true;
  }
  int present = 0;
  if (present_.compare_exchange_strong(present, 1)) return true;
  ++waiting_;
  const struct TWaiting {
    std::atomic<int>& Count;
    ~TWaiting() { --Count; }
  } waiting{waiting_};
  while (!(present & kIsClosed)) {
    if (checkPatience) {
      std::this_thread::sleep_for(kMoment);
      checkPatience();
    } else if (present != 0) {
      present_.wait(present);
    }
    present = 0;
    if (present_.compare_exchange_weak(present, 1)) return true;
  }
  return false;
}

void TPresence::unlock() {
  if (__libc_single_threaded) return present_.store(0, std::memory_order_relaxed);
  if (int alone = 1; present_.compare_exchange_strong(alone, 0)) return present_.notify_one();
  const kelvorn::TUncancellable uncancellable;
  if ((present_.fetch_or(kIsLeaving) & kCount) != 1) {
    // A cancel does not wake whom it keeps waiting, and gets a moment more: behind SQLCancel, the driver manager
    // still writes to the handle that the application may free as soon as we return.
    while ((present_ & kCount) != 1) std::this_thread::sleep_for(kMoment);
    std::this_thread::sleep_for(kMoment);
  }
  present_ &= kIsClosed;
  present_.notify_all();
}

void TPresence::Close() {
  const kelvorn::TUncancellable uncancellable;
  present_ |= kIsClosed;
  present_.notify_all();
  for (int present = present_; present != kIsClosed; present = present_) present_.wait(present);
  while (waiting_ != 0) std::this_thread::yield();
}

TPresence::TCancelPlace TPresence::EnterToCancel() {
  int present = present_;
  do
    if (present & kIsLeaving) return cpTooLate;
  while (!present_.compare_exchange_weak(present, present == 0 ? 1 : (present + 1) | kIsCancelled));
  return present == 0 ? cpAlone : cpBesideWork;
}

void TPresence::Leave(TCancelPlace place) {
  if (place == cpAlone) unlock();
  if (place == cpBesideWork) --present_;
}

TODBCObject::TODBCObject(SQLSMALLINT type, TODBCObject* parent) : type_(type), parent_(parent) {
  TRegistry& registry = Registry();
  const std::unique_lock guard(registry.Lock);
  registry.Live.insert(this);
}

TODBCObject::~TODBCObject() {
  if (!isRetired_) Unregister(this, type_);
}

TODBCObject* TODBCObject::Unregister(SQLHANDLE handle, SQLSMALLINT type) {
  TRegistry& registry = Registry();
  const std::unique_lock guard(registry.Lock);
  const auto object = static_cast<TODBCObject*>(handle);
  if (!registry.Live.contains(handle) || object->type_ != type) return nullptr;
  registry.Live.erase(handle);
  ++registry.Deaths;
  object->isRetired_ = true;
  return object;
}

TODBCObject* TODBCObject::Find(SQLHANDLE handle, SQLSMALLINT type) {
  if (!handle) return nullptr;
  TRegistry& registry = Registry();
  const uint64_t deaths = registry.Deaths.load(std::memory_order_acquire);
  if (lastHandle.Handle != handle || lastHandle.Deaths != deaths) {
    const std::shared_lock guard(registry.Lock);
    if (!registry.Live.contains(handle)) return nullptr;
    lastHandle = {handle, deaths};
  }
  const auto object = static_cast<TODBCObject*>(handle);
  return object->type_ == type ? object : nullptr;
}

TCancelling::TCancelling(SQLHANDLE handle, SQLSMALLINT type) {
  TRegistry& registry = Registry();
  const std::shared_lock guard(registry.Lock);  // Retire takes it before it looks who is inside
  if (!registry.Live.contains(handle)) return;
  auto* const object = static_cast<TODBCObject*>(handle);
  if (object->type_ != type) return;
  object_ = object;
  place_ = object->presence_.EnterToCancel();
}

TCancelling::~TCancelling() {
  if (place_ != TPresence::cpTooLate) object_->presence_.Leave(place_);
}

}  // namespace odbc
