// The statement handle.
#pragma once

#include "ODBC_Descriptors.h"

namespace odbc {

class TODBCStatement : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_STMT;

  explicit TODBCStatement(TODBCConnection& connection);

  TODBCConnection& Connection() const;

  SQLLEN RowCount() const { return -1; }
  SQLLEN CursorRowCount() const { return 0; }
};

}  // namespace odbc
