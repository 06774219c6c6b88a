/*
 * Reads files of lines such as name='value', whose paths come from environment variables, and
 * turns them into the addresses and logins of the servers beside the tests, and these into
 * connection string keywords. The two accessors without a parameter read their file once, at first
 * use, and then hand out the same object; ReadTestServer reads anew with each call.
 */
#include "Support/TestServer.h"

#include <cstdlib>
#include <fstream>
#include <map>
#include <stdexcept>

static std::map<std::string, std::string> ReadValues(const std::string& variable) {
  const char* path = std::getenv(variable.c_str());
  std::ifstream file(path ? path : "");
  if (!file) throw std::runtime_error(variable + " names no connection file: run this test with ctest");
  std::map<std::string, std::string> values;
  for (std::string line; std::getline(file, line);) {
    const size_t equals = line.find('=');
    // For port='3306' the "=" is at 4 and the size is 11, so 11 - 4 - 3 = 4 characters are taken
    // from position 6.
    values[line.substr(0, equals)] = line.substr(equals + 2, line.size() - equals - 3);  // without the quotes
  }
  return values;
}

TTestServer ReadTestServer(const std::string& variable) {
  auto values = ReadValues(variable);
  return {values["host"], std::stoi(values["port"]), values["socket"],
          values["user"], values["password"],        values["certificates"]};
}

std::string TTestServer::Keywords() const {
  return "Server=" + Host + ";Port=" + std::to_string(Port) + ";UID=" + User + ";PWD=" + Password + ";";
}

const TTestServer& TestServer() {
  static const TTestServer& server =
      *new TTestServer(ReadTestServer("TEST_SERVER"));  // for threads that outlive main
  return server;
}

std::string TTestPeers::SshKeywords() const {
  // No DNS resolves a name under .invalid, so the database is reached only if the SSH server looks
  // the name up.
  return "Use SSH=True;SSH Host name=127.0.0.1;SSH Port=" + std::to_string(SshPort) + ";SSH User Name=" + User +
         ";SSH Storage Path=" + Keys + "/known;Server=db.invalid;";
}

std::string TTestPeers::ProxyKeywords() const {
  return "Proxy Host Name=127.0.0.1;Proxy Port=" + std::to_string(HttpProxyPort) + ";Proxy User Name=" + User +
         ";Proxy Password=" + Password + ";";
}

const TTestPeers& TestPeers() {
  static const TTestPeers peers = [](auto values) {
    return TTestPeers{std::stoi(values["sshd_port"]),
                      std::stoi(values["tinyproxy_port"]),
                      std::stoi(values["microsocks_port"]),
                      values["user"],
                      values["password"],
                      values["keys"]};
  }(ReadValues("TEST_PEERS"));
  return peers;
}
