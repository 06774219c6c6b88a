// Prepared statements get their numbers and dates in binary forms. Here these become the texts that a query gets, so
// that there is one kind of row to read.
#pragma once

#include <array>
#include <string_view>

#include "Protocol/MySqlPacket.h"

namespace rynx {

// Room for any number, date or time as text.
using TValueText = std::array<char, 96>;

// Takes the next value, which is not null, off a binary row. The result lies in the row or in `text`.
std::string_view ReadBinaryValue(TPacketReader& row, const TMySqlFieldInfo& field, TValueText& text);

}  // namespace rynx
