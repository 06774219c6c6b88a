// ChaCha20 with Poly1305 (RFC 8439).
#include <algorithm>

#include "Base/Errors.h"
#include "Crypto/Ciphers.h"

namespace kelvorn {

TCipher_Chacha20Poly1305::TCipher_Chacha20Poly1305()
    : TSymmetricAlgorithm({"TCipher_Chacha20Poly1305", 64, {256, 256, 0}}) {}

void TCipher_Chacha20Poly1305::InitKey(TByteView key) {
  // The key must fit the 32 bytes of key_, as its own size sets how much is copied.
  std::memcpy(key_.data(), key.data(), key.size());
}

// The vector is what follows the key in the cipher's state: a counter of four bytes and the nonce.
void TCipher_Chacha20Poly1305::SetIV(TByteView iv) {
  if (iv.size() < 12) throw Exception("Invalid Initialization Vector");
  std::copy_n(iv.begin(), 12, vector_.begin() + 4);
}

void TCipher_Chacha20Poly1305::EncodeBlock(uint8_t*) {
  throw NotSupportedException("ChaCha20 works in the modes CTR and GCM only");
}

void TCipher_Chacha20Poly1305::NextKeystream(uint8_t* block) {
  TSecret<std::array<uint32_t, 16>> state;
  std::memcpy(&state[0], "expand 32-byte k", 16);
  std::memcpy(&state[4], key_.data(), 32);
  std::memcpy(&state[12], vector_.data(), 16);
  auto x = state;
  const auto mix = [&x](int a, int b, int c, int d) {
    x[a] += x[b];
    x[d] = std::rotl(x[d] ^ x[a], 16);
    x[c] += x[d];
    x[b] = std::rotl(x[b] ^ x[c], 12);
    x[a] += x[b];
    x[d] = std::rotl(x[d] ^ x[a], 8);
    x[c] += x[d];
    x[b] = std::rotl(x[b] ^ x[c], 7);
  };
  for (int round = 0; round < 10; ++round) {
    // Columns first, then diagonals: with i = 1 the second loop mixes the words 1, 6, 11 and 12.
    // Ten such pairs make the twenty rounds.
    for (int i = 0; i < 4; ++i) mix(i, 4 + i, 8 + i, 12 + i);
    for (int i = 0; i < 4; ++i) mix(i, 4 + (i + 1) % 4, 8 + (i + 2) % 4, 12 + (i + 3) % 4);
  }
  // Without adding the starting state, the rounds could be run backwards from a known block to the
  // key.
  for (int i = 0; i < 16; ++i) Store<uint32_t>(block + 4 * i, x[i] + state[i]);
  // The counter wraps to 0 after 0xffffffff and carries nothing into the nonce.
  Store<uint32_t>(&vector_[0], state[12] + 1);
}

void TCipher_Chacha20Poly1305::StartAEAD() {
  // Block 0 yields the Poly1305 key, and NextKeystream then leaves the counter at 1 for the data.
  Store<uint32_t>(&vector_[0], 0);
}

TAEADTag TCipher_Chacha20Poly1305::Authenticate(const uint8_t* firstBlock, TByteView aad, TByteView encrypted) {
  TPoly1305 hash(firstBlock);
  hash.Update(aad);
  hash.Update(encrypted);
  // Hashing both lengths, in bytes, fixes where the additional data ends and the ciphertext
  // begins.
  const uint64_t sizes[2] = {aad.size(), encrypted.size()};
  hash.Update({reinterpret_cast<const uint8_t*>(sizes), sizeof sizes});
  TAEADTag tag;
  hash.GetValue(tag.data());
  return tag;
}

}  // namespace kelvorn
