#include "ASN1/Values.h"

#include <algorithm>
#include <ctime>
#include <initializer_list>
#include <optional>

#include "Base/Encoding.h"
#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

void CheckType(TKvASN1DataType type, std::initializer_list<TKvASN1DataType> allowed) {
  if (std::ranges::find(allowed, type) == allowed.end()) throw EKvError(seCannotConvert);
}

// Wide enough for the UUIDs that serve as arcs below 2.25.
using TArc = unsigned __int128;
constexpr TArc kMaxArc = ~TArc{0};

void AppendDecimal(std::string& text, TArc arc) {
  const size_t start = text.size();
  do {
    text += static_cast<char>('0' + static_cast<int>(arc % 10));
    arc /= 10;
  } while (arc != 0);
  std::reverse(text.begin() + start, text.end());
}

// Takes the digits up to the next "." off the text. None at all are 0.
TArc TakeArc(std::string_view& text) {
  TArc arc = 0;
  for (const char c : TakeToken(text, ".")) {
    const uint8_t digit = c - '0';
    if (digit > 9 || arc > (kMaxArc - digit) / 10) throw EKvError(seCannotConvert);
    arc = arc * 10 + digit;
  }
  return arc;
}

// Groups of 7 bits, the most significant first; all but the last have the top bit set.
void AppendArc(TBytes& content, TArc arc) {
  const size_t start = content.size();
  content.push_back(arc & 0x7F);
  while (arc >>= 7) content.push_back(0x80 | (arc & 0x7F));
  std::reverse(content.begin() + start, content.end());
}

std::string TimeText(std::chrono::sys_seconds time, std::tm* (*fieldsOf)(const time_t*, std::tm*),
                     const char* format) {
  const time_t seconds = time.time_since_epoch().count();
  std::tm at{};
  fieldsOf(&seconds, &at);
  return Format(format, at.tm_year + 1900, at.tm_mon + 1, at.tm_mday, at.tm_hour, at.tm_min, at.tm_sec);
}

// The moment that the digits yyyymmddhhmmss name on the clock that `secondsOf` reads.
std::chrono::sys_seconds TimeOfDigits(std::string_view digits, time_t (*secondsOf)(std::tm*)) {
  if (digits.size() != 14 || !std::ranges::all_of(digits, IsDigit)) throw EKvError(seWrongDataFormat);
  const auto pair = [digits](size_t at) { return (digits[at] - '0') * 10 + (digits[at + 1] - '0'); };
  std::tm given{};
  given.tm_year = pair(0) * 100 + pair(2) - 1900;
  given.tm_mon = pair(4) - 1;
  given.tm_mday = pair(6);
  given.tm_hour = pair(8);
  given.tm_min = pair(10);
  given.tm_sec = pair(12);
  given.tm_isdst = -1;
  // The conversion carries what does not exist, like a 31st of June, over into what does.
  std::tm real = given;
  const std::chrono::sys_seconds time{std::chrono::seconds(secondsOf(&real))};
  if (real.tm_mon != given.tm_mon || real.tm_mday != given.tm_mday || real.tm_hour != given.tm_hour ||
      real.tm_min != given.tm_min || real.tm_sec != given.tm_sec)
    throw EKvError(seWrongDataFormat);
  return time;
}

std::optional<Encoding> EncodingOf(TKvASN1DataType type) {
  if (type == dtBMPString) return Encoding::BigEndianUnicode;
  if (type >= dtUTF8String && type <= dtGeneralString && type != dtTeletexString) return Encoding::UTF8;
  return std::nullopt;
}

// In practice the character set of TeletexString is Latin-1, whatever its standard says.
std::string FromLatin1(TByteView content) {
  std::string text;
  for (const uint8_t byte : content) AppendUtf8(text, byte);
  return text;
}

TBytes ToLatin1(std::string_view text) {
  TBytes content;
  for (const char16_t unit : Utf8ToUtf16(text)) content.push_back(unit < 0x100 ? unit : '?');
  return content;
}

std::string FromUtf32(TByteView content) {
  std::string text;
  for (; content.size() >= 4; content = content.subspan(4)) AppendUtf8(text, LoadBigEndian<uint32_t>(content.data()));
  return text;
}

