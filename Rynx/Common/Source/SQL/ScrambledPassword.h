// Passwords as stored data sources and connection strings show them.
#pragma once

#include <string>
#include <string_view>

namespace rynx {

// A reversible form in printable characters. It keeps a password from being read in passing, and protects it no
// further.
std::string ScramblePassword(std::string_view password);

// Text that ScramblePassword did not make is a password in clear, and comes back as it is.
std::string UnscramblePassword(std::string_view text);

}  // namespace rynx
