/*
 * Makes a connection a child of its environment, asks that environment for the ODBC version, and
 * frees statements before descriptors when destroyed.
 */
#include "ODBC_Connection.h"

#include "ODBC_Environment.h"

namespace odbc {

TODBCConnection::TODBCConnection(TODBCEnvironment& environment) : TODBCObject(kHandleType, &environment) {}

TODBCConnection::~TODBCConnection() {
  Statements.FreeAll();
  Descriptors.FreeAll();
}

TODBCEnvironment& TODBCConnection::Environment() const {
  return static_cast<TODBCEnvironment&>(*Parent());
}

int TODBCConnection::Behavior() const {
  return Environment().Version;
}

}  // namespace odbc
