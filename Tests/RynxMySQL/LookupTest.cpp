// Name servers that do not answer, on every way that has a name to look up.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>
#include <functional>

#include "Protocol/MySqlTransport.h"
#include "Support/MessageOf.h"
#include "Support/Waiting.h"
#include "Transport/VioTcp.h"

namespace {

constexpr std::string_view kSilent = "silent.invalid";

// A thread that was left behind may use them while the program ends.
constinit std::atomic<bool> answers = false;
constinit std::atomic<int> asked = 0, answered = 0;
constinit std::atomic<pthread_t> asker = 0;

}  // namespace

// In the place of the system's. Its name server says nothing about that host until the test lets it.
extern "C" int getaddrinfo(const char* host, const char* service, const addrinfo* hints, addrinfo** found) {
  const auto next = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  asker = pthread_self();
  if (host != kSilent || hints->ai_flags & AI_NUMERICHOST) return next(host, service, hints, found);
  ++asked;
  const bool isLate = Await([] { return answers.load(); });
  ++answered;
  return isLate ? next("127.0.0.1", service, hints, found) : EAI_AGAIN;
}

using namespace rynx;

TEST(Lookup, KeepsToTheDeadlineOnEveryWay) {
  const std::string silent(kSilent);
  const std::pair<const char*, std::function<void(TMySqlOptions&)>> ways[] = {
      {"server", [&](auto& o) { o.Host = silent; }},
      {"proxy",
       [&](auto& o) {
         o.Proxy.Hostname = silent;
         o.Proxy.Port = 3128;
       }},
      {"SSH host",
       [&](auto& o) {
         o.SSH.Enabled = true;
         o.SSH.Hostname = silent;
       }},
      {"web server",
       [&](auto& o) {
         o.Http.Enabled = true;
         o.Http.Url = "http://" + silent;
       }},
  };
  for (const auto& [name, change] : ways) {
    TMySqlOptions options;
    options.Host = "127.0.0.1";
    options.ConnectTimeout = 1;
    change(options);
    const std::string message = MessageOf([&] { OpenTransport(options, TDeadline(500)); });
    EXPECT_NE(message.find("'" + silent + "': Connection timed out"), message.npos) << name << ": " << message;
  }
  EXPECT_EQ(answered, 0);

  // The threads that were left behind find all that they need.
  answers = true;
  EXPECT_TRUE(Await([] { return answered == asked; }));
  EXPECT_GE(asked, 4);
  EXPECT_EQ(ResolveHost(silent, 80, ivIPv4, TDeadline(60'000)).at(0).Port(), 80);
}

TEST(Lookup, EndsWithTheTimeoutOfItsTransportOrAnAbort) {
  answers = false;
  TZnVioTcp vio("127.0.0.1", 1);
  vio.SetBindAddress(std::string(kSilent));
  vio.SetConnectionTimeout(1);
  EXPECT_FALSE(vio.TryConnect());
  EXPECT_EQ(vio.LastErrorCode(), ETIMEDOUT);

  vio.SetHost(std::string(kSilent));
  vio.SetConnectionTimeout(0);
  const int before = asked;
  auto connecting = StartWaiting([&] { return vio.TryConnect(); });
  EXPECT_TRUE(Await([&] { return asked > before; }));
  vio.Abort();
  EXPECT_FALSE(connecting.get());
  EXPECT_EQ(vio.LastError(), "Socket was aborted");
}

TEST(Lookup, CostsNoThreadWhereNobodyIsAsked) {
  std::vector<std::string> hosts = {"127.0.0.1", "::1", "LocalHost"};
  while (const hostent* listed = gethostent()) hosts.emplace_back(listed->h_name);
  for (const std::string& host : hosts) {
    ResolveHost(host, 80, ivIPBoth, TDeadline(60'000));
    EXPECT_EQ(asker, pthread_self()) << host;
  }
}

// The program ends while this look-up is under way.
TEST(Lookup, MayOutliveTheProgram) {
  answers = false;
  EXPECT_THROW(ResolveHost(std::string(kSilent), 80, ivIPv4, TDeadline(1)), SocketException);
}
