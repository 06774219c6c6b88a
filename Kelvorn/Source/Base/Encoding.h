// How text is laid down as bytes where it leaves the driver: in files, binary values, encoded structures.
#pragma once

#include <memory>

#include "Base/Bytes.h"

namespace kelvorn {

// Reads one text that arrives in blocks. It keeps what a block leaves open: a cut character, or a shift.
class TDecoder {
 public:
  virtual ~TDecoder() = default;

  std::string GetString(TByteView block, bool isLast);

 private:
  // The bytes lose what was read: all of them when they are the last.
  virtual std::string Take(TByteView& bytes, bool isLast) = 0;

  TBytes undecoded_;
};

// A small value: copy and compare it. Used as Encoding::Unicode.GetBytes(text). Any thread may use any encoding.
class Encoding {
 public:
  static const Encoding UTF8;
  static const Encoding Unicode;  // UTF-16, low byte first
  static const Encoding BigEndianUnicode;
  // 8-bit text without a declared character set is UTF-8, whatever the machine's settings.
  static const Encoding Default, ANSI;
  // Neither masks nor refuses what lies beyond ASCII: that is treated as Default treats it.
  static const Encoding ASCII;
  // One of those above, or a CodePageEncoding.
  static Encoding GetEncoding(uint32_t codePage);

  // Between equal encodings the bytes stay as they are, also malformed ones.
  static TBytes Convert(Encoding from, Encoding to, TByteView bytes);

  // A character that the encoding lacks becomes a question mark.
  TBytes GetBytes(std::string_view text) const { return form_->Encode(codePage_, text); }
  // Answers the count of bytes. When they do not fit it throws, and writes nothing.
  size_t GetBytes(std::string_view text, std::span<uint8_t> to) const;
  // Malformed bytes become U+FFFD; an odd last byte of UTF-16 is ignored.
  std::string GetString(TByteView bytes) const { return form_->Decode(codePage_, bytes); }
  std::unique_ptr<TDecoder> GetDecoder() const { return form_->NewDecoder(codePage_); }

  bool IsSingleByte() const { return isSingleByte_; }
  // Both count characters in units of UTF-16.
  size_t GetMaxByteCount(size_t charCount) const { return charCount * mostBytes_; }
  size_t GetMaxCharCount(size_t byteCount) const { return form_ == &kUtf16 ? byteCount / 2 : byteCount; }

  bool operator==(const Encoding&) const = default;

 protected:
  // A family of encodings. A program links only the families that it names.
  struct TForm {
    TBytes (*Encode)(uint32_t codePage, std::string_view text);
    std::string (*Decode)(uint32_t codePage, TByteView bytes);
    std::unique_ptr<TDecoder> (*NewDecoder)(uint32_t codePage);
  };
  constexpr Encoding(const TForm& form, uint32_t codePage, uint8_t mostBytes, bool isSingleByte = false)
      : form_(&form), codePage_(codePage), mostBytes_(mostBytes), isSingleByte_(isSingleByte) {}

 private:
  static const TForm kUtf8, kUtf16;

  const TForm* form_;
  uint32_t codePage_;
  uint8_t mostBytes_;  // for one character
  bool isSingleByte_;
};

inline constexpr Encoding Encoding::UTF8{kUtf8, 65001, 3};
inline constexpr Encoding Encoding::Unicode{kUtf16, 1200, 2};
inline constexpr Encoding Encoding::BigEndianUnicode{kUtf16, 1201, 2};
inline constexpr Encoding Encoding::Default = UTF8;
inline constexpr Encoding Encoding::ANSI = UTF8;
inline constexpr Encoding Encoding::ASCII{kUtf8, 20127, 3, true};

// The character set with this Windows number, converted by the system. With a number that the system does not know,
// converting anything throws.
class CodePageEncoding : public Encoding {
 public:
  explicit CodePageEncoding(uint32_t codePage);

 private:
  static const TForm kSystem;
};

}  // namespace kelvorn
