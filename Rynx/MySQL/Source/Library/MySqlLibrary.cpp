#include "Library/MySqlLibrary.h"

#include <cerrno>
#include <csignal>
#include <map>
#include <memory>
#include <mutex>

#include "Async/Thread.h"
#include "Base/Bytes.h"
#include "Protocol/MySqlTypes.h"

namespace rynx {
namespace {

static_assert(sizeof(long) != 8 ||
              (offsetof(MYSQL_FIELD, Flags) == 100 && offsetof(MYSQL_BIND, Type) == 96 && sizeof(MYSQL_BIND) == 112));

constexpr const char* kInvalidVersion = "Invalid client version";
constexpr const char* kStartFailed = "A call to an mysql_server_init failed";

struct TLibraries {
  std::mutex Lock;  // also for starting them
  std::map<std::pair<std::string, bool>, std::unique_ptr<TMySqlLibrary>> ByName;
};

TLibraries& Libraries() {
  static auto* const libraries = new TLibraries;
  return *libraries;
}

}  // namespace

TMySqlLibrary& TMySqlLibrary::Load(const std::string& name, bool isEmbedded) {
  const std::lock_guard lock(Libraries().Lock);
  auto& library = Libraries().ByName[{name, isEmbedded}];
  if (!library) library.reset(new TMySqlLibrary(name, isEmbedded));
  return *library;
}

TMySqlLibrary::TMySqlLibrary(const std::string& name, bool isEmbedded)
    : name_(name), isEmbedded_(isEmbedded), file_(name) {
  if (!file_.IsLoaded())
    throw kelvorn::EZnError(
        ENOENT,
        "MySQL client library couldn't be loaded. Please place " + name +
            " file to system folder (included to PATH) or to the folder with executable unit of main program.\r\n" +
            file_.LoadError());
  // MariaDB's client library counts its versions anew.
  if (!IsMariaDB() && !ParseMySQLVersion(mysql_get_client_info()).IsAtLeast(4, 1, 0))
    throw kelvorn::Exception(kInvalidVersion);
}

void TMySqlLibrary::ThrowNotLinked() const {
  throw kelvorn::NotSupportedException(
      kelvorn::Format("MySQL API function is not linked. You should update MySQL %s library (%s)",
                      isEmbedded_ ? "Embedded Server" : "client", name_));
}

// No function tells the status, and each library keeps it at another place in its handle. But mysql_more_results is
// nothing but a look at one of its bits, so handles that are blank except for that bit show where it is.
size_t TMySqlLibrary::FindServerStatus() const {
  constexpr size_t kLargerThanAnyHandle = 4096;
  std::vector<unsigned> blank(kLargerThanAnyHandle);
  for (size_t i = 0; i < blank.size(); blank[i++] = 0) {
    blank[i] = stMoreResults;
    if (mysql_more_results(reinterpret_cast<MYSQL*>(blank.data()))) return i * sizeof blank[i];
  }
  throw kelvorn::Exception(kInvalidVersion);
}

uint16_t TMySqlLibrary::ServerStatus(const MYSQL* mysql) const {
  return kelvorn::Load<unsigned>(reinterpret_cast<const char*>(mysql) + statusOffset_);
}

void TMySqlLibrary::Start(const std::vector<std::string>& arguments) {
  const kelvorn::TUncancellable uncancellable;
  const std::lock_guard lock(Libraries().Lock);
  if (!arguments_) {
    statusOffset_ = FindServerStatus();
    arguments_ = arguments;
    startedIn_ = {};
    startFailure_ = kStartFailed;
    // The server's threads take after the one that starts them, and must take none of the host's signals.
    kelvorn::TKvThread().Start([this] { InitServer(); });
  }
  if (!startFailure_.empty()) throw kelvorn::Exception(startFailure_);
  // A forked child has the server's memory without its threads.
  if (arguments != *arguments_ || (isEmbedded_ && startedIn_.IsInherited()))
    throw kelvorn::Exception(
        "Cannot run second Embedded server instance for single data folder. Please see details in MyRynx help or "
        "MySQL Reference manual");
}

void TMySqlLibrary::End() const {
  if (startedIn_.IsInherited()) return;
  kelvorn::TKvThread().Start([this] {
    mysql_thread_init();
    mysql_server_end();
  });
}

void TMySqlLibrary::InitServer() try {
  static const char* groups[] = {"embedded", "server", program_invocation_short_name, nullptr};
  argv_ = {const_cast<char*>("ignored")};
  for (std::string& argument : *arguments_) argv_.push_back(argument.data());
  const int count = argv_.size();
  argv_.push_back(nullptr);

  // The libraries have the whole process ignore SIGPIPE. They run only on our threads, which block it.
  struct sigaction hosts;
  sigaction(SIGPIPE, nullptr, &hosts);
  const int failure = mysql_server_init(count, argv_.data(), const_cast<char**>(groups));
  sigaction(SIGPIPE, &hosts, nullptr);
  if (!failure) startFailure_.clear();
} catch (const std::exception& error) {
  startFailure_.append("\r\n").append(error.what());
}

}  // namespace rynx
