// The keywords of a connection string: those of ODBC and of the driver, on top of those of the server.
#pragma once

#include "Engine/MyConnectionString.h"
#include "Handles/ODBC_Diagnostics.h"

namespace odbc {

// How CHAR, VARCHAR and TEXT columns reach the application: in the connection's way, as 8-bit or as wide text.
enum class TStringTypesMode : uint8_t { stmDefault, stmAnsi, stmUnicode };
using enum TStringTypesMode;

// All that a connection is opened with. The values here are the defaults of the keywords.
struct TODBCSettings : rynx::TMySQLSettings {
  std::string Driver;
  std::string DSN;
  std::string FileDSN;
  std::string SaveFile;
  bool AllowNullStringsInMetadata = true;
  bool EmptyStringsAsNullInMetadata = true;
  bool ReturnForeignKeys = true;  // has no keyword
  bool RegionalNumberSettings = false;
  bool RegionalDateTimeSettings = false;
  TStringTypesMode StringTypes = stmDefault;
  int32_t Behavior = 0;      // the ODBC version to act for, 2 or 3; 0 is the one that the application asked for
  int32_t QueryTimeout = 0;  // seconds
  bool ReadOnly = false;
  std::string ConnectionString;  // has no keyword: a note of the owner's

  static constexpr size_t kMinSmartFetchRows = 25;  // that a keyset reads at a time
};

// Throws for a version that is none of the three.
void SetBehavior(TODBCSettings& settings, int32_t version);

// Those that come on top of MySQLKeywords().
std::span<const rynx::TKeyword<TODBCSettings>> ODBCKeywords();

// Reads the values into the settings; of a keyword given twice the later one stays. A bad value or an unknown keyword
// costs that keyword alone and is recorded as 01S00. Throws when the connection could lose its encryption by that.
void ReadKeywords(const rynx::TKeywordValues& keywords, TODBCSettings& settings, TDiagnostics& diagnostics);

// The settings that differ from the defaults, passwords scrambled. The defaults hold what the application has set by
// other means than a connection string.
std::string WriteConnectionString(const TODBCSettings& settings, const TODBCSettings& defaults = {});

}  // namespace odbc
