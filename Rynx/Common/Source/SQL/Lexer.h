// Cuts SQL text into tokens, by the rules of the MySQL server.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>

namespace rynx {

// tkWord: a keyword, a plain name or a number. tkString: text in apostrophes or double quotes. tkQuotedName: a name
// in backquotes. tkSymbol: any other character.
enum class TTokenKind : uint8_t { tkEnd, tkWord, tkString, tkQuotedName, tkSymbol };
using enum TTokenKind;

struct TSQLToken {
  TTokenKind Kind = tkEnd;
  size_t Position = 0;    // in the text that is read
  std::string_view Text;  // as written there, with its quotes

  // Whether this is that word, in any letter case, or that symbol. Never true of quoted text.
  bool Is(std::string_view wordOrSymbol) const;
  size_t EndPosition() const { return Position + Text.size(); }
};

// Reads tokens and passes over blanks and comments. What is not closed runs to the end of the text. A copy reads
// ahead without moving the original.
class TSQLParser {
 public:
  // Under the server's mode NO_BACKSLASH_ESCAPES a backslash in a string is a character like others.
  explicit TSQLParser(std::string_view sql, bool backslashEscapes = true)
      : sql_(sql), backslashEscapes_(backslashEscapes) {}

  std::string_view Text() const { return sql_; }
  // The token that was read last; at first, and at the end of the text, one of the kind tkEnd.
  const TSQLToken& Token() const { return token_; }
  // Where the token before it ended. Blanks and comments may lie between the two.
  size_t PreviousEnd() const { return previousEnd_; }

  // Reads the next token. False at the end of the text.
  bool GetNext();

  // Reads on to the first of these words and symbols that is not in brackets which open on the way. False when the
  // brackets around close, or the text ends, before there is one.
  bool ToLexem(std::initializer_list<std::string_view> wordsAndSymbols);

  // Lets the text end before that position.
  void EndAt(size_t position) { sql_ = sql_.substr(0, position); }

 private:
  void SkipBlanksAndComments();
  size_t EndOfQuoted(size_t start) const;

  std::string_view sql_;
  bool backslashEscapes_;
  size_t next_ = 0;
  size_t previousEnd_ = 0;
  TSQLToken token_;
};

}  // namespace rynx
