// Messages of four levels, for whoever wants to hear them. Without a handler nothing is written anywhere.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <string_view>

namespace kelvorn {

using TKvLogMessageEvent = std::function<void(std::string_view message)>;
using TKvLogErrorEvent = std::function<void(std::string_view message, const std::exception* error)>;

// Any thread may call anything. The handlers run one at a time, on the thread that logs, and may use the logger; what
// they throw reaches that thread.
class TKvLogger {
 public:
  // The one of the process.
  static TKvLogger& Shared() {
    static TKvLogger& logger = *new TKvLogger;
    return logger;
  }

  void LogDebug(std::string_view message) { Log(onLogDebug_, message); }
  void LogInformation(std::string_view message) { Log(onLogInformation_, message); }
  void LogWarning(std::string_view message) { Log(onLogWarning_, message); }
  void LogError(std::string_view message, const std::exception* error = nullptr) { Log(onLogError_, message, error); }

  void SetOnLogDebug(TKvLogMessageEvent handler) { Set(onLogDebug_, handler); }
  void SetOnLogInformation(TKvLogMessageEvent handler) { Set(onLogInformation_, handler); }
  void SetOnLogWarning(TKvLogMessageEvent handler) { Set(onLogWarning_, handler); }
  void SetOnLogError(TKvLogErrorEvent handler) { Set(onLogError_, handler); }

 private:
  template <class TEvent>
  using THeld = std::shared_ptr<TEvent>;  // a call keeps its handler alive

  template <class TEvent>
  void Log(const THeld<TEvent>& held, auto... arguments) {
    const std::lock_guard guard(lock_);
    if (const auto handler = held) (*handler)(arguments...);
  }
  template <class TEvent>
  void Set(THeld<TEvent>& held, TEvent& handler) {
    const std::lock_guard guard(lock_);
    held = handler ? std::make_shared<TEvent>(std::move(handler)) : nullptr;
  }

  std::recursive_mutex lock_;
  THeld<TKvLogMessageEvent> onLogDebug_, onLogInformation_, onLogWarning_;
  THeld<TKvLogErrorEvent> onLogError_;
};

}  // namespace kelvorn
