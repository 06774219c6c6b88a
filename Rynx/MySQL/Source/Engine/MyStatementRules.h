// What can be told from a statement's text of how the server will take it.
#pragma once

#include "SQL/Lexer.h"

namespace rynx {

// The parser stands at the start of the text, here and below.

// One SELECT that leaves nothing behind, so that nothing is undone when it is interrupted. In doubt it is not.
bool IsPlainSelect(TSQLParser parser);

// Whether it may call a function that somebody has written: one that writes, or an aggregate. Any may be one but the
// server's well-known ones.
bool MayCallStoredFunction(TSQLParser parser);

// Whether it has a clause that takes a text in quotes but no expression, such as IDENTIFIED BY or SHOW ... LIKE. In
// one that changes rows, only a path into a JSON document counts: the other words are more likely names there.
bool MayRefuseExpressions(TSQLParser parser, bool isChange);

// Whether a backquote stands behind a byte above 127. In some character sets the two can be one character, and where
// an application has chosen such a set for the session, a name would not end there.
bool MayHideBackquote(std::string_view sql);

// In which quotes a backslash escapes what follows.
struct TEscapeRules {
  // Those of a value of sql_mode.
  static TEscapeRules OfMode(std::string_view mode);

  bool InApostrophes;
  bool InDoubleQuotes;
};
// Whether its quoted texts, and the comments that the server runs, end under these rules where the parser lets them
// end.
bool ReadsAlike(TSQLParser parser, TEscapeRules rules);
bool ReadsAlikeInEveryMode(TSQLParser parser);

}  // namespace rynx
