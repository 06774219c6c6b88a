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
