// Both ends of a TCP connection on loopback, for tests that play either side.
#pragma once

#include "Support/MessageOf.h"
#include "Transport/VioTcp.h"

struct TTcpPair {
  TTcpPair() {
    rynx::TZnVioTcp listener;
    listener.SetBindAddress("127.0.0.1");
    listener.Bind();
    listener.Listen(1);
    Client = std::make_unique<rynx::TZnVioTcp>("127.0.0.1", listener.GetLocalPort());
    Client->Connect();
    Server = listener.CreateNew(listener.Accept());
  }

  std::unique_ptr<rynx::TZnVioTcp> Client, Server;
};

// So many bytes, or those that come before the stream ends or fails.
inline std::string Take(rynx::TZnVio& vio, size_t count) {
  std::string text(count, '\0');
  text.resize(vio.Read(text.data(), count));
  return text;
}

inline bool Put(rynx::TZnVio& vio, std::string_view text) {
  return vio.Write(kelvorn::AsBytes(text)) == text.size();
}
