/*
 * Takes apart URLs, header values and parameter lists, and encodes text for a URL. The parsers cut
 * pieces off string views; those that return views point into the caller's text, which must
 * outlive them. The parts of a URL keep their signs, such as the colon of the scheme and port or
 * the "?" of the query, so that Target and Resolve can simply join them again. PortNo and the
 * table of ports count on those signs too.
 */
#include "Http/HttpParser.h"

#include "Data/NumberText.h"

namespace rynx {

using kelvorn::EqualsNoCase;
using kelvorn::TakeToken;
using kelvorn::Trim;

namespace {

constexpr size_t kNone = std::string_view::npos;

// The names end in a colon because ParseScheme leaves it on.
constexpr std::pair<std::string_view, int32_t> kDefaultPorts[] = {
    {"http:", 80},  {"https:", 443}, {"ws:", 80},      {"wss:", 443},   {"ftp:", 21},    {"telnet:", 23},
    {"smtp:", 25},  {"whois:", 43},  {"whois++:", 63}, {"gopher:", 70}, {"pop3:", 110},  {"nntp:", 119},
    {"news:", 119}, {"imap2:", 143}, {"irc:", 194},    {"wais:", 210},  {"imap3:", 220}, {"ldap:", 389},
};

bool IsLetterDigitOr(char c, std::string_view signs) {
  const char lower = kelvorn::AsciiLower(c);
  return (lower >= 'a' && lower <= 'z') || kelvorn::IsDigit(c) || signs.find(c) != kNone;
}

// What begins at that place, which the text loses. Nothing when there is no such place.
std::string_view CutFrom(std::string_view& text, size_t at) {
  if (at == kNone) return {};
  const std::string_view tail = text.substr(at);
  text.remove_suffix(tail.size());
  return tail;
}

void ParseAuthority(std::string_view text, TUrl& url) {
  if (const size_t at = text.rfind('@'); at != kNone) {  // a password may have others
    std::string_view login = text.substr(0, at);
    url.User = TakeToken(login, ":");
    url.Password = login;
    text.remove_prefix(at + 1);
  }
  // In brackets stands an IPv6 address with colons of its own, so the port is looked for behind
  // them: "[::1]:8080" gives ":8080". Without a closing bracket no port is found.
  url.Port = CutFrom(text, text.find(':', text.starts_with('[') ? text.find(']') : 0));
  url.NetworkLocation = text;
}

std::string_view Unquoted(std::string_view text) {
  if (text.starts_with('"')) text.remove_prefix(1);
  if (text.ends_with('"')) text.remove_suffix(1);
  return text;
}

std::string_view SkipWhitespace(std::string_view text) {
  // A text of nothing but whitespace has no such position, and the minimum turns that into its
  // end.
  return text.substr(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
}

}  // namespace

int32_t GetDefaultPortForScheme(std::string_view scheme) {
  for (const auto& [name, port] : kDefaultPorts)
    if (EqualsNoCase(name, scheme)) return port;
  return 80;
}

std::string TUrl::HostName() const {
  const bool hasBrackets = NetworkLocation.starts_with('[') && NetworkLocation.ends_with(']');
  return hasBrackets ? NetworkLocation.substr(1, NetworkLocation.size() - 2) : NetworkLocation;
}

// The text is not shown: it may be a piece of a password that has a "/".
int32_t TUrl::PortNo() const {
  if (Port.empty()) return GetDefaultPortForScheme(Scheme);
  // The first character is the colon that ParseAuthority has left on.
  const auto number = TextToInt64(std::string_view(Port).substr(1));
  if (!number || !std::in_range<int32_t>(*number))
    throw kelvorn::EConvertError("The port of the URL is not a number");
  return static_cast<int32_t>(*number);
}

bool TUrl::IsSecure() const {
  return EqualsNoCase(Scheme, "https:") || EqualsNoCase(Scheme, "wss:");
}

std::string TUrl::Target() const {
  std::string target = Path + Resource + Parameters + Query + Fragment;
  std::ranges::replace(target, ' ', '+');
  return target;
}

std::string TUrl::Resolve(std::string_view location) const {
  // ParseScheme shortens the view it is given, so it gets a copy.
  if (std::string_view rest = location; !TKvHttpParser::ParseScheme(rest).empty()) return std::string(location);
  std::string base = Scheme;
  if (!location.starts_with("//")) base += "//" + NetworkLocation + Port;
  if (location.starts_with('?'))
    base += Path + Resource + Parameters;
  else if (!location.starts_with('/'))
    base += Path.substr(0, Path.rfind('/') + 1);
  return base.append(location);
}

std::string_view TKvHttpParser::ParseScheme(std::string_view& url) {
  const size_t length = std::ranges::find_if_not(url, [](char c) { return IsLetterDigitOr(c, "+-."); }) - url.begin();
  // The slash is required, so that the host in "localhost:8080/x" is not taken for a scheme.
  if (url.size() <= 2 || !url.substr(length).starts_with(":/")) return {};
  const std::string_view scheme = url.substr(0, length + 1);
  url.remove_prefix(scheme.size());
  return scheme;
}

TUrl TKvHttpParser::ParseURL(std::string_view text) {
  TUrl url;
  url.Scheme = ParseScheme(text);
  // The order matters: a "?" behind the "#" belongs to the fragment, and a "/" in the query must
  // not be taken for the start of the path.
  url.Fragment = CutFrom(text, text.find('#'));
  url.Query = CutFrom(text, text.find('?'));
  if (text.starts_with("//")) text.remove_prefix(2);
  std::string_view path = CutFrom(text, text.find('/'));
  ParseAuthority(text, url);
  url.Parameters = CutFrom(path, path.find(';'));
  // Only a path with a point has a resource: "/a/b.html" is split into "/a/" and "b.html", while
  // "/a/b" stays whole in Path.
  if (path.find('.') != kNone) url.Resource = CutFrom(path, path.rfind('/') + 1);
  url.Path = path.empty() ? "/" : path;
  return url;
}

// Words count from 1. Number 0 and those beyond the end give an empty view.
std::string_view TKvHttpParser::NthWord(std::string_view text, char delimiter, size_t n) {
  std::string_view word;
  for (size_t i = 0; i < n; ++i) {
    if (text.empty()) return {};
    word = TakeToken(text, {&delimiter, 1});
  }
  return word;
}

size_t TKvHttpParser::WordsCount(std::string_view text, char delimiter) {
  return text.empty() ? 0 : 1 + std::ranges::count(text, delimiter);
}

std::pair<std::string_view, std::string_view> TKvHttpParser::ParseKeyValue(std::string_view token) {
  const std::string_view key = TakeToken(token, ":");
  return {key, Trim(token)};
}

// An empty part between two delimiters is kept, but one behind the last is not: "a,,b," gives "a",
// "" and "b".
std::vector<std::string> TKvHttpParser::ParseTokens(std::string_view text, char delimiter) {
  std::vector<std::string> parts;
  while (!text.empty()) parts.emplace_back(Trim(TakeToken(text, {&delimiter, 1})));
  return parts;
}

// Compares whole items, so "close" is found in "keep-alive, close" but not in "closed".
bool TKvHttpParser::ContainsItem(std::string_view item, std::string_view text) {
  return std::ranges::any_of(ParseTokens(text, ','),
                             [&](const std::string& part) { return EqualsNoCase(part, item); });
}

std::string TKvHttpParser::AppendOrReplaceHeaderItem(std::string_view header, std::string_view item,
                                                     std::string_view newItem) {
  for (std::string_view rest = header; !rest.empty();) {
    // Where this part begins in the header, worked out from what is still unread.
    const size_t start = header.size() - rest.size();
    const std::string_view part = TakeToken(rest, ",");
    if (!EqualsNoCase(Trim(part), item)) continue;

    std::string before(header.substr(0, start));
    const std::string_view behind = header.substr(start + part.size());  // from its comma on
    // Replacing "b" by "x" in "a, b, c" joins "a,", a space, "x" and ", c". The space is put back
    // because it was part of the item cut out.
    if (!newItem.empty()) return before.append(start == 0 ? "" : " ").append(newItem).append(behind);
    // The last item is removed together with the comma before it: "a, b" without "b" is "a".
    if (behind.empty() && start != 0) before.pop_back();
    return before.append(rest);
  }
  // Not found, so the new item goes to the end; the comma is written only between two texts that
  // are not empty.
  return std::string(header).append(header.empty() || newItem.empty() ? "" : ", ").append(newItem);
}

kelvorn::TStrValueStringList TKvHttpParser::ParseJSONArray(std::string_view text) {
  text = Trim(text);
  if (text.starts_with('{') && text.ends_with('}')) text = Trim(text.substr(1, text.size() - 2));

  kelvorn::TStrValueStringList list;
  while (!text.empty()) {
    size_t end = 0;
    size_t sign = kNone;
    // A comma, "=" or ":" within quotes is part of the text, so realm="a,b" stays one item.
    for (bool isQuoted = false; end < text.size() && (isQuoted || text[end] != ','); ++end) {
      if (text[end] == '"') isQuoted = !isQuoted;
      if (!isQuoted && (text[end] == '=' || text[end] == ':')) sign = end;
    }
    const std::string_view item = text.substr(0, end);
    const std::string_view key = Unquoted(item.substr(0, sign));
    const std::string_view value = sign == kNone ? "" : Unquoted(SkipWhitespace(item.substr(sign + 1)));
    // An item without a sign is a key with an empty value, and one without a key is left out.
    if (!key.empty()) list.Add(key, std::string(value));
    // Steps over the comma; at the end of the text there is none, hence the minimum.
    text = SkipWhitespace(text.substr(std::min(end + 1, text.size())));
  }
  return list;
}

std::string UrlEncode(std::string_view text, const kelvorn::Encoding& encoding) {
  std::string encoded;
  for (const char32_t codePoint : kelvorn::Utf8ToUtf32(text)) {
    std::string character;
    kelvorn::AppendUtf8(character, codePoint);
    // The first byte is enough here: beyond ASCII it is 0x80 or more and matches no letter, digit
    // or sign.
    if (codePoint == ' ' || IsLetterDigitOr(character[0], "*-._")) {
      encoded += codePoint == ' ' ? '+' : character[0];
      continue;
    }
    const kelvorn::TBytes bytes = encoding.GetBytes(character);
    // A "?" in the bytes of another character is what an encoding puts in place of one that it
    // does not have.
    if (bytes.empty() || (codePoint != '?' && std::ranges::count(bytes, '?') != 0))
      encoded += kelvorn::Format("&#%d;", static_cast<uint32_t>(codePoint));
    else
      for (const uint8_t byte : bytes) encoded += kelvorn::Format("%%%.2X", byte);
  }
  return encoded;
}

}  // namespace rynx