TBytes ToUtf32(std::string_view text) {
  TBytes content;
  for (const char32_t codePoint : Utf8ToUtf32(text)) {
    content.resize(content.size() + 4);
    StoreBigEndian<uint32_t>(&content[content.size() - 4], codePoint);
  }
  return content;
}

std::string Without(std::string_view separators, std::string_view text) {
  std::string rest(text);
  std::erase_if(rest, [separators](char c) { return separators.find(c) != std::string_view::npos; });
  return rest;
}

// A blank or a colon may follow each pair. What is no digit counts as 0, and a last digit on its own not at all.
TBytes FromHexPairs(std::string_view text) {
  const auto digit = [](char c) {
    const size_t value = std::string_view("0123456789abcdef").find(AsciiLower(c));
    return value == std::string_view::npos ? 0 : value;
  };
  TBytes content;
  while (text.size() >= 2) {
    content.push_back(digit(text[0]) << 4 | digit(text[1]));
    text.remove_prefix(2);
    if (text.starts_with(' ') || text.starts_with(':')) text.remove_prefix(1);
  }
  return content;
}

}  // namespace

TByteView DecodeBytes(TKvASN1DataType type, TByteView content) {
  return type == dtBit && !content.empty() ? content.subspan(1) : content;
}

TBytes EncodeBytes(TKvASN1DataType type, TByteView bytes) {
  TBytes content(bytes.begin(), bytes.end());
  if (type == dtBit) content.insert(content.begin(), 0);
  return content;
}

bool DecodeBoolean(TKvASN1DataType type, TByteView content) {
  CheckType(type, {dtBoolean});
  return !content.empty() && content[0] != 0;
}

TBytes EncodeBoolean(TKvASN1DataType type, bool value) {
  CheckType(type, {dtBoolean});
  return {static_cast<uint8_t>(value ? 0xFF : 0)};
}

int64_t DecodeInteger(TKvASN1DataType type, TByteView content) {
  CheckType(type, {dtInteger, dtEnumerated});
  if (content.size() > 8) throw EKvError(seCannotConvert);
  uint64_t value = 0;
  for (const uint8_t byte : content) value = value << 8 | byte;
  return static_cast<int64_t>(value);
}

TBytes EncodeInteger(TKvASN1DataType type, int64_t value) {
  CheckType(type, {dtInteger, dtEnumerated});
  uint8_t bytes[8];
  StoreBigEndian<uint64_t>(bytes, std::max<int64_t>(value, 0));
  const auto* first = std::find_if(bytes, bytes + 7, [](uint8_t byte) { return byte != 0; });
  return EncodeBigInteger(dtInteger, {first, bytes + 8});
}

TByteView DecodeBigInteger(TKvASN1DataType type, TByteView content) {
  CheckType(type, {dtInteger});
  while (content.size() > 1 && content[0] == 0) content = content.subspan(1);
  return content;
}

TBytes EncodeBigInteger(TKvASN1DataType type, TByteView magnitude) {
  CheckType(type, {dtInteger});
  TBytes content(magnitude.begin(), magnitude.end());
  // The top bit would be a sign.
  if (!content.empty() && content[0] & 0x80) content.insert(content.begin(), 0);
  return content;
}

std::string DecodeOID(TKvASN1DataType type, TByteView content) {
  CheckType(type, {dtObjectIdentifier});
  if (!content.empty() && content.back() & 0x80) throw EKvError(seWrongDataFormat);
  std::string text;
  TArc arc = 0;
  for (const uint8_t byte : content) {
    // With zeros in front of an arc, other bytes could pass for a known identifier here and for none elsewhere.
    if (arc > kMaxArc >> 7 || (arc == 0 && byte == 0x80)) throw EKvError(seWrongDataFormat);
    arc = arc << 7 | (byte & 0x7F);
    if (byte & 0x80) continue;
    if (text.empty()) {
      // The first two arcs share a number: the first is at most 2, and the second below 40 unless the first is 2.
      const TArc first = std::min<TArc>(arc / 40, 2);
      AppendDecimal(text, first);
      arc -= first * 40;
    }
    text += '.';
    AppendDecimal(text, arc);
    arc = 0;
  }
  return text;
}

