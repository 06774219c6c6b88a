/*
 * Finds the file name of a LOCAL INFILE in a statement and streams a file to the server.
 * TakeLocalFile compares the name after its quotes and escapes are undone, and moves `sql` past it
 * only on a match. SendFile reads in blocks and reports trouble with the file as text instead of
 * throwing.
 */
#include "Protocol/MySqlLocalFile.h"

#include <cerrno>
#include <fstream>

#include "SQL/Lexer.h"

namespace rynx {
namespace {

// The two wildcards keep their backslash.
void AppendEscaped(std::string& value, char escaped) {
  // Letter and meaning pair up by position. The length is given because the meanings begin with a
  // zero byte.
  constexpr std::string_view kLetters = "0bnrtZ", kMeanings("\0\b\n\r\t\x1A", kLetters.size());
  if (escaped == '_' || escaped == '%') value += '\\';
  const size_t letter = kLetters.find(escaped);
  value += letter == kLetters.npos ? escaped : kMeanings[letter];
}

// What a string stands for at the server.
std::string Unquote(std::string_view text, bool backslashEscapes) {
  const char quote = text[0];
  std::string value;
  // Leaves out both outer quotes; a doubled quote counts once, so 'a''b' gives a'b.
  for (size_t i = 1; i + 1 < text.size(); ++i) {
    if (backslashEscapes && text[i] == '\\')
      AppendEscaped(value, text[++i]);
    else
      value += text[i] == quote ? text[++i] : text[i];
  }
  return value;
}

}  // namespace

bool TakeLocalFile(std::string_view& sql, bool backslashEscapes, std::string_view file) {
  TSQLParser parser(sql, backslashEscapes);
  while (parser.ToLexem({"LOCAL"})) {
    if (parser.GetNext() && parser.Token().Is("INFILE") && parser.GetNext() && parser.Token().Kind == tkString &&
        Unquote(parser.Token().Text, backslashEscapes) == file) {
      sql.remove_prefix(parser.Token().EndPosition());
      return true;
    }
  }
  return false;
}

std::string SendFile(TMySqlNet& net, const std::string& file) {
  constexpr size_t kAtOnce = 1 << 17;
  const auto buffer = std::make_unique_for_overwrite<char[]>(kAtOnce);
  std::ifstream stream(file, std::ios::binary);
  // The last block is short and fails the read, yet has bytes to send: 200000 bytes go as 131072
  // and 68928.
  while (stream.read(buffer.get(), kAtOnce) || stream.gcount() > 0)
    net.SendStream({buffer.get(), static_cast<size_t>(stream.gcount())});
  if (stream.eof()) return {};
  return kelvorn::Format("Cannot open file \"%s\". %s", file, kelvorn::SystemErrorText(errno));
}

}  // namespace rynx
