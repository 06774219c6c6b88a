#include "Protocol/MySqlTypes.h"

#include <charconv>

namespace rynx {
namespace {

struct TCharset {
  std::string_view Name;
  uint16_t Number;
  uint8_t MaxLength;
};

constexpr TCharset kCharsets[] = {
    {"big5", 1, 2},      {"dec8", 3, 1},      {"cp850", 4, 1},     {"hp8", 6, 1},      {"koi8r", 7, 1},
    {"latin1", 8, 1},    {"latin2", 9, 1},    {"swe7", 10, 1},     {"ascii", 11, 1},   {"ujis", 12, 3},
    {"sjis", 13, 2},     {"hebrew", 16, 1},   {"tis620", 18, 1},   {"euckr", 19, 2},   {"koi8u", 22, 1},
    {"gb2312", 24, 2},   {"greek", 25, 1},    {"cp1250", 26, 1},   {"gbk", 28, 2},     {"latin5", 30, 1},
    {"armscii8", 32, 1}, {"utf8", 33, 3},     {"utf8mb3", 33, 3},  {"ucs2", 35, 2},    {"cp866", 36, 1},
    {"keybcs2", 37, 1},  {"macce", 38, 1},    {"macroman", 39, 1}, {"cp852", 40, 1},   {"latin7", 41, 1},
    {"utf8mb4", 45, 4},  {"cp1251", 51, 1},   {"utf16", 54, 4},    {"utf16le", 56, 4}, {"cp1256", 57, 1},
    {"cp1257", 59, 1},   {"utf32", 60, 4},    {"binary", 63, 1},   {"geostd8", 92, 1}, {"cp932", 95, 2},
    {"eucjpms", 97, 3},  {"gb18030", 248, 4},
};

constexpr TCharset kUnknownCharset = {"", 0, 1};

const TCharset& FindCharset(std::string_view name) {
  for (const TCharset& charset : kCharsets)
    if (charset.Name == name) return charset;
  return kUnknownCharset;
}

constexpr int32_t kFirstClientError = 2000;
constexpr const char* kClientErrors[] = {
    "Unknown MySQL error",
    "Can't create UNIX socket (%d)",
    "Can't connect to local MySQL server through socket '%s' (%d)",
    "Can't connect to MySQL server on '%s' (%d)",
    "Can't create TCP/IP socket (%d)",
    "Unknown MySQL Server Host '%s' (%d)",
    "MySQL server has gone away",
    "Protocol mismatch. Server Version = %d Client Version = %d",
    "MySQL client run out of memory",
    "Wrong host info",
    "Localhost via UNIX socket",
    "%s via TCP/IP",
    "Error in server handshake",
    "Lost connection to MySQL server during query",
    "Commands out of sync;  You can't run this command now",
    "%s via named pipe",
    "Can't wait for named pipe to host: %s  pipe: %s (%s)",
    "Can't open named pipe to host: %s  pipe: %s (%s)",
    "Can't set state of named pipe to host: %s  pipe: %s (%s)",
    "Can't initialize character set %s (path: %s)",
    "Got packet bigger than 'max_allowed_packet'",
    "Embedded server",
    "Error on SHOW SLAVE STATUS:",
    "Error on SHOW SLAVE HOSTS:",
    "Error connecting to slave:",
    "Error connecting to master:",
    "SSL connection error",
    "Malformed packet",
    "Invalid use of null pointer",
    "Statement not prepared",
    "Not all parameters data supplied",
    "Data truncated",
    "No parameters exists in the statement",
    "Invalid parameter number",
    "Can't send long data for non string or binary data types (parameter: %s)",
    "Using unsupported buffer type: %s  (parameter: %s)",
    "Shared memory (%s)",
    "Can't open shared memory. Request event don't create  (%s)",
    "Can't open shared memory. Answer event don't create  (%s)",
    "Can't open shared memory. File mapping don't create  (%s)",
    "Can't open shared memory. Map of memory don't create  (%s)",
    "Can't open shared memory. File mapping don't create for client (%s)",
    "Can't open shared memory. Map of memory don't create for client (%s)",
    "Can't open shared memory. %s event don't create for client (%s)",
    "Can't open shared memory. Server abandoded and don't sent the answer event (%s)",
    "Can't open shared memory. Can't send the request event to server (%s)",
    "Wrong or unknown protocol",
    "Invalid connection handle",
};

std::string ClientErrorText(int32_t code, std::string_view detail, std::initializer_list<kelvorn::TFormatArg> args) {
  const auto index = static_cast<size_t>(code - kFirstClientError);
  std::string text = index < std::size(kClientErrors) ? kelvorn::Format(kClientErrors[index], args) : "";
  if (detail.empty()) return text;
  // Why a connect failed says more than that it did.
  constexpr int32_t kCannotConnect = 2003;
  if (text.empty() || code == kCannotConnect) return std::string(detail);
  return text.append("\r\n").append(detail);
}

}  // namespace

uint16_t GetCharsetNumber(std::string_view name) {
  return FindCharset(name).Number;
}

int GetCharsetMaxLength(std::string_view name) {
  return FindCharset(name).MaxLength;
}

TMySQLVersion ParseMySQLVersion(std::string_view text) {
  // MariaDB puts this in front of its own version, for replicas that know no major version above 5.
  constexpr std::string_view kReplicationPrefix = "5.5.5-";
  TMySQLVersion version;
  version.IsMariaDB = text.find("MariaDB") != text.npos;
  if (text.starts_with(kReplicationPrefix) && text.size() > 6 && text[6] >= '0' && text[6] <= '9')
    text.remove_prefix(kReplicationPrefix.size());

  const char* at = text.data();
  const char* const end = at + text.size();
  for (int* part : {&version.Major, &version.Minor, &version.Release}) {
    at = std::from_chars(at, end, *part).ptr;
    if (at == end || *at != '.') break;
    ++at;
  }
  return version;
}

EMySqlException::EMySqlException(int32_t code, std::string_view detail,
                                 std::initializer_list<kelvorn::TFormatArg> args)
    : EZnError(code, ClientErrorText(code, detail, args)) {}

}  // namespace rynx
