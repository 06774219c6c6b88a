// What the operators and functions of expressions do with values that are not NULL.
#pragma once

#include <compare>

#include "Data/Expression/Expression.h"

namespace rynx {

// A text counts as what the other is, if it can be read so. `areMoments` says of two texts that they are dates or
// times: those that no moment has, such as 0000-00-00 and 838:59:59, are held as texts.
std::partial_ordering Order(const Variant& a, const Variant& b, bool areMoments = false);
// The same, but moments within a millisecond are equal, and so is true with every number but zero.
bool AreEqual(const Variant& a, const Variant& b, bool areMoments = false);

// "%" and "*" stand for any characters and "_" for one; behind a backslash these and the backslash stand for
// themselves.
bool HasWildcard(std::string_view pattern);
bool IsLike(std::string_view text, std::string_view pattern);

// Whole numbers and decimals stay exact as far as 38 digits go; quotients are doubles, which are infinite or no
// number when divided by zero. Texts are joined by "+". Moments count as days.
Variant Calculate(TExpressionType operation, const Variant& a, const Variant& b);

// The parts of what is no moment, such as 0000-00-00, are NULL.
Variant ApplyFunction(TExpressionType function, const Variant& value);

bool IsMoment(const Variant& value);
// These raise EConvertError for what has no such meaning. NULL is not true.
bool IsTrue(const Variant& value);
std::string TextOf(const Variant& value);

}  // namespace rynx
