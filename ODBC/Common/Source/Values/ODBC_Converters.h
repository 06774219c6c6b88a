// The register of converters that all statements share.
#pragma once

#include "Convert/ConverterManager.h"

namespace odbc {

// Made on first use.
const rynx::TConverterManager& Converters();

}  // namespace odbc
