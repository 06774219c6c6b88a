/*
 * Computes X25519 shared secrets and Ed25519 public keys, signatures and verifications on top of
 * TField25519. X25519 needs only x coordinates and runs a ladder of its own, while Ed25519 works
 * on whole points through Multiply and Encode. To sign, Expand turns the seed into a scalar and a
 * secret prefix, HashToScalar derives nonce and challenge, and MultiplyAdd joins them modulo the
 * order. Choices that hang on secret bits are made by masks, not by branches or indices, and a
 * change has to keep it so.
 */
#include "Crypto/Curve25519.h"

#include <algorithm>

#include "Base/Secret.h"
#include "Crypto/Field25519.h"
#include "Crypto/Hash.h"

namespace kelvorn {
namespace {

using TWide = unsigned __int128;

// Both algorithms use scalars that are multiples of 8 and have bit 254 as their highest.
template <size_t kSize>
void Clamp(std::array<uint8_t, kSize>& scalar) {
  scalar[0] &= 0xf8;
  scalar[31] = (scalar[31] & 0x7f) | 0x40;
}

// The 512-bit number `words` modulo the order of the base point, bit by bit.
TBytes32 ModOrder(const std::array<uint64_t, 8>& words) {
  static constexpr uint64_t kOrder[4] = {0x5812631a5cf5d3ed, 0x14def9dea2f79cd6, 0, 0x1000000000000000};
  uint64_t rest[4] = {};
  // Long division in binary: `rest` is below the order before each step, so doubling it and adding
  // a bit stays below twice the order, and one subtraction is enough.
  for (int bit = 511; bit >= 0; --bit) {
    uint64_t in = words[bit / 64] >> bit % 64 & 1;
    for (uint64_t& word : rest) {
      const uint64_t out = word >> 63;
      word = word << 1 | in;
      in = out;
    }
    uint64_t less[4];
    uint64_t borrow = 0;
    for (int i = 0; i < 4; ++i) {
      const TWide difference = static_cast<TWide>(rest[i]) - kOrder[i] - borrow;
      less[i] = static_cast<uint64_t>(difference);
      borrow = static_cast<uint64_t>(difference >> 64) & 1;
    }
    // The subtraction is kept or dropped by mask: a borrow of 0 gives all ones and takes `less`, a
    // borrow of 1 gives zero and leaves `rest`.
    for (int i = 0; i < 4; ++i) rest[i] ^= (borrow - 1) & (rest[i] ^ less[i]);
  }
  return std::bit_cast<TBytes32>(rest);
}

// a * b + c modulo the order
TBytes32 MultiplyAdd(TByteView a, TByteView b, TByteView c) {
  std::array<uint64_t, 8> sum = {};
  std::memcpy(sum.data(), c.data(), 32);
  for (int i = 0; i < 4; ++i) {
    TWide carry = 0;
    for (int j = 0; j < 4; ++j) {
      // This cannot overflow: (2^64 - 1)^2 plus twice 2^64 - 1 is exactly 2^128 - 1.
      carry += static_cast<TWide>(Load<uint64_t>(&a[8 * i])) * Load<uint64_t>(&b[8 * j]) + sum[i + j];
      sum[i + j] = static_cast<uint64_t>(carry);
      carry >>= 64;
    }
    sum[i + 4] = static_cast<uint64_t>(carry);
  }
  return ModOrder(sum);
}

// A point of the curve -x² + y² = 1 + d x² y², with x = X / Z, y = Y / Z and T = X Y / Z.
struct TPoint {
  TField25519 X, Y, Z, T;

