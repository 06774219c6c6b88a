/*
 * Fills memory from getrandom, going round again after a partial read or an interrupting signal;
 * any other failure throws, so a normal return means a full buffer.
 */
#include "Crypto/Random.h"

#include <sys/random.h>
#include <cerrno>

#include "Base/Errors.h"

namespace kelvorn {

void TKvRandom::Random(std::span<uint8_t> buffer) {
  while (!buffer.empty()) {
    const ssize_t got = getrandom(buffer.data(), buffer.size(), 0);
    if (got > 0)
      buffer = buffer.subspan(static_cast<size_t>(got));
    else if (errno != EINTR)
      throw EKvError(seInternalError);
  }
}

TBytes TKvRandom::Random(size_t count) {
  TBytes bytes(count);
  Random(bytes);
  return bytes;
}

}  // namespace kelvorn
