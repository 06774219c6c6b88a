// Message digests. One object serves any number of messages, one after the other.
#pragma once

#include <array>

#include "Base/Bytes.h"
#include "Base/Secret.h"

namespace kelvorn {

class THashAlgorithm {
 public:
  virtual ~THashAlgorithm() = default;

  size_t HashSize() const { return hashSize_; }
  size_t BlockSize() const { return blockSize_; }

  // Begins a message; what was fed before is forgotten.
  virtual void Initialize() = 0;
  virtual void UpdateHash(TByteView data) = 0;

  // Ends the message and begins the next one. The digest needs room for HashSize() bytes.
  void FinishHash(uint8_t* digest);
  TBytes FinishHash();

  TBytes ComputeHash(TByteView message);
  // The digest of the last message that was ended; empty before the first.
  TByteView Hash() const { return {lastDigest_.data(), lastDigestSize_}; }

  // The same steps under the names that ciphers have for theirs.
  void TransformBlock(TByteView data) { UpdateHash(data); }
  // Also passes the data on to `output`, and answers their size.
  size_t TransformBlock(TByteView data, std::span<uint8_t> output);
  TBytes TransformFinalBlock(TByteView data) { return ComputeHash(data); }

 protected:
  THashAlgorithm(size_t hashSize, size_t blockSize) : hashSize_(hashSize), blockSize_(blockSize) {}

  // Answers the size of the digest.
  virtual size_t Finish(uint8_t* digest) = 0;

 private:
  TByteView EndMessage();

  size_t hashSize_, blockSize_;
  TSecret<std::array<uint8_t, 64>> lastDigest_{};
  size_t lastDigestSize_ = 0;
};
using IHashTransform = THashAlgorithm;

// The digest of all parts as one message, without a heap allocation: Digest<THash_SHA1>(nonce, password).
template <class THash, class... TParts>
std::array<uint8_t, THash::kHashSize> Digest(const TParts&... parts) {
  THash hash;
  (hash.UpdateHash(parts), ...);
  std::array<uint8_t, THash::kHashSize> digest;
  hash.FinishHash(digest.data());
  return digest;
}

// Cuts a message into the blocks that a hash function works on. The last block, whole or not, waits in the buffer
// for Finish, because some functions treat it in their own way.
class TBlockHash : public THashAlgorithm {
 public:
  void Initialize() override;
  void UpdateHash(TByteView data) override;

 protected:
  using THashAlgorithm::THashAlgorithm;

  virtual void Compress(const uint8_t* blocks, size_t count) = 0;

  uint64_t messageSize_ = 0;
  size_t buffered_ = 0;
  TSecret<std::array<uint8_t, 128>> buffer_;  // may hold a password
};

// What MD4 and its successors share: blocks of sixteen words, the message's length at its end, and a digest that is
// the start of the state. They differ in the start values, the byte order and the compression.
template <class TWord, size_t kSize>
class TWordHash : public TBlockHash {
 public:
  static constexpr size_t kHashSize = kSize;

  void Initialize() final {
    TBlockHash::Initialize();
    state_ = start_;
  }

 protected:
  using TState = std::array<TWord, 8>;
  using TCompress = void (*)(TState& state, const uint8_t* block);

  TWordHash(const TState& start, std::endian order, TCompress compress)
      : TBlockHash(kSize, 16 * sizeof(TWord)), start_(start), order_(order), compress_(compress), state_(start) {}

 private:
  void Compress(const uint8_t* blocks, size_t count) final {
    for (; count > 0; --count, blocks += BlockSize()) compress_(state_, blocks);
  }

  size_t Finish(uint8_t* digest) final {
    constexpr size_t kLengthSize = 2 * sizeof(TWord);
    uint8_t tail[16 * sizeof(TWord) + kLengthSize] = {0x80};
    const size_t padding = BlockSize() - (messageSize_ + kLengthSize) % BlockSize();
    const uint64_t bits = messageSize_ * 8;
    if (order_ == std::endian::big)
      StoreBigEndian<uint64_t>(tail + padding + kLengthSize - sizeof bits, bits);
    else
      Store<uint64_t>(tail + padding, bits);
    UpdateHash({tail, padding + kLengthSize});
    compress_(state_, buffer_.data());

    if (order_ == std::endian::big)
      for (TWord& word : state_) word = SwapBytes(word);
    std::memcpy(digest, state_.data(), kSize);
    return kSize;
  }

  const TState& start_;
  std::endian order_;
  TCompress compress_;
  TState state_;
};

struct THash_MD4 final : TWordHash<uint32_t, 16> {
  THash_MD4();
};
struct THash_MD5 final : TWordHash<uint32_t, 16> {
  THash_MD5();
};
struct THash_SHA1 final : TWordHash<uint32_t, 20> {
  THash_SHA1();
};
struct THash_SHA2_224 final : TWordHash<uint32_t, 28> {
  THash_SHA2_224();
};
struct THash_SHA2_256 final : TWordHash<uint32_t, 32> {
  THash_SHA2_256();
};
struct THash_SHA2_384 final : TWordHash<uint64_t, 48> {
  THash_SHA2_384();
};
struct THash_SHA2_512 final : TWordHash<uint64_t, 64> {
  THash_SHA2_512();
};
// SHA-512 with start values of its own, cut to 32 bytes; HTTP calls it SHA-512-256.
struct THash_SHA2_512_256 final : TWordHash<uint64_t, 32> {
  THash_SHA2_512_256();
};

class THash_MD2 final : public TBlockHash {
 public:
  static constexpr size_t kHashSize = 16;

  THash_MD2();
  void Initialize() override;

 private:
  void Compress(const uint8_t* blocks, size_t count) override;
  size_t Finish(uint8_t* digest) override;

  std::array<uint8_t, 16> state_, checksum_;
};

class THash_Blake2b final : public TBlockHash {
 public:
  static constexpr size_t kHashSize = 64;

  THash_Blake2b();
  void Initialize() override;

  // Begins a message whose digest, and those after it, have 1 to 64 bytes. HashSize() stays the largest size.
  void InitSize(size_t hashSize);
  // Makes the message that has just begun a keyed one. Keys have at most 64 bytes and serve a single message.
  void SetKey(TByteView key);

 private:
  void Compress(const uint8_t* blocks, size_t count) override;
  size_t Finish(uint8_t* digest) override;
  void Mix(const uint8_t* block, size_t used, bool last);

  std::array<uint64_t, 8> state_;
  size_t digestSize_ = kHashSize;
  uint64_t mixed_ = 0;  // bytes of the message that are in the state
};

}  // namespace kelvorn