  void Replace(const TPoint& other, uint64_t mask) {
    X.Replace(other.X, mask);
    Y.Replace(other.Y, mask);
    Z.Replace(other.Z, mask);
    T.Replace(other.T, mask);
  }
};

constexpr TField25519 kD(0x34dca135978a3, 0x1a8283b156ebd, 0x5e7a26001c029, 0x739c663a03cbb, 0x52036cee2b6ff);
constexpr TField25519 kRootOfMinusOne(0x61b274a0ea0b0, 0xd5a5fc8f189d, 0x7ef5e9cbd0c60, 0x78595a6804c9e,
                                      0x2b8324804fc1d);
constexpr TPoint kNeutral = {0, 1, 1, 0};
constexpr TPoint kBase = {
    {0x62d608f25d51a, 0x412a4b4f6592a, 0x75b7171a4b31d, 0x1ff60527118fe, 0x216936d3cd6e5},
    {0x6666666666658, 0x4cccccccccccc, 0x1999999999999, 0x3333333333333, 0x6666666666666},
    1,
    {0x68ab3a5b7dda3, 0xeea2a5eadbb, 0x2af8df483c27e, 0x332b375274732, 0x67875f0fd78b7},
};

// Holds for all pairs of points, equal and neutral ones too.
TPoint operator+(const TPoint& p, const TPoint& q) {
  // kD is not a square in the field, so d - c and d + c are never zero for points of the curve;
  // that is why no case needs a branch.
  const TField25519 a = (p.Y - p.X) * (q.Y - q.X);
  const TField25519 b = (p.Y + p.X) * (q.Y + q.X);
  const TField25519 c = p.T * (kD + kD) * q.T;
  const TField25519 d = (p.Z + p.Z) * q.Z;
  return {(b - a) * (d - c), (d + c) * (b + a), (d - c) * (d + c), (b - a) * (b + a)};
}

// Four bits of the scalar at a time. Each step looks at all sixteen multiples.
TPoint Multiply(TByteView scalar, const TPoint& point) {
  TPoint multiples[16] = {kNeutral};
  for (int i = 1; i < 16; ++i) multiples[i] = multiples[i - 1] + point;

  TPoint product = kNeutral;
  for (int i = 63; i >= 0; --i) {
    for (int doubling = 0; doubling < 4; ++doubling) product = product + product;
    const uint64_t digit = scalar[i / 2] >> i % 2 * 4 & 15;
    TPoint chosen = kNeutral;
    // Digit 0 matches no j and leaves the neutral point, which is added all the same.
    for (uint64_t j = 1; j < 16; ++j) chosen.Replace(multiples[j], 0 - static_cast<uint64_t>(j == digit));
    product = product + chosen;
  }
  return product;
}

TBytes32 Encode(const TPoint& point) {
  const TField25519 inverse = point.Z.Inverse();
  TBytes32 bytes = (point.Y * inverse).GetBytes();
  // y is below 2^255, which leaves the top bit free for the lowest bit of x. Its higher bits fall
  // off in the byte: 3 << 7 is 0x180, and only 0x80 stays.
  bytes[31] |= (point.X * inverse).GetBytes()[0] << 7;
  return bytes;
}

// The negative of the encoded point. False when the curve has no point with this y.
bool DecodeNegative(const TBytes32& bytes, TPoint& point) {
  const TField25519 y(bytes);
  const TField25519 u = y * y - 1;
  const TField25519 v = y * y * kD + 1;
  const TField25519 v3 = v * v * v;
  // Solving the curve's equation for x gives x² = u / v, and a single power serves as both
  // division and root. Then v x² is u, or it is -u and a root of -1 mends x, or it is neither and
  // no x exists.
  TField25519 x = u * v3 * (u * v3 * v3 * v).RootPower();
  const TField25519 square = v * x * x;
  if (square + u == 0)
    x = x * kRootOfMinusOne;
  else if (!(square == u))
    return false;
  // A sign bit that matches is the one to negate, as the negative point is wanted.
  if ((x.GetBytes()[0] & 1) == bytes[31] >> 7) x = 0 - x;
  point = {x, y, 1, x * y};
  return true;
}

template <class... TParts>
TBytes32 HashToScalar(const TParts&... parts) {
  return ModOrder(std::bit_cast<std::array<uint64_t, 8>>(Digest<THash_SHA2_512>(parts...)));
}

// A seed's hash: the private scalar, then the bytes that make its signatures unpredictable.
TSecret<std::array<uint8_t, 64>> Expand(const TBytes32& seed) {
  TSecret<std::array<uint8_t, 64>> expanded{Digest<THash_SHA2_512>(seed)};
  Clamp(expanded);
  return expanded;
}

}  // namespace

TBytes32 X25519ScalarMult(const TBytes32& scalar, const TBytes32& point) {
  TSecret<TBytes32> k{scalar};
  Clamp(k);
  const TField25519 x1(point);
  // The ladder starts from the point at infinity and the point itself. Their difference remains
  // the point, which is why x1 suffices to add them.
  TField25519 x2 = 1, z2 = 0, x3 = x1, z3 = 1;
  for (int bit = 254; bit >= 0; --bit) {
    // A set bit swaps the two pairs before the common step and back after it, so the doubling
    // falls on the right one.
    const uint64_t mask = 0 - static_cast<uint64_t>(k[bit / 8] >> bit % 8 & 1);
    TField25519::Swap(x2, x3, mask);
    TField25519::Swap(z2, z3, mask);
    const TField25519 sum = x2 + z2, difference = x2 - z2;
    const TField25519 a = (x3 - z3) * sum, b = (x3 + z3) * difference;
    const TField25519 sum2 = sum * sum, difference2 = difference * difference;
    const TField25519 e = sum2 - difference2;
    x3 = (a + b) * (a + b);
    z3 = (a - b) * (a - b) * x1;
    x2 = sum2 * difference2;
    // 121665 is (486662 - 2) / 4, from the curve's coefficient.
    z2 = (e * 121665 + sum2) * e;
    TField25519::Swap(x2, x3, mask);
    TField25519::Swap(z2, z3, mask);
  }
  return (x2 * z2.Inverse()).GetBytes();
}

TBytes32 Ed25519CalcPublicKey(const TBytes32& seed) {
  const auto expanded = Expand(seed);
  return Encode(Multiply(TByteView(expanded).first(32), kBase));
}

std::array<uint8_t, 64> Ed25519Sign(TByteView message, const TBytes32& seed, const TBytes32& publicKey) {
  const auto expanded = Expand(seed);
  // Derived from secret bytes and the message, so signing needs no random source. One nonce used
  // for two different messages would reveal the scalar.
  const TSecret<TBytes32> nonce{HashToScalar(TByteView(expanded).last(32), message)};
  const TBytes32 commitment = Encode(Multiply(nonce, kBase));
  const TBytes32 challenge = HashToScalar(commitment, publicKey, message);
  // MultiplyAdd reads 32 bytes of each argument, so of `expanded` it takes just the scalar.
  const TBytes32 answer = MultiplyAdd(challenge, expanded, nonce);

  std::array<uint8_t, 64> signature;
  std::copy(commitment.begin(), commitment.end(), signature.begin());
  std::copy(answer.begin(), answer.end(), signature.begin() + 32);
  return signature;
}

bool Ed25519Verify(TByteView message, TByteView signature, const TBytes32& publicKey) {
  if (signature.size() != 64 || signature[63] >> 5 != 0) return false;
  TPoint negativeKey;
  if (!DecodeNegative(publicKey, negativeKey)) return false;
  const TByteView commitment = signature.first(32);
  const TBytes32 challenge = HashToScalar(commitment, publicKey, message);
  // A valid answer times the base is the commitment plus challenge times key, so adding the
  // multiple of the negative key leaves the commitment. That is compared in encoded form and never
  // decoded.
  const TPoint expected = Multiply(signature.last(32), kBase) + Multiply(challenge, negativeKey);
  return EqualInConstantTime(Encode(expected), commitment);
}

}  // namespace kelvorn
