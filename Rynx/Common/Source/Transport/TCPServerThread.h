// A thread that listens, and hands each connection to a handler.
#pragma once

#include <condition_variable>

#include "Async/Thread.h"
#include "Transport/VioTcp.h"

namespace rynx {

class TKvTCPServerThread;

// Any may be empty. BeforeBind runs in the constructor, the others on the thread; none may destroy the sender.
struct TKvTCPServerThreadEvents {
  std::function<void(TKvTCPServerThread&sender)> BeforeBind{}, BeforeExecute{}, AfterExecute{};
  std::function<void(TKvTCPServerThread& sender, std::unique_ptr<TZnVioTcp> vio)> AfterAccept{};
  // Asked before each wait for a client: true ends the listening.
  std::function<bool(TKvTCPServerThread& sender)> OnCheckIfStopListen{};
  // What accepting, or AfterAccept, has thrown. The listening goes on.
  std::function<void(TKvTCPServerThread& sender, const std::exception& error)> OnError{};
};

class TKvTCPServerThread {
 public:
  struct TOptions {
    std::string ListenAddress{};  // empty: all of this machine's
    int32_t Port = 0;
    TIPVersion IPVersion = ivIPv4;
    int Timeout = 0;  // the listening socket's for receiving, in seconds
    bool TCPKeepAlive = false;
    int ListenBacklog = SOMAXCONN;
    int MaxAcceptedConnections = 0;  // 0 or less: no limit
  };

  // Listens at once, or throws SocketException, but accepts nobody before StartListen.
  TKvTCPServerThread(TKvTCPServerThreadEvents events, const TOptions& options);
  // Ends the thread whatever it waits for.
  ~TKvTCPServerThread();

  void StartListen();
  // The socket has been closed, and AfterExecute has run.
  bool Finished() const { return finished_; }

  // It is the thread's from StartListen until Finished.
  TZnVioTcp& ListenSocket() { return listenSocket_; }
  int MaxAcceptedConnections() const { return maxAcceptedConnections_; }
  const TKvTCPServerThreadEvents& Events() const { return events_; }

 private:
  void Execute();
  void Serve();
  bool ShouldGoOn();
  void AcceptOne();
  void Set(std::atomic<bool>& flag);

  const TKvTCPServerThreadEvents events_;
  const int maxAcceptedConnections_;
  int64_t acceptedCount_ = 0;
  TZnVioTcp listenSocket_;
  std::mutex lock_;
  std::condition_variable changed_;
  std::atomic<bool> started_ = false;
  std::atomic<bool> terminated_ = false;
  std::atomic<bool> finished_ = false;
  kelvorn::TKvThread thread_;
};

}  // namespace rynx
