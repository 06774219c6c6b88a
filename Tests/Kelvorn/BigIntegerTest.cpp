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
    if (n.Abs() < 2) continue;
    const TPeerNumber modulus(n.Abs()), result;
    BN_mod_exp(result, TPeerNumber(a), TPeerNumber(e), modulus, PeerContext());
    ASSERT_EQ(a.ModPow(e, n), result.Value());
    BN_gcd(result, TPeerNumber(a), modulus, PeerContext());
    ASSERT_EQ(Gcd(a, n), result.Value());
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

  const TBigInteger high = TBigInteger(1) << 70;
  EXPECT_EQ((high + 12) & 10, TBigInteger(8));
  EXPECT_EQ(TBigInteger(10) | (high + 12), high + 14);
  EXPECT_EQ((high + 12) ^ (high + 10), TBigInteger(6));
  EXPECT_EQ(TBigInteger(-1) | 0, TBigInteger(0xFFFFFFFFu));
  EXPECT_EQ((high + 13) & -4, high + 12);
  EXPECT_EQ(TBigInteger(-2) ^ -1, TBigInteger(1));
  EXPECT_EQ((high + 12).LongValue(), 12u);
  EXPECT_EQ(static_cast<int64_t>(TBigInteger(INT64_MIN).LongValue()), INT64_MIN);
}

TEST(BigInteger, NothingDividesByZero) {
  EXPECT_EQ(ErrorOf([] { TBigInteger(1) / 0; }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger().Mod(0); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger(2).ModPow(65537, 0); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger(2).ModInverse(0); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger(2).ModPow(-1, 7); }), seNotPositiveExponents);
}
