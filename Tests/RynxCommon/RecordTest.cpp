#include "Data/Record.h"

#include "Data/StringHeap.h"
#include "StoredRows.h"

using namespace rynx;

// Of every size, odd ones too, and from far below a block of the heap to far above it. The sanitizer sees a record
// that frees what is the heap's, or keeps what is its own.
TEST(Record, KeepsItsValuesInAHeapAsInMemoryOfItsOwn) {
  TStringHeap heap;
  for (int round = 0; round < 2; ++round, heap.Clear()) {
    std::vector<std::pair<TValues, TRecord>> rows;
    for (size_t size = 0; size < 200'000; size += 1 + size / 8) {
      const TValues values = {std::nullopt, std::string(size, static_cast<char>(size + round)), "", std::nullopt};
      rows.emplace_back(values, Record(values));
      rows.emplace_back(values, TRecord(rows.back().second.Values(), heap));
    }
    for (const auto& [values, record] : rows) ASSERT_TRUE(ValuesOf(record) == values) << values[1]->size();
  }
}

TEST(Record, RefusesMoreThanTwoGigabytes) {
  const TWireValue value("", size_t{1} << 30);
  EXPECT_THROW(TRecord(std::vector{value, value}), kelvorn::Exception);
}
