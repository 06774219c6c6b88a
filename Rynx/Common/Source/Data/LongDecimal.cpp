/*
 * Keeps a decimal as its significant digits and the place of the point, so that the value is
 * 0.digits times ten to the power of point_. Read brings what it accepts into one form, without
 * zeros at either end. Comparing, cutting and writing rely on that form.
 */
#include "Data/LongDecimal.h"

#include <algorithm>
#include <charconv>
#include <tuple>

#include "Base/Text.h"

namespace rynx {
namespace {

// Answers whether it was a minus.
bool TakeSign(std::string_view& text) {
  const bool isNegative = text.starts_with('-');
  if (isNegative || text.starts_with('+')) text.remove_prefix(1);
  return isNegative;
}

std::optional<int64_t> ReadExponent(std::string_view text) {
  const bool isNegative = TakeSign(text);
  // 32 bits keep the sum in Read from overflowing int64_t; a larger exponent makes the whole text
  // unreadable.
  uint32_t magnitude;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), magnitude);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return isNegative ? -int64_t{magnitude} : magnitude;
}

}  // namespace

std::optional<TLongDecimal> TLongDecimal::Read(std::string_view text) {
  TLongDecimal number;
  number.isNegative_ = TakeSign(text);
  const size_t mark = text.find_first_of("eE");
  const std::optional<int64_t> exponent = mark == text.npos ? 0 : ReadExponent(text.substr(mark + 1));
  std::string& digits = number.digits_ = text.substr(0, mark);
  const size_t point = std::min(digits.find_first_of(".,"), digits.size());
  digits.erase(point, 1);
  if (!exponent || !std::ranges::all_of(digits, kelvorn::IsDigit)) return std::nullopt;

  const size_t zeros = std::min(digits.find_first_not_of('0'), digits.size());
  digits.erase(0, zeros);
  // 0.050 has its point at 1 and loses two zeros, which gives -1 and, after DropLastZeros, the
  // digit 5.
  number.point_ = static_cast<int64_t>(point) - static_cast<int64_t>(zeros) + *exponent;
  number.DropLastZeros();
  return number;
}

void TLongDecimal::DropLastZeros() {
  digits_.erase(digits_.find_last_not_of('0') + 1);
  // Resets the sign and the point as well, so -0 equals 0.
  if (digits_.empty()) *this = {};
}

int64_t TLongDecimal::WholeDigits() const {
  return std::max<int64_t>(point_, 0);
}

int64_t TLongDecimal::FractionDigits() const {
  return std::max<int64_t>(DigitSpan() - point_, 0);
}

std::strong_ordering TLongDecimal::operator<=>(const TLongDecimal& other) const {
  const auto sign = [](const TLongDecimal& number) { return number.isNegative_ ? -1 : !number.digits_.empty(); };
  if (sign(*this) != sign(other)) return sign(*this) <=> sign(other);
  // Since the first digit is not zero, the larger point_ is the larger magnitude. The digits then
  // compare as text, 15 before 2, like 0.15 before 0.2.
  const auto magnitudes = std::tie(point_, digits_) <=> std::tie(other.point_, other.digits_);
  return isNegative_ ? 0 <=> magnitudes : magnitudes;
}

bool TLongDecimal::CutFraction(int64_t places) {
  if (FractionDigits() <= places) return false;
  digits_.resize(std::max<int64_t>(point_ + places, 0));
  DropLastZeros();
  return true;
}

std::string TLongDecimal::Text() const {
  const int64_t whole = std::max<int64_t>(point_, 1);
  // With point_ -1 and the digit 5 this gives 005 and then 0.05; with point_ 3 and the digits 12 a
  // zero is added behind, 120.
  std::string text = std::string(whole - point_, '0') + digits_;
  if (std::ssize(text) > whole)
    text.insert(whole, 1, '.');
  else
    text.resize(whole, '0');
  return isNegative_ ? '-' + text : text;
}

}  // namespace rynx
