// Blowfish (Schneier, 1993).
#include "Base/Errors.h"
#include "Crypto/Ciphers.h"
#include "Crypto/CipherTables.h"

namespace kelvorn {
namespace {

using TState = std::array<uint32_t, 1042>;

uint32_t Mix(const TState& state, uint32_t in) {
  // The state holds 18 subkeys, then four boxes of 256 words. For 0x01020304, the words 1, 258,
  // 515 and 772 of the boxes are read.
  const uint32_t* boxes = &state[18];
  return ((boxes[in >> 24] + boxes[256 + (in >> 16 & 255)]) ^ boxes[512 + (in >> 8 & 255)]) + boxes[768 + (in & 255)];
}

// Decoding is encoding with the subkeys in reverse.
void Crypt(const TState& state, bool decode, uint32_t& left, uint32_t& right) {
  const auto subkey = [&](int i) { return state[decode ? 17 - i : i]; };
  for (int i = 0; i < 16; ++i) {
    left ^= subkey(i);
    right ^= Mix(state, left);
    std::swap(left, right);
  }
  // Takes back the last round's swap, so that subkeys 16 and 17 meet the halves they belong to.
  std::swap(left, right);
  right ^= subkey(16);
  left ^= subkey(17);
}

}  // namespace

TCipher_Blowfish::TCipher_Blowfish() : TCipher_Blowfish("TCipher_Blowfish", std::endian::big) {}
TCipher_BlowfishLE::TCipher_BlowfishLE() : TCipher_Blowfish("TCipher_BlowfishLE", std::endian::little) {}

TCipher_Blowfish::TCipher_Blowfish(const char* className, std::endian order)
    : TSymmetricAlgorithm({className, 8, {32, 448, 8}}), order_(order) {}

void TCipher_Blowfish::InitKey(TByteView key) {
  // Expand mixes into whatever the state holds, so a new key has to start from the table again.
  state_ = {kPi};
  Expand(key, {});
}

void TCipher_Blowfish::Expand(TByteView key, TByteView salt) {
  if (key.empty()) throw EKvError(seInvalidInputArgs);
  // The key repeats over the 72 bytes of subkeys, high byte first: with a key of 5 bytes, key[0]
  // returns at i = 5 and goes into subkey 1, shifted by 16.
  for (size_t i = 0; i < 4 * 18; ++i) state_[i / 4] ^= static_cast<uint32_t>(key[i % key.size()]) << (24 - i % 4 * 8);

  uint32_t left = 0, right = 0;
  for (size_t i = 0; i < state_.size(); i += 2) {
    if (!salt.empty()) {
      // A salt of 16 bytes is read at 0 and 4, then 8 and 12, then from 0 again. A size divisible
      // by 4 keeps each load inside it.
      left ^= LoadBigEndian<uint32_t>(&salt[4 * i % salt.size()]);
      right ^= LoadBigEndian<uint32_t>(&salt[4 * (i + 1) % salt.size()]);
    }
    // Uses the state as replaced so far and goes on from the previous pair's result, so the order
    // of the pairs matters.
    Crypt(state_, false, left, right);
    state_[i] = left;
    state_[i + 1] = right;
  }
}

void TCipher_Blowfish::CryptBlock(uint8_t* block, bool decode) const {
  const auto inOrder = [this](uint32_t half) { return order_ == std::endian::big ? SwapBytes(half) : half; };
  uint32_t left = inOrder(Load<uint32_t>(block)), right = inOrder(Load<uint32_t>(block + 4));
  Crypt(state_, decode, left, right);
  Store<uint32_t>(block, inOrder(left));
  Store<uint32_t>(block + 4, inOrder(right));
}

void TCipher_BlowfishLE::InitEx(TByteView key) {
  // The key is mixed into the present state, so there must be an earlier one.
  CheckKey();
  Expand(key, {});
}

void TCipher_BlowfishLE::InitEx(TByteView key, TByteView salt) {
  if (salt.empty() || salt.size() % 4 != 0) throw Exception("Invalid Initialization Vector");
  if (!initialized_) state_ = {kPi};
  Expand(key, salt);
  if (initialized_) return;
  ClearIV();
  // After the first key, the vector becomes the encryption of the zeros left by ClearIV, and the
  // feedback has to follow it.
  EncodeBlock(vector_.data());
  ResetFeedback();
  initialized_ = true;
}

}  // namespace kelvorn
