// All that the TLS and SSH clients know of the way to their peer.
#pragma once

#include <algorithm>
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

// Joins the parts in the buffer, and calls `write` for each filling, the last one partial. Stops at the first false.
inline bool WriteGathered(std::span<const TByteView> parts, std::span<uint8_t> buffer, const auto& write) {
  size_t filled = 0;
  for (TByteView part : parts) {
    while (!part.empty()) {
      const size_t taken = std::min(part.size(), buffer.size() - filled);
      std::copy_n(part.data(), taken, buffer.data() + filled);
      part = part.subspan(taken);
      filled = (filled + taken) % buffer.size();
      if (filled == 0 && !write(buffer)) return false;
    }
  }
  return filled == 0 || write(buffer.first(filled));
}

}  // namespace kelvorn
