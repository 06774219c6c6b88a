// The register of converters that all statements share.
#pragma once

#include "Convert/ConverterManager.h"

namespace odbc {

// The pairs with a type that ODBC adds. Raises an error if the manager has one of them already.
void AddSQLODBCConvertersTo(rynx::TConverterManager& manager);

// The built-in pairs and these. Made on first use.
const rynx::TConverterManager& Converters();

}  // namespace odbc
