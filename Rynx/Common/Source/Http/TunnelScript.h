// Speaking with the tunnel script, which runs on a web server and keeps a TCP connection, the relay, for us.
//
// Every action is a request of its own: URL?a=<letter>&port=<relay>. Its body begins with "OK:", or with "ER:" and
// the script's words. Tests/Support/tunnel.py is such a script.
#pragma once

#include "Http/HttpRequest.h"

namespace rynx {

enum class TTunnelAction : char {
  Start = 'c',      // opens the relay; the answer may stay away as long as that runs
  Test = 't',       // once it is open: its number, and the seconds for which it waits for us, a line for each
  Write = 'w',      // the request's body goes to the server
  Read = 'r',       // what the server has sent, perhaps nothing
  Wait = 's',       // "OK:" when there is something to read, anything else when not yet
  KeepAlive = 'l',  // we are still here
  Close = 'x',
};

// Where the script is, and which of its relays is ours.
struct TTunnelScript {
  TTunnelScript(std::shared_ptr<TZnIOHandler> ioHandler, const TZnRoute& route);

  // Requests of any other URL than one of http or https, perhaps a misspelt https, would travel in clear.
  bool HasKnownScheme() const;
  std::string UrlOf(TTunnelAction action) const;

  std::string Url;
  std::string StartQuery;  // the server, and the name that the relay has until it has a number
  int32_t PortID = 0;
  TRequestProperties Properties;  // of every request
};

// One action and its answer. Cancelling the token aborts it.
class TScriptCall {
 public:
  TScriptCall(const TTunnelScript& script, TTunnelAction action, int timeout, const TDeadline& deadline = {},
              const kelvorn::TKvCancellationToken* token = nullptr);

  TKvHttpWebRequest& Request() { return request_; }

  // These three send the request where that is still to do, and go on where they stopped after EStillWaiting.
  bool IsAnsweredOk();
  // Throws HttpException with the script's words unless it is.
  void CheckResponse();
  // Of the bytes behind "OK:"; 0 at their end.
  size_t Read(void* to, size_t count);

  bool HasGivenBytes() const { return hasGivenBytes_; }

 private:
  TKvHttpWebRequest request_;
  kelvorn::TKvCancellationToken::TRegistration interruption_;
  std::unique_ptr<TKvHttpWebResponse> response_;
  std::string prefix_;
  bool hasGivenBytes_ = false;
};

struct TRelay {
  int32_t PortID;
  int32_t NotificationTime;  // seconds
};
// The answer to Test. Throws HttpException.
TRelay ReadTestResponse(TScriptCall& test);

}  // namespace rynx
