// The ciphers.
#pragma once

#include "Crypto/Cipher.h"

namespace kelvorn {

// AES (FIPS 197).
class TCipher_Rijndael final : public TSymmetricAlgorithm {
 public:
  TCipher_Rijndael();

 private:
  void InitKey(TByteView key) override;
  void ClearState() override { encodeKeys_ = decodeKeys_ = {}; }
  void EncodeBlock(uint8_t* block) override;
  void DecodeBlock(uint8_t* block) override;

  TSecret<std::array<uint32_t, 60>> encodeKeys_, decodeKeys_;
  int rounds_;
};

// DES (FIPS 46-3).
class TCipher_1DES : public TSymmetricAlgorithm {
 public:
  TCipher_1DES();

 protected:
  using TSymmetricAlgorithm::TSymmetricAlgorithm;

 private:
  void InitKey(TByteView key) override;
  void ClearState() override { keys_ = {}; }
  void EncodeBlock(uint8_t* block) override;
  void DecodeBlock(uint8_t* block) override;

  // Eight groups of six bits for each of the sixteen rounds.
  using TRoundKeys = std::array<std::array<uint8_t, 8>, 16>;
  TSecret<std::array<TRoundKeys, 3>> keys_;
  int passes_;
};

// Triple DES (NIST SP 800-67). A key of 16 bytes uses its first half again as the third.
class TCipher_3DES final : public TCipher_1DES {
 public:
  TCipher_3DES();
};

// Blowfish (Schneier, 1993).
class TCipher_Blowfish : public TSymmetricAlgorithm {
 public:
  TCipher_Blowfish();

 protected:
  TCipher_Blowfish(const char* className, std::endian order);

  void InitKey(TByteView key) override;
  void ClearState() override { state_ = {}; }
  void EncodeBlock(uint8_t* block) override { CryptBlock(block, false); }
  // Mixes the key into the state, which then encrypts itself, together with the salt if there is one.
  void Expand(TByteView key, TByteView salt);

  // The 18 subkeys, then four boxes of 256 words.
  TSecret<std::array<uint32_t, 1042>> state_;

 private:
  void DecodeBlock(uint8_t* block) override { CryptBlock(block, true); }
  void CryptBlock(uint8_t* block, bool decode) const;

  std::endian order_;
};

// Blowfish with the halves of a block in little-endian order, and the costly way of bcrypt to set a key.
class TCipher_BlowfishLE final : public TCipher_Blowfish {
 public:
  TCipher_BlowfishLE();

  // One more round of mixing a key in.
  void InitEx(TByteView key);
  // With a salt of whole 32-bit words. This may be the first round: then the vector becomes an encrypted zero block.
  void InitEx(TByteView key, TByteView salt);
};

// CAST-128 (RFC 2144).
class TCipher_Cast128 final : public TSymmetricAlgorithm {
 public:
  TCipher_Cast128();

 private:
  void InitKey(TByteView key) override;
  void ClearState() override { keys_ = {}; }
  void EncodeBlock(uint8_t* block) override { CryptBlock(block, false); }
  void DecodeBlock(uint8_t* block) override { CryptBlock(block, true); }
  void CryptBlock(uint8_t* block, bool decode) const;

  // The masking subkeys, then those that rotate.
  TSecret<std::array<uint32_t, 32>> keys_;
  int rounds_;
};

// RC2 (RFC 2268).
class TCipher_RC2 final : public TSymmetricAlgorithm {
 public:
  TCipher_RC2();

  // How many bits of the keys to come count, at most 1024. While it is 0, the next key sets it to its own size.
  void SetEffectiveKeySize(int bits);
  int EffectiveKeySize() const { return effectiveKeySize_; }

 private:
  void InitKey(TByteView key) override;
  void ClearState() override { keys_ = {}; }
  void EncodeBlock(uint8_t* block) override;
  void DecodeBlock(uint8_t* block) override;

  TSecret<std::array<uint16_t, 64>> keys_;
  int effectiveKeySize_ = 0;
};

// RC4, a stream of bytes: in cmECB it takes data of any size, and needs no vector. The other modes see blocks of 32
// bytes.
class TCipher_RC4 final : public TSymmetricAlgorithm {
 public:
  TCipher_RC4();
  size_t GetTransformBlockSize() const override { return 1; }
  void SetIV(TByteView iv) override;

 private:
  void InitKey(TByteView key) override;
  void ClearState() override { state_ = start_ = {}; }
  void EncodeBlocks(std::span<uint8_t> data) override;
  void DecodeBlocks(std::span<uint8_t> data) override { EncodeBlocks(data); }
  void EncodeBlock(uint8_t* block) override { EncodeBlocks({block, BlockSize()}); }
  void DecodeBlock(uint8_t* block) override { EncodeBlock(block); }
  void ResetFeedback() override;

  TSecret<std::array<uint8_t, 256>> state_, start_;
  uint8_t i_, j_;
};

// ChaCha20, in cmGCM with Poly1305 (RFC 8439). It encrypts by its keystream alone: cmECB and cmCBC fail.
class TCipher_Chacha20Poly1305 final : public TSymmetricAlgorithm {
 public:
  TCipher_Chacha20Poly1305();
  // Takes the first 12 bytes as the nonce. The counter of cmCTR runs on, until ClearIV or a new key.
  void SetIV(TByteView iv) override;

 private:
  void InitKey(TByteView key) override;
  void ClearState() override { key_ = {}; }
  void EncodeBlock(uint8_t* block) override;
  void DecodeBlock(uint8_t* block) override { EncodeBlock(block); }
  void NextKeystream(uint8_t* block) override;
  void StartAEAD() override;
  bool HasAEAD() const override { return true; }
  TAEADTag Authenticate(const uint8_t* firstBlock, TByteView aad, TByteView encrypted) override;

  TSecret<std::array<uint8_t, 32>> key_;
};

}  // namespace kelvorn
