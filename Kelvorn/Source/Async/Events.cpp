#include "Async/Events.h"

#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>

namespace kelvorn {
namespace {

// What tells methods apart; zeros for an event that is no method.
using TMethodKey = std::pair<uintptr_t, uintptr_t>;

TMethodKey KeyOf(TEventMethod method) {
  return {reinterpret_cast<uintptr_t>(method.Code), reinterpret_cast<uintptr_t>(method.Data)};
}

void CallAndReport(const std::function<void()>& event) {
  try {
    try {
      event();
    } catch (const EAbort&) {
    } catch (const std::exception& error) {
      ReportException(error);
    }
  } catch (...) {  // the other events still have to run
  }
}

constinit std::atomic<TKvAsyncEventProcessor*> sharedProcessor = nullptr;

bool IsUsable(const TKvAsyncEventProcessor* processor) {
  return processor && !processor->IsInherited();
}

TKvAsyncEventProcessor& StartedProcessor() {
  TKvAsyncEventProcessor* const processor = sharedProcessor;
  if (!IsUsable(processor)) throw Exception("Async event processor must be started");
  return *processor;
}

}  // namespace

struct TKvAsyncEventProcessor::TState {
  using TLock = std::unique_lock<std::mutex>;
  struct TEvent {
    std::function<void()> Call;
    TMethodKey Method;
  };
  using TQueue = std::map<TTicket, TEvent>;

  // All of these are called with the lock held.
  TTicket Add(TEvent event);
  TQueue::node_type Take(TTicket ticket);
  void Remove(TMethodKey method);
  void AwaitEnd(TLock& lock, TTicket ticket);
  void ProcessEvent(TLock& lock);

