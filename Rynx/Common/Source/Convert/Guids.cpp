/*
 * Reads and writes GUIDs by laying them over kZeroGuid, which gives the braces, the places of the
 * dashes and the text for a failure. Text passes through InsideBraces first and is then checked
 * pair by pair. The overload from text to text calls the one that makes bytes merely as a check,
 * and copies the characters themselves.
 */
#include "Convert/Guids.h"

#include <algorithm>
#include <charconv>

#include "Base/Text.h"

namespace rynx {
namespace {

constexpr std::string_view kZeroGuid = "{00000000-0000-0000-0000-000000000000}";
constexpr size_t kInside = kZeroGuid.size() - 2;

std::string_view InsideBraces(std::string_view text) {
  text = kelvorn::Trim(text);
  if (text.starts_with('{')) text.remove_prefix(1);
  if (text.ends_with('}')) text.remove_suffix(1);
  return text;
}

}  // namespace

TConvertStatus ConvertGuid(std::string_view text, TGuid& to) {
  text = InsideBraces(text);
  const auto read = [text](TGuid& guid) {
    if (text.size() != kInside) return false;
    size_t at = 0;
    for (uint8_t& byte : guid) {
      // The 1 skips the brace of kZeroGuid: after four bytes, at is 8 and kZeroGuid[9] is a dash,
      // so the text needs one there too.
      if (kZeroGuid[at + 1] == '-' && text[at++] != '-') return false;
      const char* const end = text.data() + at + 2;
      // Both characters must be digits: from_chars would stop at the G of 1G.
      if (std::from_chars(end - 2, end, byte, 16).ptr != end) return false;
      at += 2;
    }
    return true;
  };
  if (read(to)) return csSuccess;
  to = {};
  return csInvalidGUIDValue;
}

TConvertStatus ConvertGuid(std::string_view text, TGuidText& to) {
  TGuid guid;
  const TConvertStatus status = ConvertGuid(text, guid);
  kZeroGuid.copy(to.data(), to.size());
  if (status == csSuccess) InsideBraces(text).copy(to.data() + 1, kInside);
  return status;
}

TConvertStatus ConvertGuid(kelvorn::TByteView bytes, TGuidText& to) {
  kZeroGuid.copy(to.data(), to.size());
  if (bytes.size() != sizeof(TGuid)) return csInvalidGUIDValue;
  char* at = to.data() + 1;
  for (const uint8_t byte : bytes) {
    if (*at == '-') ++at;
    for (const int digit : {byte >> 4, byte & 15}) *at++ = "0123456789ABCDEF"[digit];
  }
  return csSuccess;
}

// Its own inverse: 00 11 22 33 becomes 33 22 11 00 and back.
TGuid SwapGuidFields(TGuid guid) {
  std::reverse(guid.begin(), guid.begin() + 4);
  std::reverse(guid.begin() + 4, guid.begin() + 6);
  std::reverse(guid.begin() + 6, guid.begin() + 8);
  return guid;
}

}  // namespace rynx
