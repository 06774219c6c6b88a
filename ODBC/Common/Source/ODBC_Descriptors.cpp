/*
 * Makes a descriptor a child of its connection and finds the connection through that parent.
 */
#include "ODBC_Descriptors.h"

#include "ODBC_Connection.h"

namespace odbc {

TODBCDescriptors::TODBCDescriptors(TODBCConnection& connection) : TODBCObject(kHandleType, &connection) {}

TODBCConnection& TODBCDescriptors::Connection() const {
  return static_cast<TODBCConnection&>(*Parent());
}

}  // namespace odbc
