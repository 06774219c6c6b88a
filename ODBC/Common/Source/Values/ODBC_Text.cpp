/*
 * Carries text between the application's buffers, narrow or wide, and the UTF-8 strings used
 * inside. TTextIn reads a text by its length or terminator; TTextOut writes one, cut to the room
 * if need be, and reports its full length. Whether lengths count bytes or units depends on unit_.
 */
#include "Values/ODBC_Text.h"

#include <cstring>

#include "Base/Bytes.h"
#include "Base/Text.h"

namespace odbc {
namespace {

constexpr size_t kWide = sizeof(char16_t);

// Applications may pass wide text at an odd address.
std::u16string CopyWide(const void* text, size_t units) {
  std::u16string copy(units, u'\0');
  std::memcpy(copy.data(), text, units * kWide);
  return copy;
}

size_t TerminatedUnits(const void* text) {
  size_t units = 0;
  while (kelvorn::Load<char16_t>(static_cast<const char*>(text) + units * kWide) != 0) ++units;
  return units;
}

}  // namespace

std::string TTextIn::Read() const {
  if (!text_) throw EODBCError(ssHY009);
  if (length_ < 0 && length_ != SQL_NTS) throw EODBCError(ssHY090);
  if (!wide_) {
    const char* text = static_cast<const char*>(text_);
    return length_ == SQL_NTS ? std::string(text) : std::string(text, length_);
  }
  // A length in bytes is rounded down: 7 bytes are 3 wide units.
  const size_t units = length_ == SQL_NTS ? TerminatedUnits(text_)
                       : unit_ == luBytes ? length_ / kWide
                                          : static_cast<size_t>(length_);
  return kelvorn::Utf16ToUtf8(CopyWide(text_, units));
}

std::optional<std::string> TTextIn::ReadOptional() const {
  if (!text_) return std::nullopt;
  return Read();
}

TSQLState TTextOut::WriteText(std::string_view value, SQLLEN& length) const {
  const size_t unitSize = wide_ ? kWide : 1;
  const size_t units = wide_ ? kelvorn::Utf16Units(value) : value.size();
  // Set before any return, without the terminator, so that a caller with no buffer or a small one
  // learns the full size.
  length = static_cast<SQLLEN>(unit_ == luBytes ? units * unitSize : units);
  if (!buffer_) return ssSuccess;
  if (capacity_ < 0) return ssHY090;

  // Room includes the terminator: 9 bytes make 4 wide units, 3 of them for text.
  const size_t room = unit_ == luBytes ? capacity_ / unitSize : static_cast<size_t>(capacity_);
  if (room == 0) return ss01004;
  if (wide_) {
    const size_t written = kelvorn::Utf8ToUtf16(value, buffer_, room - 1).Written;
    kelvorn::Store<char16_t>(static_cast<char*>(buffer_) + written * kWide, u'\0');
  } else {
    const std::string_view part = kelvorn::CutAtCharacter(value, room - 1);
    auto* const to = static_cast<char*>(buffer_);
    to[part.copy(to, part.size())] = '\0';
  }
  // A text that fills the room exactly has lost its end to the terminator.
  return units < room ? ssSuccess : ss01004;
}

}  // namespace odbc
