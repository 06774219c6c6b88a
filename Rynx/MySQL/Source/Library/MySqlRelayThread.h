// A library blocks, cannot be given a time-out for one command, and in part needs to know the threads that call it.
// So each of its connections has a thread of its own, which the session talks to over a pair of sockets as it would
// to a server. Time-outs, cancels, spooling and the rule for local files are then the session's, for every back end
// alike.
#pragma once

#include "Library/MySqlLibrary.h"
#include "Protocol/MySqlLogin.h"

namespace rynx {

// The connect time-out is for all of it. The thread ends when the link is closed.
TLogin LogInThrough(const TMySqlLibrary& library, const TMySqlOptions& options);

}  // namespace rynx
