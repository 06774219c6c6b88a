// How text is laid down as bytes where it leaves the driver: in files, binary values, encoded structures.
#pragma once

#include "Base/Bytes.h"

namespace kelvorn {

// A small value: copy and compare it. Used as Encoding::Unicode.GetBytes(text).
class Encoding {
 public:
  static const Encoding UTF8;
  static const Encoding Unicode;  // UTF-16, low byte first
  static const Encoding BigEndianUnicode;
  // 8-bit text without a declared character set is UTF-8, whatever the machine's settings.
  static const Encoding Default, ANSI, ASCII;

  TBytes GetBytes(std::string_view text) const;
  // Malformed bytes become U+FFFD; an odd last byte of UTF-16 is ignored.
  std::string GetString(TByteView bytes) const;

  bool operator==(const Encoding&) const = default;

 private:
  enum class TForm : uint8_t { Utf8, Utf16, Utf16BigEndian };
  constexpr explicit Encoding(TForm form) : form_(form) {}

  TForm form_;
};

inline constexpr Encoding Encoding::UTF8{TForm::Utf8};
inline constexpr Encoding Encoding::Unicode{TForm::Utf16};
inline constexpr Encoding Encoding::BigEndianUnicode{TForm::Utf16BigEndian};
inline constexpr Encoding Encoding::Default = UTF8;
inline constexpr Encoding Encoding::ANSI = UTF8;
inline constexpr Encoding Encoding::ASCII = UTF8;

}  // namespace kelvorn
