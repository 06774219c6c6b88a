#include "Base/Process.h"

#include <pthread.h>

#include <new>

namespace kelvorn {
namespace {

// How many forks lie between this process and the first mark. Only a child writes it, while it has one thread.
unsigned forks = 0;

bool CountForks() {
  if (pthread_atfork(nullptr, nullptr, [] { ++forks; }) != 0) throw std::bad_alloc();
  return true;
}

}  // namespace

TProcessMark::TProcessMark() : forks_(forks) {
  [[maybe_unused]] static const bool isCounting = CountForks();
}

bool TProcessMark::IsInherited() const {
  return forks_ != forks;
}

TUncancellable::TUncancellable() {
  pthread_setcancelstate(PTHREAD_CANCEL_DISABLE, &state_);
}

TUncancellable::~TUncancellable() {
  pthread_setcancelstate(state_, nullptr);
}

}  // namespace kelvorn
