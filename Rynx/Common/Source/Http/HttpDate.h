// Dates as HTTP writes them. No time zone enters: they are in UTC.
#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

namespace rynx {

using THttpDate = std::chrono::sys_seconds;

// Sun, 06 Nov 1994 08:49:37 GMT
std::string DateTimeToHttpDate(THttpDate date);

// Reads that form, the two older ones of HTTP, and what else servers have been seen to send: no weekday, the month
// first or in another language, AM and PM, points in the time. A zone at the end is ignored.
std::optional<THttpDate> TryParseHttpDate(std::string_view text);
// The same; the start of the epoch for what is no date.
inline THttpDate HttpDateToDateTime(std::string_view text) {
  return TryParseHttpDate(text).value_or(THttpDate());
}

}  // namespace rynx