  std::mutex Lock;
  std::condition_variable Added, Finished;
  TQueue Queue;
  std::map<TMethodKey, TTicket> QueuedMethods;
  TTicket LastTicket = 0;
  TTicket Running = 0;
  TMethodKey RunningMethod;
  bool IsRunningDisposed = false;
  std::atomic<std::thread::id> Thread;
  bool Ended = false;
};

TKvAsyncEventProcessor::TTicket TKvAsyncEventProcessor::TState::Add(TEvent event) {
  Queue[++LastTicket] = std::move(event);
  Added.notify_one();
  return LastTicket;
}

TKvAsyncEventProcessor::TState::TQueue::node_type TKvAsyncEventProcessor::TState::Take(TTicket ticket) {
  auto taken = Queue.extract(ticket);
  if (taken) QueuedMethods.erase(taken.mapped().Method);
  return taken;
}

void TKvAsyncEventProcessor::TState::Remove(TMethodKey method) {
  if (const auto queued = QueuedMethods.find(method); queued != QueuedMethods.end()) Take(queued->second);
}

void TKvAsyncEventProcessor::TState::AwaitEnd(TLock& lock, TTicket ticket) {
  if (ticket != 0 && Thread != std::this_thread::get_id()) Finished.wait(lock, [&] { return Running != ticket; });
}

void TKvAsyncEventProcessor::TState::ProcessEvent(TLock& lock) {
  Running = Queue.begin()->first;
  auto taken = Take(Running);
  RunningMethod = taken.mapped().Method;
  lock.unlock();
  CallAndReport(taken.mapped().Call);
  taken = {};  // what it holds may use the processor as it is destroyed
  lock.lock();
  if (std::exchange(IsRunningDisposed, false)) Remove(RunningMethod);  // it may have queued itself again
  Running = 0;
  RunningMethod = {};
  Finished.notify_all();
}

TKvAsyncEventProcessor::TKvAsyncEventProcessor() : state_(std::make_shared<TState>()) {
  thread_.Start([state = state_] {
    state->Thread = std::this_thread::get_id();
    for (std::unique_lock lock(state->Lock);; state->ProcessEvent(lock)) {
      state->Added.wait(lock, [&] { return state->Ended || !state->Queue.empty(); });
      if (state->Ended) return;
    }
  });
}

TKvAsyncEventProcessor::~TKvAsyncEventProcessor() {
  if (IsInherited()) return;  // the lock may have been taken at the moment of the fork
  TState::TQueue dropped;
  const std::lock_guard guard(state_->Lock);
  state_->Ended = true;
  dropped.swap(state_->Queue);
  state_->QueuedMethods.clear();
  state_->Added.notify_one();
  state_->Finished.notify_all();
}

void TKvAsyncEventProcessor::HandleEventAsync(TEventMethod method) {
  const TMethodKey key = KeyOf(method);
  const std::lock_guard guard(state_->Lock);
  if (!method.Code || state_->QueuedMethods.contains(key)) return;
  state_->QueuedMethods[key] = state_->Add({[method] { method.Code(method.Data); }, key});
}

TKvAsyncEventProcessor::TTicket TKvAsyncEventProcessor::HandleEventAsync(std::function<void()> event) {
  const std::lock_guard guard(state_->Lock);
  return event ? state_->Add({std::move(event), {}}) : 0;
}

void TKvAsyncEventProcessor::DisposeAsyncEvent(TEventMethod method) {
  if (!method.Code) return;
  const TMethodKey key = KeyOf(method);
  std::unique_lock lock(state_->Lock);
  state_->Remove(key);
  if (state_->RunningMethod != key || IsEventThread()) return;
  state_->IsRunningDisposed = true;
  state_->AwaitEnd(lock, state_->Running);
}

void TKvAsyncEventProcessor::DisposeAsyncEvent(TTicket ticket) {
  TState::TQueue::node_type dropped;
  std::unique_lock lock(state_->Lock);
  dropped = state_->Take(ticket);
  state_->AwaitEnd(lock, ticket);
}

void TKvAsyncEventProcessor::SynchronizeMethod(const std::function<void()>& event) {
  if (IsEventThread()) return event();
  const auto state = state_;  // an event may destroy the processor
  std::exception_ptr failure;
  bool hasRun = false;
  const auto call = [&] {
    hasRun = true;
    try {
      event();
    } catch (...) {
      failure = std::current_exception();
    }
  };
  std::unique_lock lock(state->Lock);
  const TTicket ticket = state->Add({call, {}});
  state->Finished.wait(lock,
                       [&] { return state->Running != ticket && (state->Ended || !state->Queue.contains(ticket)); });
  if (failure) std::rethrow_exception(failure);
  if (!hasRun) throw OperationCanceledException("Operation canceled");
}

bool TKvAsyncEventProcessor::IsEventThread() const {
  return state_->Thread == std::this_thread::get_id();
}

TKvAsyncEventProcessor& InitAsyncEventProcessor() {
  TKvAsyncEventProcessor* known = sharedProcessor;
  if (IsUsable(known)) return *known;
  auto made = std::make_unique<TKvAsyncEventProcessor>();
  return sharedProcessor.compare_exchange_strong(known, made.get()) ? *made.release() : *known;
}

void HandleEventAsync(TEventMethod method) {
  StartedProcessor().HandleEventAsync(method);
}

void DisposeAsyncEvent(TEventMethod method) {
  if (TKvAsyncEventProcessor* const processor = sharedProcessor; IsUsable(processor))
    processor->DisposeAsyncEvent(method);
}

TKvAsyncEvent TKvAsyncEvent::Notify(TKvEventCallMode mode, std::function<void()> body) {
  TKvAsyncEvent event;
  if (!body) return event;
  if (mode == ecAsynchronous) {
    event.processor_ = &StartedProcessor();
    event.ticket_ = event.processor_->HandleEventAsync(std::move(body));
  } else if (mode == ecSynchronous) {
    InitAsyncEventProcessor().SynchronizeMethod(body);
  } else {
    body();
  }
  return event;
}

void TKvAsyncEvent::Dispose() const {
  if (IsUsable(processor_)) processor_->DisposeAsyncEvent(ticket_);
}

}  // namespace kelvorn
