#include "Data/Record.h"

#include <numeric>

#include "Base/Bytes.h"
#include "Base/Errors.h"

namespace rynx {
namespace {

// Marks the end of a value that is NULL.
constexpr uint32_t kNull = 1u << 31;

}  // namespace

TRecord::TRecord(std::span<const TWireValue> values) {
  const size_t header = (values.size() + 1) * sizeof(uint32_t);
  const size_t size = std::accumulate(values.begin(), values.end(), header,
                                      [](size_t sum, const TWireValue& value) { return sum + value.Length; });
  if (size >= kNull)
    throw kelvorn::Exception(kelvorn::Format("Memory can't be allocated for %s rows, size of %s each", 1, size));

  bytes_ = std::make_unique_for_overwrite<char[]>(size);
  auto end = static_cast<uint32_t>(header);
  char* offset = bytes_.get();
  kelvorn::Store<uint32_t>(offset, end);
  for (const TWireValue& value : values) {
    value.Text().copy(bytes_.get() + end, value.Length);
    end += static_cast<uint32_t>(value.Length);
    kelvorn::Store<uint32_t>(offset += sizeof end, value.IsNull() ? end | kNull : end);
  }
}

uint32_t TRecord::Offset(size_t index) const {
  return kelvorn::Load<uint32_t>(bytes_.get() + index * sizeof(uint32_t));
}

TWireValue TRecord::operator[](size_t index) const {
  const uint32_t begin = Offset(index) & ~kNull;
  const uint32_t end = Offset(index + 1);
  return end & kNull ? TWireValue{} : TWireValue{bytes_.get() + begin, end - begin};
}

std::vector<TWireValue> TRecord::Values() const {
  std::vector<TWireValue> values(Count());
  for (size_t i = 0; i < values.size(); ++i) values[i] = (*this)[i];
  return values;
}

}  // namespace rynx
