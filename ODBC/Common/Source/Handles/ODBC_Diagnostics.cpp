#include "Handles/ODBC_Diagnostics.h"

#include <algorithm>

namespace odbc {

std::string TODBCError::FullMessage() const {
  if (Msg.empty()) return "[Quelta][ODBC]" + std::string(SQLStateText(Code));
  return "[Quelta][ODBC][MySQL]" + Msg;
}

void TDiagnostics::Add(TSQLState code, std::string_view message, int64_t row, int32_t column) noexcept {
  const std::lock_guard guard(lock_);
  if (code > MostSevere()) mostSevere_ = code;
  try {
    // By halves: a large rowset can leave a record for each value.
    const auto place = std::ranges::partition_point(records_, [code](const auto& r) { return r.Code >= code; });
    records_.insert(place, TODBCError{code, std::string(message), row, column});
  } catch (const std::bad_alloc&) {
  }
}

void TDiagnostics::Clear() noexcept {
  // The common case, paid by every call: nothing was recorded.
  if (MostSevere() == ssSuccess) return;
  const std::lock_guard guard(lock_);
  records_.clear();
  mostSevere_ = ssSuccess;
}

size_t TDiagnostics::Count() const {
  const std::lock_guard guard(lock_);
  return records_.size();
}

std::optional<TODBCError> TDiagnostics::Get(SQLSMALLINT number) const {
  const std::lock_guard guard(lock_);
  if (number < 1 || static_cast<size_t>(number) > records_.size()) return std::nullopt;
  return records_[number - 1];
}

}  // namespace odbc
