// For tests that hold every back end to the same promises.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>

#include "Engine.h"
#include "Engine/MyBackEnds.h"

// The embedded server keeps some of what it has.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
  return "leak:libmariadbd.so\n";
}

// The leak checker misjudges where a library that was opened by name has the variables of its threads, and crashes.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() {
  return "intercept_tls_get_addr=0";
}

// The thread sanitizer sees the locks of the embedded server, but not its atomic operations; nor does it know that
// glibc frees what a thread has left with its stack when another one has taken that over.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "called_from_lib:libmariadbd.so\nrace:_dl_deallocate_tls\n";
}

enum TBackEnd { beDirect, beClient, beEmbedded };

inline void PrintTo(TBackEnd backEnd, std::ostream* to) {
  *to << std::array{"Direct", "Client", "Embedded"}[backEnd];
}

// A new data folder is a copy of the test server's first one.
inline std::string EmbeddedParams(const std::string& folder, bool isNew = true) {
  namespace fs = std::filesystem;
  const fs::path server = fs::path(TestServer().Certificates).parent_path();
  const fs::path data = server / "embedded" / folder;
  if (isNew) {
    fs::remove_all(data);
    fs::create_directories(data / "test");
    fs::create_directories(data / ".tmp");
    fs::copy(server / "template", data, fs::copy_options::recursive);
  }
  constexpr auto kFixed = R"(--no-defaults
--character-set-server=utf8mb4
--innodb-log-file-size=8M
--innodb-flush-log-at-trx-commit=0
--max-allowed-packet=64M

# The thread sanitizer takes stack, and leaves few addresses.
--thread-stack=4M
--loose-innodb-buffer-pool-size-max=128M
)";
  return kFixed + ("--datadir=" + data.string()) + "\n--tmpdir=" + (data / ".tmp").string();
}

inline rynx::TMySQLSettings SettingsFor(TBackEnd backEnd) {
  rynx::TMySQLSettings settings = ServerSettings();
  settings.Database = "test";
  settings.Direct = backEnd == beDirect;
  settings.Embedded = backEnd == beEmbedded;
  if (settings.Embedded) {
    // Each test program has a server of its own.
    static const std::string params = EmbeddedParams(program_invocation_short_name);
    rynx::SetEmbParams(settings, params);
  }
  return settings;
}

class TBackEndTest : public testing::TestWithParam<TBackEnd> {
 protected:
  static bool IsEmbedded() { return GetParam() == beEmbedded; }

  static rynx::TMySqlOptions Options() {
    const rynx::TMySQLSettings settings = SettingsFor(GetParam());
    rynx::TMySqlOptions options = ServerOptions();
    options.EmbParams = settings.EmbParams;
    options.Interrupt = [settings, options](uint32_t threadId) {
      const auto side = rynx::SelectMySQLAPI(settings);
      side->Connect(options);
      return side->KillQuery(threadId);
    };
    return options;
  }

  // It lasts until the test ends.
  rynx::TMySQLAPI& Connect(const rynx::TMySqlOptions& options = Options()) {
    rynx::TMySQLAPI& connection = *connections_.emplace_back(rynx::SelectMySQLAPI(SettingsFor(GetParam())));
    connection.Connect(options);
    return connection;
  }

 private:
  std::vector<std::unique_ptr<rynx::TMySQLAPI>> connections_;
};

#define FOR_EVERY_BACK_END(suite)                                                    \
  using suite = TBackEndTest;                                                        \
  INSTANTIATE_TEST_SUITE_P(, suite, testing::Values(beDirect, beClient, beEmbedded), \
                           testing::PrintToStringParamName())
