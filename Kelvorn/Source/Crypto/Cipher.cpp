/*
 * Runs symmetric ciphers over messages in four modes, leaving the key schedule and the coding of
 * single blocks to virtual methods of the derived cipher. EncodeBuffer and DecodeBuffer check for
 * a key and branch on the mode; the variants with a destination copy first and then work in place
 * there. What carries over between calls lies in vector_, which the keystream modes count up, and
 * feedback_, which chaining replaces. SetKey clears both, and SetIV acts by the current mode,
 * hence the order of mode, key, vector. In GCM the keystream's first block masks the tag and the
 * later ones cover the data.
 */
#include "Crypto/Cipher.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Crypto/ByteHelpers.h"
#include "Crypto/Random.h"

namespace kelvorn {
namespace {

// The block of sizes that ends a message in GCM.
std::array<uint8_t, 16> BitCounts(uint64_t first, uint64_t second) {
  std::array<uint8_t, 16> block;
  // Sizes come in as bytes and are stored as bits: 20 bytes give 160.
  StoreBigEndian<uint64_t>(&block[0], first * 8);
  StoreBigEndian<uint64_t>(&block[8], second * 8);
  return block;
}

}  // namespace

bool TSymmetricAlgorithm::ValidKeySize(size_t bitLength) const {
  const auto [min, max, step] = traits_.KeySizes;
  // The range tests come first, so where MinSize equals MaxSize a step of zero never reaches the
  // remainder. With {128, 256, 64}, 192 leaves 0 and passes, while 160 leaves 32 and fails.
  return bitLength == min || (bitLength > min && bitLength <= max && (bitLength - min) % step == 0);
}

void TSymmetricAlgorithm::SetMode(TCipherMode mode) {
  if (mode == cmGCM && !HasAEAD())
    throw Exception("GCM supports only symmetric block ciphers whose block size is 128 bits");
  mode_ = mode;
}

void TSymmetricAlgorithm::SetKey(TByteView key) {
  // Cleared before anything can throw, so that after a rejected key CheckKey fails instead of
  // letting the old one pass.
  initialized_ = false;
  ClearState();
  ClearIV();
  if (!ValidKeySize(key.size() * 8))
    throw Exception(Format("Length from Encryption key is invalid.\r\nKeysize for %s must be %d-%d bytes",
                           traits_.ClassName, traits_.KeySizes.MinSize / 8, traits_.KeySizes.MaxSize / 8));
  InitKey(key);
  keySize_ = key.size();
  initialized_ = true;
}

TSecretBytes TSymmetricAlgorithm::GenerateKey() {
  TSecretBytes key(keySize_);
  TKvRandom::Random(key);
  SetKey(key);
  return key;
}

void TSymmetricAlgorithm::SetIV(TByteView iv) {
  if (iv.empty() || iv.size() > BlockSize()) throw Exception("Invalid Initialization Vector");
  if (mode_ == cmGCM) {
    SetGCMCounter(iv);
    return;
  }
  // In cmCTR the bytes beyond a short vector keep the counter where earlier calls left it.
  std::copy(iv.begin(), iv.end(), vector_.begin());
  feedback_ = vector_;
}

void TSymmetricAlgorithm::ClearIV() {
  vector_ = feedback_ = {};
  tag_ = {};
}

TBytes TSymmetricAlgorithm::GenerateIV() {
  TBytes iv = TKvRandom::Random(BlockSize());
  SetIV(iv);
  return iv;
}

const TAEADTag& TSymmetricAlgorithm::AEADTag() const {
  if (mode_ != cmGCM) throw Exception("GCM mode must be used");
  return tag_;
}

void TSymmetricAlgorithm::EncodeBuffer(std::span<uint8_t> data) {
  CheckKey();
  switch (mode_) {
    case cmECB:
      return EncodeBlocks(data);
    case cmCBC:
      return EncodeChained(data);
    case cmCTR:
      return AddKeystream(data);
    case cmGCM:
      return EncodeAuthenticated(data);
  }
}

void TSymmetricAlgorithm::DecodeBuffer(std::span<uint8_t> data) {
  CheckKey();
  switch (mode_) {
    case cmECB:
      return DecodeBlocks(data);
    case cmCBC:
      return DecodeChained(data);
    case cmCTR:
      return AddKeystream(data);
    case cmGCM:
      return DecodeAuthenticated(data);
  }
}

void TSymmetricAlgorithm::EncodeBuffer(TByteView source, std::span<uint8_t> dest) {
  EncodeBuffer(CopyBlock(source, dest));
}

void TSymmetricAlgorithm::DecodeBuffer(TByteView source, std::span<uint8_t> dest) {
  DecodeBuffer(CopyBlock(source, dest));
}

size_t ICryptoTransform::TransformBlock(TByteView data, std::span<uint8_t> output) {
  TransformBlock(CopyBlock(data, output));
  return data.size();
}

ICryptoTransform TSymmetricAlgorithm::CreateEncryptor() {
  return {this, &TSymmetricAlgorithm::EncodeBuffer};
}

ICryptoTransform TSymmetricAlgorithm::CreateDecryptor() {
  return {this, &TSymmetricAlgorithm::DecodeBuffer};
}

void TSymmetricAlgorithm::CodeBuffer(std::span<uint8_t> data) {
  EncodeBuffer(data);
  ResetFeedback();
}

void TSymmetricAlgorithm::EncodeBlocks(std::span<uint8_t> data) {
  CheckWholeBlocks(data);
  for (size_t i = 0; i < data.size(); i += BlockSize()) EncodeBlock(&data[i]);
}

void TSymmetricAlgorithm::DecodeBlocks(std::span<uint8_t> data) {
  CheckWholeBlocks(data);
  for (size_t i = 0; i < data.size(); i += BlockSize()) DecodeBlock(&data[i]);
}

void TSymmetricAlgorithm::EncodeChained(std::span<uint8_t> data) {
  for (; data.size() >= BlockSize(); data = data.subspan(BlockSize())) {
    XorBlock(data.data(), feedback_.data(), BlockSize());
    EncodeBlock(data.data());
    std::copy_n(data.data(), BlockSize(), feedback_.data());
  }
  CodeChainedTail(data);
}

void TSymmetricAlgorithm::DecodeChained(std::span<uint8_t> data) {
  for (; data.size() >= BlockSize(); data = data.subspan(BlockSize())) {
    // Decoding overwrites the block in place, but the next one needs its encrypted form as
    // feedback.
    uint8_t encrypted[kMaxBlockSize];
    std::copy_n(data.data(), BlockSize(), encrypted);
    DecodeBlock(data.data());
    XorBlock(data.data(), feedback_.data(), BlockSize());
    std::copy_n(encrypted, BlockSize(), feedback_.data());
  }
  CodeChainedTail(data);
}

// What follows the last whole block is added to the encrypted feedback, in both directions.
void TSymmetricAlgorithm::CodeChainedTail(std::span<uint8_t> tail) {
  if (tail.empty()) return;
  TBlock block = feedback_;
  // Encrypts when decoding too, since adding the same block twice restores the data.
  EncodeBlock(block.data());
  XorBlock(tail.data(), block.data(), tail.size());
  // The new feedback depends on the old one alone, not on the tail, so encoder and decoder stay in
  // step.
  XorBlock(feedback_.data(), block.data(), BlockSize());
}

// What is left of the last block of keystream is dropped: the next call starts with a new block.
void TSymmetricAlgorithm::AddKeystream(std::span<uint8_t> data) {
  TBlock block;
  while (!data.empty()) {
    NextKeystream(block.data());
    // With blocks of 16 bytes, 20 bytes of data take two blocks and drop 12 bytes of the second. A
    // message split between calls therefore matches a single call only if the earlier parts are
    // whole blocks.
    const size_t count = std::min(data.size(), BlockSize());
    XorBlock(data.data(), block.data(), count);
    data = data.subspan(count);
  }
}

void TSymmetricAlgorithm::NextKeystream(uint8_t* block) {
  std::copy_n(vector_.data(), BlockSize(), block);
  EncodeBlock(block);
  // The counter is the whole vector, but only four bytes of it in GCM.
  const size_t end = mode_ == cmGCM ? BlockSize() - 4 : 0;
  // Counts up from the last byte and carries while a byte wraps to zero: 00 ff becomes 01 00. In
  // GCM with 16-byte blocks the carry stops at byte 12, so ff ff ff ff turns to zeros and the
  // bytes before it stay.
  for (size_t i = BlockSize(); i > end && ++vector_[i - 1] == 0;) --i;
}

void TSymmetricAlgorithm::EncodeAuthenticated(std::span<uint8_t> data) {
  StartAEAD();
  TBlock first;
  NextKeystream(first.data());
  AddKeystream(data);
  // The tag covers the encrypted bytes, so this has to follow AddKeystream.
  tag_ = Authenticate(first.data(), aad_, data);
}

void TSymmetricAlgorithm::DecodeAuthenticated(std::span<uint8_t> data) {
  StartAEAD();
  TBlock first;
  NextKeystream(first.data());
  // By now the vector has been counted up once, so another try after a mismatch needs SetIV first.
  if (!EqualInConstantTime(Authenticate(first.data(), aad_, data), receivedTag_)) throw EKvError(seInvalidEncData);
  AddKeystream(data);
}

TAEADTag TSymmetricAlgorithm::Authenticate(const uint8_t* firstBlock, TByteView aad, TByteView encrypted) {
  TGHash hash = StartGHash();
  hash.Update(aad);
  hash.Update(encrypted);
  hash.Update(BitCounts(aad.size(), encrypted.size()));
  TAEADTag tag;
  hash.GetValue(tag.data());
  XorBlock(tag.data(), firstBlock, tag.size());
  return tag;
}

// Vectors of 12 bytes leave the rest of the block to the counter; others are hashed to a block.
void TSymmetricAlgorithm::SetGCMCounter(TByteView iv) {
  if (iv.size() == 12) {
    std::copy(iv.begin(), iv.end(), vector_.begin());
    StoreBigEndian<uint32_t>(&vector_[12], 1);
  } else {
    TGHash hash = StartGHash();
    hash.Update(iv);
    // The size goes into the second half, the first being zero: a vector of 8 bytes gives 0 and
    // 64.
    hash.Update(BitCounts(0, iv.size()));
    hash.GetValue(vector_.data());
  }
}

TGHash TSymmetricAlgorithm::StartGHash() {
  // SetIV can lead here without passing through EncodeBuffer or DecodeBuffer, so the key is
  // checked here as well.
  CheckKey();
  TBlock zeros{};
  EncodeBlock(zeros.data());
  return TGHash(zeros.data());
}

void TSymmetricAlgorithm::CheckKey() const {
  if (!initialized_) throw Exception(Format("%s is not initialized. Set Key first", traits_.ClassName));
}

void TSymmetricAlgorithm::CheckWholeBlocks(TByteView data) const {
  if (data.size() % BlockSize() != 0) throw EKvError(seInvalidInputArgs);
}

}  // namespace kelvorn
