// Threads of a library that lives in someone else's process.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <thread>

#include "Base/Process.h"

namespace kelvorn {

// Takes none of the host program's signals, and can be dropped anywhere: also by its own body, or in a forked child.
class TKvThread {
 public:
  TKvThread() = default;
  TKvThread(const TKvThread&) = delete;
  TKvThread& operator=(const TKvThread&) = delete;
  ~TKvThread() { Join(); }

  // Joins the body before. What the new one throws goes to ReportException.
  void Start(std::function<void()> body);
  bool Started() const { return thread_ != nullptr; }

  // Waits for the body's end. The body itself and a forked child only let go of the thread, so what a body uses after
  // it has called out to others must be its own.
  void Join();

 private:
  std::unique_ptr<std::thread> thread_;
  TProcessMark process_;
};

// Where an exception goes that no caller can catch: to the process's handler, and without one to the standard error
// stream. SetExceptionHandler returns the handler before.
using TExceptionHandler = void (*)(const std::exception&);
TExceptionHandler SetExceptionHandler(TExceptionHandler handler);
void ReportException(const std::exception& error);

}  // namespace kelvorn
