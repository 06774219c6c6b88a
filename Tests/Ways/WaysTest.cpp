// What must hold whichever way leads to the server. Each test takes all ways at the same time, and must leave no
// descriptor and no thread behind.
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <list>
#include <random>
#include <thread>

#include "Support/Child.h"
#include "Support/Client.h"
#include "Support/TestServer.h"
#include "Support/TestTunnel.h"
#include "Support/Waiting.h"

namespace {

// The name is made of words, one for each layer, and Has looks for a part of it. "tunnel ssh" is
// found only where the two stand side by side in this order.
struct TWay {
  std::string Name;
  std::string Keywords;

  bool Has(const char* layer) const { return Name.find(layer) != Name.npos; }
};

// The names of hosts are known only to the peer that is to look them up.
std::vector<TWay> AllWays() {
  std::vector<TWay> ways;
  for (const char* name :
       {"tcp", "tls", "ssh", "ssh tls", "socket tls", "proxy", "proxy ssh tls", "tunnel", "tunnel tls", "tunnel ssh",
        "https tunnel", "proxy tunnel", "proxy https tunnel ssh tls"}) {
    TWay way{name, "Connection Timeout=120;"};
    const auto add = [&](const char* layer, const std::string& keywords) {
      way.Keywords += way.Has(layer) ? keywords : "";
    };
    // The first match decides: "proxy https tunnel ssh tls" gets "https/chunked", and "proxy
    // tunnel" gets "digest/close".
    const char* manners = way.Has("https") ? "https/chunked" : way.Has("proxy") ? "digest/close" : "basic";
    add("socket", "Server=" + TestServer().Socket + ";");
    add("proxy", TestPeers().ProxyKeywords());
    add("tunnel", TestTunnel().Keywords(manners) + "Server=tunnel.invalid;");
    add("ssh", TestPeers().SshKeywords() + "SSH Client Key=" + TestPeers().Keys + "/id-ed25519;");
    add("tunnel ssh", "SSH Host name=tunnel.invalid;");
    add("tls", "Use SSL=True;SSL CA Cert=" + TestServer().Certificates + "/ca.pem;");
    ways.push_back(way);
  }
  return ways;
}

// For /proc/self/fd the list includes the descriptor with which the folder itself is read.
std::vector<int> NumbersIn(const char* folder) {
  std::vector<int> numbers;
  for (const auto& entry : std::filesystem::directory_iterator(folder))
    numbers.push_back(std::stoi(entry.path().filename()));
  return numbers;
}

std::string IdOf(const TClient& client) {
  return client.Ask("SELECT CONNECTION_ID()")[0][0];
}

const TTextRows kOne = {{"1"}};
// A billion rows of 1000 bytes, about 1 TB: no client can have fetched them all before the
// connection is killed.
constexpr const char* kEndlessRows = "SELECT REPEAT('x', 1000) FROM seq_1_to_1000000000";

// The counts are the last members, so they include what AllWays and Watcher have opened. The
// destructor's body compares while Watcher is still connected, so whatever is new by then was left
// by the test.
class Ways : public testing::Test {
 protected:
  ~Ways() override {
    // A thread that has been joined is listed a moment longer.
    EXPECT_TRUE(Await([&] { return NumbersIn("/proc/self/task").size() <= threads_; })) << "a thread is left";
    EXPECT_EQ(NumbersIn("/proc/self/fd"), descriptors_);
  }

  void OnEveryWay(const std::function<void(const TWay&)>& test) const {
    // The list joins its threads when it goes, so a call returns only after all ways are done.
    // What the test captures by reference lives long enough.
    std::list<std::jthread> threads;
    for (const TWay& way : All)
      threads.emplace_back([&] {
        SCOPED_TRACE(way.Name);
        // An exception that left the thread would end the whole program.
        EXPECT_NO_THROW(test(way));
      });
  }

  // Returns once the server reports that this connection is inside SLEEP, so that a cancel or a
  // kill does not come before the query.
  void AwaitSleep(const std::string& id) const {
    EXPECT_TRUE(Await([&] {
      return Watcher.Ask("SELECT 1 FROM information_schema.processlist WHERE state = 'User sleep' AND id = " + id) ==
             kOne;
    }));
  }

  const std::vector<TWay> All = AllWays();
  const TClient Watcher{"Server=" + TestServer().Socket};

 private:
  // The sanitizer for threads starts one of its own with the first of ours.
  const size_t threads_ = (std::jthread([] {}), NumbersIn("/proc/self/task").size());
  const std::vector<int> descriptors_ = NumbersIn("/proc/self/fd");
};

}  // namespace

TEST_F(Ways, AreReallyTaken) {
  OnEveryWay([](const TWay& way) {
    EXPECT_EQ(TClient(way.Keywords).Ask("SHOW STATUS LIKE 'Ssl_version'")[0][1].starts_with("TLS"), way.Has("tls"));
    const auto failure = [&](const char* keywords) { return FailureOf([&] { TClient(way.Keywords + keywords); }); };
    // The last password wins, but where there is no proxy it must change nothing.
    EXPECT_EQ(failure("Proxy Password=wrong"), way.Has("proxy") ? "08001" : "");
    EXPECT_NE(failure("PWD=wrong"), "");
  });
}

