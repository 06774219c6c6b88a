// Digest authentication (RFC 7616).
#pragma once

#include <optional>

#include "Http/WebTypes.h"

namespace rynx {

// The value of the Authorization field that answers this value of WWW-Authenticate. Nothing for another scheme, an
// unknown algorithm, or a challenge whose first quality of protection is not "auth".
std::optional<std::string> DigestAuthenticate(std::string_view challenge, const TKvNetworkCredential& credentials,
                                              TKvRequestMethod method, std::string_view target);

}  // namespace rynx
