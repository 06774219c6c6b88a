// Expressions over the fields of a row, such as: Price > 10 AND Name LIKE 'A%'
#pragma once

#include <functional>

#include "Data/FieldDesc.h"
#include "Data/Variant.h"

namespace rynx {

class TRecordBuffer;
struct TWireValue;

enum class TExpressionType : uint8_t {
  ntUnknown,
  ntField,
  ntValue,
  ntNot,
  ntEqual,
  ntNoEqual,
  ntMore,
  ntLess,
  ntMoreEqual,
  ntLessEqual,
  ntLike,
  ntNotLike,
  ntIn,
  ntNotIn,
  ntBetween,
  ntNotBetween,
  ntAnd,
  ntOr,
  ntPlus,
  ntMinus,
  ntMul,
  ntDiv,
  ntLower,
  ntUpper,
  ntTrim,
  ntTrimLeft,
  ntTrimRight,
  ntYear,
  ntMonth,
  ntDay,
  ntHour,
  ntMinute,
  ntSecond,
  ntDate,
  ntTime,
};
using enum TExpressionType;

// Nodes name each other by their places in the expression.
struct TExpressionNode {
  TExpressionType NodeType = ntUnknown;
  size_t LeftOperand = 0, RightOperand = 0;
  size_t UpperBound = 0;  // of BETWEEN, whose right operand is the lower one
  // In a chain such as a + b - c, the operator that takes this node's result. A chain may be of any length, so it is
  // walked along these, not by recursion.
  size_t NextOperator = 0;
  TExpressionType Function = ntUnknown;  // to apply to a field or a value
  size_t Field = 0;
  Variant Value = {};  // an array for the list behind IN

  bool IsChain() const { return NodeType >= ntAnd && NodeType <= ntDiv; }
};

struct TExpression {
  std::vector<TExpressionNode> Nodes;
  size_t Root = 0;
  bool UseCalculatedFields = false;
};

// Raises an error with this message for a text that is no expression or is nested beyond reason, and another for a
// name that findField does not know.
TExpression ParseExpression(std::string_view text, const char* errorMessage,
                            const std::function<std::optional<size_t>(std::string_view)>& findField);

// A value that counts in place of the one that the record has.
struct TProposedValue {
  size_t Field;
  const TWireValue& Value;
};

// NULL equals NULL and nothing else, is neither less nor more than anything, and makes sums and products NULL. A
// result of NULL is false, unless the expression reads calculated fields, which may not be known yet.
// Raises EConvertError for arithmetic with what is no number.
Variant Eval(const TExpression& expression, const TRecordBuffer& record, const TProposedValue* proposed = nullptr);

}  // namespace rynx
