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
// 0000-00-00, 838:59:59, -01:00:00.5. Raises EConvertError for objects.
Variant GetFieldAsVariant(const TFieldDesc& field, const TWireValue& value);

// The way back; nothing is NULL. Texts are cut to the field's length, if it has one. Decimals, if it has a length or
// a scale, and fractions of a second get as many digits as it has; floats are rounded to them unless they come from
// the database.
// Raises EConvertError for a value of another kind, or out of the type's range.
std::optional<std::string> PutFieldAsVariant(const TFieldDesc& field, const Variant& value,
                                             bool isDatabaseValue = false);

// The same cutting and rounding for a value that has the form of the field already. Byte strings are cut too.
std::string FitToField(const TFieldDesc& field, std::string_view value, bool isDatabaseValue);

// A text with CR LF for its line ends, up to its first zero and cut to the field. Other values stay as they are.
std::string ConvertEOL(const TFieldDesc& field, std::string_view value);

// The type that holds a variant's value without loss, and the value as rows of that type hold it. Raises
// EConvertError for arrays and infinities.
std::pair<TDataType, std::string> AsTypedValue(const Variant& value);

}  // namespace rynx
