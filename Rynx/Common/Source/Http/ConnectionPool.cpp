/*
 * Lends out connections, takes them back and thins out the idle ones. GetConnection first takes a
 * place, which counts against MaxPoolSize, and then reuses an idle connection or makes one; the
 * deleter of the shared pointer brings it back through PutConnection. One lock guards the idle
 * list and the counters, while connections are made and examined outside it, except in Validate.
 * The manager keeps one pool for each set of parameters and runs Validate on them by timer.
 */
#include "Http/ConnectionPool.h"

namespace rynx {

int TKvConnectionPool::PooledConnectionsCount() const {
  const std::lock_guard guard(lock_);
  return static_cast<int>(idle_.size());
}

int TKvConnectionPool::TotalConnectionsCount() const {
  const std::lock_guard guard(lock_);
  return taken_ + static_cast<int>(idle_.size());
}

std::shared_ptr<TKvSecureConnection> TKvConnectionPool::GetConnection() {
  TOwned connection = TakePlace();
  try {
    if (!connection || (IsSuspect(*connection) && !CheckConnection(*connection))) {
      connection = std::make_unique<TKvSecureConnection>();
      connection->CreateVio(parameters_);
    }
  } catch (...) {
    // The place was counted before the connection was made. Kept after a failure, it would make
    // the pool smaller for good.
    GivePlaceBack();
    throw;
  }
  connection->pool_ = shared_from_this();
  // An Invalidate while the connection is out raises the pool's number above this one, so
  // PutConnection examines it.
  connection->poolVersion_ = invalidateVersion_;
  connection->isReusable_ = false;
  return {connection.release(), [](TKvSecureConnection* returned) {
            TOwned owned(returned);
            // The reference to the pool is moved out first, because an idle connection that held
            // its own pool would keep both alive forever. The local copy keeps the pool until the
            // connection is back.
            if (const auto pool = std::move(owned->pool_)) pool->PutConnection(std::move(owned));
          }};
}

// With the place comes an idle connection, if there is one.
TKvConnectionPool::TOwned TKvConnectionPool::TakePlace() {
  std::unique_lock guard(lock_);
  if (!placeIsFree_.wait_for(guard, timing_.WaitForPlace, [&] { return taken_ < parameters_.MaxPoolSize; }))
    throw kelvorn::Exception("Maximum connections reached in pool");
  ++taken_;
  // A new connection is made only when none is idle, so those taken and those idle never exceed
  // MaxPoolSize together.
  if (idle_.empty()) return nullptr;
  TOwned connection = std::move(idle_.front().Connection);
  idle_.pop_front();
  return connection;
}

void TKvConnectionPool::GivePlaceBack(TOwned toKeep) {
  const std::lock_guard guard(lock_);
  // Added at the back under the same lock that frees the place, so the list stays in the order of
  // return.
  if (toKeep) idle_.push_back({std::move(toKeep), ++version_});
  --taken_;
  placeIsFree_.notify_one();
}

void TKvConnectionPool::PutConnection(TOwned connection) {
  const bool isWorthKeeping = connection->isReusable_ && connection->IsConnected() && CheckLifeTime(*connection) &&
                              (!IsSuspect(*connection) || CheckConnection(*connection));
  // Closed before its place is free, and outside the lock.
  if (!isWorthKeeping) connection.reset();
  GivePlaceBack(std::move(connection));
}

bool TKvConnectionPool::CheckLifeTime(const TKvSecureConnection& connection) const {
  const auto limit = parameters_.ConnectionLifeTime;
  return limit.count() == 0 || timing_.Now() - connection.ConnectionTime() <= limit;
}

// A server has nothing to say on an idle connection: what can be read there is its end.
bool TKvConnectionPool::CheckConnection(TKvSecureConnection& connection) const {
  // Stamped before the check: an Invalidate that comes during Validate's check leaves the
  // connection suspect.
  connection.poolVersion_ = invalidateVersion_;
  return connection.CheckIsConnected() && !connection.WaitForData(0);
}

void TKvConnectionPool::Validate() {
  std::vector<TOwned> dropped;  // closed when the lock is free again
  const std::lock_guard guard(lock_);
  // Both are read before the shift overwrites them. What was returned up to longAgo has been idle
  // for eight passes; the zeros at the start match nothing, since versions begin at 1.
  const uint64_t atLastPass = statistics_.front();
  const uint64_t longAgo = statistics_.back();
  std::shift_right(statistics_.begin(), statistics_.end(), 1);
  statistics_.front() = version_;
  // A surplus of 10 lets (10 + 6) / 8 = 2 go, one of 1 none, and a negative one is held at 0.
  const int toDrop = std::max((doomed_ + 6) / 8, 0);
  doomed_ = static_cast<int>(idle_.size()) - parameters_.MinPoolSize - toDrop;

  for (auto& [connection, version] : idle_) {
    const bool isFresh = version > atLastPass && !IsSuspect(*connection);
    if (version <= longAgo || !CheckLifeTime(*connection) || !(isFresh || CheckConnection(*connection)))
      dropped.push_back(std::move(connection));
  }
  // Those already dropped above count towards the number, and the oldest go first.
  for (TIdle& entry : idle_)
    if (entry.Connection && std::ssize(dropped) < toDrop) dropped.push_back(std::move(entry.Connection));
  std::erase_if(idle_, [](const TIdle& entry) { return !entry.Connection; });
}

TKvConnectionPoolManager& TKvConnectionPoolManager::Instance() {
  // Never destroyed, so it stays usable while other static objects are torn down at exit.
  static auto* const instance = new TKvConnectionPoolManager;
  return *instance;
}

std::shared_ptr<TKvConnectionPool> TKvConnectionPoolManager::GetPool(
    const TKvSecureConnectionParameters& parameters) {
  const std::lock_guard guard(lock_);
  for (const auto& pool : pools_)
    if (pool->ConnectionParameters().Equals(parameters)) return pool;
  if (!validation_.OnTimer()) {
    validation_.SetInterval(static_cast<uint32_t>(timing_.ValidateInterval.count()));
    validation_.SetOnTimer([this] { ValidatePools(); });
  }
  return pools_.emplace_back(std::make_shared<TKvConnectionPool>(parameters, timing_));
}

void TKvConnectionPoolManager::ClearPools() {
  const std::lock_guard guard(lock_);
  pools_.clear();
}

void TKvConnectionPoolManager::ValidatePools() {
  const std::lock_guard guard(lock_);
  for (const auto& pool : pools_) pool->Validate();
  // A count of 1 means that only this list holds the pool, and under the lock GetPool cannot hand
  // it out meanwhile.
  std::erase_if(pools_, [](const auto& pool) { return pool.use_count() == 1 && pool->TotalConnectionsCount() == 0; });
}

}  // namespace rynx
