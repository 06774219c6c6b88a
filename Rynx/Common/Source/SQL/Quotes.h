// Text in quotes that holds its quotes doubled, as SQL and connection strings write it.
#pragma once

#include <string>
#include <string_view>

namespace rynx {

inline void AppendQuoted(std::string& out, std::string_view text, char quote) {
  out += quote;
  for (const char c : text) out.append(c == quote ? 2 : 1, c);
  out += quote;
}

// The text that stood between the quotes, each doubled one as one.
inline std::string UndoubleQuotes(std::string_view inner, char quote) {
  std::string out;
  out.reserve(inner.size());
  for (size_t i = 0; i < inner.size(); ++i) {
    out += inner[i];
    if (inner[i] == quote && inner.substr(i + 1).starts_with(quote)) ++i;
  }
  return out;
}

}  // namespace rynx
