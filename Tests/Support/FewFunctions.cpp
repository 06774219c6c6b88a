// A client library that can do nothing but name the version which TEST_CLIENT_VERSION gives it.
#include <cstdlib>

extern "C" [[gnu::visibility("default")]] const char* mysql_get_client_info() {
  return std::getenv("TEST_CLIENT_VERSION");
}
