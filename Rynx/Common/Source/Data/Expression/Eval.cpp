// The value of an expression for one row.
#include <algorithm>

#include "Data/Expression/Operations.h"
#include "Data/RecordBuffer.h"
#include "Data/ValueKind.h"

namespace rynx {
namespace {

// Walks the node tree of one expression for one record. It holds references to the nodes, the
// record and its options, so these must outlive it; the free function Eval builds one for a single
// call.
class TEvaluator {
 public:
  TEvaluator(const TExpression& expression, const TRecordBuffer& record, const TProposedValue* proposed)
      : nodes_(expression.Nodes), record_(record), options_(record.Layout().Options), proposed_(proposed) {}

  // Comparison comes last and takes every type that the lines before it leave over. A field or
  // value that is the whole expression keeps its letter case, since only Operand folds it.
  Variant Eval(size_t index) const {
    const TExpressionNode& node = nodes_[index];
    if (node.NodeType == ntField || node.NodeType == ntValue) return WithFunction(node, Plain(node));
    // NOT of NULL is true, because IsTrue takes NULL for false.
    if (node.NodeType == ntNot) return !IsTrue(Eval(node.LeftOperand));
    if (node.NodeType == ntBetween || node.NodeType == ntNotBetween) return Between(node);
    return node.IsChain() ? Chain(index) : Comparison(node);
  }

 private:
  // The proposed value replaces only that of its own field; the other fields still come from the
  // record.
  Variant Plain(const TExpressionNode& node) const {
    if (node.NodeType == ntValue) return node.Value;
    if (!proposed_ || proposed_->Field != node.Field) return record_.GetFieldAsVariant(node.Field);
    const TRecordLayout& layout = record_.Layout();
    return GetFieldAsVariant(layout.Fields[node.Field], layout.Trimmed(node.Field, proposed_->Value));
  }

  // NULL passes by the function, as ApplyFunction expects a value.
  static Variant WithFunction(const TExpressionNode& node, Variant value) {
    return node.Function == ntUnknown || value.IsNull() ? value : ApplyFunction(node.Function, value);
  }

  Variant Folded(Variant value) const {
    const auto* text = options_.FilterCaseInsensitive ? value.Get<std::string>() : nullptr;
    return text ? kelvorn::UpperCase(*text) : value;
  }

  // Case goes before the function, so that LOWER has the last word.
  Variant Operand(size_t index) const {
    const TExpressionNode& node = nodes_[index];
    return node.NodeType == ntField || node.NodeType == ntValue ? WithFunction(node, Folded(Plain(node)))
                                                                : Eval(index);
  }

  // What is no moment, such as 0000-00-00, gives nothing to calculate with.
  Variant Term(size_t index) const {
    // The field is passed as its own neighbour, so that a text it holds is tried as a moment. One
    // that stays a text becomes NULL, and Step then makes the result NULL. With a function such as
    // YEAR the operand is already a part of the moment, and is left alone.
    if (!IsMomentField(index) || nodes_[index].Function != ntUnknown) return Operand(index);
    const Variant value = Beside(index, Operand(index));
    return value.Is<std::string>() ? TNull{} : value;
  }

  // For a + b - c the root is the minus and its left operand the plus. The descent ends at the
  // plus, whose left operand a starts the result; Step adds b, NextOperator leads to the minus,
  // and Step takes away c. Only right operands and the innermost left one are evaluated by
  // recursion.
  Variant Chain(size_t last) const {
    size_t at = last;
    while (nodes_[nodes_[at].LeftOperand].IsChain()) at = nodes_[at].LeftOperand;
    Variant result = Term(nodes_[at].LeftOperand);
    for (;; at = nodes_[at].NextOperator) {
      result = Step(result, nodes_[at]);
      if (at == last) return result;
    }
  }

  Variant Step(const Variant& left, const TExpressionNode& node) const {
    // The right side is evaluated only when the left has not settled the matter, so behind a false
    // AND it can raise no error. NULL counts as false on both sides.
    if (node.NodeType == ntAnd) return IsTrue(left) && IsTrue(Eval(node.RightOperand));
    if (node.NodeType == ntOr) return IsTrue(left) || IsTrue(Eval(node.RightOperand));
    const Variant right = Term(node.RightOperand);
    return left.IsNull() || right.IsNull() ? TNull{} : Calculate(node.NodeType, left, right);
  }