TEST_F(Ways, CarryLargeDataInBothDirections) {
  std::string text(5'000'000, ' ');  // more than an SSH server has room for, and than ours lets pass under one key
  // The generator has its default seed, so the text is the same in each run.
  std::ranges::generate(text, [random = std::minstd_rand()]() mutable { return 'a' + random() % 26; });
  const std::string question = "SELECT '" + text + "' AS echo";
  OnEveryWay([&](const TWay& way) {
    const TClient client(way.Keywords);
    // Not EXPECT_EQ, which would print megabytes on failure.
    EXPECT_TRUE(client.Ask(question).at(0).at(0) == text);
    const TTextRows rows = client.Ask("SELECT seq FROM seq_0_to_9999");
    ASSERT_EQ(rows.size(), 10000u);
    for (size_t i = 0; i < rows.size(); ++i) ASSERT_EQ(rows[i][0], std::to_string(i));
  });
}

TEST_F(Ways, LetAQueryBeCancelledOrTimeOutAndGoOn) {
  OnEveryWay([&](const TWay& way) {
    const TClient client(way.Keywords);
    const std::string id = IdOf(client);
    const TStatement statement(client);
    {
      // Joined at the end of the block, so a late cancel cannot hit the next query.
      const std::jthread canceller([&] {
        AwaitSleep(id);
        SQLCancel(statement.Handle());
      });
      EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT SLEEP(100)"); }), "HY008");
    }
    SQLSetStmtAttr(statement.Handle(), SQL_ATTR_QUERY_TIMEOUT, reinterpret_cast<SQLPOINTER>(1), 0);
    EXPECT_EQ(FailureOf([&] { statement.Execute("SELECT 7, SLEEP(100)"); }), "HYT00");
    // The same number proves that the connection has survived both, and was not replaced by a new
    // one.
    EXPECT_EQ(IdOf(client), id);
  });
}

TEST_F(Ways, ReportAServerThatGoesAwayInTheMiddleOfAResult) {
  OnEveryWay([&](const TWay& way) {
    const TClient client(way.Keywords);
    const std::string id = IdOf(client);
    const TStatement statement(client);
    statement.Execute(kEndlessRows);
    Watcher.Run("KILL " + id);
    EXPECT_EQ(FailureOf([&] {
                while (statement.Fetch()) {
                }
              }),
              "HY000");
    EXPECT_NE(FailureOf([&] { client.Ask("SELECT 1"); }), "");
  });
}

TEST_F(Ways, ReportALinkThatIsCut) {
  std::atomic<size_t> waiting = 0, ended = 0;
  // Again and again, as a tunnel may be between two requests.
  const std::jthread cutter([&] {
    Await([&] { return waiting == All.size(); });
    Await([&] {
      // The sockets are shut down but not closed, so their numbers still belong to the driver.
      // AF_INET spares the local sockets, among them Watcher's; the way over a local socket is cut
      // by KILL instead.
      for (const int descriptor : NumbersIn("/proc/self/fd")) {
        int family = 0;
        socklen_t length = sizeof family;
        if (getsockopt(descriptor, SOL_SOCKET, SO_DOMAIN, &family, &length) == 0 && family == AF_INET)
          shutdown(descriptor, SHUT_RDWR);
      }
      return ended == All.size();
    });
  });
  OnEveryWay([&](const TWay& way) {
    const TClient client(way.Keywords);
    // The number is asked for in the capture, by this thread, before the long query occupies the
    // client.
    const std::jthread watching([&, id = IdOf(client)] {
      AwaitSleep(id);
      ++waiting;
      if (way.Has("socket")) Watcher.Run("KILL " + id);
    });
    EXPECT_EQ(FailureOf([&] { client.Ask("SELECT SLEEP(100)"); }), "HY000");
    ++ended;
  });
}

TEST_F(Ways, StayTheParentsWhenAForkedChildClosesThem) {
  struct TReading {
    explicit TReading(const TWay& way) : Client(way.Keywords) { Statement.Execute("SELECT seq FROM seq_1_to_20000"); }
    TClient Client;
    TStatement Statement{Client};
  };
  std::vector<std::unique_ptr<TReading>> readings(All.size());
  // Each thread fills the slot with the index of its way, so no two touch the same one and no lock
  // is needed.
  OnEveryWay([&](const TWay& way) { readings[&way - All.data()] = std::make_unique<TReading>(way); });
  ASSERT_FALSE(HasFailure());

  const auto closeAndConnect = [&] {
    // The child's copies share their sockets with the parent. A goodbye sent from here would reach
    // the server and end connections whose rows the parent has yet to read.
    readings.clear();
#ifndef __SANITIZE_THREAD__  // it allows no new threads here
    OnEveryWay([](const TWay& way) { EXPECT_EQ(TClient(way.Keywords).Ask("SELECT 1"), kOne); });
#endif
    return !HasFailure();
  };
  EXPECT_TRUE(SucceedsInChild(closeAndConnect));

  OnEveryWay([&](const TWay& way) {
    const TReading& reading = *readings[&way - All.data()];
    EXPECT_EQ(reading.Statement.Rows().size(), 20000u);
    EXPECT_EQ(reading.Client.Ask("SELECT 1"), kOne);
  });
}
