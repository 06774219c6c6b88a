// CAST-128 (RFC 2144).
#include "Crypto/Ciphers.h"
#include "Crypto/CipherTables.h"

namespace kelvorn {
namespace {

uint32_t FromBox(int number, uint32_t in) {
  return kCastBoxes[number - 1][in & 255];
}

// The subkeys are drawn from 32 bytes, which the standard calls x0 to xF (here 00 to 0f) and z0 to zF (10 to 1f).
// Each mixture of them takes the boxes 5 to 8 for four bytes, and one of these boxes again for a fifth.
struct TMixture {
  uint8_t Bytes[4], Box, Byte;

  uint32_t operator()(const uint8_t* from) const {
    uint32_t mixed = FromBox(Box, from[Byte]);
    for (int i = 0; i < 4; ++i) mixed ^= FromBox(5 + i, from[Bytes[i]]);
    return mixed;
  }
};

// New bytes z from x, then new x from z.
struct TUpdate {
  uint8_t To, From;
  TMixture Mixture;
};
constexpr TUpdate kUpdates[2][4] = {
    {
        {0x10, 0x00, {{0x0d, 0x0f, 0x0c, 0x0e}, 7, 0x08}},
        {0x14, 0x08, {{0x10, 0x12, 0x11, 0x13}, 8, 0x0a}},
        {0x18, 0x0c, {{0x17, 0x16, 0x15, 0x14}, 5, 0x09}},
        {0x1c, 0x04, {{0x1a, 0x19, 0x1b, 0x18}, 6, 0x0b}},
    },
    {
        {0x00, 0x18, {{0x15, 0x17, 0x14, 0x16}, 7, 0x10}},
        {0x04, 0x10, {{0x00, 0x02, 0x01, 0x03}, 8, 0x12}},
        {0x08, 0x14, {{0x07, 0x06, 0x05, 0x04}, 5, 0x11}},
        {0x0c, 0x1c, {{0x0a, 0x09, 0x0b, 0x08}, 6, 0x13}},
    },
};

// Four subkeys follow each update.
constexpr TMixture kSubkeys[4][4] = {
    {
        {{0x18, 0x19, 0x17, 0x16}, 5, 0x12},
        {{0x1a, 0x1b, 0x15, 0x14}, 6, 0x16},
        {{0x1c, 0x1d, 0x13, 0x12}, 7, 0x19},
        {{0x1e, 0x1f, 0x11, 0x10}, 8, 0x1c},
    },
    {
        {{0x03, 0x02, 0x0c, 0x0d}, 5, 0x08},
        {{0x01, 0x00, 0x0e, 0x0f}, 6, 0x0d},
        {{0x07, 0x06, 0x08, 0x09}, 7, 0x03},
        {{0x05, 0x04, 0x0a, 0x0b}, 8, 0x07},
    },
    {
        {{0x13, 0x12, 0x1c, 0x1d}, 5, 0x19},
        {{0x11, 0x10, 0x1e, 0x1f}, 6, 0x1c},
        {{0x17, 0x16, 0x18, 0x19}, 7, 0x12},
        {{0x15, 0x14, 0x1a, 0x1b}, 8, 0x16},
    },
    {
        {{0x08, 0x09, 0x07, 0x06}, 5, 0x03},
        {{0x0a, 0x0b, 0x05, 0x04}, 6, 0x07},
        {{0x0c, 0x0d, 0x03, 0x02}, 7, 0x08},
        {{0x0e, 0x0f, 0x01, 0x00}, 8, 0x0d},
    },
};

// What a round adds to one half, from the other half and its two subkeys. Three kinds of rounds take turns.
uint32_t Round(int round, uint32_t half, uint32_t mask, uint32_t turn) {
  const auto boxes = [turn](uint32_t in) {
    in = std::rotl(in, static_cast<int>(turn & 31));
    return std::array{FromBox(1, in >> 24), FromBox(2, in >> 16), FromBox(3, in >> 8), FromBox(4, in)};
  };
  switch (round % 3) {
    case 0: {
      const auto [a, b, c, d] = boxes(mask + half);
      return ((a ^ b) - c) + d;
    }
    case 1: {
      const auto [a, b, c, d] = boxes(mask ^ half);
      return ((a - b) + c) ^ d;
    }
    default: {
      const auto [a, b, c, d] = boxes(mask - half);
      return ((a + b) ^ c) - d;
    }
  }
}

}  // namespace

TCipher_Cast128::TCipher_Cast128() : TSymmetricAlgorithm({"TCipher_Cast128", 8, {40, 128, 8}}) {}

void TCipher_Cast128::InitKey(TByteView key) {
  rounds_ = key.size() > 10 ? 16 : 12;
  TSecret<std::array<uint8_t, 32>> bytes{};
  std::copy(key.begin(), key.end(), bytes.begin());
  for (int group = 0; group < 8; ++group) {
    for (const auto& update : kUpdates[group % 2]) {
      const uint32_t old = LoadBigEndian<uint32_t>(&bytes[update.From]);
      StoreBigEndian<uint32_t>(&bytes[update.To], old ^ update.Mixture(bytes.data()));
    }
    for (int i = 0; i < 4; ++i) keys_[4 * group + i] = kSubkeys[group % 4][i](bytes.data());
  }
}

void TCipher_Cast128::CryptBlock(uint8_t* block, bool decode) const {
  uint32_t left = LoadBigEndian<uint32_t>(block), right = LoadBigEndian<uint32_t>(block + 4);
  for (int i = 0; i < rounds_; ++i) {
    const int round = decode ? rounds_ - 1 - i : i;
    left ^= Round(round, right, keys_[round], keys_[16 + round]);
    std::swap(left, right);
  }
  StoreBigEndian<uint32_t>(block, right);
  StoreBigEndian<uint32_t>(block + 4, left);
}

}  // namespace kelvorn
