/*
 * Makes one shared converter manager on first use and never destroys it.
 */
#include "ODBC_Converters.h"

namespace odbc {

const rynx::TConverterManager& Converters() {
  static const rynx::TConverterManager& converters = *new rynx::TConverterManager;
  return converters;
}

}  // namespace odbc
