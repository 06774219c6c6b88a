/*
 * Checks the big integer class against OpenSSL's numbers on random operands, then against fixed
 * values at the edges. TPeerNumber carries a value over to OpenSSL and its result back. The random
 * generators have fixed seeds and the operands are put in the trace, so a failure can be repeated.
 * The fixed cases cover text, bytes, bits and 32-bit words, and the errors for input without an
 * answer.
 */
#include "Crypto/BigInteger.h"

#include <gtest/gtest.h>
#include "NumberPeer.h"

using namespace kelvorn;

TEST(BigInteger, ArithmeticAgreesWithPeer) {
  std::mt19937_64 random(20240229);
  for (int i = 0; i < 5000; ++i) {
    const TBigInteger a = RandomNumber(random, 8), b = RandomNumber(random, 5);
    SCOPED_TRACE(a.ToString(16) + ", " + b.ToString(16));
    const TPeerNumber x(a), y(b), result, rest;
    BN_add(result, x, y);
    ASSERT_EQ(a + b, result.Value());
    BN_sub(result, x, y);
    ASSERT_EQ(a - b, result.Value());
    BN_mul(result, x, y, PeerContext());
    ASSERT_EQ(a * b, result.Value());
    ASSERT_EQ(a <=> b, BN_cmp(x, y) <=> 0);
    if (b.IsZero()) continue;
    // Division rounds towards zero while Mod is never negative, so the two do not fit together for
    // negative numbers: -7 / 2 is -3, but -7 mod 2 is 1.
    BN_div(result, rest, x, y, PeerContext());
    ASSERT_EQ(a / b, result.Value());
    BN_nnmod(rest, x, y, PeerContext());
    ASSERT_EQ(a.Mod(b), rest.Value());
  }
}

TEST(BigInteger, ModularArithmeticAgreesWithPeer) {
  std::mt19937_64 random(7);
  for (int i = 0; i < 200; ++i) {
    const TBigInteger a = RandomNumber(random, 6).Abs(), e = RandomNumber(random, 2).Abs(),
                      n = RandomNumber(random, 4);
    SCOPED_TRACE(a.ToString(16) + ", " + e.ToString(16) + ", " + n.ToString(16));
    // The modulus may be negative and counts by its absolute value, which is why the peer gets
    // n.Abs(). Moduli of 0 and 1 are passed over.
    if (n.Abs() < 2) continue;
    const TPeerNumber modulus(n.Abs()), result;
    BN_mod_exp(result, TPeerNumber(a), TPeerNumber(e), modulus, PeerContext());
    ASSERT_EQ(a.ModPow(e, n), result.Value());
    BN_gcd(result, TPeerNumber(a), modulus, PeerContext());
    ASSERT_EQ(Gcd(a, n), result.Value());
    // OpenSSL returns null when the two numbers share a factor, and the class must then report
    // that there is no inverse.
    if (BN_mod_inverse(result, TPeerNumber(a), modulus, PeerContext()) != nullptr)
      ASSERT_EQ(a.ModInverse(n), result.Value());
    else
      ASSERT_EQ(ErrorOf([&] { a.ModInverse(n); }), seValueHasNoInverse);
  }
}

