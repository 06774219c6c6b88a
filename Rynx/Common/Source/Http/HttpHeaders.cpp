/*
 * Turns header fields into text and back, and keeps callers from adding request fields that have a
 * property of their own.
 */
#include "Http/HttpHeaders.h"

namespace rynx {

std::string TKvWebHeaderCollection::Lines(std::string_view separator) const {
  std::string text;
  for (const auto& [key, value] : *this) text.append(key).append(separator).append(value).append("\r\n");
  return text;
}

void TKvWebHeaderCollection::SetText(std::string_view text) {
  Clear();
  while (!text.empty()) {
    std::string_view line = kelvorn::TakeToken(text, "\n");
    if (line.ends_with('\r')) line.remove_suffix(1);
    // Only the first "=" divides, so a value may contain more of them.
    const std::string_view key = kelvorn::TakeToken(line, "=");
    Add(key, std::string(line));
  }
}

void TKvWebRequestHeaderCollection::BeforeInsert(std::string_view key, const std::string& value) {
  static constexpr std::string_view kReserved[] = {
      "Accept",    "Cache-Control",    "Connection", "Content-Length", "Content-Type",      "Cookie",
      "Date",      "Expect",           "From",       "Host",           "If-Modified-Since", "Port",
      "Pragma",    "Proxy-Connection", "Range",      "Referer",        "Transfer-Encoding", "Upgrade",
      "User-Agent"};
  // A handler decides alone: when one is set, the list of reserved names is not consulted.
  // Returning accepts the field, and only an exception refuses it.
  if (OnCheckNewHeader) return OnCheckNewHeader(key, value);
  for (const std::string_view name : kReserved)
    if (kelvorn::EqualsNoCase(name, key))
      throw kelvorn::Exception(
          kelvorn::Format("The '%s' header must be modified using the appropriate property or method", key));
}

}  // namespace rynx
