// The 8-bit functions are called: they pass UTF-8 on as it is, which the wide ones of unixODBC do not.
#include "Handles/ODBC_Installer.h"

#include <fcntl.h>
#include <odbcinst.h>
#include <unistd.h>

#include <algorithm>

#include "Base/Module.h"
#include "Handles/ODBC_Errors.h"
#include "SQL/Quotes.h"

namespace odbc {
namespace {

constexpr char kInstaller[] = "libodbcinst.so.2";
constexpr char kFile[] = "odbc.ini";

// A failed load is not remembered: the next call tries again.
template <class TFunction, class TResult>
TResult CallInstaller(const char* name, TResult whenMissing, auto... arguments) {
  const auto function = kelvorn::TSharedLibrary(kInstaller).Find<TFunction>(name);
  return function ? static_cast<TResult>(function(arguments...)) : whenMissing;
}
#define CALL_INSTALLER(function, ...) CallInstaller<decltype(function)>(#function, __VA_ARGS__)

// The value of a key, or without one the names of all keys, each with a terminator.
std::string ReadIni(const std::string& section, const char* key) {
  constexpr int kMissing = INT32_MIN;
  constexpr int kCapacity = 4096;
  std::string buffer(kCapacity, '\0');
  const int length =
      CALL_INSTALLER(SQLGetPrivateProfileString, kMissing, section.c_str(), key, "", buffer.data(), kCapacity, kFile);
  if (length == kMissing) throw EODBCError(ssHY000, std::string("Cannot load library: ") + kInstaller);
  buffer.resize(std::clamp(length, 0, kCapacity));
  return buffer;
}

// The installer would let everybody read the file that it makes, where passwords are going to stand.
void CreateUsersFile() {
  char path[FILENAME_MAX + 1] = "";
  UWORD mode = ODBC_BOTH_DSN;
  CALL_INSTALLER(SQLGetConfigMode, false, &mode);
  if (mode == ODBC_SYSTEM_DSN) return;
  // No header declares the function that knows the file's name, but unixODBC's own tools call it too.
  if (!CallInstaller<BOOL(char*, BOOL)>("_odbcinst_UserINI", false, +path, BOOL{false})) return;
  const int made = open(path, O_CREAT | O_EXCL | O_WRONLY | O_CLOEXEC, 0600);
  if (made >= 0) close(made);
}

bool HasLineBreak(std::string_view text) {
  return text.find_first_of("\r\n") != text.npos;
}

// A value is read out of its quotes, so one that seems to have some needs more.
std::string StoredForm(const std::string& value) {
  if (rynx::UnquoteValue(value) == kelvorn::Trim(value)) return value;
  std::string quoted;
  rynx::AppendQuoted(quoted, value, '"');
  return quoted;
}

}  // namespace

std::optional<rynx::TKeywordValues> GetDSNConnectionString(const std::string& dsn) {
  const std::string keys = ReadIni(dsn, nullptr);
  if (keys.empty()) return std::nullopt;
  rynx::TKeywordValues keywords;
  for (size_t at = 0; at < keys.size();) {
    const std::string key = keys.c_str() + at;
    at += key.size() + 1;
    const std::string value = key.empty() ? key : ReadIni(dsn, key.c_str());
    if (!value.empty()) keywords.push_back({key, rynx::UnquoteValue(value)});
  }
  return keywords;
}

bool CanStore(const rynx::TKeywordValue& keyword) {
  constexpr size_t kLongestLine = 990;  // the rest of a longer one is read as a line of its own
  const auto& [name, value] = keyword;
  const bool isKey = !name.empty() && name.find_first_of("=[];#") == name.npos;
  return isKey && !HasLineBreak(name + value) && name.size() + StoredForm(value).size() <= kLongestLine;
}

bool SetDSNConnectionString(const std::string& dsn, const rynx::TKeywordValue& keyword) {
  const std::string value = StoredForm(keyword.Value);
  return CanStore(keyword) && CALL_INSTALLER(SQLWritePrivateProfileString, false, dsn.c_str(), keyword.Name.c_str(),
                                             value.empty() ? nullptr : value.c_str(), kFile);
}

bool CheckDSN(const std::string& dsn) {
  return !HasLineBreak(dsn) && CALL_INSTALLER(SQLValidDSN, false, dsn.c_str());
}

bool CreateDSN(const std::string& dsn, const std::string& driver) {
  CreateUsersFile();
  return CALL_INSTALLER(SQLWriteDSNToIni, false, dsn.c_str(), driver.c_str());
}

bool RemoveDSN(const std::string& dsn) {
  return CALL_INSTALLER(SQLRemoveDSNFromIni, false, dsn.c_str());
}

bool ConfigDSN(void* parentWindow, uint16_t request, const std::string& driver,
               const rynx::TKeywordValues& attributes) {
  std::string list;
  for (const auto& [name, value] : attributes) list += name + '=' + StoredForm(value) + '\0';
  return CALL_INSTALLER(SQLConfigDataSource, false, parentWindow, request, driver.c_str(), list.c_str());
}

SQLRETURN GetDSNError(uint16_t errorNo, uint32_t& errorCode, std::string& errorMsg) {
  char message[2048] = "";
  WORD length = 0;
  const SQLRETURN result = CALL_INSTALLER(SQLInstallerError, SQLRETURN{SQL_ERROR}, errorNo, &errorCode, +message,
                                          WORD{sizeof message}, &length);
  errorMsg = message;
  return result;
}

SQLRETURN PosDSNError(uint32_t errorCode, const std::string& errorMsg) {
  return CALL_INSTALLER(SQLPostInstallerError, SQLRETURN{SQL_ERROR}, errorCode, errorMsg.c_str());
}

}  // namespace odbc
