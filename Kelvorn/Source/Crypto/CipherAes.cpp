// AES (FIPS 197), with each round's steps joined in one table.
#include "Crypto/Ciphers.h"

namespace kelvorn {
namespace {

constexpr uint8_t Double(uint8_t x) {
  return static_cast<uint8_t>(x << 1 ^ (x >> 7) * 0x1b);
}

// One byte's share of a column, before the column is turned to the byte's row.
using TTable = std::array<uint32_t, 256>;

struct TTables {
  std::array<uint8_t, 256> Box{}, InverseBox{};
  TTable Encode{}, Decode{};

  constexpr TTables() {
    // The powers of 3 and of its inverse run through all bytes but zero.
    uint8_t power = 1, inverse = 1;
    do {
      power ^= Double(power);
      inverse ^= inverse << 1;
      inverse ^= inverse << 2;
      inverse ^= inverse << 4;
      if (inverse & 0x80) inverse ^= 0x09;
      SetBox(power, inverse);
    } while (power != 1);
    SetBox(0, 0);

    for (int i = 0; i < 256; ++i) {
      const uint8_t s = Box[i], s2 = Double(s);
      Encode[i] = s2 | s << 8 | s << 16 | static_cast<uint32_t>(s2 ^ s) << 24;
      const uint8_t t = InverseBox[i], t2 = Double(t), t4 = Double(t2), t8 = Double(t4);
      Decode[i] = (t8 ^ t4 ^ t2) | (t8 ^ t) << 8 | (t8 ^ t4 ^ t) << 16 | static_cast<uint32_t>(t8 ^ t2 ^ t) << 24;
    }
  }

 private:
  constexpr void SetBox(uint8_t x, uint8_t inverse) {
    Box[x] = inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^ std::rotl(inverse, 3) ^ std::rotl(inverse, 4) ^
             0x63;
    InverseBox[Box[x]] = x;
  }
};
constexpr TTables kTables;

// The four bytes of a new column come from four old ones: `kStep` columns further for each row.
template <int kStep>
void Crypt(uint8_t* block, const uint32_t* keys, int rounds, const TTable& table,
           const std::array<uint8_t, 256>& lastBox) {
  std::array<uint32_t, 4> columns, old;
  for (int i = 0; i < 4; ++i) columns[i] = Load<uint32_t>(block + 4 * i) ^ *keys++;
  const auto byte = [&](int column, int row) { return old[(column + row * kStep) % 4] >> 8 * row & 0xff; };
  for (int round = 1; round < rounds; ++round) {
    old = columns;
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i)
      columns[i] = table[byte(i, 0)] ^ std::rotl(table[byte(i, 1)], 8) ^ std::rotl(table[byte(i, 2)], 16) ^
                   std::rotl(table[byte(i, 3)], 24) ^ *keys++;
  }
  old = columns;
  for (int i = 0; i < 4; ++i) {
    const uint32_t column = lastBox[byte(i, 0)] | lastBox[byte(i, 1)] << 8 | lastBox[byte(i, 2)] << 16 |
                            static_cast<uint32_t>(lastBox[byte(i, 3)]) << 24;
    Store<uint32_t>(block + 4 * i, column ^ *keys++);
  }
}

uint32_t Substitute(uint32_t word) {
  uint32_t out = 0;
  for (int shift = 0; shift < 32; shift += 8)
    out |= static_cast<uint32_t>(kTables.Box[word >> shift & 0xff]) << shift;
  return out;
}

// The inverse of the cipher's mixing of columns: the box undoes the one inside the table.
uint32_t Unmix(uint32_t word) {
  uint32_t out = 0;
  for (int shift = 0; shift < 32; shift += 8)
    out ^= std::rotl(kTables.Decode[kTables.Box[word >> shift & 0xff]], shift);
  return out;
}

}  // namespace

TCipher_Rijndael::TCipher_Rijndael() : TSymmetricAlgorithm({"TCipher_Rijndael", 16, {128, 256, 64}}) {}

void TCipher_Rijndael::InitKey(TByteView key) {
  const int keyWords = static_cast<int>(key.size() / 4);
  rounds_ = keyWords + 6;
  const int count = 4 * (rounds_ + 1);
  std::memcpy(encodeKeys_.data(), key.data(), key.size());
  uint8_t roundConstant = 1;
  for (int i = keyWords; i < count; ++i) {
    uint32_t word = encodeKeys_[i - 1];
    if (i % keyWords == 0) {
      word = Substitute(std::rotr(word, 8)) ^ roundConstant;
      roundConstant = Double(roundConstant);
    } else if (keyWords > 6 && i % keyWords == 4) {
      word = Substitute(word);
    }
    encodeKeys_[i] = encodeKeys_[i - keyWords] ^ word;
  }

  for (int i = 0; i < count; ++i) {
    const uint32_t word = encodeKeys_[count - 4 - i / 4 * 4 + i % 4];
    decodeKeys_[i] = i < 4 || i >= count - 4 ? word : Unmix(word);
  }
}

void TCipher_Rijndael::EncodeBlock(uint8_t* block) {
  Crypt<1>(block, encodeKeys_.data(), rounds_, kTables.Encode, kTables.Box);
}

void TCipher_Rijndael::DecodeBlock(uint8_t* block) {
  Crypt<3>(block, decodeKeys_.data(), rounds_, kTables.Decode, kTables.InverseBox);
}

}  // namespace kelvorn