TEST(BigInteger, TextInEveryRadix) {
  const struct {
    std::string_view text;
    int radix;
    TBigInteger value;
  } cases[] = {
      {" ff\n", 16, 255},
      {"-FF", 16, -255},
      {"000", 10, 0},
      {"18446744073709551616", 10, TBigInteger(1) << 64},
      {"-zz", 36, -(35 * 36 + 35)},
      {"-9223372036854775808", 10, INT64_MIN},
  };
  for (const auto& c : cases) EXPECT_EQ(TBigInteger(c.text, c.radix), c.value) << c.text;
  EXPECT_EQ(TBigInteger(UINT64_MAX).ToString(), "18446744073709551615");
  EXPECT_EQ(TBigInteger(-255).ToString(16), "-FF");
  EXPECT_EQ(TBigInteger().ToString(2), "0");
  EXPECT_EQ(ErrorOf([] { Hex("1G"); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { Hex("-0"); }), seNegativeUnderflow);
  EXPECT_EQ(ErrorOf([] { TBigInteger(1).ToString(37); }), seInvalidBigIntegerRadix);
}

TEST(BigInteger, Bytes) {
  // Big-endian with two leading zeros, so nine bytes count. GetBytes drops the zeros, a larger
  // size pads them back on the left, and a size of 8 is refused because nothing may be cut off.
  const TBytes bytes = {0, 0, 0x80, 2, 3, 4, 5, 6, 7, 8, 9};
  const TBigInteger value = TBigInteger::FromBytes(bytes);
  EXPECT_EQ(value, Hex("800203040506070809"));
  EXPECT_EQ(value.GetBytes(), TBytes(bytes.begin() + 2, bytes.end()));
  EXPECT_EQ(value.GetBytes(bytes.size()), bytes);
  EXPECT_EQ(value.GetBytesLE(), TBytes(bytes.rbegin(), bytes.rend() - 2));
  EXPECT_EQ(TBigInteger::FromBytesLE(TBytes(bytes.rbegin(), bytes.rend())), value);
  EXPECT_EQ(TBigInteger::FromBytes({}).GetBytes(), TBytes{0});
  EXPECT_EQ(TBigInteger().GetBytes(4), TBytes(4));
  EXPECT_EQ(ErrorOf([&] { value.GetBytes(8); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger(-1).GetBytes(); }), seNegativeUnderflow);

  TBytes room = {9, 9, 9};
  EXPECT_EQ(TBigInteger::PutBigIntegerLE(0x0102, room), 2u);
  EXPECT_EQ(room, (TBytes{2, 1, 9}));
  EXPECT_EQ(ErrorOf([&] { TBigInteger::PutBigIntegerLE(value, room); }), seInvalidInputArgs);
  // The input is little-endian but the result is big-endian, without the zeros at the top. Zero
  // keeps a single byte, while empty input stays empty.
  EXPECT_EQ(TBigInteger::GetBigIntegerLE(TBytes{2, 1, 0, 0}), (TBytes{1, 2}));
  EXPECT_EQ(TBigInteger::GetBigIntegerLE(TBytes{0, 0}), TBytes{0});
  EXPECT_EQ(TBigInteger::GetBigIntegerLE({}), TBytes());
}

TEST(BigInteger, Bits) {
  TBigInteger value = 5;
  value.SetBit(130);
  EXPECT_EQ(value, (TBigInteger(1) << 130) + 5);
  EXPECT_EQ(value.BitCount(), 131u);
  EXPECT_TRUE(value.GetBit(130) && value.GetBit(2) && !value.GetBit(1) && !value.GetBit(1000));
  EXPECT_EQ(value >> 129, TBigInteger(2));
  EXPECT_EQ(value >> 200, TBigInteger());
  EXPECT_TRUE(value.IsOdd() && !(value + 1).IsOdd() && !TBigInteger().IsOdd());
  EXPECT_EQ(TBigInteger().BitCount(), 0u);

  value = -4;
  // Bits of a negative number are read in two's complement over its own 32-bit words: -4 is
  // FFFFFFFC, so bit 31 is set, but bit 32 lies beyond the word and reads as clear. Setting bit 2
  // changes nothing, and setting bit 1 gives FFFFFFFE, which is -2.
  EXPECT_TRUE(!value.GetBit(1) && value.GetBit(2) && value.GetBit(31) && !value.GetBit(32));
  value.SetBit(2);
  value.SetBit(1);
  EXPECT_EQ(value, TBigInteger(-2));

  const TBigInteger high = TBigInteger(1) << 70;
  EXPECT_EQ((high + 12) & 10, TBigInteger(8));
  EXPECT_EQ(TBigInteger(10) | (high + 12), high + 14);
  EXPECT_EQ((high + 12) ^ (high + 10), TBigInteger(6));
  // The result's words are read as a number without a sign, so -1 comes back as FFFFFFFF.
  EXPECT_EQ(TBigInteger(-1) | 0, TBigInteger(0xFFFFFFFFu));
  // For "&" the shorter negative operand is continued with ones, so the bit at 70 survives. For
  // "^" it is not, or the words above the lowest would be inverted too.
  EXPECT_EQ((high + 13) & -4, high + 12);
  EXPECT_EQ(TBigInteger(-2) ^ -1, TBigInteger(1));
  EXPECT_EQ(high ^ -1, high + 0xFFFFFFFFu);
  EXPECT_EQ(high | 0xFFFFFFFFu, high + 0xFFFFFFFFu) << "only a sign goes on, not a word of ones";
}

// Words come lowest first, with negative values in two's complement: -100000005 in hex becomes
// FFFFFFFB, FFFFFFFE. The sign itself is not kept, so -FFFFFFFB gives the single word 5. LongValue
// joins the two lowest words and fills a missing one with zero, so -1 gives FFFFFFFF.
TEST(BigInteger, WordsOf32Bits) {
  const struct {
    TBigInteger value;
    std::vector<uint32_t> data;
    uint64_t longValue;
  } cases[] = {
      {0, {0}, 0},
      {Hex("100000000"), {0, 1}, 0x100000000},
      {Hex("30000000200000001"), {1, 2, 3}, 0x200000001},
      {-1, {0xFFFFFFFF}, 0xFFFFFFFF},
      {Hex("-FFFFFFFB"), {5}, 5},
      {Hex("-100000000"), {0, 0xFFFFFFFF}, 0xFFFFFFFF00000000},
      {Hex("-100000005"), {0xFFFFFFFB, 0xFFFFFFFE}, 0xFFFFFFFEFFFFFFFB},
      {INT64_MIN, {0, 0x80000000}, 0x8000000000000000},
      {Hex("-FFFFFFFFFFFFFFFB"), {5, 0, 0xFFFFFFFF}, 5},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.value.ToString(16));
    EXPECT_EQ(c.value.GetData(), c.data);
    EXPECT_EQ(c.value.IntValue(), c.data[0]);
    EXPECT_EQ(c.value.LongValue(), c.longValue);
    // FromData expects the highest word first, hence the reversal. It yields a number that is not
    // negative, and "| 0" brings the original value to that same form.
    EXPECT_EQ(TBigInteger::FromData(std::vector(c.data.rbegin(), c.data.rend())), c.value | 0);
  }
  EXPECT_EQ(TBigInteger::FromData({}), TBigInteger());
}

