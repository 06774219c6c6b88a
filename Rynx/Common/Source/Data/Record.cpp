#include "Data/Record.h"

#include "Base/Errors.h"
#include "Data/StringHeap.h"

namespace rynx {

TRecord::TRecord(std::span<const TWireValue> values) : bytes_(new char[SizeOf(values)]) {
  Fill(values);
}

TRecord::TRecord(std::span<const TWireValue> values, TStringHeap& heap)
    : bytes_(static_cast<char*>(heap.NewBuf(1 + SizeOf(values))) + 1) {
  Fill(values);
}

size_t TRecord::SizeOf(std::span<const TWireValue> values) {
  size_t size = (values.size() + 1) * sizeof(uint32_t);
  for (const TWireValue& value : values) size += value.Length;
  if (size >= kNull)
    throw kelvorn::Exception(kelvorn::Format("Memory can't be allocated for %s rows, size of %s each", 1, size));
  return size;
}

void TRecord::Fill(std::span<const TWireValue> values) {
  char* const bytes = bytes_.get();
  auto end = static_cast<uint32_t>((values.size() + 1) * sizeof(uint32_t));
  char* offset = bytes;
  kelvorn::Store<uint32_t>(offset, end);
  for (const TWireValue& value : values) {
    value.Text().copy(bytes + end, value.Length);
    end += static_cast<uint32_t>(value.Length);
    kelvorn::Store<uint32_t>(offset += sizeof end, value.IsNull() ? end | kNull : end);
  }
}

std::vector<TWireValue> TRecord::Values() const {
  std::vector<TWireValue> values(Count());
  for (size_t i = 0; i < values.size(); ++i) values[i] = (*this)[i];
  return values;
}

}  // namespace rynx
