// Texts that are read in pieces and change their width on the way: UTF-8 that becomes UTF-16, or the reverse.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace rynx {

// Remembers how far one text has come: all its pieces together cost two passes over it, one to measure and one to
// convert. A piece may begin and end inside a character.
class TTextPieces {
 public:
  // Units of the whole text in the other width.
  size_t Length(std::string_view text);
  size_t Length(std::u16string_view text);

  // Writes `count` of these units, which there must be from `start` on. Any address will do.
  void Copy(std::string_view text, size_t start, size_t count, void* to);
  void Copy(std::u16string_view text, size_t start, size_t count, void* to);

 private:
  template <class TChar, class TText>
  void CopyUnits(TText text, size_t start, size_t count, void* to);

  static constexpr size_t kUnknown = SIZE_MAX;

  size_t length_ = kUnknown;
  size_t read_ = 0;     // what stands before this place
  size_t written_ = 0;  // makes so many units
};

}  // namespace rynx
