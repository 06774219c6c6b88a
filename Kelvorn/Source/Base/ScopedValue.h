// A variable that has another value for a while.
#pragma once

#include <type_traits>
#include <utility>

namespace kelvorn {

// Gives the variable its old value back at the end of the scope, however that is left.
template <class T>
class TScopedValue {
 public:
  TScopedValue(T& variable, std::type_identity_t<T> value)
      : variable_(variable), old_(std::exchange(variable, std::move(value))) {}
  TScopedValue(const TScopedValue&) = delete;
  ~TScopedValue() { variable_ = std::move(old_); }

 private:
  T& variable_;
  T old_;
};

}  // namespace kelvorn
