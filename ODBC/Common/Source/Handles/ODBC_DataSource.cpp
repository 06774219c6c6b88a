/*
 * Gathers the keywords that a connection is opened with, from the application's text, a stored
 * data source or the login dialog. ReadConnectionString parses the text and, when that names a
 * data source, has ReadDataSource fetch the stored keywords and appends the application's own.
 * This leans on the rule that the later of two equal keywords wins. ShowLoginPrompt stands apart:
 * it hands text to the setup library and returns text, which still has to be parsed. Failures
 * leave as EODBCError with their state.
 */
#include "Handles/ODBC_DataSource.h"

#include <algorithm>

#include "Base/Module.h"
#include "Handles/ODBC_Installer.h"

namespace odbc {
namespace {

using kelvorn::EqualsNoCase;

// A data source's section may tell the driver manager, too, how to treat it.
constexpr std::string_view kManagerKeywords[] = {"Driver",     "Driver64",   "Setup",     "Setup64",
                                                 "Trace",      "TraceFile",  "Threading", "DMEnvAttr",
                                                 "DMConnAttr", "DMStmtAttr", "FileUsage", "UsageCount"};

// Which data source to use, or to make.
constexpr std::string_view kSourceKeywords[] = {"DSN", "FILEDSN", "SAVEFILE"};

bool IsOneOf(std::span<const std::string_view> keywords, std::string_view name) {
  return std::any_of(keywords.begin(), keywords.end(),
                     [name](std::string_view keyword) { return EqualsNoCase(keyword, name); });
}

}  // namespace

void RemoveManagerKeywords(rynx::TKeywordValues& keywords) {
  std::erase_if(keywords, [](const auto& keyword) { return IsOneOf(kManagerKeywords, keyword.Name); });
}

rynx::TKeywordValues ReadDataSource(const std::string& name) {
  // Nothing comes back when the section yields no key names. A section whose keys all lack a value
  // gives an empty list instead, and that is no error.
  std::optional<rynx::TKeywordValues> keywords = GetDSNConnectionString(name);
  if (!keywords) throw EODBCError(ssIM002);
  RemoveManagerKeywords(*keywords);
  // What an optional holds is not a local variable, so without the move the list would be copied.
  return std::move(*keywords);
}

rynx::TKeywordValues ReadConnectionString(std::string_view text) {
  rynx::TKeywordValues given;
  try {
    given = rynx::ParseConnectionString(text);
  } catch (const rynx::EConnectionStringError& error) {
    throw EODBCError(ss08001, error.Message());
  }
  // DSN is tried first, so it decides even where FILEDSN stands before it in the text.
  for (const std::string kind : {"DSN", "FILEDSN"}) {
    // The search runs from the back and skips empty values: of DSN=A, DSN=B and an empty DSN, in
    // that order, B is taken.
    const auto named = std::find_if(given.rbegin(), given.rend(), [&kind](const auto& keyword) {
      return EqualsNoCase(keyword.Name, kind) && !keyword.Value.empty();
    });
    if (named == given.rend()) continue;
    rynx::TKeywordValues all = ReadDataSource(named->Value);
    // With Server=a stored under X, the keywords DSN=X and Server=b become DSN=X, Server=a,
    // Server=b, and b wins. The application's own source keywords are left out of the copy, as the
    // chosen one already stands in front.
    all.insert(all.begin(), {kind, named->Value});
    std::copy_if(given.begin(), given.end(), std::back_inserter(all),
                 [](const auto& keyword) { return !IsOneOf(kSourceKeywords, keyword.Name); });
    return all;
  }
  return given;
}

std::optional<std::string> ShowLoginPrompt(void* parentWindow, std::string_view connectionString) {
  if (!parentWindow) throw EODBCError(ssIM008, "The application has no window for the login prompt");
  // The setup library lies beside the driver and is named after it.
  std::string name = kelvorn::GetOwnModuleName();
  // The first dot counts: "drv.so.2" becomes "drvSetup.so.2".
  if (const size_t dot = name.find('.'); dot != std::string::npos) name.replace(dot, 1, "Setup.");

  const kelvorn::TSharedLibrary library(kelvorn::GetOwnModuleFolder() + name);
  if (!library.IsLoaded()) throw EODBCError(ssHY000, name + " can't be loaded");
  const auto configConnection = library.Find<TConfigConnectionW>("ConfigConnectionW");
  if (!configConnection) throw EODBCError(ssHY000, name + " can't be init");
  // HasDisplay is optional, and a library without it is taken to have a display. It is asked first
  // because a 0 from the dialog is read as a cancel.
  if (const auto hasDisplay = library.Find<THasDisplay>("HasDisplay"); hasDisplay && !hasDisplay())
    throw EODBCError(ssIM008, "There is no display to show the login prompt on");

  char16_t out[4096] = {};
  uint16_t length = 0;
  if (!configConnection(parentWindow, kelvorn::Utf8ToUtf16(connectionString).c_str(), out, std::size(out), &length))
    return std::nullopt;
  // The length is the library's word. Were it 5000, the view would still end at the 4096
  // characters of the buffer.
  return kelvorn::Utf16ToUtf8({out, std::min<size_t>(length, std::size(out))});
}

}  // namespace odbc
