// Which back end a connection runs on.
#pragma once

#include "Engine/MyConnectionString.h"
#include "Protocol/MySqlApi.h"

namespace rynx {

// A new one, not connected. No library is loaded until it is needed.
std::unique_ptr<TMySQLAPI> SelectMySQLAPI(const TMySQLSettings& settings);

// One argument of the embedded server on each line. Paths get forward slashes, and a "--basedir" that begins with a
// dot is taken to lie in the base folder, if there is one.
void SetEmbParams(TMySQLSettings& settings, std::string_view lines, std::string_view baseFolder = {});

}  // namespace rynx
