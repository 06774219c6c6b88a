// The setup library: what the ODBC administrator calls to create, change and remove data sources, and what the driver
// loads to ask for missing connection details.
#include <cstdint>

// No dialog yet: data sources are edited as text, and the driver connects with the details it has.
extern "C" __attribute__((visibility("default"))) int ConfigDSNW(void*, uint16_t, const char16_t*, const char16_t*) {
  return 0;
}