  bool Comparison(const TExpressionNode& node) const {
    const TExpressionType type = node.NodeType;
    // NOT binds tightest, but "NOT a LIKE b" is meant of the match.
    const bool beginsWithNot = (type == ntLike || type == ntNotLike) && nodes_[node.LeftOperand].NodeType == ntNot;
    // The NOT is passed over here and made good by the last line. For NOT Name LIKE 'A%' and the
    // name Bob, Matches gives false, which differs from beginsWithNot, so the result is true.
    const size_t leftNode = beginsWithNot ? nodes_[node.LeftOperand].LeftOperand : node.LeftOperand;
    const Variant left = Beside(node.RightOperand, Operand(leftNode));
    const bool areMoments = IsMomentField(leftNode) || IsMomentField(node.RightOperand);
    if (type == ntIn || type == ntNotIn) {
      // The items are plain values in one node and do not pass through Operand, so they are folded
      // here.
      const auto isLeft = [&](const Variant& item) {
        return Matches(type, left, Beside(leftNode, Folded(item)), areMoments);
      };
      // The parser puts only numbers and texts into the list, so a NULL on the left matches no
      // item: IN is false for it and NOT IN true.
      return std::ranges::any_of(*nodes_[node.RightOperand].Value.Get<std::vector<Variant>>(), isLeft) ==
             (type == ntIn);
    }
    const Variant right = Beside(leftNode, Operand(node.RightOperand));
    // Relies on the four orderings standing together in TExpressionType.
    if (type >= ntMore && type <= ntLessEqual) return IsOrdered(type, left, right, areMoments);
    return (Matches(type, left, right, areMoments) != beginsWithNot) == (type == ntEqual || type == ntLike);
  }

  // The value is worked out once: it may be another BETWEEN, and twice at each level would never end.
  bool Between(const TExpressionNode& node) const {
    const Variant value = Operand(node.LeftOperand);
    const auto is = [&](TExpressionType type, size_t bound) {
      return IsOrdered(type, Beside(bound, value), Beside(node.LeftOperand, Operand(bound)),
                       IsMomentField(node.LeftOperand) || IsMomentField(bound));
    };
    // NOT BETWEEN is not the opposite of BETWEEN: with a NULL value both are false. The upper
    // bound is evaluated only when the lower one has not decided.
    return node.NodeType == ntBetween ? is(ntMoreEqual, node.RightOperand) && is(ntLessEqual, node.UpperBound)
                                      : is(ntLess, node.RightOperand) || is(ntMore, node.UpperBound);
  }

  // Besides NULL, a pair that has no order, such as one with a double that is no number, fails all
  // four tests.
  static bool IsOrdered(TExpressionType type, const Variant& left, const Variant& right, bool areMoments) {
    if (left.IsNull() || right.IsNull()) return false;
    const auto order = Order(left, right, areMoments);
    return type == ntMore ? order > 0 : type == ntLess ? order < 0 : type == ntMoreEqual ? order >= 0 : order <= 0;
  }

  // Goes by the declared type of the field, not by the value, so that a field holding 0000-00-00
  // as a text still counts.
  bool IsMomentField(size_t index) const {
    const TExpressionNode& node = nodes_[index];
    return node.NodeType == ntField && IsMoment(KindOf(record_.Layout().Fields.at(node.Field).DataType));
  }

  // A text beside a field of dates or times is one of these, if it can be.
  Variant Beside(size_t other, Variant value) const {
    if (!value.Is<std::string>() || !IsMomentField(other)) return value;
    const auto moment = value.ToSQLTimeStamp();
    return moment ? *moment : value;
  }

  // Only LIKE and wildcards take numbers and moments as texts: otherwise 10.10 is '10.1'.
  bool Matches(TExpressionType type, const Variant& left, const Variant& item, bool areMoments) const {
    // This makes IS NULL work, which the parser turns into a comparison with NULL.
    if (left.IsNull() || item.IsNull()) return left.IsNull() && item.IsNull();
    const bool isText = left.Is<std::string>();
    const auto* pattern = item.Get<std::string>();
    // For "=" and IN a text on the right is a pattern when the left is a text too, or when it has
    // a wildcard. So 10 = '1%' is matched by text and holds, while 10 = '10.0' is compared by
    // value.
    const bool goesByText =
        type == ntLike || type == ntNotLike
            ? pattern || (isText && !IsMoment(item))
            : pattern && !options_.FilterNoPartialCompare && ((isText && !areMoments) || HasWildcard(*pattern));
    return goesByText ? IsLike(TextOf(left), TextOf(item)) : AreEqual(left, item, areMoments);
  }

  const std::vector<TExpressionNode>& nodes_;
  const TRecordBuffer& record_;
  const TDataOptions& options_;
  const TProposedValue* const proposed_;
};

}  // namespace

// Only a field, a value, a function or arithmetic at the root can leave NULL here; the other
// operators answer true or false.
Variant Eval(const TExpression& expression, const TRecordBuffer& record, const TProposedValue* proposed) {
  Variant result = TEvaluator(expression, record, proposed).Eval(expression.Root);
  return result.IsNull() && !expression.UseCalculatedFields ? false : result;
}

}  // namespace rynx
