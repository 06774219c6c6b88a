// URLs and the values of header fields, taken apart and put together.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Base/Encoding.h"
#include "Base/KeyValueList.h"

namespace rynx {

// scheme://user:password@location:port/path/resource;parameters?query#fragment
// Scheme, Port, Parameters, Query and Fragment keep the sign that sets them off.
struct TUrl {
  std::string Scheme;
  std::string User;
  std::string Password;
  std::string NetworkLocation;  // an IPv6 address with its brackets
  std::string Port;
  std::string Path;      // at least "/"
  std::string Resource;  // empty where the path has no point
  std::string Parameters;
  std::string Query;
  std::string Fragment;

  // The host as a resolver wants it.
  std::string HostName() const;
  // The port given, or else that of the scheme. Throws EConvertError.
  int32_t PortNo() const;
  bool IsSecure() const;
  // What a request line asks for.
  std::string Target() const;
  // The URL that a Location field leads to from here.
  std::string Resolve(std::string_view location) const;

  bool operator==(const TUrl&) const = default;
};

// 80 for a scheme that is not known.
int32_t GetDefaultPortForScheme(std::string_view scheme);

struct TKvHttpParser {
  // Never fails. A text without scheme and "//" begins with its host.
  static TUrl ParseURL(std::string_view url);
  // The scheme with its colon, which the text loses.
  static std::string_view ParseScheme(std::string_view& url);

  // Counted from 1; empty where there is none.
  static std::string_view NthWord(std::string_view text, char delimiter, size_t n);
  static size_t WordsCount(std::string_view text, char delimiter);

  // "key: value". Only the value is trimmed.
  static std::pair<std::string_view, std::string_view> ParseKeyValue(std::string_view token);
  // The trimmed parts. A delimiter at the very end begins none.
  static std::vector<std::string> ParseTokens(std::string_view text, char delimiter);

  // For lists with commas, whose items match in any case. An empty new item removes the old one.
  static bool ContainsItem(std::string_view item, std::string_view text);
  static std::string AppendOrReplaceHeaderItem(std::string_view header, std::string_view item,
                                               std::string_view newItem);

  // key=value, key:"value", ... with or without braces around all.
  static kelvorn::TStrValueStringList ParseJSONArray(std::string_view text);
};

// As in a form. A character that the encoding lacks becomes &#number;.
std::string UrlEncode(std::string_view text, const kelvorn::Encoding& encoding = kelvorn::Encoding::UTF8);

}  // namespace rynx
