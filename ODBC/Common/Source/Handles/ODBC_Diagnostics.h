// The diagnostic records of a handle.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "Handles/ODBC_Errors.h"
#include "Handles/ODBC_Platform.h"

namespace odbc {

// What a function answers whose worst condition this is.
constexpr SQLRETURN ReturnCodeOf(TSQLState state) {
  return state == ssSuccess ? SQL_SUCCESS : IsWarning(state) ? SQL_SUCCESS_WITH_INFO : SQL_ERROR;
}

constexpr int64_t kNoRow = -1;
constexpr int32_t kNoColumn = -1;

// One record. Without a message of its own it reads as the standard text of its state.
struct TODBCError {
  TSQLState Code = ssSuccess;
  std::string Msg;
  int64_t RowNo = kNoRow;
  int32_t ColumnNo = kNoColumn;

  // The message as the application reads it, with the names of who speaks in front.
  std::string FullMessage() const;
};

// The records, most severe first, those of one state in the order they came. Any thread may call any function.
class TDiagnostics {
 public:
  // Never throws: a record that does not fit in memory is dropped, its severity still counts.
  void Add(TSQLState code, std::string_view message = {}, int64_t row = kNoRow, int32_t column = kNoColumn) noexcept;
  // Adds a record unless the state is ssSuccess.
  void Check(TSQLState code) noexcept {
    if (code != ssSuccess) Add(code);
  }
  void Clear() noexcept;

  TSQLState MostSevere() const { return mostSevere_.load(std::memory_order_relaxed); }
  bool HasError() const { return IsError(MostSevere()); }
  SQLRETURN ReturnCode() const { return ReturnCodeOf(MostSevere()); }

  size_t Count() const;
  // Record `number`, counted from 1.
  std::optional<TODBCError> Get(SQLSMALLINT number) const;

 private:
  mutable std::mutex lock_;
  std::vector<TODBCError> records_;
  std::atomic<TSQLState> mostSevere_ = ssSuccess;
};

}  // namespace odbc
