// What the host program may do to a library that lives in its process: fork, and cancel threads.
#pragma once

namespace kelvorn {

// Remembers the process in which its holder was made. A forked child has the holder, but none of its threads, and
// shares its connections with the parent.
class TProcessMark {
 public:
  TProcessMark();

  // Costs no system call.
  bool IsInherited() const;

 private:
  unsigned forks_;
};

// Puts off pthread_cancel while it lives. A cancellation that strikes in a destructor ends the whole process, and
// even close() is a place where it can.
class TUncancellable {
 public:
  TUncancellable();
  TUncancellable(const TUncancellable&) = delete;
  ~TUncancellable();

 private:
  int state_;
};

}  // namespace kelvorn
