// The library that this code lies in: the driver, not the program that loaded it.
#pragma once

#include <string>

namespace kelvorn {

// As it was loaded; the name without the folder, and the folder with its trailing slash.
std::string GetOwnModuleName();
std::string GetOwnModuleFolder();

}  // namespace kelvorn
