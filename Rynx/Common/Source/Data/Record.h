// Rows that are kept.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Base/Bytes.h"

namespace rynx {

class TStringHeap;

// One value of a row as the server sent it: text, or the protocol's binary form.
struct TWireValue {
  const char* Data = nullptr;
  size_t Length = 0;

  TWireValue() = default;
  TWireValue(const char* data, size_t length) : Data(data), Length(length) {}
  // Points to the text; without one it is NULL.
  TWireValue(const std::optional<std::string>& text)
      : Data(text ? text->data() : nullptr), Length(text ? text->size() : 0) {}

  bool IsNull() const { return Data == nullptr; }
  std::string_view Text() const { return {Data, Length}; }
};

// The values of one row, copied into a memory of its own. They do not change: a row that does gets a new record.
class TRecord {
 public:
  TRecord() = default;  // no row
  // Raises an error when the values take more than 2 GB together.
  explicit TRecord(std::span<const TWireValue> values);
  // Cheaper to make and to drop, but its memory comes free only with the heap's, which it must not outlive.
  TRecord(std::span<const TWireValue> values, TStringHeap& heap);

  explicit operator bool() const { return bytes_ != nullptr; }
  size_t Count() const { return Offset(0) / sizeof(uint32_t) - 1; }
  // In place for as long as the record lives.
  TWireValue operator[](size_t index) const {
    const uint32_t begin = Offset(index) & ~kNull, end = Offset(index + 1);
    return end & kNull ? TWireValue{} : TWireValue{bytes_.get() + begin, end - begin};
  }
  std::vector<TWireValue> Values() const;

 private:
  static constexpr uint32_t kNull = 1u << 31;  // marks the end of a value that is NULL

  // Records in a heap begin at an odd address, so that a record need be no more than a pointer.
  struct TFree {
    void operator()(char* bytes) const {
      if (reinterpret_cast<uintptr_t>(bytes) % 2 == 0) delete[] bytes;
    }
  };

  static size_t SizeOf(std::span<const TWireValue> values);
  void Fill(std::span<const TWireValue> values);
  uint32_t Offset(size_t index) const { return kelvorn::Load<uint32_t>(bytes_.get() + index * sizeof(uint32_t)); }

  // Where each value begins and the last one ends, counted from here; then the values.
  std::unique_ptr<char[], TFree> bytes_;
};

}  // namespace rynx