TBytes EncodeOID(TKvASN1DataType type, std::string_view text) {
  CheckType(type, {dtObjectIdentifier});
  const auto arcs = std::ranges::count(text, '.') + 1;
  if (arcs < 2) throw EKvError(seCannotConvert);
  const TArc first = TakeArc(text);
  const TArc second = TakeArc(text);
  if (first > 2 || (first < 2 && second > 39) || second > kMaxArc - 80) throw EKvError(seCannotConvert);
  TBytes content;
  AppendArc(content, first * 40 + second);
  for (auto left = arcs - 2; left > 0; --left) AppendArc(content, TakeArc(text));
  return content;
}

std::chrono::sys_seconds DecodeTime(TKvASN1DataType type, TByteView content) {
  if (content.empty()) return {};
  CheckType(type, {dtUTCTime, dtGeneralizedTime});
  if (content.size() != (type == dtUTCTime ? 13 : 15)) throw EKvError(seCannotConvert);
  if (content.back() != 'Z') throw EKvError(seWrongDataFormat);
  std::string digits(AsText(content.first(content.size() - 1)));
  if (type == dtUTCTime) digits.insert(0, digits < "50" ? "20" : "19");
  return TimeOfDigits(digits, timegm);
}

TBytes EncodeTime(TKvASN1DataType type, std::chrono::sys_seconds time) {
  CheckType(type, {dtUTCTime, dtGeneralizedTime});
  const bool hasCentury = type == dtGeneralizedTime;
  const auto startOf = [](int year) { return std::chrono::sys_days(std::chrono::year(year) / 1 / 1); };
  if (time < startOf(hasCentury ? 0 : 1950) || time >= startOf(hasCentury ? 10000 : 2050))
    throw EKvError(seCannotConvert);
  const std::string text = TimeText(time, gmtime_r, "%.4d%.2d%.2d%.2d%.2d%.2dZ");
  return {text.begin() + (hasCentury ? 0 : 2), text.end()};
}

std::string LocalTimeText(std::chrono::sys_seconds time) {
  return TimeText(time, localtime_r, "%.4d-%.2d-%.2d %.2d:%.2d:%.2d");
}

std::string DecodeText(TKvASN1DataType type, TByteView content) {
  if (content.empty() && type != dtBoolean) return {};
  if (const auto encoding = EncodingOf(type)) return encoding->GetString(content);
  switch (type) {
    case dtBoolean:
      return DecodeBoolean(type, content) ? "True" : "False";
    case dtInteger:
    case dtEnumerated:
    case dtBit:
      return ToUpper(BytesToHex(DecodeBytes(type, content)));
    case dtObjectIdentifier:
      return DecodeOID(type, content);
    case dtTeletexString:
      return FromLatin1(content);
    case dtUniversalString:
      return FromUtf32(content);
    case dtUTCTime:
    case dtGeneralizedTime:
      return LocalTimeText(DecodeTime(type, content));
    default:
      return BytesToHex(content, ' ');
  }
}

TBytes EncodeText(TKvASN1DataType type, std::string_view text) {
  if (const auto encoding = EncodingOf(type)) return encoding->GetBytes(text);
  switch (type) {
    case dtBoolean:
      if (!EqualsNoCase(text, "True") && !EqualsNoCase(text, "False")) throw EKvError(seCannotConvert);
      return EncodeBoolean(type, EqualsNoCase(text, "True"));
    case dtObjectIdentifier:
      return EncodeOID(type, text);
    case dtTeletexString:
      return ToLatin1(text);
    case dtUniversalString:
      return ToUtf32(text);
    case dtUTCTime:
    case dtGeneralizedTime:
      return EncodeTime(type, TimeOfDigits(Without("- :", text), mktime));
    case dtInteger:
    case dtEnumerated:
    case dtBit:
      return EncodeBytes(type, HexToBytes(Without(" :", text)));
    case dtNull:
      return {};
    default:
      return FromHexPairs(text);
  }
}

}  // namespace kelvorn
