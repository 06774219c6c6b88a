#include "Handles/ODBC_Base.h"

#include <shared_mutex>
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

}  // namespace

TODBCObject::TODBCObject(SQLSMALLINT type, TODBCObject* parent) : type_(type), parent_(parent) {
  TRegistry& registry = Registry();
  const std::unique_lock guard(registry.Lock);
  registry.Live.insert(this);
}

TODBCObject::~TODBCObject() {
  TRegistry& registry = Registry();
  const std::unique_lock guard(registry.Lock);
  registry.Live.erase(this);
  ++registry.Deaths;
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

}  // namespace odbc
