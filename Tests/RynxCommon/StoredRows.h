// What the tests of stored rows share.
#pragma once

#include <gtest/gtest.h>

#include "Data/MemData.h"
#include "Support/MessageOf.h"

namespace rynx {

using TValues = std::vector<std::optional<std::string>>;

inline TRecord Record(const TValues& values) {
  return TRecord(std::vector<TWireValue>(values.begin(), values.end()));
}

inline TValues ValuesOf(const TRecord& record) {
  TValues values;
  for (const TWireValue& value : record.Values())
    values.push_back(value.IsNull() ? std::nullopt : std::optional(std::string(value.Text())));
  return values;
}

inline TWireValue Text(std::string_view text) {
  return {text.data(), text.size()};
}

inline TFieldDesc Field(std::string name, TDataType type, uint32_t length = 0, uint16_t scale = 0) {
  return {.Name = std::move(name), .ActualName = {}, .DataType = type, .Length = length, .Scale = scale};
}

// One field, NAME, and a row for each letter.
inline TMemData Letters(std::string_view letters) {
  TMemData data({Field("NAME", dtAStr)});
  for (const char letter : letters) data.AppendRecord(Record({std::string(1, letter)}));
  return data;
}

// The first field of the visible rows, the current one in brackets.
inline std::string Shown(const TMemData& data) {
  std::string shown;
  for (size_t number = 1; const TItem item = data.ItemAt(number); ++number) {
    const std::string value(data.GetField(item, 0).Text());
    shown += item == data.CurrentItem() ? '[' + value + ']' : value;
  }
  return shown;
}

inline TRecordBuffer Buffer(const TMemData& data, const TValues& values) {
  TRecordBuffer buffer = data.AllocRecBuf();
  buffer.Load(Record(values));
  return buffer;
}

}  // namespace rynx
