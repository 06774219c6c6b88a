// The descriptor handle.
#pragma once

#include "ODBC_Base.h"

namespace odbc {

class TODBCConnection;

class TODBCDescriptors : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DESC;

  explicit TODBCDescriptors(TODBCConnection& connection);

  TODBCConnection& Connection() const;
  // Made with a statement and freed with it, not by the application.
  bool IsImplicit() const { return false; }
};

}  // namespace odbc
