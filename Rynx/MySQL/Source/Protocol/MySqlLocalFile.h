// LOAD DATA LOCAL and LOAD XML LOCAL: the server asks for a file of this machine.
#pragma once

#include <string>
#include <string_view>

#include "Protocol/MySqlNet.h"

namespace rynx {

// A server may ask for any file at any time. It gets only those that the statements we sent it name themselves, each
// once: the text is cut off up to the name.
bool TakeLocalFile(std::string_view& sql, bool backslashEscapes, std::string_view file);

// Sends the file's content, without the packet that ends it. Returns what went wrong with the file, if anything did.
std::string SendFile(TMySqlNet& net, const std::string& file);

}  // namespace rynx
