// Texts against patterns with wildcards.
#pragma once

#include <string_view>
#include <utility>
#include <vector>

namespace kelvorn {

// A pattern of any notation, put together from left to right. It matches whole texts, by characters, in a time that
// grows no faster than the text's length times its own.
class TWildcardPattern {
 public:
  using TRange = std::pair<char32_t, char32_t>;  // the first and the last

  // Any number of characters, also none.
  void AddStar() { endsInStar_ = true; }
  // One character that is in one of the ranges, or in none of them.
  void AddSet(const std::vector<TRange>& ranges, bool isNegated);
  void AddCharacter(char32_t c) { AddSet({{c, c}}, false); }
  void AddAnyCharacter() { AddSet({}, true); }
  bool EndsInStar() const { return endsInStar_; }

  bool Matches(std::string_view text) const;

 private:
  struct TState {
    bool IsBehindStar;
    bool IsNegated;
    std::vector<TRange> Ranges;

    bool Takes(char32_t c) const;
  };

  std::vector<TState> states_;
  bool endsInStar_ = false;
};

// "*" stands for any characters, "?" for one, [a-cx] for one of these and [!a-cx] for any other; a "?" behind a "*"
// adds nothing. ASCII letters match in either case.
// Not for the names in certificates: whoever made the certificate would choose the mask.
class TKvMask {
 public:
  // Raises an error for a set that is empty or not closed, and for more than 30 stars.
  explicit TKvMask(std::string_view mask);

  bool Matches(std::string_view text) const;

 private:
  TWildcardPattern pattern_;
};

inline bool FileNameMatchesMask(std::string_view fileName, std::string_view mask) {
  return TKvMask(mask).Matches(fileName);
}

}  // namespace kelvorn
