// Readable names of object identifiers.
#pragma once

#include <string_view>

namespace kelvorn {

// "CN" for "2.5.4.3"; empty for one without a name here.
std::string_view OidToFriendlyName(std::string_view oid);

// The other way round, in any letter case. A name that several have stands for the first.
std::string_view FriendlyNameToOid(std::string_view name);

}  // namespace kelvorn
