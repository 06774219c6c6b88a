// The driver's own SSH client beside what users do without one: the same driver, through a socket that `ssh -L`
// forwards. The processor time of that other process is not counted.
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "Million.h"

namespace {

// Both sides log in with the same key.
std::string KeyFile() {
  return TestPeers().Keys + "/id-ed25519";
}

// Logs in, and forwards a local socket as long as it lives.
class TForwarder {
 public:
  TForwarder() {
    // Runs no remote command and reads no configuration file, so that a user's own settings do not
    // change the result. The host name after the socket is looked up at the far end of the tunnel.
    std::vector<std::string> words = {
        "ssh", "-qN", "-Fnone", "-oStrictHostKeyChecking=no", "-oUserKnownHostsFile=/dev/null", "-i" + KeyFile(),
        "-p" + std::to_string(TestPeers().SshPort),
        "-L" + socket_ + ":db.invalid:" + std::to_string(TestServer().Port),
        // What the driver chooses; the default ones are slower.
        "-caes256-gcm@openssh.com", "-oKexAlgorithms=curve25519-sha256", TestPeers().User + "@127.0.0.1"};
    // Points into words, which must not change any more. The null pointer marks the end of the
    // list.
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    arguments.push_back(nullptr);
    if (posix_spawnp(&process_, arguments[0], nullptr, nullptr, arguments.data(), environ) != 0)
      Fail("There is no ssh");
    // Waits until the socket's file appears. waitpid returns 0 while ssh runs; anything else means
    // that waiting longer is of no use.
    for (; access(socket_.c_str(), F_OK) != 0; usleep(1000))
      if (waitpid(process_, nullptr, WNOHANG) != 0) Fail("ssh has ended");
    usleep(1000);  // from binding to listening
  }
  TForwarder(const TForwarder&) = delete;
  ~TForwarder() {
    // Waiting for the process leaves no zombie behind. The file has to go because the next
    // forwarder uses the same path and would take an old one for its own.
    kill(process_, SIGTERM);
    waitpid(process_, nullptr, 0);
    unlink(socket_.c_str());
  }

  std::string Keywords() const { return "Server=" + socket_; }

 private:
  // The same for the whole process, so only one forwarder may live at a time.
  const std::string socket_ = "/tmp/forwarded" + std::to_string(getpid());
  pid_t process_ = 0;
};

void Read(TDriver& driver, const char* sql) {
  driver.Execute(sql);
  while (driver.Check(SQLFetch(driver.Statement)) != SQL_NO_DATA) ++checksum;
  driver.Close();
}

// Each login makes a new tunnel and a new connection, and both are measured along with the work.
TJob OverSsh(const char* name, const char* text, int logins, std::function<void(TDriver&)> work) {
  const auto forwarded = [=] {
    for (int i = 0; i < logins; ++i) {
      // Declared before the driver and so destroyed after it: the driver can still disconnect
      // through the tunnel.
      const TForwarder forwarder;
      TDriver driver(forwarder.Keywords());
      work(driver);
    }
  };
  const auto own = [=] {
    for (int i = 0; i < logins; ++i) {
      TDriver driver(TestPeers().SshKeywords() + "SSH Client Key=" + KeyFile());
      work(driver);
    }
  };
  // The table is made over a plain connection, outside the measurement.
  return {name, text, forwarded, own, MakeMillion};
}

// The amounts follow from the SQL: 10 characters * 10,000 * 5,000 rows are the 500 MB of
// "ssh-down".
const TJobs kJobs = {
    OverSsh("ssh-connect", "beside ssh -L: 10 logins", 10, [](TDriver&) {}),
    OverSsh("ssh-query", "beside ssh -L: 10,000 times SELECT 1", 1,
            [](TDriver& driver) {
              for (int i = 0; i < 10'000; ++i) Read(driver, "SELECT 1");
            }),
    OverSsh("ssh-rows", "beside ssh -L: a million rows", 1, [](TDriver& driver) { Read(driver, kMillionRows); }),
    OverSsh("ssh-down", "beside ssh -L: 500 MB from the server", 1,
            [](TDriver& driver) { Read(driver, "SELECT REPEAT('0123456789', 10000) FROM seq_1_to_5000"); }),
    OverSsh("ssh-up", "beside ssh -L: 200 MB to the server", 1,
            [](TDriver& driver) {
              // A statement with next to no work for the server, as the million characters are a
              // comment. Sent 200 times, it makes 200 MB.
              const std::string sql = "DO 1 /*" + std::string(1'000'000, 'x') + "*/";
              for (int i = 0; i < 200; ++i) driver.Execute(sql.c_str());
            }),
};

}  // namespace
