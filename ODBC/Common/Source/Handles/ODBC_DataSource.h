// What lies outside the driver when it connects: the data sources in odbc.ini and the dialog of the setup library.
// Both are reached through libraries that are opened by name on first use.
#pragma once

#include <optional>

#include "Handles/ODBC_Errors.h"
#include "SQL/ConnectionString.h"

namespace odbc {

// Those of a data source that are meant for the driver manager, "Driver" among them.
void RemoveManagerKeywords(rynx::TKeywordValues& keywords);

// The keywords stored for a data source, without those meant for the driver manager. Throws IM002 when there is no
// such data source.
rynx::TKeywordValues ReadDataSource(const std::string& name);

// The keywords of an application's connection string. When it names a data source, the stored keywords come first, so
// that the application's values win. Throws 08001 where it cannot be told where a value ends.
rynx::TKeywordValues ReadConnectionString(std::string_view text);

// The setup library's entry point. The texts are UTF-16 with a terminator; the capacity counts characters. Answers 0
// when the user cancelled.
using TConfigConnectionW = int(void* parentWindow, const char16_t* connectionString, char16_t* out, int32_t capacity,
                               uint16_t* outLength);

// Its answer to whether it can show a window at all, which a 0 of the other would not tell.
using THasDisplay = int();

// Lets the user complete a connection string. Nothing when the user cancelled; IM008 where nobody can be asked.
std::optional<std::string> ShowLoginPrompt(void* parentWindow, std::string_view connectionString);

}  // namespace odbc
