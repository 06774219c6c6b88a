// A line to the test server on which one exchange fails.
#pragma once

#include <atomic>

#include "Support/ScriptedServer.h"

enum TLineFault {
  lfDeadlock,            // ends the transaction
  lfLockTimeout,         // ends the statement
  lfKill,                // likewise, but a COMMIT takes its transaction along
  lfKillOfAVictim,       // of a deadlock, which has ended the transaction without a word
  lfDeadlockBehindRows,  // where the answer has some
  lfCutBeforeWork,       // of the server
  lfCutBehindWork,
  lfNone
};

class TFaultyLine {
 public:
  int Port() const { return proxy_.Port(); }
  // Counts exchanges from now on, beginning with 1.
  void FailAt(int exchange, TLineFault fault) {
    fault_ = fault;
    left_ = exchange;
  }
  bool HasFailed() const { return left_ <= 0; }
  bool IsCut() const { return HasFailed() && fault_ >= lfCutBeforeWork; }

 private:
  void Serve(TScriptedClient& client);
  // False at the end of the line.
  bool Pass(const std::string& command, TScriptedClient& client, TScriptedClient& server);

  std::atomic<TLineFault> fault_ = lfNone;
  std::atomic<int> left_ = 1 << 30;
  const TScriptedServer::TScript serve_ = [this](TScriptedClient& client) { Serve(client); };
  TScriptedServer proxy_{{serve_, serve_}};  // the second one for a KILL QUERY
};
