/*
 * Starts the tunnel script as a child process on first use, waits for the one line in which it
 * tells two ports and a login, and builds from them the URL and the keywords that lead through it.
 */
#include "Support/TestTunnel.h"

#include <spawn.h>
#include <sys/socket.h>
#include <unistd.h>

#include <sstream>
#include <stdexcept>

#include "Support/TestServer.h"

namespace {

// Its input and output are one socket. We never close our end: the system does, however this process ends.
TTestTunnel Start() {
  const std::string certificate = TestServer().Certificates + "/server.pem";
  const std::string key = TestServer().Certificates + "/server.key";
  const char* const arguments[] = {TUNNEL_SCRIPT, certificate.c_str(), key.c_str(), nullptr};
  int ends[2];
  // Close-on-exec keeps our end out of the child, where a copy would hold the socket open after we
  // are gone; the duplicates made below survive the exec.
  socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
  posix_spawn_file_actions_t actions;
  posix_spawn_file_actions_init(&actions);
  for (const int standard : {STDIN_FILENO, STDOUT_FILENO})
    posix_spawn_file_actions_adddup2(&actions, ends[1], standard);
  posix_spawn(nullptr, arguments[0], &actions, nullptr, const_cast<char**>(arguments), environ);
  posix_spawn_file_actions_destroy(&actions);
  // With this copy open, the read below would wait for ever if the child ended without a line.
  close(ends[1]);

  std::stringstream line;
  for (char c; read(ends[0], &c, 1) == 1 && c != '\n';) line << c;
  TTestTunnel tunnel;
  if (!(line >> tunnel.Port >> tunnel.SecurePort >> tunnel.User >> tunnel.Password))
    throw std::runtime_error(TUNNEL_SCRIPT " did not start");
  return tunnel;
}

}  // namespace

std::string TTestTunnel::Url(const std::string& manners) const {
  // "https/chunked" gives https, SecurePort and the path /https/chunked/tunnel.php: the word
  // chooses the scheme and stays in the path.
  const bool isSecure = manners.find("https") != manners.npos;
  return (isSecure ? "https" : "http") + ("://127.0.0.1:" + std::to_string(isSecure ? SecurePort : Port)) + "/" +
         manners + (manners.empty() ? "" : "/") + "tunnel.php";
}

std::string TTestTunnel::Keywords(const std::string& manners) const {
  return "Use Http=True;Http Url=" + Url(manners) + ";Http User Name=" + User + ";Http Password=" + Password +
         ";Http Trust Server Certificate=True;";
}

const TTestTunnel& TestTunnel() {
  static const TTestTunnel tunnel = Start();
  return tunnel;
}
