#include "Transport/Vio.h"

namespace rynx {

// Packet headers and short rows must not cost a system call each, so little wants read ahead; large ones go straight
// into the caller's memory.
size_t TZnVio::ReadBeyondBuffer(uint8_t* to, size_t count) {
  constexpr size_t kDirectRead = 2048;
  size_t done = 0;
  for (;;) {
    const size_t buffered = std::min<size_t>(end_ - next_, count - done);
    std::copy_n(next_, buffered, to + done);
    next_ += buffered;
    done += buffered;
    if (done == count) return done;

    size_t came;
    if (count - done >= kDirectRead) {
      came = ReadNoWait(to + done, count - done);
      done += came;
    } else {
      came = ReadNoWait(buffer_, sizeof buffer_);
      next_ = buffer_;
      end_ = buffer_ + came;
    }
    if (came == 0) return done;
  }
}

}  // namespace rynx
