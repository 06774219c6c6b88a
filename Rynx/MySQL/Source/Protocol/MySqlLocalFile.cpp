#include "Protocol/MySqlLocalFile.h"

#include <cerrno>
#include <fstream>

#include "Base/Text.h"

namespace rynx {
namespace {

bool IsWordCharacter(char c) {
  return kelvorn::AsciiLower(c) != kelvorn::AsciiUpper(c) || (c >= '0' && c <= '9') || c == '_' || c == '$' || c < 0;
}

// The length of what begins with a quote, up to the one that closes it; `text` gets what it stands for.
size_t ReadQuoted(std::string_view sql, std::string& text) {
  const char quote = sql[0];
  size_t at = 1;
  for (; at < sql.size(); ++at) {
    const bool hasNext = at + 1 < sql.size();
    if (sql[at] == quote && !(hasNext && sql[at + 1] == quote)) return at + 1;
    if (hasNext && (sql[at] == quote || (sql[at] == '\\' && quote != '`'))) ++at;
    text += sql[at];
  }
  return at;
}

size_t LengthUpTo(std::string_view sql, std::string_view end) {
  const size_t found = sql.find(end);
  return found == sql.npos ? sql.size() : found + end.size();
}

}  // namespace

bool LoadsLocalFile(std::string_view sql, std::string_view file) {
  std::string_view word, wordBefore;
  while (!sql.empty()) {
    size_t length = 1;
    if (sql[0] == '\'' || sql[0] == '"' || sql[0] == '`') {
      std::string text;
      length = ReadQuoted(sql, text);
      if (kelvorn::EqualsNoCase(wordBefore, "LOCAL") && kelvorn::EqualsNoCase(word, "INFILE") && text == file)
        return true;
      word = {};
    } else if (sql.starts_with("/*")) {
      length = LengthUpTo(sql, "*/");
    } else if (sql[0] == '#' || sql.starts_with("-- ")) {
      length = LengthUpTo(sql, "\n");
    } else if (IsWordCharacter(sql[0])) {
      while (length < sql.size() && IsWordCharacter(sql[length])) ++length;
      wordBefore = std::exchange(word, sql.substr(0, length));
    }
    sql.remove_prefix(length);
  }
  return false;
}

std::string SendFile(TMySqlNet& net, const std::string& file) {
  constexpr size_t kAtOnce = 1 << 17;
  const auto buffer = std::make_unique_for_overwrite<char[]>(kAtOnce);
  std::ifstream stream(file, std::ios::binary);
  while (stream.read(buffer.get(), kAtOnce) || stream.gcount() > 0)
    net.SendStream({buffer.get(), static_cast<size_t>(stream.gcount())});
  if (stream.eof()) return {};
  return kelvorn::Format("Cannot open file \"%s\". %s", file, kelvorn::SystemErrorText(errno));
}

}  // namespace rynx
