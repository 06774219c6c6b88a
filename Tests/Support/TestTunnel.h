// The web server with a tunnel script that runs beside a test program (see tunnel.py).
#pragma once

#include <string>

struct TTestTunnel {
  int Port;
  int SecurePort;  // with the certificate of the test server
  std::string User;
  std::string Password;

  // The manners are words with "/" between them: those that tunnel.py knows, and "https".
  std::string Url(const std::string& manners = {}) const;
  // The keywords of a connection string that lead through it, with its login, and with trust in its certificate.
  std::string Keywords(const std::string& manners = {}) const;
};

// Starts on first use, for which it keeps one descriptor, and ends with this process.
const TTestTunnel& TestTunnel();
