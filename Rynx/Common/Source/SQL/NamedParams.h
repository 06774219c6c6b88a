// Statements whose parameters have names: :name, :@name, :1, :`any name`. A "?", and a colon on its own, is called
// "p" and its number among all, from 0. The statements of ODBC applications don't come here: a colon is text in
// those.
#pragma once

#include <vector>

#include "SQL/Lexer.h"

namespace rynx {

enum class TParamDirection : uint8_t { pdUnknown, pdInput, pdOutput, pdInputOutput, pdResult };
using enum TParamDirection;

struct TNamedSQL {
  std::string Text;
  std::vector<std::string> Names;  // out of their quotes; one for each marker, also where they repeat
};

// The text with a "?" for each parameter; all else stays as it is.
TNamedSQL ParseSQL(TSQLParser parser);
// The text with the prefix and its name for each parameter.
std::string ParseSQL(TSQLParser parser, std::string_view renamePrefix);

}  // namespace rynx
