/*
 * Hashes the object's secret with the seed into a key, then that key with a block counter into
 * output; without a key, the system's generator answers. One mutex guards key and counter.
 */
#include "Crypto/SeededRandom.h"

#include <algorithm>
#include <istream>

#include "Base/Streams.h"
#include "Crypto/Hash.h"

namespace kelvorn {

void TKvRandomLFSR::Randomize(TByteView seed) {
  const std::lock_guard lock(mutex_);
  key_ = TKey{Digest<THash_SHA2_256>(secret_, seed)};
  blocks_ = 0;
}

void TKvRandomLFSR::Randomize(std::istream& seed) {
  // Comes first, because seekg fails on a stream whose fail bit is set.
  seed.clear();
  seed.seekg(0);
  TSecretBytes bytes;
  TKey room;
  do {
    std::ranges::copy(ReadBlock(seed, room), std::back_inserter(bytes));
  } while (seed);
  Randomize(bytes);
}

void TKvRandomLFSR::Randomize() {
  const std::lock_guard lock(mutex_);
  key_.reset();
}

void TKvRandomLFSR::Random(std::span<uint8_t> buffer) {
  const std::lock_guard lock(mutex_);
  if (!key_) return TKvRandom::Random(buffer);
  while (!buffer.empty()) {
    // A block's unused tail is dropped: 40 bytes use up two blocks.
    const TKey block{Digest<THash_SHA2_256>(*key_, std::bit_cast<std::array<uint8_t, 8>>(blocks_++))};
    const size_t count = std::min(buffer.size(), block.size());
    std::copy_n(block.begin(), count, buffer.begin());
    buffer = buffer.subspan(count);
  }
}

}  // namespace kelvorn
