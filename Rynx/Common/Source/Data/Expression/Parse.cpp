// From the text of an expression to its nodes.
#include <chrono>

#include "Base/Errors.h"
#include "Base/ScopedValue.h"
#include "Base/TimeZone.h"
#include "Data/Expression/BoolParser.h"
#include "Data/Expression/Expression.h"
#include "Data/NumberText.h"

namespace rynx {
namespace {

// Pairs a token of the parser with the node it makes, so that TakeOneOf can serve every level of
// the grammar.
struct TMeaning {
  int Code;
  TExpressionType Type;
};

// The operators that make chains, from the loosest to the tightest.
constexpr TMeaning kOr[] = {{blOR, ntOr}};
constexpr TMeaning kAnd[] = {{blAND, ntAnd}};
constexpr TMeaning kSum[] = {{blPlus, ntPlus}, {blMinus, ntMinus}};
constexpr TMeaning kProduct[] = {{blMul, ntMul}, {blDiv, ntDiv}};

constexpr TMeaning kComparisons[] = {{blEqual, ntEqual},         {blMore, ntMore},           {blLess, ntLess},
                                     {blMoreEqual, ntMoreEqual}, {blLessEqual, ntLessEqual}, {blNoEqual, ntNoEqual}};
constexpr TMeaning kFunctions[] = {
    {blLOWER, ntLower}, {blUPPER, ntUpper},       {blYEAR, ntYear},          {blMONTH, ntMonth}, {blDAY, ntDay},
    {blHOUR, ntHour},   {blMINUTE, ntMinute},     {blSECOND, ntSecond},      {blDATE, ntDate},   {blTIME, ntTime},
    {blTRIM, ntTrim},   {blTRIMLEFT, ntTrimLeft}, {blTRIMRIGHT, ntTrimRight}};

// Shifts the UTC clock by the local offset, then moves its milliseconds from 1970 to the day count
// that DayOfDate uses.
TSQLTimeStamp LocalNow() {
  using namespace std::chrono;
  const auto sinceEpoch = system_clock::now().time_since_epoch() + minutes(kelvorn::LocalUtcOffsetMinutes());
  return TimeStampOfMSecs(DayOfDate({1970, 1, 1}) * kMSecsPerDay + duration_cast<milliseconds>(sinceEpoch).count());
}

// Each production begins at the current token, leaves the one behind it current, and answers its node.
class TGrammar {
 public:
  using TFindField = std::function<std::optional<size_t>(std::string_view)>;

  // The message and findField are not copied, so they must last as long as the grammar.
  TGrammar(std::string_view text, const char* errorMessage, const TFindField& findField)
      : parser_(text), errorMessage_(errorMessage), findField_(findField) {}

  // The first token must be read before any production runs. Requiring the end refuses leftovers,
  // such as the second "=" in a = b = c. The nodes are moved out, so this can be called only once.
  TExpression Parse() {
    Next();
    const size_t root = OrExpr();
    Require({lxEnd});
    return {std::move(nodes_), root};
  }

 private:
  static constexpr int kMaxDepth = 100;

  // Each level takes the next tighter one as its operand. Comparisons lie between AND and sums, so
  // a + 1 > b AND c is read as ((a + 1) > b) AND c.
  size_t OrExpr() { return Chain(kOr, &TGrammar::AndExpr); }
  size_t AndExpr() { return Chain(kAnd, &TGrammar::CompareExpr); }
  size_t MathExpr() { return Chain(kSum, &TGrammar::TermExpr); }
  size_t TermExpr() { return Chain(kProduct, &TGrammar::Argument); }

  // Each operator found becomes the left operand of the next, so a - b - c is (a - b) - c. The
  // loop keeps a long chain from deepening the recursion.
  size_t Chain(std::span<const TMeaning> operators, size_t (TGrammar::*operand)()) {
    size_t left = (this->*operand)();
    while (const auto type = TakeOneOf(operators)) left = Operator(*type, left, (this->*operand)());
    return left;
  }

  size_t CompareExpr() {
    const size_t left = MathExpr();
    if (const auto type = TakeOneOf(kComparisons)) return Operator(*type, left, MathExpr());
    if (Take(blIS)) {
      const bool isNegated = Take(blNOT);
      // Only checks for NULL without taking it, so that MathExpr reads it as a value. IS NULL thus
      // becomes an equality with NULL.
      Require({blNULL});
      return Operator(isNegated ? ntNoEqual : ntEqual, left, MathExpr());
    }
    // This is the NOT between operand and operator, as in a NOT LIKE b; one in front of an operand
    // is taken by Argument. Without LIKE, IN or BETWEEN behind it, it is an error.
    const bool isNegated = Take(blNOT);
    if (Take(blLIKE)) return Operator(isNegated ? ntNotLike : ntLike, left, MathExpr());
    if (Take(blIN)) return Operator(isNegated ? ntNotIn : ntIn, left, InExpr());
    if (Take(blBETWEEN)) return BetweenExpr(left, isNegated);
    if (isNegated) ExpressionError();
    return left;
  }

  size_t BetweenExpr(size_t value, bool isNegated) {
    if (isNegated) Require({lxNumber, lxString, blMinus});
    // The bounds are read below the level of AND, which leaves the AND between them to be skipped
    // here.
    const size_t lower = MathExpr();
    Skip(blAND);
    Require({lxNumber, lxString, blMinus});
    return Add({isNegated ? ntNotBetween : ntBetween, value, lower, MathExpr()});
  }

  size_t InExpr() {
    Skip(blOpen);
    std::vector<Variant> items;
    while (!Take(blClose)) {
      if (parser_.Token().Is(","))
        Next();
      else
        items.push_back(Literal(Take(blMinus) ? "-" : Take(blPlus) ? "+" : ""));
    }
    if (items.empty()) ExpressionError();
    // The whole list is one value node, which Comparison reads as an array.
    return Value(std::move(items));
  }

