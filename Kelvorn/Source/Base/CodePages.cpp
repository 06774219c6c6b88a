// The encodings that the system's iconv converts.
#include <iconv.h>

#include <cerrno>

#include "Base/Encoding.h"
#include "Base/Errors.h"
#include "Base/Text.h"

namespace kelvorn {
namespace {

// Numbers from First to Last. In their name, %d stands for the number less Base.
struct TCodePages {
  uint32_t First, Last;
  const char* Name;
  uint8_t MostBytes = 1;  // for a unit of UTF-16, with the shifts before and behind it
  uint32_t Base = 0;
  bool HasAccents = false;  // which follow their letter, each as a character of one byte

  bool IsSingleByte() const { return MostBytes == 1 || HasAccents; }
};

constexpr TCodePages kCodePages[] = {
    {37, 37, "IBM037"},
    {708, 708, "ISO-8859-6"},
    {437, 875, "CP%d"},
    {932, 932, "CP932", 2},
    {936, 936, "GBK", 2},
    {949, 950, "CP%d", 2},
    {1026, 1149, "CP%d"},
    {1250, 1254, "CP%d"},
    {1255, 1255, "CP1255", 3, 0, true},
    {1256, 1257, "CP%d"},
    {1258, 1258, "CP1258", 2, 0, true},
    {1361, 1361, "JOHAB", 2},
    {10000, 10000, "MACINTOSH"},
    {10007, 10007, "CP10007"},
    {10017, 10017, "MAC-UK"},
    {10029, 10029, "MAC-CENTRALEUROPE"},
    {10079, 10079, "MAC-IS"},
    {20273, 20424, "IBM%d", 1, 20000},
    {20866, 20866, "KOI8-R"},
    {20871, 20905, "IBM%d", 1, 20000},
    {20932, 20932, "EUC-JP", 3},
    {20936, 20936, "EUC-CN", 2},
    {21866, 21866, "KOI8-U"},
    {28591, 28606, "ISO-8859-%d", 1, 28590},
    {50220, 50220, "ISO-2022-JP", 8},
    {50225, 50225, "ISO-2022-KR", 8},
    {51932, 51932, "EUC-JP", 3},
    {51936, 51936, "EUC-CN", 2},
    {51949, 51949, "EUC-KR", 2},
    {54936, 54936, "GB18030", 4},
    {65000, 65000, "UTF-7", 5},
};
constexpr TCodePages kUnknown = {0, 0, nullptr, 4};

const TCodePages& Find(uint32_t codePage) {
  for (const TCodePages& pages : kCodePages)
    if (pages.First <= codePage && codePage <= pages.Last) return pages;
  return kUnknown;
}

[[noreturn]] void ThrowSystemError(int code) {
  throw Exception(Format("System Error.  Code: %d.\r\n%s", code, SystemErrorText(code)));
}

// The conversion of one text between a code page and UTF-8.
class TConversion {
 public:
  enum TDirection { ToCodePage, FromCodePage };

  TConversion(TDirection direction, uint32_t codePage) {
    const TCodePages& pages = Find(codePage);
    if (!pages.Name) ThrowSystemError(EINVAL);
    const std::string name = Format(pages.Name, codePage - pages.Base);
    handle_ = direction == ToCodePage ? iconv_open(name.c_str(), "UTF-8") : iconv_open("UTF-8", name.c_str());
    if (handle_ == reinterpret_cast<iconv_t>(-1)) ThrowSystemError(errno);
  }
  TConversion(const TConversion&) = delete;
  ~TConversion() { iconv_close(handle_); }

  // Takes from the input as far as it can. Answers 0, or what is wrong with the rest: EILSEQ when its first
  // character cannot be converted, EINVAL when that is cut.
  int Take(std::string_view& input) {
    char* at = const_cast<char*>(input.data());
    size_t left = input.size();
    const int failure = Run(&at, &left);
    input = {at, left};
    return failure;
  }
  // Shifts back, and hands over a letter that iconv was keeping for an accent.
  void Finish() { Run(nullptr, nullptr); }

  std::string Result;

 private:
  int Run(char** input, size_t* left) {
    for (;;) {
      char block[4096], *to = block;
      size_t room = sizeof block;
      const int failure = iconv(handle_, input, left, &to, &room) == static_cast<size_t>(-1) ? errno : 0;
      Result.append(block, to);
      if (failure != E2BIG) return failure;
    }
  }

  iconv_t handle_;
};

TBytes Encode(uint32_t codePage, std::string_view text) {
  if (text.empty()) return {};
  TConversion conversion(TConversion::ToCodePage, codePage);
  while (!text.empty() && conversion.Take(text) != 0) {
    TakeCharacter(text);
    std::string_view mark = "?";
    conversion.Take(mark);
  }
  conversion.Finish();
  return ToBytes(AsBytes(conversion.Result));
}

class TSystemDecoder final : public TDecoder {
 public:
  explicit TSystemDecoder(uint32_t codePage)
      : conversion_(TConversion::FromCodePage, codePage), isSingleByte_(Find(codePage).IsSingleByte()) {}

  std::string Take(TByteView& bytes, bool isLast) override {
    std::string_view rest = AsText(bytes);
    while (!rest.empty()) {
      const int failure = conversion_.Take(rest);
      if (failure == 0 || (failure == EINVAL && !isLast)) break;
      if (isSingleByte_) conversion_.Finish();  // the others would forget their shift
      conversion_.Result += "\uFFFD";
      rest.remove_prefix(failure == EINVAL || rest.empty() ? rest.size() : 1);
    }
    if (isLast) conversion_.Finish();
    bytes = AsBytes(rest);
    return std::exchange(conversion_.Result, {});
  }

 private:
  TConversion conversion_;
  const bool isSingleByte_;
};

std::string Decode(uint32_t codePage, TByteView bytes) {
  return bytes.empty() ? "" : TSystemDecoder(codePage).Take(bytes, true);
}

std::unique_ptr<TDecoder> NewDecoder(uint32_t codePage) {
  return std::make_unique<TSystemDecoder>(codePage);
}

}  // namespace

constinit const Encoding::TForm CodePageEncoding::kSystem = {Encode, Decode, NewDecoder};

CodePageEncoding::CodePageEncoding(uint32_t codePage)
    : Encoding(kSystem, codePage, Find(codePage).MostBytes, Find(codePage).IsSingleByte()) {}

Encoding Encoding::GetEncoding(uint32_t codePage) {
  for (const Encoding& own : {UTF8, Unicode, BigEndianUnicode, ASCII})
    if (own.codePage_ == codePage) return own;
  return CodePageEncoding(codePage);
}

}  // namespace kelvorn
