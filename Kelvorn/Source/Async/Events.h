// Events that run on another thread than the one that raises them. A library cannot count on its host's main thread
// to run anything for it, so a thread of the processor does.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "Async/Thread.h"
#include "Base/Errors.h"

namespace kelvorn {

enum class TKvEventCallMode {
  ecAsynchronous,  // later, on the processor's thread
  ecSynchronous,   // on the processor's thread, while the caller waits
  ecDirectly,      // at once, on the caller's thread
};
using enum TKvEventCallMode;

// Ends a queued event without being reported.
struct EAbort : Exception {
  using Exception::Exception;
};

// A method of an object. Unlike a std::function it can be recognised: TEventMethod::Of<&TChannel::Deliver>(*this).
struct TEventMethod {
  template <auto Method, class TObject>
  static TEventMethod Of(TObject& object) {
    return {[](void* data) { (static_cast<TObject*>(data)->*Method)(); }, &object};
  }

  void (*Code)(void*) = nullptr;
  void* Data = nullptr;
};

// Runs events one at a time, oldest first. What they throw goes to ReportException. Any thread may call anything,
// events too.
class TKvAsyncEventProcessor {
 public:
  using TTicket = uint64_t;  // stands for one queued event

  TKvAsyncEventProcessor();
  // Drops the queued events, and waits for the one that runs.
  ~TKvAsyncEventProcessor();

  // Ignores an empty method, and one that is in the queue already.
  void HandleEventAsync(TEventMethod method);
  TTicket HandleEventAsync(std::function<void()> event);
  // Afterwards the event neither runs nor will: this waits for a call under way, unless that is the caller.
  void DisposeAsyncEvent(TEventMethod method);
  void DisposeAsyncEvent(TTicket ticket);

  // Waits for the event's turn and its end, and throws what it throws. Within an event it runs at once.
  void SynchronizeMethod(const std::function<void()>& event);
  bool IsEventThread() const;

  // A forked child has none of the parent's threads, and so no use for this processor.
  bool IsInherited() const { return process_.IsInherited(); }

 private:
  struct TState;

  std::shared_ptr<TState> state_;  // the thread holds it too
  TProcessMark process_;
  TKvThread thread_;
};

// The processor of the process, which lives as long as that. Queuing throws until it has been started.
TKvAsyncEventProcessor& InitAsyncEventProcessor();
void HandleEventAsync(TEventMethod method);
void DisposeAsyncEvent(TEventMethod method);

// One occurrence of an event. Whoever may have to call it off keeps this value.
class TKvAsyncEvent {
 public:
  // The body is destroyed when it has run. What it throws reaches the caller, unless it runs asynchronously.
  static TKvAsyncEvent Notify(TKvEventCallMode mode, std::function<void()> body);

  // As DisposeAsyncEvent.
  void Dispose() const;

 private:
  TKvAsyncEventProcessor* processor_ = nullptr;
  TKvAsyncEventProcessor::TTicket ticket_ = 0;
};

}  // namespace kelvorn
