// All that the TLS and SSH clients know of the way to their peer.
#pragma once

#include <functional>
#include <optional>

#include "Base/Bytes.h"

namespace kelvorn {

// None of these throws. How long they wait, and why they failed, is known to whoever made the link.
struct TKvLink {
  // Waits for at least one byte and gives at most `count`. 0: the stream has ended or failed. Nothing: the time-out
  // has passed, and the next call goes on.
  std::function<std::optional<size_t>(void* to, size_t count)> Receive;
  // Sends all of it; after false the link is of no use.
  std::function<bool(TByteView bytes)> Send;
  // Whether Receive would find bytes, or the end, within that many milliseconds; -1 waits without limit.
  std::function<bool(int milliseconds)> WaitForData;
};

}  // namespace kelvorn
