// The openssl program as the independent peer of the tests.
#pragma once

#include <gtest/gtest.h>
#include <stdio.h>

#include <string>

#include "Base/Bytes.h"

// What "openssl ARGUMENTS" prints, with the input on its standard input.
inline kelvorn::TBytes OpenSSL(const std::string& arguments, kelvorn::TByteView input = {}) {
  FILE* file = tmpfile();
  if (!input.empty()) fwrite(input.data(), 1, input.size(), file);
  fflush(file);
  FILE* pipe = popen(("openssl " + arguments + " 2>/dev/null </dev/fd/" + std::to_string(fileno(file))).c_str(), "r");
  kelvorn::TBytes output;
  for (int byte; (byte = fgetc(pipe)) != EOF;) output.push_back(byte);
  EXPECT_EQ(pclose(pipe), 0) << "openssl " << arguments;
  fclose(file);
  return output;
}

// A certificate signed by itself, in DER. The options are those of "openssl req -x509".
inline kelvorn::TBytes NewCertificate(const std::string& options, kelvorn::TByteView input = {}) {
  return OpenSSL(
      "req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -keyout /dev/null -outform DER " + options,
      input);
}
