// Random bytes that can be had again.
#pragma once

#include <array>
#include <iosfwd>
#include <mutex>
#include <optional>

#include "Base/Secret.h"
#include "Crypto/Random.h"

namespace kelvorn {

// Gives the operating system's bytes until it gets a seed. From then on they follow from the seed and from a secret
// of this object: it repeats them when it gets the same seed again, as does its copy in a forked process, but no
// other generator does. Threads may share it.
class TKvRandomLFSR final : public IKvRandom {
 public:
  TKvRandomLFSR() { TKvRandom::Random(secret_); }

  void Randomize(TByteView seed) override;
  // All of the stream, wherever it stands.
  void Randomize(std::istream& seed);
  // Back to the operating system's bytes.
  void Randomize();

  void Random(std::span<uint8_t> buffer) override;

 private:
  using TKey = TSecret<std::array<uint8_t, 32>>;

  std::mutex mutex_;
  TKey secret_;
  std::optional<TKey> key_;
  uint64_t blocks_ = 0;  // made since the last seed
};

}  // namespace kelvorn
