#include "Base/Mask.h"

#include <algorithm>
#include <optional>

#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

class TMaskCompiler {
 public:
  explicit TMaskCompiler(std::string_view mask) : mask_(mask), characters_(Utf8ToUtf32(ToUpper(mask))) {}

  TWildcardPattern Compile() {
    for (; at_ < characters_.size(); ++at_) {
      const char32_t c = characters_[at_];
      if (c == '*') {
        pattern_.AddStar();
      } else if (c != '?') {
        CountStar();
        c == '[' ? ReadSet() : pattern_.AddCharacter(c);
      } else if (!pattern_.EndsInStar()) {
        pattern_.AddAnyCharacter();
      }
    }
    CountStar();
    return std::move(pattern_);
  }

 private:
  static constexpr int kMaxStars = 30;

  void CountStar() {
    if (pattern_.EndsInStar() && ++stars_ > kMaxStars) Refuse();
  }

  void ReadSet() {
    char32_t c = NextOfSet();
    const bool isNegated = c == '!';
    if (isNegated) c = NextOfSet();
    std::vector<TWildcardPattern::TRange> ranges;
    for (; c != ']'; c = NextOfSet()) {
      if (c != '-')
        ranges.emplace_back(c, c);
      else if (ranges.empty())
        Refuse();
      else
        ranges.back().second = std::max(ranges.back().second, NextOfSet());
    }
    if (ranges.empty()) Refuse();
    pattern_.AddSet(ranges, isNegated);
  }

  char32_t NextOfSet() {
    if (++at_ == characters_.size()) Refuse();
    return characters_[at_];
  }

  [[noreturn]] void Refuse() const { throw Exception(Format("'%s' is an invalid mask at (%d)", mask_, at_ + 1)); }

  const std::string_view mask_;
  const std::u32string characters_;
  size_t at_ = 0;
  int stars_ = 0;
  TWildcardPattern pattern_;
};

}  // namespace

void TWildcardPattern::AddSet(const std::vector<TRange>& ranges, bool isNegated) {
  states_.push_back({std::exchange(endsInStar_, false), isNegated, ranges});
}

bool TWildcardPattern::TState::Takes(char32_t c) const {
  return std::ranges::any_of(Ranges, [c](TRange range) { return c >= range.first && c <= range.second; }) !=
         IsNegated;
}

// Only the last star is ever given more to take: whatever an earlier one could take, it can take too.
bool TWildcardPattern::Matches(std::string_view text) const {
  std::optional<size_t> starState;
  std::string_view behindStar;
  for (size_t state = 0;;) {
    if (state == states_.size()) {
      if (endsInStar_ || text.empty()) return true;
    } else {
      if (text.empty()) return false;
      if (states_[state].IsBehindStar) starState = state, behindStar = text;
      if (states_[state++].Takes(TakeCharacter(text))) continue;
    }
    if (!starState) return false;
    TakeCharacter(behindStar);
    text = behindStar;
    state = *starState;
  }
}

TKvMask::TKvMask(std::string_view mask) : pattern_(TMaskCompiler(mask).Compile()) {}

bool TKvMask::Matches(std::string_view text) const {
  return pattern_.Matches(ToUpper(text));
}

}  // namespace kelvorn
