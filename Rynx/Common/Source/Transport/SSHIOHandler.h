// From the SSH options of a connection to a transport that leads through the SSH server.
#pragma once

#include "Transport/IOHandler.h"

namespace rynx {

// Its handles are TZnVioSsh. The login is by the client key where there is one, else by the password, which is also
// the answer to a server that prompts for it.
//
// A server is believed if it has a key from the file that the options name; without one, if it has the key that is
// stored for its host name, and at the first meeting it gets its key stored. Without a Path, where the current folder
// cannot be written to, the key is kept as long as the handle, with the options' warning. The client key is never
// stored.
class TODBCSSHIOHandler : public TZnIOHandler {
 public:
  using TZnIOHandler::TZnIOHandler;

  std::string_view HandlerType() const override { return "ssh"; }
  // Reads the key files: throws EFileError or EKvError.
  std::unique_ptr<TZnVio> CreateHandle(const TZnRoute& route) override;
};

}  // namespace rynx
