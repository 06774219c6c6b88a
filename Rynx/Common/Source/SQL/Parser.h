// The one lexer: cuts a text into tokens, by the rules of a language.
#pragma once

#include <initializer_list>
#include <string>

#include "Base/Text.h"
#include "SQL/ParserRules.h"

namespace rynx {

class TParserStream;

// tkWord: a keyword or a plain name. tkNumber: digits, perhaps with a fraction; no sign and no exponent.
enum class TTokenKind : uint8_t { tkEnd, tkWord, tkNumber, tkSymbol, tkString, tkQuotedName, tkBlank, tkComment };
using enum TTokenKind;

struct TSQLToken {
  TTokenKind Kind = tkEnd;
  size_t Position = 0;    // in the parser's Text()
  std::string_view Text;  // as written there, with its quotes

  // Whether this is that word, in any letter case, or that number or symbol. Never true of quoted text.
  bool Is(std::string_view wordOrSymbol) const {
    return Kind >= tkWord && Kind <= tkSymbol && kelvorn::EqualsNoCase(Text, wordOrSymbol);
  }
  size_t EndPosition() const { return Position + Text.size(); }
};

// Reading a token only finds its kind and its place; codes, texts and lines are worked out when they are asked for.
// What is not closed runs to the end of the text. Over a text, a copy reads ahead without moving the original.
class TParser {
 public:
  // Text, stream and rules outlive the parser.
  explicit TParser(std::string_view text, const TParserRules& rules = kDefaultRules) : text_(text), rules_(&rules) {}
  explicit TParser(TParserStream& stream, const TParserRules& rules = kDefaultRules)
      : rules_(&rules), stream_(&stream) {}

  // These may change between any two tokens.
  bool OmitBlank = true;
  bool OmitComment = false;
  bool OmitInlineComment = false;   // there are none: their characters are tokens like others
  bool OmitStringQuote = false;     // there are no strings: their quotes are symbols
  bool OmitKeywords = false;        // all words are lxIdentifier
  bool Uppered = true;              // the Lexem() of a keyword
  bool QuotedString = false;        // the Lexem() of a string has its quotes
  bool BackslashEscapes = false;    // in strings
  bool AlternativeQuoting = false;  // q'[text]'
  bool DollarQuoting = false;       // $tag$text$tag$
  char DecSeparator = '.';          // 0: numbers have no fractions
  std::string_view CommentBegin = "/*", CommentEnd = "*/";

  // Reads the next token. False at the end of the text. Throws at a character that the rules refuse.
  bool GetNext() { return stream_ ? ScanStream() : Scan(); }
  // The same, and answers its code.
  int GetNextToken() { return GetNext() ? Code() : lxEnd; }
  // The token that was read last is read again. It is the current one until then.
  void Back() { next_ = previousEnd_; }
  // A stream is not rewound: it begins anew with what it still holds.
  void ToBegin();
  void SetText(std::string_view text);
  // Lets the text end before that position.
  void EndAt(size_t position) { text_ = text_.substr(0, position); }

  // Of a stream, the part that is at hand; it and the token's Text last until the next token is read.
  std::string_view Text() const { return text_; }
  // The token that was read last; at first, and at the end of the text, one of the kind tkEnd.
  const TSQLToken& Token() const { return token_; }
  int Code() const;
  // Its text; of a string, what stands between the quotes, as written; at the end, what was passed over on the way.
  std::string Lexem() const;
  // Where the token before it ended. Blanks and comments may lie between the two.
  size_t PreviousEnd() const { return previousEnd_; }

  // Reads on to the first of these words and symbols that is not in brackets which open on the way. False when the
  // brackets around close, or the text ends, before there is one.
  bool ToLexem(std::initializer_list<std::string_view> wordsAndSymbols);
  // Reads on to that word, number or symbol, in brackets or not.
  bool ToLexem(std::string_view lexem);
  // These answer the code of the token at which they stop, lxEnd if there is none. A bracket counts before it is
  // compared. In a nested query, the bracket that closes it stops the search, too.
  int ToLexem(int code, bool skipSubQueries);
  int ToLexem(std::initializer_list<int> codes, bool isNestedQuery);

  const TParserRules& Rules() const { return *rules_; }
  std::string_view GetSymbolByCode(int code) const { return rules_->SymbolLexems.TextOf(code); }

  // Bytes of UTF-8 from the start of the text or stream: how far it is read, where the last scan began, before what
  // it passed over, and where the scan before that began.
  int64_t CurrPos() const { return Offset() + next_; }
  int64_t PrevPos() const { return Offset() + previousEnd_; }
  int64_t PrevPrevPos() const { return Offset() + beforePreviousEnd_; }
  // The first two of these as lines and columns, from 0. Each call counts through Text().
  int64_t CurrLine() const { return PlaceOf(next_).Line; }
  int64_t CurrCol() const { return PlaceOf(next_).Column; }
  int64_t PrevLine() const { return PlaceOf(previousEnd_).Line; }
  int64_t PrevCol() const { return PlaceOf(previousEnd_).Column; }

  struct TPlace {
    int64_t Line = 0, Column = 0;
    bool IsAfterReturn = false;  // a line feed here belongs to the break before it

    void Pass(std::string_view text);
  };

 private:
  bool Scan();
  bool ScanStream();
  TTokenKind ScanToken();
  TTokenKind ScanNumber();
  TTokenKind ScanSymbol();
  TTokenKind ScanQuoted(TTokenKind kind);
  TTokenKind ScanDelimited(size_t openerLength, std::string_view closer);
  TTokenKind ScanAlternativeQuoted();
  TTokenKind ScanDollarQuoted();
  void SkipWhile(TCharacter first, TCharacter last);
  bool SkipPast(std::string_view end, size_t from);
  bool NextIs(TCharacter wanted, size_t ahead = 0) const;
  int64_t Offset() const;
  TPlace PlaceOf(size_t position) const;

  std::string_view text_;
  const TParserRules* rules_;
  TParserStream* stream_ = nullptr;
  size_t next_ = 0;
  size_t previousEnd_ = 0;
  int64_t beforePreviousEnd_ = 0;  // negative when the stream has dropped it
  TSQLToken token_;
  uint32_t opener_ = 0, closer_ = 0;  // the lengths of the quotes of a string
};

}  // namespace rynx
