// The connection handle.
#pragma once

#include "ODBC_Statement.h"

namespace odbc {

class TODBCEnvironment;

class TODBCConnection : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DBC;

  explicit TODBCConnection(TODBCEnvironment& environment);
  ~TODBCConnection() override;

  TODBCEnvironment& Environment() const;
  // The ODBC version whose SQLSTATEs and date and time types the application gets.
  int Behavior() const;

  bool IsConnected() const { return false; }
  std::string Server() const { return {}; }
  std::string DataSourceName() const { return {}; }

  TChildren<TODBCStatement> Statements;
  TChildren<TAppDescriptors> Descriptors;  // the explicit ones
};

}  // namespace odbc
