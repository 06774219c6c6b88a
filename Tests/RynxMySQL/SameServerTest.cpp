// The connection that ends a statement of another one goes to the server of that one, whatever leads there by now.
#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <atomic>
#include <cstdlib>
#include <string_view>

#include "Engine.h"

namespace {

constexpr std::string_view kMoving = "moving.invalid";
std::atomic<bool> hasMoved = false;

}  // namespace

// Stands between the driver and the system: one name means another host, where nobody listens, once it has moved.
extern "C" [[gnu::visibility("default")]] int getaddrinfo(const char* host, const char* service,
                                                          const addrinfo* hints, addrinfo** found) {
  static const auto system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  if (host && host == kMoving) host = hasMoved ? "127.0.0.2" : "127.0.0.1";
  return system(host, service, hints, found);
}

namespace rynx {

TEST(SameServer, IsToldOfATimeout) {
  TMySQLSettings byName = ServerSettings(), bySocket = byName;
  byName.Server = kMoving;
  bySocket.Server.clear();
  bySocket.Protocol = mpPipe;
  for (const TMySQLSettings& settings : {byName, bySocket}) {
    hasMoved = false;
    setenv("MYSQL_UNIX_PORT", TestServer().Socket.c_str(), 1);
    TTestConnection connection(settings);
    hasMoved = true;
    setenv("MYSQL_UNIX_PORT", "/nowhere", 1);
    EXPECT_TRUE(TimesOut([&] { connection.Query("SELECT SLEEP(100)", 1); })) << settings.Server;
    EXPECT_EQ(connection.SingleValue("SELECT 'goes on'"), "goes on") << settings.Server;
  }
}

}  // namespace rynx
