// The real window, on an X server of the test's own, and a user who types.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <clocale>
#include <thread>

#include "Setup/Installation.h"
#include "Support/Client.h"

// They keep their caches for good.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
  return "leak:libfontconfig\nleak:libX11\nleak:libXft\nleak:libfltk\n";
}

// When its connection breaks, Xlib unlocks the display once too often.
extern "C" __attribute__((visibility("default"))) const char* __tsan_default_suppressions() {
  return "mutex:XEventsQueued\nmutex:libX11.so\n";
}

namespace {

class Dialog : public Installation {
 protected:
  static void SetUpTestSuite() {
    Installation::SetUpTestSuite();
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const std::string end = std::to_string(ends[1]);
    if ((server_ = fork()) == 0) {
      prctl(PR_SET_PDEATHSIG, SIGTERM);
      execlp("Xvfb", "Xvfb", "-displayfd", end.c_str(), "-nolisten", "tcp", "-noreset", nullptr);
      _exit(1);
    }
    close(ends[1]);
    std::string display = ":";
    for (char digit; read(ends[0], &digit, 1) == 1 && digit != '\n';) display += digit;
    close(ends[0]);
    ASSERT_NE(display, ":");
    setenv("DISPLAY", display.c_str(), 1);
  }
  static void TearDownTestSuite() { StopServer(); }

  static void StopServer() {
    if (server_ > 0 && kill(server_, SIGTERM) == 0) waitpid(server_, nullptr, 0);
    server_ = 0;
  }

  // Runs commands of xdotool. A dialog that would wait for ever loses its display instead.
  static void Do(const std::string& commands) {
    if (system(("LC_ALL=C.UTF-8 timeout 60 xdotool " + commands + " >/dev/null").c_str()) == 0) return;
    ADD_FAILURE() << commands;
    StopServer();
  }
  // Leaves the pointer on an empty part of the window's page, as most of it is.
  static void AwaitWindow() {
    Do("search --sync --onlyvisible --name Quelta windowfocus --sync mousemove --window %1 50 100");
  }
  static void Type(const std::string& text) { Do("type '" + text + "'"); }

  // Does that when the window is there.
  static std::jthread User(std::function<void()> action) {
    return std::jthread([action] {
      AwaitWindow();
      action();
    });
  }

 private:
  static inline pid_t server_ = 0;
};

}  // namespace

TEST_F(Dialog, AsksForTheMissingPassword) {
  const TClient admin;
  // Only keys of the keyboard: for others xdotool changes its map, and has put it back before a busy program reads
  // it.
  admin.Run("CREATE OR REPLACE USER prompted IDENTIFIED BY 'Se3ret;{'");
  const std::string locale = setlocale(LC_ALL, nullptr);
  setenv("LC_ALL", "C.UTF-8", 1);  // which a library that sets the locale would take up
  const auto user = User([] {
    Type("Se3ret;{");
    Do("key Return");
  });
  const TConnected connected = Connect(WithoutPassword() + ";UID=prompted;Compress=True", SQL_DRIVER_COMPLETE);
  EXPECT_EQ(connected.Code, SQL_SUCCESS) << connected.State;
  EXPECT_NE(connected.Out.find("Compress=True"), std::string::npos) << connected.Out;
  EXPECT_EQ(setlocale(LC_ALL, nullptr), locale);
  admin.Run("DROP USER prompted");
}

TEST_F(Dialog, CanBeCancelled) {
  const auto user = User([] { Do("key Escape"); });
  EXPECT_EQ(Connect(WithoutPassword(), SQL_DRIVER_PROMPT).Code, SQL_NO_DATA);
}

TEST_F(Dialog, IsNotShownToAnApplicationWithoutAWindow) {
  EXPECT_EQ(Connect(WithoutPassword(), SQL_DRIVER_COMPLETE, nullptr).State, "08001");
}

TEST_F(Dialog, TestsTheConnection) {
  const TClient admin("Database=mysql");
  admin.Run("CREATE OR REPLACE USER tried IDENTIFIED BY 'secret'");
  admin.Run("SET GLOBAL userstat = 1");
  const auto logins = [&admin] {
    return admin.Ask(
        "SELECT IFNULL(SUM(total_connections), 0) FROM information_schema.user_statistics WHERE user = 'tried'");
  };
  const TTextRows before = logins();
  // What comes from a data source names no driver: the setup library has to find its own.
  ASSERT_EQ(Configure(ODBC_ADD_DSN, "DSN=tried;" + WithoutPassword() + ";UID=tried"), 0u);
  const auto user = User([] {
    Type("secret");
    Do("key alt+t Escape");
  });
  EXPECT_EQ(Connect("DSN=tried", SQL_DRIVER_COMPLETE).Code, SQL_NO_DATA);
  EXPECT_NE(logins(), before);
  admin.Run("DROP USER tried");
}

TEST_F(Dialog, MakesAndRenamesDataSources) {
  ASSERT_EQ(Configure(ODBC_ADD_DSN, "DSN=taken;Server=old"), 0u);
  {
    // A name is missing at the first Return.
    const auto user = User([] { Do("key Return n e w Tab Tab d b Return"); });
    ASSERT_EQ(Configure(ODBC_ADD_DSN, "Trace=Yes;UID=me", Window()), 0u);
  }
  EXPECT_EQ(Stored("new"), "Driver=Quelta MySQL|Trace=Yes|UID=me|Data Source=db|");

  for (const bool insists : {false, true}) {
    const auto user = User([insists] {
      Do("key --repeat 5 shift+Tab key ctrl+a t a k e n Return");
      Do(insists ? "key Return" : "key Escape");
    });
    EXPECT_EQ(Configure(ODBC_CONFIG_DSN, "DSN=new", Window()), insists ? 0u : ODBC_ERROR_USER_CANCELED);
    EXPECT_EQ(File().find("old") == std::string::npos, insists);
  }
  EXPECT_EQ(Stored("taken"), "Driver=Quelta MySQL|Trace=Yes|UID=me|Data Source=db|");
  EXPECT_EQ(File().find("[new]"), std::string::npos);
}

// The last test: the display does not come back.
TEST_F(Dialog, LetsItsHostOutliveTheDisplay) {
  {
    const auto user = User(StopServer);
    EXPECT_EQ(Connect(WithoutPassword(), SQL_DRIVER_PROMPT).Code, SQL_NO_DATA);
  }
  EXPECT_EQ(Connect(WithoutPassword(), SQL_DRIVER_PROMPT).State, "IM008");
}
