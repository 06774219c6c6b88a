// The vocabulary of the MySQL protocol: commands, flags, column types, character sets, and its error.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

#include "Base/Errors.h"

namespace rynx {

// The first byte of a command.
enum class TServerCommand : uint8_t {
  scQuit = 1,
  scInitDb = 2,
  scQuery = 3,
  scStatistics = 9,
  scPing = 14,
  scPrepare = 22,
  scExecute = 23,
  scLongData = 24,
  scCloseStmt = 25,
  scResetStmt = 26,
  scSetOption = 27,
};
using enum TServerCommand;

// What the two sides can do; each names its own in the greeting and in the login.
enum TCapability : uint32_t {
  capLongPassword = 0x1,
  capFoundRows = 0x2,  // counts of changed rows count the rows that matched
  capLongFlag = 0x4,
  capConnectWithDb = 0x8,
  capCompress = 0x20,
  capLocalFiles = 0x80,
  capProtocol41 = 0x200,
  capInteractive = 0x400,
  capSSL = 0x800,
  capTransactions = 0x2000,
  capSecureConnection = 0x8000,
  capMultiStatements = 0x10000,
  capMultiResults = 0x20000,
  capPluginAuth = 0x80000,
  capLongAuthAnswer = 0x200000,  // the length of the answer in the login may take more than a byte
};

// The server's state, in the packet that ends each result.
enum TServerStatus : uint16_t {
  stInTransaction = 0x1,
  stAutocommit = 0x2,
  stMoreResults = 0x8,
  stNoBackslashEscapes = 0x200,
};

// The way to the server that was asked for.
enum MYSQL_PROTOCOL_TYPE : uint8_t {
  MYSQL_PROTOCOL_DEFAULT,
  MYSQL_PROTOCOL_TCP,
  MYSQL_PROTOCOL_SOCKET,
  MYSQL_PROTOCOL_PIPE,
  MYSQL_PROTOCOL_MEMORY,
  MYSQL_PROTOCOL_SSL,
};

// How a column's or a parameter's values travel.
enum class TMySqlFieldType : uint8_t {
  mtDecimal = 0,
  mtTiny = 1,
  mtShort = 2,
  mtLong = 3,
  mtFloat = 4,
  mtDouble = 5,
  mtNull = 6,
  mtTimestamp = 7,
  mtLongLong = 8,
  mtInt24 = 9,
  mtDate = 10,
  mtTime = 11,
  mtDateTime = 12,
  mtYear = 13,
  mtNewDate = 14,
  mtVarchar = 15,
  mtBit = 16,
  mtVector = 242,
  mtJson = 245,
  mtNewDecimal = 246,
  mtEnum = 247,
  mtSet = 248,
  mtTinyBlob = 249,
  mtMediumBlob = 250,
  mtLongBlob = 251,
  mtBlob = 252,
  mtVarString = 253,
  mtString = 254,
  mtGeometry = 255,
};
using enum TMySqlFieldType;

enum TFieldFlag : uint16_t {
  ffNotNull = 0x1,
  ffPrimaryKey = 0x2,
  ffUniqueKey = 0x4,
  ffMultipleKey = 0x8,
  ffBlob = 0x10,
  ffUnsigned = 0x20,
  ffZeroFill = 0x40,
  ffBinary = 0x80,
  ffEnum = 0x100,
  ffAutoIncrement = 0x200,
  ffTimestamp = 0x400,
  ffSet = 0x800,
  ffNoDefault = 0x1000,
  ffOnUpdateNow = 0x2000,
  ffPartOfKey = 0x4000,
  ffNumber = 0x8000,  // no server says so: we add it by the type
};

// One column of a result, as the server describes it.
struct TMySqlFieldInfo {
  std::string Name;
  std::string OrgName;  // the table's name for it; Name where there is none
  std::string Table;    // the alias that the statement uses; empty for an expression
  std::string OrgTable;
  std::string Database;
  uint32_t Length = 0;  // in bytes
  uint16_t Flags = 0;   // TFieldFlag
  uint16_t CharsetNr = 0;
  uint8_t Scale = 0;
  TMySqlFieldType MyType = mtDecimal;
};
using TMySqlFieldInfos = std::vector<TMySqlFieldInfo>;

// The character set of bytes, numbers and dates.
constexpr uint16_t kBinaryCharset = 63;

// Character sets by the server's names; an unknown name has number 0 and one byte.
uint16_t GetCharsetNumber(std::string_view name);
int GetCharsetMaxLength(std::string_view name);

// The server's number for a statement that it was told to end.
constexpr int32_t kInterrupted = 1317;

struct TMySQLVersion {
  int Major = 0;
  int Minor = 0;
  int Release = 0;
  bool IsMariaDB = false;

  bool IsAtLeast(int major, int minor, int release) const {
    return std::tie(Major, Minor, Release) >= std::tie(major, minor, release);
  }
  bool HasFractions() const { return IsAtLeast(5, IsMariaDB ? 3 : 6, 0); }  // of seconds
  bool IsMySQL8() const { return !IsMariaDB && Major >= 8; }                // or later
};
// Parts that a version text does not have are 0.
TMySQLVersion ParseMySQLVersion(std::string_view text);

// A failure by its MySQL number: reported by the server, or noticed on our side (2000 to 2047).
class EMySqlException : public kelvorn::EZnError {
 public:
  // The number's own text with its placeholders filled; the detail follows on a line of its own.
  explicit EMySqlException(int32_t code, std::string_view detail = {},
                           std::initializer_list<kelvorn::TFormatArg> args = {});

  static EMySqlException FromServer(int32_t code, std::string message) {
    return {code, std::move(message), true, false};
  }
  // The statement was given up because its time had passed. The connection stays usable, unless the server did not
  // react to the interruption either.
  static EMySqlException Timeout(int32_t code, std::string message) {
    return {code, std::move(message), false, true};
  }
  // A row of SHOW WARNINGS.
  static EMySqlException Warning(int32_t code, std::string message, std::string level) {
    EMySqlException warning = FromServer(code, std::move(message));
    warning.errorLevel_ = std::move(level);
    return warning;
  }

  const std::string& ErrorLevel() const { return errorLevel_; }  // Error, Warning or Note
  bool IsServerError() const { return isServerError_; }
  bool IsTimeout() const { return isTimeout_; }

 private:
  EMySqlException(int32_t code, std::string message, bool isServerError, bool isTimeout)
      : EZnError(code, std::move(message)), isServerError_(isServerError), isTimeout_(isTimeout) {}

  std::string errorLevel_ = "Error";
  bool isServerError_ = false;
  bool isTimeout_ = false;
};

}  // namespace rynx
