/*
 * Checks arithmetic on polynomials over GF(2), held as big integers with one bit per coefficient,
 * against OpenSSL's BN_GF2m functions. A field is built from its reduction polynomial, and its
 * methods take operands that have not been reduced beforehand. The second test covers polynomials
 * that are refused and elements that cannot be inverted.
 */
#include "Crypto/BinaryField.h"

#include <gtest/gtest.h>

#include "NumberPeer.h"

using namespace kelvorn;

namespace {

// Each term is an exponent, so {4, 1, 0} sets bits 4, 1 and 0 and gives 19.
TBigInteger Polynomial(std::initializer_list<int> terms) {
  TBigInteger value;
  for (const int term : terms) value.SetBit(term);
  return value;
}

}  // namespace

TEST(BinaryField, AgreesWithPeer) {
  const TBigInteger polynomials[] = {
      Polynomial({4, 1, 0}),    Polynomial({64, 4, 3, 1, 0}), Polynomial({163, 7, 6, 3, 0}),
      Polynomial({193, 15, 0}), Polynomial({239, 158, 0}),    Polynomial({571, 10, 5, 2, 0}),
  };
  std::mt19937_64 random(5);
  for (const TBigInteger& polynomial : polynomials) {
    const TBinaryField field(polynomial);
    const TPeerNumber f(polynomial), result;
    for (int i = 0; i < 200; ++i) {
      const TBigInteger a = RandomNumber(random, 18).Abs(), b = RandomNumber(random, 9).Abs();
      SCOPED_TRACE(polynomial.ToString(16) + ": " + a.ToString(16) + ", " + b.ToString(16));
      BN_GF2m_mod(result, TPeerNumber(a), f);
      ASSERT_EQ(field.Mod_GF2m(a), result.Value());
      BN_GF2m_mod_mul(result, TPeerNumber(a), TPeerNumber(b), f, PeerContext());
      ASSERT_EQ(field.ModMul_GF2m(a, b), result.Value());
      BN_GF2m_mod_sqr(result, TPeerNumber(a), f, PeerContext());
      ASSERT_EQ(field.ModSqr_GF2m(a), result.Value());
      // A multiple of the polynomial reduces to zero and has no inverse. With degree 4 there are
      // just 16 remainders, so this comes up often.
      if (field.Mod_GF2m(a).IsZero()) continue;
      BN_GF2m_mod_inv(result, TPeerNumber(a), f, PeerContext());
      ASSERT_EQ(field.ModInv_GF2m(a), result.Value());
      BN_GF2m_mod_div(result, TPeerNumber(b), TPeerNumber(a), f, PeerContext());
      ASSERT_EQ(field.ModDiv_GF2m(b, a), result.Value());
    }
  }
}

TEST(BinaryField, RefusesWhatHasNoAnswer) {
  // These have four terms, no constant term, and no terms at all.
  for (const auto& terms : {Polynomial({4, 3, 1, 0}), Polynomial({4, 2, 1}), TBigInteger()})
    EXPECT_EQ(ErrorOf([&] { TBinaryField field(terms); }), seInvalidInputArgs) << terms.ToString(2);
  const TBinaryField field(Polynomial({4, 1, 0}));
  EXPECT_EQ(ErrorOf([&] { field.ModInv_GF2m(0); }), seInvalidInputArgs);
  EXPECT_EQ(ErrorOf([&] { field.ModInv_GF2m(Polynomial({4, 1, 0})); }), seInvalidInputArgs);

  // Over GF(2) this is the square of x^2 + x + 1. The constructor accepts it, so the missing
  // inverse shows up only when dividing by that factor.
  const TBinaryField square(Polynomial({4, 2, 0}));
  EXPECT_EQ(square.GetSetBitsArray(), (std::vector<size_t>{4, 2, 0}));
  EXPECT_EQ(ErrorOf([&] { square.ModDiv_GF2m(1, Polynomial({2, 1, 0})); }), seInvalidInputArgs) << "its root";
}
