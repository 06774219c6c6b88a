// The conditions that the driver reports, and the exception that carries one to the exported function.
#pragma once

#include <string>
#include <string_view>

#include "Base/Errors.h"

namespace odbc {

// The order is the severity: diagnostic records and return codes follow it.
enum class TSQLState : uint8_t {
#define X(name, code2, code3, message) name,
#include "Handles/ODBC_States.inc"
#undef X
};
using enum TSQLState;

// ss02000 ("no data") stands between the warnings and the errors. No record ever has it.
constexpr bool IsWarning(TSQLState state) {
  return state > ssSuccess && state < ss02000;
}
constexpr bool IsError(TSQLState state) {
  return state > ss02000;
}

// The five characters for an application of that ODBC version (2, 3 or 380).
std::string_view SQLStateCode(TSQLState state, int odbcVersion);
std::string_view SQLStateText(TSQLState state);

// Ends the running exported function with this condition. Without a message the standard one is reported.
class EODBCError : public kelvorn::Exception {
 public:
  explicit EODBCError(TSQLState state, std::string message = {}) : Exception(std::move(message)), state_(state) {}

  TSQLState State() const { return state_; }

 private:
  TSQLState state_;
};

}  // namespace odbc
