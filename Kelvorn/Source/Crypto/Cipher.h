// Symmetric encryption: what all ciphers share, above all the modes of operation. The ciphers are in Ciphers.h.
#pragma once

#include <array>
#include <span>

#include "Base/Bytes.h"
#include "Base/Secret.h"
#include "Crypto/Authenticators.h"

namespace kelvorn {

// cmGCM stands for the cipher's own way of encrypting and authenticating in one.
enum class TCipherMode : uint8_t { cmECB, cmCBC, cmCTR, cmGCM };
using enum TCipherMode;

// Not opened like the other enumerations: the paddings of RSA have a pmNone too.
enum class TPaddingMode : uint8_t { pmNone, pmPKCS7, pmZeros };

// In bits. With a step of zero, only the smallest size is legal.
struct TKeySizes {
  size_t MinSize, MaxSize, SkipSize;
};

using TAEADTag = std::array<uint8_t, 16>;

class ICryptoTransform;

// Set the mode first, then the key, then the vector: a new key begins with a vector of zeros.
class TSymmetricAlgorithm {
 public:
  virtual ~TSymmetricAlgorithm() = default;

  size_t BlockSize() const { return traits_.BlockSize; }
  const TKeySizes& LegalKeySizes() const { return traits_.KeySizes; }
  bool ValidKeySize(size_t bitLength) const;
  bool Initialized() const { return initialized_; }  // has a key

  TCipherMode Mode() const { return mode_; }
  void SetMode(TCipherMode mode);
  // Only kept, for callers that pad their messages: the cipher never does.
  TPaddingMode Padding() const { return padding_; }
  void SetPadding(TPaddingMode padding) { padding_ = padding; }
  // A key of the wrong size leaves the cipher without one.
  void SetKey(TByteView key);
  // In bytes, of the last key; before the first one, the largest legal size.
  size_t KeySize() const { return keySize_; }
  // A short vector replaces the start of the present one.
  virtual void SetIV(TByteView iv);
  // Also forgets the last tag. The key stays.
  void ClearIV();
  // Set a random key of KeySize() bytes, and a random vector. Whoever decrypts needs them as well.
  TSecretBytes GenerateKey();
  TBytes GenerateIV();

  // Both work in place. In cmCBC and cmCTR the next call continues the message; in cmGCM each call is a message of
  // its own, which needs a new vector. No mode pads: cmECB takes whole blocks only, the others any size.
  void EncodeBuffer(std::span<uint8_t> data);
  void DecodeBuffer(std::span<uint8_t> data);
  // The same into the start of `dest`, which must have room.
  void EncodeBuffer(TByteView source, std::span<uint8_t> dest);
  void DecodeBuffer(TByteView source, std::span<uint8_t> dest);
  // Encrypts a message of its own: in cmCBC, and with RC4 in cmECB, the next call begins where this one did.
  void CodeBuffer(std::span<uint8_t> data);

  // One direction of this cipher, for callers that need not know which.
  ICryptoTransform CreateEncryptor();
  ICryptoTransform CreateDecryptor();
  // What data must be a multiple of in cmECB.
  virtual size_t GetTransformBlockSize() const { return BlockSize(); }

  // For cmGCM: what is authenticated beside the data of each message, the tag of the message encrypted last, and the
  // tag expected of the next one to be decrypted. A message with another tag stays as it is and fails.
  void SetAAD(TByteView data) { aad_.assign(data.begin(), data.end()); }
  const TBytes& AAD() const { return aad_; }
  const TAEADTag& AEADTag() const;
  void SetReceivedTag(TByteView tag) { receivedTag_.assign(tag.begin(), tag.end()); }

 protected:
  struct TTraits {
    const char* ClassName;
    size_t BlockSize;
    TKeySizes KeySizes;
  };
  static constexpr size_t kMaxBlockSize = 64;
  using TBlock = TSecret<std::array<uint8_t, kMaxBlockSize>>;

  explicit TSymmetricAlgorithm(const TTraits& traits) : traits_(traits), keySize_(traits.KeySizes.MaxSize / 8) {}

  virtual void InitKey(TByteView key) = 0;
  // Wipes what InitKey has made.
  virtual void ClearState() = 0;
  // One block in place.
  virtual void EncodeBlock(uint8_t* block) = 0;
  virtual void DecodeBlock(uint8_t* block) = 0;
  // The data of cmECB.
  virtual void EncodeBlocks(std::span<uint8_t> data);
  virtual void DecodeBlocks(std::span<uint8_t> data);
  // The next block of what cmCTR and cmGCM add to the data: the vector, encrypted and then counted up.
  virtual void NextKeystream(uint8_t* block);
  virtual void ResetFeedback() { feedback_ = vector_; }

  // Before each message of cmGCM.
  virtual void StartAEAD() {}
  // The standard GCM suits every cipher with blocks of 16 bytes.
  virtual bool HasAEAD() const { return BlockSize() == 16; }
  // The tag of a message, given the keystream's first block, which is not used for the data.
  virtual TAEADTag Authenticate(const uint8_t* firstBlock, TByteView aad, TByteView encrypted);

  void CheckKey() const;

  TBlock vector_{};
  bool initialized_ = false;

 private:
  void CheckWholeBlocks(TByteView data) const;
  void EncodeChained(std::span<uint8_t> data);
  void DecodeChained(std::span<uint8_t> data);
  void CodeChainedTail(std::span<uint8_t> tail);
  void AddKeystream(std::span<uint8_t> data);
  void EncodeAuthenticated(std::span<uint8_t> data);
  void DecodeAuthenticated(std::span<uint8_t> data);
  void SetGCMCounter(TByteView iv);
  TGHash StartGHash();

  TTraits traits_;
  size_t keySize_;
  TCipherMode mode_ = cmCBC;
  TPaddingMode padding_ = TPaddingMode::pmNone;
  TBlock feedback_{};  // the block that cmCBC adds to the next one
  TAEADTag tag_{};
  TBytes aad_, receivedTag_;
};

// Works with the state of its cipher, which must outlive it.
class ICryptoTransform {
 public:
  void TransformBlock(std::span<uint8_t> data) { (cipher_->*transform_)(data); }
  // Into the start of `output`. Answers the size of the data.
  size_t TransformBlock(TByteView data, std::span<uint8_t> output);
  // Nothing is padded or held back, so the last block is one like the others.
  void TransformFinalBlock(std::span<uint8_t> data) { TransformBlock(data); }
  void SetIV(TByteView iv) { cipher_->SetIV(iv); }
  size_t GetTransformBlockSize() const { return cipher_->GetTransformBlockSize(); }

 private:
  friend class TSymmetricAlgorithm;
  using TTransformBlockMethod = void (TSymmetricAlgorithm::*)(std::span<uint8_t>);

  ICryptoTransform(TSymmetricAlgorithm* cipher, TTransformBlockMethod transform)
      : cipher_(cipher), transform_(transform) {}

  TSymmetricAlgorithm* cipher_;
  TTransformBlockMethod transform_;
};

}  // namespace kelvorn
