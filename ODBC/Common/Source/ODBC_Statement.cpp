#include "ODBC_Statement.h"

#include "ODBC_Connection.h"

namespace odbc {

TODBCStatement::TODBCStatement(TODBCConnection& connection) : TODBCObject(kHandleType, &connection) {}

TODBCConnection& TODBCStatement::Connection() const {
  return static_cast<TODBCConnection&>(*Parent());
}

}  // namespace odbc
