// BLAKE2b (RFC 7693).
#include "Base/Errors.h"
#include "Crypto/Hash.h"

namespace kelvorn {
namespace {

// Those of SHA-512.
constexpr std::array<uint64_t, 8> kStart = {
    0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
    0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179,
};

// Each row lists the message words for one round, two for each of its eight mixes. With twelve
// rounds and ten rows, rounds 10 and 11 use rows 0 and 1 again.
constexpr uint8_t kWordOrder[10][16] = {
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {14, 10, 4, 8, 9, 15, 13, 6, 1, 12, 0, 2, 11, 7, 5, 3},
    {11, 8, 12, 0, 5, 2, 15, 13, 10, 14, 3, 6, 7, 1, 9, 4}, {7, 9, 3, 1, 13, 12, 11, 14, 2, 6, 5, 10, 4, 0, 15, 8},
    {9, 0, 5, 7, 2, 4, 10, 15, 14, 1, 11, 12, 6, 8, 3, 13}, {2, 12, 6, 10, 0, 11, 8, 3, 4, 13, 7, 5, 15, 14, 1, 9},
    {12, 5, 1, 15, 14, 13, 4, 10, 0, 7, 6, 3, 9, 2, 8, 11}, {13, 11, 7, 14, 12, 1, 3, 9, 5, 0, 15, 4, 8, 6, 2, 10},
    {6, 15, 14, 9, 11, 3, 0, 8, 12, 2, 13, 7, 1, 4, 10, 5}, {10, 2, 8, 4, 7, 6, 1, 5, 15, 11, 9, 14, 3, 12, 13, 0},
};

}  // namespace

THash_Blake2b::THash_Blake2b() : TBlockHash(kHashSize, 128) {
  Initialize();
}

void THash_Blake2b::Initialize() {
  TBlockHash::Initialize();
  state_ = kStart;
  // The digest length goes into the state, so a shorter digest is not the beginning of a longer
  // one. For 32 bytes the XORed value is 0x01010020.
  state_[0] ^= 0x01010000 ^ digestSize_;
  mixed_ = 0;
}

// digestSize_ has to be set before Initialize, which mixes it into state_. The restart also drops
// a key set earlier.
void THash_Blake2b::InitSize(size_t hashSize) {
  if (hashSize < 1 || hashSize > kHashSize) throw EKvError(seInvalidInputArgs);
  digestSize_ = hashSize;
  Initialize();
}

// Call this right after Initialize or InitSize, before any data: the key, filled up with zeros,
// has to be the whole first block. A 32-byte key XORs 0x2000 into state_[0] and is followed by 96
// zeros.
void THash_Blake2b::SetKey(TByteView key) {
  if (key.size() > 64) throw EKvError(seInvalidInputArgs);
  if (key.empty()) return;
  state_[0] ^= key.size() << 8;
  UpdateHash(key);
  UpdateHash(TBytes(BlockSize() - key.size()));
}

void THash_Blake2b::Compress(const uint8_t* blocks, size_t count) {
  for (; count > 0; --count, blocks += BlockSize()) Mix(blocks, BlockSize(), false);
}

// The last block is mixed with its own flag and counts only its buffered_ real bytes, not the
// zeros behind them. A message that ends on a block boundary therefore needs its last full block
// still in buffer_ here, not already passed to Compress.
size_t THash_Blake2b::Finish(uint8_t* digest) {
  std::fill(buffer_.begin() + buffered_, buffer_.end(), 0);
  Mix(buffer_.data(), buffered_, true);
  std::memcpy(digest, state_.data(), digestSize_);
  return digestSize_;
}

void THash_Blake2b::Mix(const uint8_t* block, size_t used, bool last) {
  mixed_ += used;
  uint64_t v[16];
  std::copy(state_.begin(), state_.end(), v);
  std::copy(kStart.begin(), kStart.end(), v + 8);
  v[12] ^= mixed_;
  if (last) v[14] = ~v[14];

  for (int round = 0; round < 12; ++round) {
    const uint8_t* word = kWordOrder[round % 10];
    const auto mix = [&](int a, int b, int c, int d) {
      v[a] += v[b] + Load<uint64_t>(block + 8 * *word++);
      v[d] = std::rotr(v[d] ^ v[a], 32);
      v[c] += v[d];
      v[b] = std::rotr(v[b] ^ v[c], 24);
      v[a] += v[b] + Load<uint64_t>(block + 8 * *word++);
      v[d] = std::rotr(v[d] ^ v[a], 16);
      v[c] += v[d];
      v[b] = std::rotr(v[b] ^ v[c], 63);
    };
    for (int i = 0; i < 4; ++i) mix(i, 4 + i, 8 + i, 12 + i);
    // The second half of a round mixes along the diagonals; i = 1 takes v[1], v[6], v[11] and
    // v[12].
    for (int i = 0; i < 4; ++i) mix(i, 4 + (i + 1) % 4, 8 + (i + 2) % 4, 12 + (i + 3) % 4);
  }
  for (int i = 0; i < 8; ++i) state_[i] ^= v[i] ^ v[8 + i];
}

}  // namespace kelvorn
