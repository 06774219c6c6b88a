// The MariaDB server that runs beside the tests (see mariadb-server).
#pragma once

#include <string>

struct TTestServer {
  std::string Host;
  int Port;
  std::string Socket;
  std::string User;
  std::string Password;
  std::string Certificates;  // the folder of ca.pem, and of server and client with .pem and .key

  // The keywords of a connection string that lead there.
  std::string Keywords() const;
};

// From the file that TEST_SERVER names. CTest sets it; a test program started by hand needs it too.
const TTestServer& TestServer();
// Another one, from the file that this variable of the environment names.
TTestServer ReadTestServer(const std::string& variable);

// The SSH server and the proxies on 127.0.0.1 (see peers). All take the same login.
struct TTestPeers {
  int SshPort;
  int HttpProxyPort;
  int Socks5Port;
  std::string User;
  std::string Password;
  std::string Keys;  // their folder

  // The keywords that lead through them to the MariaDB server; for SSH a password or a key is still to be given.
  std::string SshKeywords() const;
  std::string ProxyKeywords() const;
};

// From the file that TEST_PEERS names.
const TTestPeers& TestPeers();
