// Values in the types that the functions of ODBC want.
#pragma once

#include <sqltypes.h>

#include <string_view>

// A number where a pointer is expected.
inline SQLPOINTER Number(SQLLEN value) {
  return reinterpret_cast<SQLPOINTER>(value);
}

inline SQLCHAR* Chars(std::string_view text) {
  return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.data()));
}
