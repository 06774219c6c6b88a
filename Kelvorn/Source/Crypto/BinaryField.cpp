#include "Crypto/BinaryField.h"

#include "Base/Errors.h"

namespace kelvorn {
namespace {

using TWords = TBigInteger::TWords;

// Puts a zero between the bits of the lower half of a word.
uint64_t SpreadBits(uint64_t word) {
  word &= 0xFFFFFFFF;
  word = (word | word << 16) & 0x0000FFFF0000FFFF;
  word = (word | word << 8) & 0x00FF00FF00FF00FF;
  word = (word | word << 4) & 0x0F0F0F0F0F0F0F0F;
  word = (word | word << 2) & 0x3333333333333333;
  return (word | word << 1) & 0x5555555555555555;
}

}  // namespace

TBinaryField::TBinaryField(const TBigInteger& polynomial) : polynomial_(polynomial) {
  for (size_t bit = polynomial.BitCount(); bit-- > 0;)
    if (polynomial.GetBit(bit)) terms_.push_back(bit);
  if ((terms_.size() != 3 && terms_.size() != 5) || terms_.back() != 0) throw EKvError(seInvalidInputArgs);
}

TBigInteger TBinaryField::Reduce(TWords words) const {
  // x^m equals the sum of the lower terms, so what stands from x^m upward is folded down, word by word from the top.
  const size_t degree = terms_[0];
  for (size_t i = words.size(); i-- > degree / 64;) {
    const size_t kept = i == degree / 64 ? degree % 64 : 0;
    while (const uint64_t high = words[i] >> kept) {
      words[i] ^= high << kept;
      for (size_t term = 1; term < terms_.size(); ++term) {
        const size_t at = i * 64 + kept - degree + terms_[term];
        words[at / 64] ^= high << at % 64;
        if (at % 64 != 0 && at / 64 < i) words[at / 64 + 1] ^= high >> (64 - at % 64);
      }
    }
  }
  return TBigInteger(std::move(words));
}

TBigInteger TBinaryField::Mod_GF2m(const TBigInteger& a) const {
  return Reduce(a.Words());
}

TBigInteger TBinaryField::ModMul_GF2m(const TBigInteger& a, const TBigInteger& b) const {
  const TWords& x = a.Words();
  const TWords& y = b.Words();
  // The products of b with the sixteen polynomials below x^4; then four bits of every word of a at a time.
  const size_t width = y.size() + 1;
  TWords multiples(16 * width);
  for (size_t factor = 1; factor < 16; ++factor)
    for (size_t i = 0; i < width; ++i) {
      const uint64_t* half = &multiples[factor / 2 * width];
      const uint64_t doubled = half[i] << 1 | (i > 0 ? half[i - 1] >> 63 : 0);
      multiples[factor * width + i] = doubled ^ (factor % 2 != 0 && i < y.size() ? y[i] : 0);
    }

  TWords product(x.size() + width);
  for (int shift = 60; shift >= 0; shift -= 4) {
    for (size_t i = product.size(); i-- > 0;) product[i] = product[i] << 4 | (i > 0 ? product[i - 1] >> 60 : 0);
    for (size_t i = 0; i < x.size(); ++i) {
      const uint64_t* multiple = &multiples[(x[i] >> shift & 15) * width];
      for (size_t j = 0; j < width; ++j) product[i + j] ^= multiple[j];
    }
  }
  return Reduce(std::move(product));
}

TBigInteger TBinaryField::ModSqr_GF2m(const TBigInteger& a) const {
  TWords square;
  square.reserve(a.Words().size() * 2);
  for (const uint64_t word : a.Words()) {
    square.push_back(SpreadBits(word));
    square.push_back(SpreadBits(word >> 32));
  }
  return Reduce(std::move(square));
}

TBigInteger TBinaryField::ModInv_GF2m(const TBigInteger& a) const {
  // Euclid's algorithm: u = x * a and v = y * a, modulo the polynomial, until u is 1.
  TBigInteger u = Mod_GF2m(a), v = polynomial_, x = 1, y = 0;
  while (u != 1) {
    if (u.IsZero()) throw EKvError(seInvalidInputArgs);
    if (u.BitCount() < v.BitCount()) {
      std::swap(u, v);
      std::swap(x, y);
    }
    const size_t shift = u.BitCount() - v.BitCount();
    u = u ^ v << shift;
    x = x ^ y << shift;
  }
  return Mod_GF2m(x);
}

}  // namespace kelvorn
