/*
 * Translates between connection strings and settings with two tables of keywords, the driver's own
 * and those for MySQL. Both reading and writing go through the driver's table first. Trouble with
 * a keyword becomes a warning in the diagnostics, unless the error is one that ends the connect.
 */
#include "Handles/ODBC_ConnectionString.h"

namespace odbc {

using namespace rynx;

constexpr std::string_view kStringTypes[] = {"Default", "Ansi", "Unicode"};

constexpr TValueNames NamesOf(TStringTypesMode) {
  return {kStringTypes, "stm"};
}

namespace {

using S = TODBCSettings;

// Goes through SetBehavior, so that a version in a connection string meets the same check as one
// set by its property code.
void ReadBehavior(std::string_view text, S& settings) {
  int32_t version = 0;
  ReadValue(text, version);
  SetBehavior(settings, version);
}

// A note for whoever looks after the data source.
constexpr TKeyword<S> kDescription = {{propDescription, {"Description"}},
                                      [](std::string_view, S&) {},
                                      [](const S&) { return std::string(); },
                                      kNoEffect,
                                      [](S&) { return Variant(std::string()); }};

// A keyword may have several spellings, all leading to one member and one property code.
constexpr TKeyword<S> kKeywords[] = {
    Keyword<&S::Driver>(propDriver, "DRIVER"),
    Keyword<&S::DSN>(propDSN, "DSN"),
    Keyword<&S::FileDSN>(propFileDSN, "FILEDSN"),
    Keyword<&S::SaveFile>(propSaveFile, "SAVEFILE"),
    kDescription,
    Keyword<&S::AllowNullStringsInMetadata>(propAllowNullStringsInMetadata, "AllowNullStringsInMetadata"),
    Keyword<&S::EmptyStringsAsNullInMetadata>(propEmptyStringsAsNullInMetadata, "EmptyStringsAsNullInMetadata"),
    Keyword<&S::RegionalNumberSettings>(propRegionalNumberSettings, "RegionalNumberSettings"),
    Keyword<&S::RegionalDateTimeSettings>(propRegionalDateTimeSettings, "RegionalDateTimeSettings"),
    Keyword<&S::StringTypes>(propStringTypes, "String Types", "StringTypes"),
    ReadBy(ReadBehavior, Keyword<&S::Behavior>(propODBCBehavior, "ODBC Behavior", "ODBCBehavior", "ODBC Behaviour",
                                               "ODBCBehaviour")),
    Keyword<&S::QueryTimeout>(propCommandTimeout, "Query Timeout", "QueryTimeout"),
    Keyword<&S::ReadOnly>(propReadOnlyConnection, "ReadOnly", "Read Only", "Read Only Connection"),
};

}  // namespace

// Zero is allowed and leaves the choice to the environment's version. The check precedes the
// assignment, so a refused version changes nothing.
void SetBehavior(TODBCSettings& settings, int32_t version) {
  if (version != 0 && version != 2 && version != 3) throw kelvorn::Exception("Invalid ODBC version");
  settings.Behavior = version;
}

// The span stays valid for the whole run, as the table is static.
std::span<const TKeyword<TODBCSettings>> ODBCKeywords() {
  return kKeywords;
}

void ReadKeywords(const TKeywordValues& keywords, TODBCSettings& settings, TDiagnostics& diagnostics) {
  bool unknown = false;
  for (const auto& keyword : keywords) {
    // The try is inside the loop, so one bad keyword costs a warning and the rest are still read.
    try {
      if (keyword.Name.empty()) throw EConnectionStringError("Connection parameter name missing");
      // The operator |= evaluates its right side even when unknown is already true. A
      // short-circuiting || in its place would skip every keyword after the first unknown one.
      unknown |= !ReadKeyword(kKeywords, keyword, settings) && !ReadKeyword(MySQLKeywords(), keyword, settings);
    } catch (const EConnectionStringError& error) {
      if (error.EndsConnect()) throw EODBCError(ss08001, error.Message());
      diagnostics.Add(ss01S00, error.Message());
    }
  }
  // Unknown keywords share one record: two of them and one with a bad value give two warnings, not
  // three.
  if (unknown) diagnostics.Add(ss01S00);
}

std::string WriteConnectionString(const TODBCSettings& settings, const TODBCSettings& defaults) {
  std::string text;
  WriteKeywords(kKeywords, settings, defaults, text);
  WriteKeywords(MySQLKeywords(), settings, defaults, text);
  return text;
}

}  // namespace odbc
