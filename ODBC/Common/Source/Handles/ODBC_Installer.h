// The installer library, which keeps the data sources of odbc.ini. It is opened by name on first use; without it
// everything here answers false, or SQL_ERROR. Which file is meant, the user's or the system's, is the installer's
// mode.
#pragma once

#include <optional>

#include "Handles/ODBC_Platform.h"
#include "SQL/ConnectionString.h"

namespace odbc {

// All keys of a data source that have a value, out of their quotes. Nothing when there is no such data source. Throws
// HY000 without the library.
std::optional<rynx::TKeywordValues> GetDSNConnectionString(const std::string& dsn);
// Stores one key; an empty value removes it. False also for what the file could not give back as it is.
bool SetDSNConnectionString(const std::string& dsn, const rynx::TKeywordValue& keyword);
bool CanStore(const rynx::TKeywordValue& keyword);

// Whether a data source may have that name.
bool CheckDSN(const std::string& dsn);
// In the place of one that has the name.
bool CreateDSN(const std::string& dsn, const std::string& driver);
bool RemoveDSN(const std::string& dsn);
// Has the driver's setup library add, change or remove a data source.
bool ConfigDSN(void* parentWindow, uint16_t request, const std::string& driver,
               const rynx::TKeywordValues& attributes);

// Why the last operation failed; the errors are counted from 1.
SQLRETURN GetDSNError(uint16_t errorNo, uint32_t& errorCode, std::string& errorMsg);
SQLRETURN PosDSNError(uint32_t errorCode, const std::string& errorMsg);

}  // namespace odbc
