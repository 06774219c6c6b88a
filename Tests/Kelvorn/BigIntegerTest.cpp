#include "Crypto/BigInteger.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>

#include <random>

#include "Base/Errors.h"

using namespace kelvorn;

namespace {

TBigInteger Hex(std::string_view text) {
  return TBigInteger(text, 16);
}

template <class F>
TKvErrorCode ErrorOf(F&& call) {
  try {
    call();
  } catch (const EKvError& error) {
    return error.ErrorCode();
  }
  return seSuccess;
}

// OpenSSL's integers, as an independent peer.
class TPeer {
 public:
  explicit TPeer(const TBigInteger& value = 0) {
    BIGNUM* raw = nullptr;
    BN_hex2bn(&raw, value.ToString(16).c_str());
    number_.reset(raw);
  }
  BIGNUM* get() const { return number_.get(); }
  TBigInteger Value() const {
    const std::unique_ptr<char, void (*)(char*)> text(BN_bn2hex(get()), [](char* p) { OPENSSL_free(p); });
    return Hex(text.get());
  }

 private:
  std::unique_ptr<BIGNUM, void (*)(BIGNUM*)> number_{nullptr, BN_free};
};

// Lengths around the word size, and many words of all ones or all zeros: there the guesses of long division fail.
TBigInteger RandomValue(std::mt19937_64& random, size_t maxWords) {
  TBigInteger::TWords words(random() % (maxWords + 1));
  for (uint64_t& word : words) {
    const uint64_t kind = random() % 4;
    word = kind == 0 ? 0 : kind == 1 ? ~uint64_t{0} : kind == 2 ? uint64_t{1} << 63 : random();
  }
  return TBigInteger(words, random() % 2 != 0);
}

}  // namespace

TEST(BigInteger, ArithmeticAgreesWithPeer) {
  std::mt19937_64 random(20240229);
  const std::unique_ptr<BN_CTX, void (*)(BN_CTX*)> context(BN_CTX_new(), BN_CTX_free);
  for (int i = 0; i < 20000; ++i) {
    const TBigInteger a = RandomValue(random, 8), b = RandomValue(random, 5);
    SCOPED_TRACE(a.ToString(16) + ", " + b.ToString(16));
    const TPeer x(a), y(b), result, rest;
    BN_add(result.get(), x.get(), y.get());
    ASSERT_EQ(a + b, result.Value());
    BN_sub(result.get(), x.get(), y.get());
    ASSERT_EQ(a - b, result.Value());
    BN_mul(result.get(), x.get(), y.get(), context.get());
    ASSERT_EQ(a * b, result.Value());
    ASSERT_EQ(a <=> b, BN_cmp(x.get(), y.get()) <=> 0);
    if (b.IsZero()) continue;
    BN_div(result.get(), rest.get(), x.get(), y.get(), context.get());
    ASSERT_EQ(a / b, result.Value());
    BN_nnmod(rest.get(), x.get(), y.get(), context.get());
    ASSERT_EQ(a.Mod(b), rest.Value());
  }
}

TEST(BigInteger, ModPowAgreesWithPeer) {
  std::mt19937_64 random(7);
  const std::unique_ptr<BN_CTX, void (*)(BN_CTX*)> context(BN_CTX_new(), BN_CTX_free);
  for (int i = 0; i < 100; ++i) {
    const TBigInteger a = RandomValue(random, 6).Abs(), e = RandomValue(random, 2).Abs(), n = RandomValue(random, 4);
    if (n.Abs() < 2) continue;
    const TPeer result;
    BN_mod_exp(result.get(), TPeer(a).get(), TPeer(e).get(), TPeer(n.Abs()).get(), context.get());
    ASSERT_EQ(a.ModPow(e, n), result.Value()) << a.ToString(16) << "^" << e.ToString(16) << " mod " << n.ToString(16);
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
  EXPECT_EQ(TBigInteger().BitCount(), 0u);
}

TEST(BigInteger, FailsInsteadOfDividingByZero) {
  EXPECT_EQ(ErrorOf([] { TBigInteger(1) / 0; }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger().Mod(0); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger(2).ModPow(65537, 0); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([] { TBigInteger(2).ModPow(-1, 7); }), seNotPositiveExponents);
}
