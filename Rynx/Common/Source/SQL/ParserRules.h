// What tells one language from another for TParser: constant tables of characters, symbols and keywords.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace rynx {

// The codes of tokens. Symbols and keywords have the positive ones of their lists.
inline constexpr int lxEnd = 0, lxUnknownSymbol = -102, lxIdentifier = -103, lxNumber = -105, lxString = -106,
                     lxBlank = -107, lxComment = -108;

struct TLexem {
  std::string_view Text;  // in upper case
  int Code = 0;
};

// The entries of all these arrays in the order that a TLexemList needs. A text that comes twice does not compile.
template <size_t... Sizes>
consteval auto SortLexems(const TLexem (&... lists)[Sizes]) {
  std::array<TLexem, (Sizes + ...)> all;
  auto end = all.begin();
  ((end = std::ranges::copy(lists, end).out), ...);
  std::ranges::sort(all, {}, [](const TLexem& lexem) { return std::pair(lexem.Text.size(), lexem.Text); });
  if (std::ranges::adjacent_find(all, {}, &TLexem::Text) != all.end()) throw "a lexeme is listed twice";
  return all;
}

// Looks texts up in what SortLexems has made, which outlives it.
class TLexemList {
 public:
  constexpr TLexemList() = default;
  template <size_t Size>
  constexpr TLexemList(const std::array<TLexem, Size>& sorted)
      : lexems_(sorted), maxLength_(sorted.back().Text.size()) {}

  size_t MaxLength() const { return maxLength_; }
  // The code of the text, in any letter case; 0 when it is not listed.
  int FindLexem(std::string_view text) const;
  // Empty when no entry has the code.
  std::string_view TextOf(int code) const;

 private:
  std::span<const TLexem> lexems_;
  size_t maxLength_ = 0;
};

// chDollar: a symbol that may go on a name, though not begin one. chCommentMark: a symbol that may open an inline
// comment. chRefused: an error wherever a token would begin with it.
enum class TCharacter : uint8_t {
  chAlpha,
  chDigit,
  chDollar,
  chSymbol,
  chCommentMark,
  chStringQuote,
  chIdentQuote,
  chBlank,
  chRefused
};
using enum TCharacter;

class TCharacters {
 public:
  // Letters, "_" and all beyond ASCII are chAlpha, and control characters other than blanks are refused.
  constexpr TCharacters() {
    for (int c = 0; c < 256; ++c) {
      const bool isAlpha = (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_' || c >= 0x80;
      classes_[c] = isAlpha ? chAlpha : c >= '0' && c <= '9' ? chDigit : c > ' ' ? chSymbol : chRefused;
    }
    classes_['$'] = chDollar;
    classes_[' '] = classes_['\t'] = classes_['\r'] = classes_['\n'] = chBlank;
  }

  constexpr TCharacters With(std::string_view characters, TCharacter as) const {
    TCharacters changed = *this;
    for (const char c : characters) changed.classes_[static_cast<unsigned char>(c)] = as;
    return changed;
  }
  constexpr TCharacters Replacing(TCharacter from, TCharacter to) const {
    TCharacters changed = *this;
    std::ranges::replace(changed.classes_, from, to);
    return changed;
  }

  TCharacter operator[](char c) const { return classes_[static_cast<unsigned char>(c)]; }

 private:
  std::array<TCharacter, 256> classes_{};
};

inline constexpr auto DefaultSymbolLexems = SortLexems(
    {{"!", 1},  {"\"", 2}, {"#", 3},  {"$", 4},   {"%", 5},  {"&", 6},  {"'", 7},  {"(", 8},  {")", 9},  {"*", 10},
     {"+", 11}, {",", 12}, {"-", 13}, {".", 14},  {"/", 15}, {":", 16}, {";", 17}, {"<", 18}, {"=", 19}, {">", 20},
     {"?", 21}, {"@", 22}, {"[", 23}, {"\\", 24}, {"]", 25}, {"^", 26}, {"_", 27}, {"`", 28}});
inline constexpr auto DefaultKeywordLexems = SortLexems({{"AND", 29}, {"NOT", 30}, {"OR", 31}});

constexpr bool IsSymbolCode(int code) {
  return code >= 1 && code <= 28;
}

// A language names only what it has differently: constexpr TParserRules kRules{.KeywordLexems = kKeywords};
struct TParserRules {
  TCharacters Characters = TCharacters().With("'\"", chStringQuote).With("/", chCommentMark);
  TLexemList SymbolLexems = DefaultSymbolLexems;
  TLexemList KeywordLexems = DefaultKeywordLexems;
  // Asked at each chCommentMark, with the text from there on.
  bool (*IsInlineComment)(std::string_view text) = [](std::string_view text) { return text.starts_with("//"); };
  std::string_view InlineCommentEnds = "\r\n";  // each of them
  std::string_view DoubledQuotes = "";          // those that stand for themselves when they are written twice
  bool NamesMayStartWithDigits = false;
};

inline constexpr TParserRules kDefaultRules;

}  // namespace rynx
