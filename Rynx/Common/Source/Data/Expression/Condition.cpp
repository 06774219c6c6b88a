/*
 * Parses the text of a condition once and evaluates it for one record after another. A constraint
 * raises its message when its condition is false, and one for a field may call that field by a
 * name of its own.
 */
#include "Data/Expression/Condition.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Base/Text.h"
#include "Data/Expression/Operations.h"

namespace rynx {

void TCondition::CreateExpression(const TFieldDescs& fields) {
  FreeExpression();
  if (kelvorn::Trim(text_).empty()) return;
  try {
    expression_ =
        ParseExpression(text_, expressionError_, [&](std::string_view name) { return GetField(fields, name); });
  } catch (...) {
    FreeExpression();
    throw;
  }
  expression_->UseCalculatedFields = std::ranges::any_of(expression_->Nodes, [&](const TExpressionNode& node) {
    return node.NodeType == ntField && fields.at(node.Field).IsCalculated();
  });
}

std::optional<bool> TCondition::Holds(const TRecordBuffer& record, const TProposedValue* proposed) const {
  if (!expression_) return true;
  const Variant result = Eval(*expression_, record, proposed);
  // Null is neither true nor false; CheckConstraint lets it pass.
  return result.IsNull() ? std::nullopt : std::optional(IsTrue(result));
}

void TConstraint::CheckConstraint(const TRecordBuffer& record, const TProposedValue* proposed) const {
  if (!Holds(record, proposed).value_or(true)) throw kelvorn::Exception(errorMessage_);
}

void TFieldConstraint::FreeExpression() {
  TConstraint::FreeExpression();
  // An alias left over would make GetField refuse a different one in the next text.
  alias_.clear();
  isComplex_ = false;
}

std::optional<size_t> TFieldConstraint::GetField(const TFieldDescs& fields, std::string_view name) {
  if (const auto field = FindField(fields, name)) {
    isComplex_ |= *field != field_;
    return field;
  }
  // The first unknown name becomes the alias: in "x > 0 AND x < y" x stands for the field, and y
  // is refused unless it is a field.
  if (alias_.empty()) alias_ = name;
  return kelvorn::CompareNoCase(name, alias_) == 0 ? std::optional(field_) : std::nullopt;
}

void CheckConstraints(const TRecordBuffer& record, const TConstraints& constraints) {
  for (const auto& constraint : constraints) constraint->CheckConstraint(record);
}

}  // namespace rynx
