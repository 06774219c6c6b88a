#include "Handles/ODBC_DataSource.h"

#include <dlfcn.h>
#include <odbcinst.h>

#include <algorithm>

#include "Base/Module.h"

namespace odbc {
namespace {

using kelvorn::EqualsNoCase;

constexpr char kInstaller[] = "libodbcinst.so.2";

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

// The value of a key, or without one the names of all keys, each with a terminator.
std::string ReadIni(const std::string& section, const char* key) {
  // A failure is not remembered: the next call tries again.
  static const auto read = [] {
    void* const library = dlopen(kInstaller, RTLD_NOW);
    void* const function = library ? dlsym(library, "SQLGetPrivateProfileString") : nullptr;
    if (!function) throw EODBCError(ssHY000, std::string("Cannot load library: ") + kInstaller);
    return reinterpret_cast<decltype(&SQLGetPrivateProfileString)>(function);
  }();
  std::string buffer(4096, '\0');
  const int length = read(section.c_str(), key, "", buffer.data(), static_cast<int>(buffer.size()), "odbc.ini");
  buffer.resize(std::clamp<int>(length, 0, static_cast<int>(buffer.size())));
  return buffer;
}

}  // namespace

rynx::TKeywordValues ReadDataSource(const std::string& name) {
  const std::string keys = ReadIni(name, nullptr);
  if (keys.empty()) throw EODBCError(ssIM002);
  rynx::TKeywordValues keywords;
  for (size_t at = 0; at < keys.size();) {
    const std::string key = keys.c_str() + at;
    at += key.size() + 1;
    if (key.empty() || IsOneOf(kManagerKeywords, key)) continue;
    const std::string value = ReadIni(name, key.c_str());
    if (!value.empty()) keywords.push_back({key, rynx::UnquoteValue(value)});
  }
  return keywords;
}

rynx::TKeywordValues ReadConnectionString(std::string_view text) {
  rynx::TKeywordValues given = rynx::ParseConnectionString(text);
  for (const std::string kind : {"DSN", "FILEDSN"}) {
    const auto named = std::find_if(given.rbegin(), given.rend(), [&kind](const auto& keyword) {
      return EqualsNoCase(keyword.Name, kind) && !keyword.Value.empty();
    });
    if (named == given.rend()) continue;
    rynx::TKeywordValues all = ReadDataSource(named->Value);
    all.insert(all.begin(), {kind, named->Value});
    std::copy_if(given.begin(), given.end(), std::back_inserter(all),
                 [](const auto& keyword) { return !IsOneOf(kSourceKeywords, keyword.Name); });
    return all;
  }
  return given;
}

std::optional<std::string> ShowLoginPrompt(void* parentWindow, std::string_view connectionString) {
  // The setup library lies beside the driver and is named after it.
  std::string name = kelvorn::GetOwnModuleName();
  if (const size_t dot = name.find('.'); dot != std::string::npos) name.replace(dot, 1, "Setup.");

  void* const library = dlopen((kelvorn::GetOwnModuleFolder() + name).c_str(), RTLD_NOW);
  if (!library) throw EODBCError(ssHY000, name + " can't be loaded");
  const auto configConnection = reinterpret_cast<TConfigConnectionW*>(dlsym(library, "ConfigConnectionW"));
  if (!configConnection) throw EODBCError(ssHY000, name + " can't be init");

  char16_t out[4096] = {};
  uint16_t length = 0;
  if (!configConnection(parentWindow, kelvorn::Utf8ToUtf16(connectionString).c_str(), out, std::size(out), &length))
    return std::nullopt;
  return kelvorn::Utf16ToUtf8({out, std::min<size_t>(length, std::size(out))});
}

}  // namespace odbc
