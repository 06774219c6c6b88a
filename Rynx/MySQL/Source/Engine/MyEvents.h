// What the owner of a connection may want to hear of, and to have a say in.
#pragma once

#include <functional>

#include "Protocol/MySqlTypes.h"

namespace rynx {

using EMyError = EMySqlException;
using TMyErrors = std::vector<EMyError>;

// What was going on when the connection was lost, as the error handler sees it.
enum class TConnLostCause : uint8_t {
  clUnknown,
  clExecute,
  clOpen,
  clRefresh,
  clApply,
  clServiceQuery,
  clTransStart,
  clConnectionApply,
  clConnect
};
using enum TConnLostCause;

// The connection is open again, and the handler wants the caller to repeat what has failed.
struct EFailOver : kelvorn::Exception {
  EFailOver(TConnLostCause cause, const EMyError& error) : ConnLostCause(cause), Error(error) {}

  TConnLostCause ConnLostCause;
  EMyError Error;  // for one who has done a part of it, and throws this instead
};

struct TErrorDecision {
  bool Fail = true;        // false: kelvorn::EAbort is thrown in place of the error
  bool Reconnect = false;  // on from the second attempt; the handler gives up by clearing it
  // EFailOver is thrown after the reconnect. Never when a transaction went with the old session, or when it is not
  // known which database that was in; nor when the repetition would do a part twice, or lack rows that have gone.
  bool Reexecute = false;
  TConnLostCause ConnLostCause = clUnknown;
};

// Handlers are set while the connection is not in use. They run in the thread of the call, and may use the
// connection.
struct TMyEvents {
  // For each failure of the server or of the line, and again after each reconnect that has failed. It may ask for a
  // reconnect only while no other thread uses the connection. After one that cost a transaction, COMMIT fails until a
  // rollback.
  std::function<void(const EMyError& error, int reconnectAttempt, TErrorDecision& decision)> OnError;
  std::function<void()> OnReconnectSuccess;
  std::function<void()> OnReconnectError;  // when the handler has given up
  // When a command has failed or its last result is read to the end, unless another statement has come between.
  std::function<void(const TMyErrors& warnings)> OnWarning;
  // Answers a question of the "dialog" authentication plugin; without it the answer is the password.
  std::function<std::string(const std::string& question)> OnDialogAuthPlugin;
};

}  // namespace rynx
