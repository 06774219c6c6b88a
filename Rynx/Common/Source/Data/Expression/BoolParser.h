// The lexer as it is set for filters, constraints and lists of sort columns.
#pragma once

#include "SQL/Parser.h"

namespace rynx {

// The codes of its symbols and keywords.
enum TBoolLexem : int {
  blEqual = 1,
  blMore,
  blLess,
  blMoreEqual,
  blLessEqual,
  blNoEqual,
  blOpen,
  blClose = 9,
  blMinus,
  blPlus,
  blMul,
  blDiv,
  blOpenName,
  blCloseName,
  blAND,
  blFALSE,
  blIS,
  blLIKE,
  blNOT,
  blNULL,
  blOR,
  blTRUE,
  blIN,
  blLOWER,
  blUPPER,
  blBETWEEN,
  blYEAR,
  blMONTH,
  blDAY,
  blHOUR,
  blMINUTE,
  blSECOND,
  blGETDATE,
  blDATE,
  blTIME,
  blTRIM,
  blTRIMLEFT,
  blTRIMRIGHT,
};

class TBoolParser : public TParser {
 public:
  explicit TBoolParser(std::string_view text);

  // The current token is "[": reads all up to the "]", whatever it is, or else to the end of the text.
  struct TBracketedName {
    std::string_view Name;
    bool IsClosed;
  };
  TBracketedName ReadBracketedName();
  // The current token is a string: its characters, with one apostrophe for two.
  std::string StringValue() const;
};

}  // namespace rynx
