#include "Handles/ODBC_ConnectionString.h"

namespace odbc {

using rynx::EConnectionStringError;
using rynx::Keyword;
using rynx::TKeyword;

constexpr std::string_view kStringTypes[] = {"Default", "Ansi", "Unicode"};

constexpr rynx::TValueNames NamesOf(TStringTypesMode) {
  return {kStringTypes, "stm"};
}

namespace {

using S = TODBCSettings;

void ReadBehavior(std::string_view text, S& settings) {
  int32_t version = 0;
  rynx::ReadValue(text, version);
  if (version != 0 && version != 2 && version != 3) throw kelvorn::Exception("Invalid ODBC version");
  settings.Behavior = version;
}

// A note for whoever looks after the data source.
constexpr TKeyword<S> kDescription = {
    {"Description"}, [](std::string_view, S&) {}, [](const S&) { return std::string(); }};

constexpr TKeyword<S> kBehavior = {{"ODBC Behavior", "ODBCBehavior", "ODBC Behaviour", "ODBCBehaviour"},
                                   ReadBehavior,
                                   [](const S& settings) { return rynx::WriteValue(settings.Behavior); }};

constexpr TKeyword<S> kKeywords[] = {
    Keyword<&S::Driver>("DRIVER"),
    Keyword<&S::DSN>("DSN"),
    Keyword<&S::FileDSN>("FILEDSN"),
    Keyword<&S::SaveFile>("SAVEFILE"),
    kDescription,
    Keyword<&S::AllowNullStringsInMetadata>("AllowNullStringsInMetadata"),
    Keyword<&S::EmptyStringsAsNullInMetadata>("EmptyStringsAsNullInMetadata"),
    Keyword<&S::RegionalNumberSettings>("RegionalNumberSettings"),
    Keyword<&S::RegionalDateTimeSettings>("RegionalDateTimeSettings"),
    Keyword<&S::StringTypes>("String Types", "StringTypes"),
    kBehavior,
    Keyword<&S::QueryTimeout>("Query Timeout", "QueryTimeout"),
    Keyword<&S::ReadOnly>("ReadOnly", "Read Only", "Read Only Connection"),
};

}  // namespace

void ReadKeywords(const rynx::TKeywordValues& keywords, TODBCSettings& settings, TDiagnostics& diagnostics) {
  bool unknown = false;
  for (const auto& keyword : keywords) {
    try {
      if (keyword.Name.empty()) throw EConnectionStringError("Connection parameter name missing");
      unknown |= !ReadKeyword(kKeywords, keyword, settings) && !ReadKeyword(rynx::MySQLKeywords(), keyword, settings);
    } catch (const EConnectionStringError& error) {
      if (error.EndsConnect()) throw EODBCError(ss08001, error.Message());
      diagnostics.Add(ss01S00, error.Message());
    }
  }
  if (unknown) diagnostics.Add(ss01S00);
}

std::string WriteConnectionString(const TODBCSettings& settings, const TODBCSettings& defaults) {
  std::string text;
  WriteKeywords(kKeywords, settings, defaults, text);
  WriteKeywords(rynx::MySQLKeywords(), settings, defaults, text);
  return text;
}

}  // namespace odbc
