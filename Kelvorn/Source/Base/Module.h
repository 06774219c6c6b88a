// The library that this code lies in: the driver, not the program that loaded it.
#pragma once

#include <string>

namespace kelvorn {

std::string GetOwnModuleName();    // the file name alone
std::string GetOwnModuleFolder();  // as it was given to the loader, with the trailing slash

}  // namespace kelvorn
