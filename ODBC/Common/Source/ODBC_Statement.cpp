/*
 * Sets up a statement under its connection, with its own application descriptors in use until
 * others are set.
 */
#include "ODBC_Statement.h"

#include "ODBC_Connection.h"

namespace odbc {

TODBCStatement::TODBCStatement(TODBCConnection& connection)
    : TODBCObject(kHandleType, &connection),
      ownARD_(connection, dtARD),
      ownAPD_(connection, dtAPD),
      ird_(*this),
      ipd_(connection) {}

TODBCConnection& TODBCStatement::Connection() const {
  return static_cast<TODBCConnection&>(*Parent());
}

}  // namespace odbc
