/*
 * Looks up the SQLSTATE code and the standard text of a state in a table that is indexed by the
 * enum's value.
 */
#include "Handles/ODBC_Errors.h"

namespace odbc {
namespace {

struct TStateRow {
  std::string_view Code2, Code3, Text;
};

// Built from the same list as TSQLState, which keeps each row at its state's number.
constexpr TStateRow kStates[] = {
#define X(name, code2, code3, message) {code2, code3, message},
#include "Handles/ODBC_States.inc"
#undef X
};

const TStateRow& Row(TSQLState state) {
  return kStates[static_cast<size_t>(state)];
}

}  // namespace

std::string_view SQLStateCode(TSQLState state, int odbcVersion) {
  const TStateRow& row = Row(state);
  // A version of 0 counts as 2 here. A state without a code for ODBC 2 falls back to that of ODBC
  // 3.
  return odbcVersion <= 2 && !row.Code2.empty() ? row.Code2 : row.Code3;
}

std::string_view SQLStateText(TSQLState state) {
  return Row(state).Text;
}

}  // namespace odbc