  size_t Argument() {
    const kelvorn::TScopedValue deeper(depth_, depth_ + 1);
    // Nested parentheses, NOT and signs all pass through here, so this limit protects the stack
    // both in parsing and, since the tree is no deeper apart from its chains, in evaluation. A
    // depth of 100 is accepted and 101 refused.
    if (depth_ > kMaxDepth) ExpressionError();
    if (code_ == lxIdentifier || code_ == blOpenName) return Field();
    if (const auto function = TakeOneOf(kFunctions)) return FunctionExpr(*function);
    if (Take(blTRUE)) return Value(true);
    if (Take(blFALSE)) return Value(false);
    if (Take(blNULL)) return Value(TNull{});
    // The time is fixed when the text is parsed, so every row is held against the same moment
    // until it is parsed anew.
    if (Take(blGETDATE)) return Value(LocalNow());
    // NOT takes a single argument: NOT a = b is read as (NOT a) = b.
    if (Take(blNOT)) return Add({.NodeType = ntNot, .LeftOperand = Argument()});
    // Parentheses leave no node of their own. In (a + b) * c the sum itself is the left operand of
    // the product, and the evaluator walks both as one chain.
    if (Take(blOpen)) {
      const size_t inner = OrExpr();
      Skip(blClose);
      return inner;
    }
    // A minus becomes a product with -1, so -Price is -1 * Price. A second minus right behind it
    // is refused.
    if (Take(blMinus)) {
      Require({blOpen, blPlus, lxNumber, lxIdentifier});
      const size_t minusOne = Value(-1);
      return Operator(ntMul, minusOne, Argument());
    }
    if (Take(blPlus)) {
      Require({blOpen, blMinus, blPlus, lxNumber, lxIdentifier});
      return Argument();
    }
    return Value(Literal(""));
  }

  size_t FunctionExpr(TExpressionType function) {
    Skip(blOpen);
    // Ensures that the operand is a field or a value, the only nodes whose Function the evaluator
    // applies. One node has room for one function, so UPPER(TRIM(a)) is refused.
    Require({lxIdentifier, lxString});
    const size_t operand = Argument();
    Skip(blClose);
    nodes_[operand].Function = function;
    return operand;
  }

  size_t Field() {
    const bool isBracketed = code_ == blOpenName;
    std::string name(isBracketed ? parser_.ReadBracketedName().Name : parser_.Token().Text);
    // Puts a dotted name together: for A.B the name begins as A, and the loop passes the point and
    // adds .B. A bracketed name is taken whole, and no point is looked for behind it.
    for (Next(); !isBracketed && parser_.Token().Is("."); Next()) {
      Next();
      Require({lxIdentifier});
      name += '.' + parser_.Lexem();
    }
    const auto field = findField_(name);
    if (!field) throw kelvorn::Exception(kelvorn::Format("Field %s not found", name));
    return Add({.NodeType = ntField, .Field = *field});
  }

  Variant Literal(const char* sign) {
    Require({lxNumber, lxString});
    const bool isString = code_ == lxString;
    const std::string text = sign + (isString ? parser_.StringValue() : parser_.Lexem());
    Next();
    if (isString) return text;
    // Exact types are tried first, so that arithmetic can stay exact. 9223372036854775808 is one
    // too many for int64_t and becomes a uint64_t, 1.5 becomes a decimal, and a double is the last
    // resort. Quoted digits have already been returned as text.
    if (const auto whole = TextToInt64(text)) return *whole;
    if (const auto whole = TextToUInt64(text)) return *whole;
    if (const auto decimal = TextToBcd(text)) return *decimal;
    if (const auto number = TextToDouble(text)) return *number;
    ExpressionError();
  }

  size_t Value(Variant value) { return Add({.NodeType = ntValue, .Value = std::move(value)}); }

  size_t Operator(TExpressionType type, size_t left, size_t right) {
    // The size is the place that the new node is about to get, so nothing may be added between
    // this line and the next.
    nodes_[left].NextOperator = nodes_.size();
    return Add({type, left, right});
  }

  // Adding can move the whole vector, so nodes are kept by place and never by reference.
  size_t Add(TExpressionNode node) {
    nodes_.push_back(std::move(node));
    return nodes_.size() - 1;
  }

  void Next() { code_ = parser_.GetNextToken(); }

  bool Take(int code) {
    if (code_ != code) return false;
    Next();
    return true;
  }

  // Takes at most one token; when none fits, the current one stays for the caller to try
  // otherwise.
  std::optional<TExpressionType> TakeOneOf(std::span<const TMeaning> meanings) {
    for (const TMeaning& meaning : meanings)
      if (Take(meaning.Code)) return meaning.Type;
    return std::nullopt;
  }

  void Skip(int code) {
    if (!Take(code)) ExpressionError();
  }

  // Unlike Skip, this leaves the token current for the production that follows.
  void Require(std::initializer_list<int> codes) const {
    if (std::ranges::find(codes, code_) == codes.end()) ExpressionError();
  }

  [[noreturn]] void ExpressionError() const { throw kelvorn::Exception(errorMessage_); }

  TBoolParser parser_;
  const char* const errorMessage_;
  const TFindField& findField_;
  int code_ = lxEnd;
  int depth_ = 0;
  std::vector<TExpressionNode> nodes_;
};

}  // namespace

TExpression ParseExpression(std::string_view text, const char* errorMessage, const TGrammar::TFindField& findField) {
  return TGrammar(text, errorMessage, findField).Parse();
}

}  // namespace rynx
