// Statements whose parameters have names: :name, :@name, :1, :`any name`. A "?", and a colon on its own, is called
// "p" and its number among all, from 0. The statements of ODBC applications don't come here: a colon is text in
// those.
#pragma once

#include <optional>
#include <vector>

#include "SQL/Lexer.h"

namespace rynx {

enum class TParamDirection : uint8_t { pdUnknown, pdInput, pdOutput, pdInputOutput, pdResult };
using enum TParamDirection;

struct TNamedSQL {
  struct TParam {
    std::string Name;  // out of its quotes
    size_t Position;   // of its "?" in the text
  };
  std::string Text;
  std::vector<TParam> Params;  // one for each marker, also where names repeat

  // The first with this name, in any letter case.
  std::optional<size_t> IndexByName(std::string_view name) const;
  // Raises an error when there is none.
  const TParam& ParamByName(std::string_view name) const;
};

// The text with a "?" for each parameter; all else stays as it is.
TNamedSQL ParseSQL(TSQLParser parser);
// The text with the prefix and its name for each parameter.
std::string ParseSQL(TSQLParser parser, std::string_view renamePrefix);

}  // namespace rynx
