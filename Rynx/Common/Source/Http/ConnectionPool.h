// Idle connections to web servers, kept for the next request.
#pragma once

#include <array>
#include <condition_variable>
#include <deque>
#include <mutex>

#include "Async/Timer.h"
#include "Http/SecureConnection.h"

namespace rynx {

struct TKvPoolTiming {
  std::chrono::milliseconds WaitForPlace{30'000};
  std::chrono::milliseconds ValidateInterval{30'000};
  std::function<std::chrono::steady_clock::time_point()> Now = std::chrono::steady_clock::now;
};

// The connections of one set of parameters. Any thread may use it. It lives in a shared_ptr, and as long as one of
// its connections is out.
class TKvConnectionPool : public std::enable_shared_from_this<TKvConnectionPool> {
 public:
  explicit TKvConnectionPool(TKvSecureConnectionParameters parameters, TKvPoolTiming timing = {})
      : parameters_(std::move(parameters)), timing_(std::move(timing)) {}

  const TKvSecureConnectionParameters& ConnectionParameters() const { return parameters_; }
  int PooledConnectionsCount() const;
  int TotalConnectionsCount() const;

  // The connection that has been idle longest, or a new one that is not connected yet. Waits while MaxPoolSize of
  // them are out. It comes back when its last holder lets go, and is kept if TryReturnToPool was called.
  std::shared_ptr<TKvSecureConnection> GetConnection();
  // Every connection is examined before it is used again.
  void Invalidate() { ++invalidateVersion_; }
  // Drops the idle connections that are dead, too old or unused for eight passes, and an eighth of those beyond
  // MinPoolSize.
  void Validate();

 private:
  friend TKvSecureConnection;
  using TOwned = std::unique_ptr<TKvSecureConnection>;
  struct TIdle {
    TOwned Connection;
    uint64_t Version;  // of its return
  };

  TOwned TakePlace();
  void GivePlaceBack(TOwned toKeep = nullptr);
  void PutConnection(TOwned connection);
  bool CheckLifeTime(const TKvSecureConnection& connection) const;
  bool IsSuspect(const TKvSecureConnection& connection) const { return connection.poolVersion_ < invalidateVersion_; }
  bool CheckConnection(TKvSecureConnection& connection) const;

  const TKvSecureConnectionParameters parameters_;
  const TKvPoolTiming timing_;
  std::atomic<uint64_t> invalidateVersion_ = 0;

  mutable std::mutex lock_;
  std::condition_variable placeIsFree_;
  std::deque<TIdle> idle_;  // oldest first
  int taken_ = 0;
  uint64_t version_ = 0;                  // counts the returns
  std::array<uint64_t, 8> statistics_{};  // the version at the last passes, newest first
  int doomed_ = 0;                        // the surplus that the last pass has left
};

// A pool for each set of parameters, and the thread that validates them, which starts with the first.
class TKvConnectionPoolManager {
 public:
  // These two mean the manager of the process.
  static std::shared_ptr<TKvSecureConnection> GetConnection(const TKvSecureConnectionParameters& parameters) {
    return Instance().GetPool(parameters)->GetConnection();
  }
  static void Clear() { Instance().ClearPools(); }

  explicit TKvConnectionPoolManager(TKvPoolTiming timing = {}) : timing_(std::move(timing)) {}

  std::shared_ptr<TKvConnectionPool> GetPool(const TKvSecureConnectionParameters& parameters);
  // A pool that has connections out goes with the last of them.
  void ClearPools();

 private:
  static TKvConnectionPoolManager& Instance();
  void ValidatePools();

  const TKvPoolTiming timing_;
  std::mutex lock_;
  std::vector<std::shared_ptr<TKvConnectionPool>> pools_;
  kelvorn::TKvIntervalThread validation_;
};

}  // namespace rynx
