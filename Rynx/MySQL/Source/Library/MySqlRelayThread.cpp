#include "Library/MySqlRelayThread.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstdlib>
#include <future>

#include "Async/Thread.h"
#include "Library/MySqlRelay.h"
#include "Transport/VioSocket.h"

namespace rynx {
namespace {

// A socket that is connected already.
class TOpenSocket final : public TZnVioSocket {
 public:
  TOpenSocket() { SetReceiveTimeout(0); }
  ~TOpenSocket() override { Close(); }

  void Connect() override { RequireSocket(); }
  // Throws for the -1 of a call that has failed.
  void Take(int socket) {
    if (socket < 0) throw EMySqlException(2001, {}, {errno});
    ReplaceSocket(socket);
  }
};

// Shared by the thread and the link; whichever lets go last destroys it.
class TRelayThread : public std::enable_shared_from_this<TRelayThread> {
 public:
  // Returns the session's end of the link.
  std::unique_ptr<TZnVio> Start(const TMySqlLibrary& library, const TMySqlOptions& options);
  // Whether the connection is closed now.
  bool End();

 private:
  TOpenSocket& Link() { return static_cast<TOpenSocket&>(net_.Vio()); }
  void Run(const TMySqlLibrary& library, const TMySqlOptions& options);
  void LogIn(TLibraryConnection& connection, const TMySqlOptions& options);
  void AwaitCommand(TLibraryConnection& connection);
  void Report(const std::exception& error);

  TMySqlNet net_{std::make_unique<TOpenSocket>()};
  // The library's socket under a number of our own, which no failure in the library closes.
  TOpenSocket server_;
  bool isLoggedIn_ = false;
  std::promise<void> end_;
  const std::future<void> ended_ = end_.get_future();
  kelvorn::TProcessMark process_;
  kelvorn::TKvThread thread_;
};

std::unique_ptr<TZnVio> TRelayThread::Start(const TMySqlLibrary& library, const TMySqlOptions& options) {
  auto link = std::make_unique<TOpenSocket>();
  int ends[2] = {-1, -1};
  socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends);
  link->Take(ends[0]);
  Link().Take(ends[1]);
  net_.AllowLargePackets();
  thread_.Start([self = shared_from_this(), &library, options] {
    try {
      self->Run(library, options);
    } catch (const std::exception& error) {
      self->Report(error);
    }
    self->Link().Abort();
    self->end_.set_value();
  });
  return link;
}

void TRelayThread::Run(const TMySqlLibrary& library, const TMySqlOptions& options) {
  TLibraryConnection connection(library);
  TMySqlRelay relay(connection, net_);
  try {
    LogIn(connection, options);
    do AwaitCommand(connection);
    while (relay.ServeCommand());
  } catch (const std::exception&) {
    server_.Abort();
    throw;
  }
}

void TRelayThread::LogIn(TLibraryConnection& connection, const TMySqlOptions& options) {
  const TMySqlLibrary& library = connection.Library;
  connection.Connect(options);
  if (!library.IsEmbedded()) {
    const int socket = library.mysql_get_socket(connection.Handle);
    fcntl(socket, F_SETFD, FD_CLOEXEC);
    server_.Take(fcntl(socket, F_DUPFD_CLOEXEC, 0));
  }
  std::string facts(1, kOk);
  AppendInt<uint32_t>(facts, connection.ThreadId());
  AppendInt<uint16_t>(facts, connection.Status());
  facts.append(library.mysql_get_server_info(connection.Handle)).append(1, '\0').append(connection.HostInfo());
  net_.Send(facts);
  isLoggedIn_ = true;
}

// What a server says unasked is most likely its goodbye, which the session should see as the end of its link.
void TRelayThread::AwaitCommand(TLibraryConnection& connection) {
  while (Link().Buffered() == 0) {
    pollfd sockets[] = {{Link().GetSocket(), POLLIN, 0}, {server_.GetSocket(), POLLIN, 0}};
    if (poll(sockets, std::size(sockets), -1) < 0 || sockets[0].revents) return;
    try {
      connection.Ping();
    } catch (const EMySqlException&) {
      throw EMySqlException(2006);
    }
  }
}

// A loss is told by the end of the link: the session would take an error packet for a sign of life.
void TRelayThread::Report(const std::exception& error) try {
  const auto* const numbered = dynamic_cast<const EMySqlException*>(&error);
  const bool isLoss = numbered && (numbered->ErrorCode() == 2006 || numbered->ErrorCode() == 2013);
  if (!isLoggedIn_ || !isLoss) SendError(net_, error);
} catch (const std::exception&) {
  // Nobody listens any more.
}

// The thread is given the time to close its connection, for the process may be about to end. It is left behind where
// the embedded server is in the middle of a statement.
bool TRelayThread::End() {
  if (process_.IsInherited()) return false;
  const kelvorn::TUncancellable uncancellable;
  // This ends any wait for input, and still lets the goodbye pass.
  for (const int socket : {Link().GetSocket(), server_.GetSocket()}) shutdown(socket, SHUT_RD);
  if (ended_.wait_for(std::chrono::seconds(1)) == std::future_status::ready) return true;
  Link().Abort();
  server_.Abort();
  return false;
}

// Has the embedded server ended when the process exits, behind this and all its other connections. Left to itself, it
// could not open its data folder again.
void EndServerAtExit(const TMySqlLibrary& library, const std::shared_ptr<TRelayThread>& thread) {
  static std::mutex lock;
  static auto& threads = *new std::vector<std::weak_ptr<TRelayThread>>;
  static const TMySqlLibrary& server = library;
  [[maybe_unused]] static const int isRegistered = std::atexit([] {
    const std::lock_guard guard(lock);
    const auto isClosed = [](const std::weak_ptr<TRelayThread>& each) {
      const auto open = each.lock();
      return !open || open->End();
    };
    if (std::ranges::all_of(threads, isClosed)) server.End();
  });
  const std::lock_guard guard(lock);
  std::erase_if(threads, [](const auto& each) { return each.expired(); });
  threads.push_back(thread);
}

}  // namespace

TLogin LogInThrough(const TMySqlLibrary& library, const TMySqlOptions& options) {
  const auto thread = std::make_shared<TRelayThread>();
  if (library.IsEmbedded()) EndServerAtExit(library, thread);
  TLogin login(thread->Start(library, options));
  TZnVio& link = login.Net.Vio();
  link.SetReceiveTimeout(options.ConnectTimeout);
  TPacketBuffer packet;
  login.Net.ReceiveAnswer(packet);
  link.SetOnClose([thread](TZnVio&) { thread->End(); });

  TPacketReader facts(packet.View().substr(1));
  login.ThreadId = facts.Read<uint32_t>();
  login.Status = facts.Read<uint16_t>();
  login.ServerVersion = facts.ReadString();
  login.HostInfo = facts.ReadString();
  login.Capabilities = capProtocol41;
  login.HasBinaryRows = false;
  return login;
}

}  // namespace rynx
