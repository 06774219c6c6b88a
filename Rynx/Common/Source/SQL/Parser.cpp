/*
 * Cuts a text into tokens and searches it for words, symbols and codes. Scan passes what is to be
 * omitted, then ScanToken chooses by the first character which scanner moves next_ behind the
 * token. Tokens point into the text, so it must outlive them. The lengths in opener_ and closer_
 * belong to the quoted token scanned last, and Lexem strips its quotes by them.
 */
#include "SQL/Parser.h"

#include "Base/Errors.h"

namespace rynx {
namespace {

// The same codes as "(" and ")" have in the symbol table of Lexer.cpp; changed in one place alone,
// they would break the counting of nested brackets.
constexpr int kLeftBracket = 8, kRightBracket = 9;

int DepthChange(int code) {
  return (code == kLeftBracket) - (code == kRightBracket);
}

[[noreturn]] void Refuse(char c) {
  throw kelvorn::Exception(
      kelvorn::Format("Parser: The unknown symbol $%.4X  '%s'", static_cast<uint8_t>(c), std::string_view(&c, 1)));
}

}  // namespace

int TLexemList::FindLexem(std::string_view text) const {
  if (text.size() > maxLength_) return 0;
  // Needs the list sorted by length, then by letters in upper case: "OR" stands before "AND",
  // being shorter. The bisection yields the first lexem that is not before the text, which may
  // still be a different one.
  const auto found = std::ranges::partition_point(lexems_, [text](const TLexem& lexem) {
    if (lexem.Text.size() != text.size()) return lexem.Text.size() < text.size();
    return std::ranges::lexicographical_compare(lexem.Text, text, {}, {}, kelvorn::AsciiUpper);
  });
  return found != lexems_.end() && kelvorn::EqualsNoCase(found->Text, text) ? found->Code : 0;
}

std::string_view TLexemList::TextOf(int code) const {
  const auto found = std::ranges::find(lexems_, code, &TLexem::Code);
  return found == lexems_.end() ? std::string_view() : found->Text;
}

void TParser::ToBegin() {
  next_ = previousEnd_ = beforePreviousEnd_ = 0;
  token_ = {};
}

void TParser::SetText(std::string_view text) {
  text_ = text;
  stream_ = nullptr;
  ToBegin();
}

inline bool TParser::NextIs(TCharacter wanted, size_t ahead) const {
  return next_ + ahead < text_.size() && rules_->Characters[text_[next_ + ahead]] == wanted;
}

// Passes the next character, and those behind it that are of these classes.
inline void TParser::SkipWhile(TCharacter first, TCharacter last) {
  const TCharacters& characters = rules_->Characters;
  // The first character is passed unchecked, as callers have tested it. The others are tested
  // against a range of classes, so the order of TCharacter's enumerators matters.
  size_t at = next_ + 1;
  while (at < text_.size() && characters[text_[at]] >= first && characters[text_[at]] <= last) ++at;
  next_ = at;
}

bool TParser::SkipPast(std::string_view end, size_t from) {
  const size_t found = text_.find(end, from);
  next_ = found == text_.npos ? text_.size() : found + end.size();
  return found != text_.npos;
}

inline TTokenKind TParser::ScanSymbol() {
  const TLexemList& symbols = rules_->SymbolLexems;
  // Tries the longest symbol first: with both < and <= in a table, <=5 begins with <=. A character
  // in no table still makes a symbol of length 1, so the scan moves on.
  size_t length = symbols.MaxLength();
  while (length > 1 && (length > text_.size() - next_ || !symbols.FindLexem(text_.substr(next_, length)))) --length;
  next_ += std::max<size_t>(length, 1);
  return tkSymbol;
}

inline TTokenKind TParser::ScanToken() {
  const char first = text_[next_];
  // Comes before the look at the class, or the opener's first character would be scanned by
  // itself.
  if (CommentBegin.starts_with(first) && text_.substr(next_).starts_with(CommentBegin)) {
    SkipPast(CommentEnd, next_ + CommentBegin.size());
    return tkComment;
  }
  const TCharacter character = rules_->Characters[first];
  if (character == chAlpha) {
    if (AlternativeQuoting && kelvorn::AsciiLower(first) == 'q' && NextIs(chStringQuote, 1))
      return ScanAlternativeQuoted();
    SkipWhile(chAlpha, chDollar);
    return tkWord;
  }
  switch (character) {
    case chBlank:
      SkipWhile(chBlank, chBlank);
      return tkBlank;
    case chDigit:
      return ScanNumber();
    case chStringQuote:
      return OmitStringQuote ? ScanSymbol() : ScanQuoted(tkString);
    case chIdentQuote:
      return ScanQuoted(tkQuotedName);
    case chCommentMark:
      if (OmitInlineComment || !rules_->IsInlineComment(text_.substr(next_))) return ScanSymbol();
      next_ = std::min(text_.find_first_of(rules_->InlineCommentEnds, next_), text_.size());
      return tkComment;
    case chDollar:
      return DollarQuoting && next_ + 1 < text_.size() && !NextIs(chDigit, 1) ? ScanDollarQuoted() : ScanSymbol();
    case chRefused:
      Refuse(first);
    default:
      return ScanSymbol();
  }
}

bool TParser::Scan() {
  beforePreviousEnd_ = previousEnd_;
  // Set once, before the loop, so omitted blanks and comments lie between previousEnd_ and the
  // token; Lexem returns them at the end of the text.
  previousEnd_ = next_;
  for (;;) {
    while (OmitBlank && NextIs(chBlank)) ++next_;
    const size_t start = next_;
    if (start >= text_.size()) {
      token_ = {tkEnd, start, {}};
      return false;
    }
    const TTokenKind kind = ScanToken();
    if (kind == tkComment && OmitComment) continue;
    token_ = {kind, start, {text_.data() + start, next_ - start}};
    return true;
  }
}

TTokenKind TParser::ScanNumber() {
  SkipWhile(chDigit, chDigit);
  if (rules_->NamesMayStartWithDigits && NextIs(chAlpha)) {
    SkipWhile(chAlpha, chDollar);
    return tkWord;
  }
  // 12.5 is one number; in "12." no digit follows, and the separator is left for the next token.
  // NextIs also makes sure that text_[next_] exists, so it is asked first.
  if (DecSeparator && NextIs(chDigit, 1) && text_[next_] == DecSeparator) SkipWhile(chDigit, chDigit);
  return tkNumber;
}

TTokenKind TParser::ScanQuoted(TTokenKind kind) {
  const char quote = text_[next_];
  const char escape = BackslashEscapes && kind == tkString ? '\\' : quote;
  size_t at = next_ + 1;
  for (; at < text_.size(); ++at) {
    if (text_[at] != quote && text_[at] != escape) continue;
    const bool isDoubled = text_.substr(at + 1).starts_with(quote) && rules_->DoubledQuotes.find(quote) != text_.npos;
    if (text_[at] == quote && !isDoubled) break;
    // Passes the second of a pair: the second quote in 'it''s', or whatever follows a backslash. A
    // backslash that ends the text takes at beyond its size, hence the bound below.
    ++at;
  }
  opener_ = 1;
  closer_ = at < text_.size();
  next_ = std::min(at + 1, text_.size());
  return kind;
}

TTokenKind TParser::ScanDelimited(size_t openerLength, std::string_view closer) {
  opener_ = std::min(openerLength, text_.size() - next_);
  closer_ = SkipPast(closer, next_ + opener_) ? closer.size() : 0;
  return tkString;
}

TTokenKind TParser::ScanAlternativeQuoted() {
  constexpr std::string_view kOpening = "(<[{", kClosing = ")>]}";
  const char delimiter = next_ + 2 < text_.size() ? text_[next_ + 2] : '\0';
  const size_t bracket = kOpening.find(delimiter);
  // q'[it's]' ends at ]', so the quote inside is text; a delimiter that is no opening bracket
  // closes itself.
  const char closer[] = {bracket == kOpening.npos ? delimiter : kClosing[bracket], text_[next_ + 1]};
  return ScanDelimited(3, {closer, 2});
}

TTokenKind TParser::ScanDollarQuoted() {
  // For $a$x$a$ the tag is $a$, which also closes the string. Without a second "$" the tag is the
  // rest of the text, and nothing closes it.
  const std::string_view tag = text_.substr(next_, std::min(text_.find('$', next_ + 1), text_.size()) + 1 - next_);
  return ScanDelimited(tag.size(), tag);
}

int TParser::Code() const {
  // Indexed by the token's kind, so it must follow the order of TTokenKind. These codes serve
  // where the tables have none; a quoted name is not looked up and stays an identifier even if it
  // spells a keyword.
  constexpr int kCodes[] = {lxEnd,    lxIdentifier, lxNumber, lxUnknownSymbol,
                            lxString, lxIdentifier, lxBlank,  lxComment};
  int listed = 0;
  if (token_.Kind == tkSymbol) listed = rules_->SymbolLexems.FindLexem(token_.Text);
  if (token_.Kind == tkWord && !OmitKeywords) listed = rules_->KeywordLexems.FindLexem(token_.Text);
  return listed ? listed : kCodes[static_cast<int>(token_.Kind)];
}

std::string TParser::Lexem() const {
  const std::string_view text = token_.Text;
  if (token_.Kind == tkEnd) return std::string(text_.substr(previousEnd_, token_.Position - previousEnd_));
  if (token_.Kind == tkString && !QuotedString)
    return std::string(text.substr(opener_, text.size() - opener_ - closer_));
  return token_.Kind == tkWord && Uppered && Code() > 0 ? kelvorn::ToUpper(text) : std::string(text);
}

bool TParser::ToLexem(std::initializer_list<std::string_view> wordsAndSymbols) {
  for (int depth = 0; GetNext();) {
    if (depth == 0 && std::ranges::any_of(wordsAndSymbols, [this](auto sought) { return token_.Is(sought); }))
      return true;
    if (token_.Is("(")) ++depth;
    // This bracket closes one opened before the search began, so the level searched is over.
    if (token_.Is(")") && --depth < 0) return false;
  }
  return false;
}

bool TParser::ToLexem(std::string_view lexem) {
  while (GetNext())
    if (token_.Is(lexem)) return true;
  return false;
}

int TParser::ToLexem(int code, bool skipSubQueries) {
  if (skipSubQueries) return ToLexem({code}, false);
  while (GetNext())
    if (Code() == code) return code;
  return lxEnd;
}

int TParser::ToLexem(std::initializer_list<int> codes, bool isNestedQuery) {
  for (int depth = 0; GetNext();) {
    const int code = Code();
    // Counted before the comparison: in "(SELECT 1 FROM a) FROM b" the first FROM is at depth 1
    // and passed, the second at 0 and found. In a nested query the bracket that ends it gives -1,
    // and its code is returned.
    depth += DepthChange(code);
    if (depth == 0 ? std::ranges::find(codes, code) != codes.end() : depth < 0 && isNestedQuery) return code;
  }
  return lxEnd;
}

}  // namespace rynx