TEST(BigInteger, ReducesByAPreparedModulus) {
  std::mt19937_64 random(11);
  for (int i = 0; i < 2000; ++i) {
    const TBigInteger a = RandomNumber(random, 4), b = RandomNumber(random, 3);
    // Adding 1 keeps the modulus from being zero, which cannot be prepared.
    TBigInteger n = RandomNumber(random, 4).Abs() + 1;
    SCOPED_TRACE(a.ToString(16) + ", " + b.ToString(16) + ", " + n.ToString(16));
    const TPeerNumber result;
    BN_mod_mul(result, TPeerNumber(a), TPeerNumber(b), TPeerNumber(n), PeerContext());
    n.PrepareForBarrettReduction();
    ASSERT_EQ(a.ModMul(b, n), result.Value());
  }

  TBigInteger n = 7;
  EXPECT_EQ(ErrorOf([&] { TBigInteger(9).BarrettReduction(n); }), seInvalidInputArgs);
  n.PrepareForBarrettReduction();
  EXPECT_EQ(n, TBigInteger(7));
  // Changing the value makes the stored preparation stale, and using it must fail instead of
  // giving a wrong remainder.
  n.SetBit(64);
  EXPECT_EQ(ErrorOf([&] { TBigInteger(9).ModMul(2, n); }), seInvalidInputArgs) << "it was prepared for another value";
}

TEST(BigInteger, NothingDividesByZero) {
  EXPECT_EQ(ErrorOf([] { TBigInteger(1) / 0; }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger().Mod(0); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger(2).ModPow(65537, 0); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger().PrepareForBarrettReduction(); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger(2).ModInverse(0); }), seInvalidInputArgs);
  // A negative exponent is refused even though 2 has an inverse modulo 7.
  EXPECT_EQ(ErrorOf([] { TBigInteger(2).ModPow(-1, 7); }), seNotPositiveExponents);
}
