// What the values of rows mean.
//
// Rows hold them as the server writes them: numbers, dates and times in digits (12.50, 2024-01-31, 838:59:59), texts
// in UTF-8, byte strings as they are. The type of a field says which of these it has. BIT columns come as bytes, so
// here they need a type of bytes.
#pragma once

#include <optional>
#include <string>

#include "Data/FieldDesc.h"
#include "Data/Record.h"
#include "Data/Variant.h"

namespace rynx {

// Numbers become numbers, dates and times their structures. What has no place there stays a text and loses nothing:
// 0000-00-00, 838:59:59, -01:00:00.5.
Variant GetFieldAsVariant(const TFieldDesc& field, const TWireValue& value);

// The way back, for values that the server has accepted; nothing is NULL. Decimals and fractions of a second get as
// many digits as the field has. Raises an error for arrays and infinities.
std::optional<std::string> PutFieldAsVariant(const TFieldDesc& field, const Variant& value);

}  // namespace rynx
