// The ODBC headers, with the functions they declare visible outside the library.
#pragma once

#pragma GCC visibility push(default)
#include <sql.h>
#include <sqlext.h>
#include <sqlucode.h>
#pragma GCC visibility pop

static_assert(sizeof(SQLWCHAR) == 2, "text crosses the boundary as UTF-16");
static_assert(sizeof(SQLLEN) == 8);
