// A connection that a library holds.
#pragma once

#include "Library/MySqlLibrary.h"
#include "Protocol/MySqlApi.h"

namespace rynx {

// Throws when the options ask for a protection or a way to the server that this library does not give.
void CheckRoute(const TMySqlLibrary& library, const TMySqlOptions& options);

// Made, used and destroyed by one thread. What the library reports is thrown as an error of the server.
class TLibraryConnection {
 public:
  explicit TLibraryConnection(const TMySqlLibrary& library);
  TLibraryConnection(const TLibraryConnection&) = delete;
  ~TLibraryConnection();

  void Connect(const TMySqlOptions& options);
  // Also finds out whether the transaction still stands.
  void Ping();
  void SelectDatabase(std::string_view name);
  uint32_t ThreadId();
  std::string HostInfo() const;
  uint16_t Status() const { return Library.ServerStatus(Handle); }

  // For what a function answers.
  void Check(bool hasFailed) const;
  void Check(MYSQL_STMT* statement, bool hasFailed) const;

  const TMySqlLibrary& Library;
  MYSQL* const Handle;

 private:
  void Set(TMySqlOption option, unsigned value);
  void AskForTls(const TSSLOptions& tls);
  void Query(std::string_view sql);
};

// The library's error where a prepared statement now has more or fewer columns than it knows.
constexpr int32_t kColumnsHaveChanged = 2057;

// Whether it is a failure in the library itself, after which its connection cannot be trusted.
bool IsLibraryError(const EMySqlException& error);

}  // namespace rynx
