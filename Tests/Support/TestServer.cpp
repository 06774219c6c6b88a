#include "Support/TestServer.h"

#include <cstdlib>
#include <fstream>
#include <map>
#include <stdexcept>

static TTestServer ReadConnection() {
  const char* path = std::getenv("TEST_SERVER");
  std::ifstream file(path ? path : "");
  if (!file) throw std::runtime_error("TEST_SERVER names no connection file: run this test with ctest");
  std::map<std::string, std::string> values;
  for (std::string line; std::getline(file, line);) {
    const size_t equals = line.find('=');
    values[line.substr(0, equals)] = line.substr(equals + 2, line.size() - equals - 3);  // without the quotes
  }
  return {values["host"], std::stoi(values["port"]), values["socket"],
          values["user"], values["password"],        values["certificates"]};
}

std::string TTestServer::Keywords() const {
  return "Server=" + Host + ";Port=" + std::to_string(Port) + ";UID=" + User + ";PWD=" + Password + ";";
}

const TTestServer& TestServer() {
  static const TTestServer& server = *new TTestServer(ReadConnection());  // for threads that outlive main
  return server;
}
