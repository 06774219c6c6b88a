// Expressions at work: filters, which hide rows, and constraints, which refuse values.
#pragma once

#include "Data/Expression/Expression.h"

namespace rynx {

// What leads to the parser and the evaluator is virtual, so that they are linked only where a condition is made.
class TCondition {
 public:
  virtual ~TCondition() = default;

  const std::string& Text() const { return text_; }
  // Null until the text is parsed, after it has failed to, and when it is blank.
  const TExpression* Expression() const { return expression_ ? &*expression_ : nullptr; }
  virtual void CreateExpression(const TFieldDescs& fields);
  virtual void FreeExpression() { expression_.reset(); }

  // Without an expression it holds; nothing when that cannot be known yet.
  virtual std::optional<bool> Holds(const TRecordBuffer& record, const TProposedValue* proposed = nullptr) const;

 protected:
  TCondition(std::string text, const char* expressionError)
      : text_(std::move(text)), expressionError_(expressionError) {}

  virtual std::optional<size_t> GetField(const TFieldDescs& fields, std::string_view name) {
    return FindField(fields, name);
  }

 private:
  std::string text_;
  const char* expressionError_;
  std::optional<TExpression> expression_;
};

class TFilter : public TCondition {
 public:
  explicit TFilter(std::string text) : TCondition(std::move(text), "Illegal filter expression") {}
};

class TConstraint : public TCondition {
 public:
  TConstraint(std::string text, std::string errorMessage)
      : TCondition(std::move(text), "Illegal constraint expression"), errorMessage_(std::move(errorMessage)) {}

  // Raises its message when the record breaks it.
  void CheckConstraint(const TRecordBuffer& record, const TProposedValue* proposed = nullptr) const;

 private:
  std::string errorMessage_;
};

// Its text may call the field by any one name that no field has: VALUE > 0.
class TFieldConstraint : public TConstraint {
 public:
  TFieldConstraint(std::string text, std::string errorMessage, size_t field)
      : TConstraint(std::move(text), std::move(errorMessage)), field_(field) {}

  const std::string& Alias() const { return alias_; }
  // Whether it reads other fields too, so that only a whole record can be held against it.
  bool ComplexConstraint() const { return isComplex_; }
  void FreeExpression() override;

 private:
  std::optional<size_t> GetField(const TFieldDescs& fields, std::string_view name) override;

  size_t field_;
  std::string alias_;
  bool isComplex_ = false;
};

using TConstraints = std::vector<std::shared_ptr<TConstraint>>;

// Raises the message of the first that is broken.
void CheckConstraints(const TRecordBuffer& record, const TConstraints& constraints);

}  // namespace rynx
