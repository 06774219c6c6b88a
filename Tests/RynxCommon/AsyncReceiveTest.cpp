/*
 * Drives a pair of connected TCP transports and checks how one of them hands over incoming data in
 * the background. The fixture's callback collects each piece and at once asks for the next, while
 * OnClose fulfils a promise that the tests wait on before they judge the outcome. Other tests let
 * an event handler take the bytes, and try closing, stopping, destroying and forking meanwhile.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <future>
#include <thread>

#include "Support/Child.h"
#include "Support/TcpPair.h"
#include "Transport/IOHandler.h"

using namespace rynx;
using namespace std::chrono_literals;

namespace {

struct AsyncReceive : testing::Test {
  AsyncReceive() {
    Vio.SetOnClose([this](TZnVio&) { Closed.set_value(); });
  }

  // Gathers all that comes.
  void Begin() {
    Vio.BeginReceive(Buffer, [this] {
      Failure = MessageOf([&] { Received.append(reinterpret_cast<char*>(Buffer), Vio.EndReceive()); });
      Begin();
    });
  }

  uint8_t Buffer[1000];
  std::string Received, Failure;
  std::promise<void> Closed;
  // Declared after the buffer, the texts and the promise, so it is destroyed before them; its
  // callbacks write to all of these.
  TTcpPair Pair;
  TZnVioTcp &Vio = *Pair.Client, &Peer = *Pair.Server;
};

}  // namespace

TEST_F(AsyncReceive, GoesOnWhileTheOwnerWritesAndClosesAtTheEnd) {
  std::string sent;
  for (int i = 0; sent.size() < 1'000'000; ++i) sent += std::to_string(i);
  Put(Peer, "<read ahead");
  EXPECT_EQ(Take(Vio, 1), "<");
  std::jthread echo([&] {
    // The echo comes back while the main thread is still inside its Put, so Vio has to receive
    // meanwhile; otherwise full socket buffers would block both sides.
    for (size_t left = sent.size(); left > 0; left -= std::min<size_t>(left, 5000))
      Put(Peer, Take(Peer, std::min<size_t>(left, 5000)));
    Peer.Close();
  });
  Begin();
  EXPECT_TRUE(Put(Vio, sent));
  Closed.get_future().wait();
  EXPECT_TRUE(Received == "read ahead" + sent);
  EXPECT_EQ(Failure, "");
  EXPECT_FALSE(Vio.Connected());
}

TEST_F(AsyncReceive, ThrowsAFailedRead) {
  Put(Vio, "unread, so that closing resets the connection");
  // Only bytes that have arrived and stay unread turn the close into a reset.
  Peer.WaitForData(-1);
  Peer.Close();
  Begin();
  Closed.get_future().wait();
  EXPECT_TRUE(Failure.starts_with("Error on data reading from the connection")) << Failure;
}

TEST_F(AsyncReceive, RefusesCallsOutOfTurn) {
  EXPECT_EQ(MessageOf([&] { Vio.EndReceive(); }), "Input/Output error");
  Begin();
  EXPECT_EQ(MessageOf([&] { Begin(); }), "Input/Output error");
  Vio.Close();  // wakes the thread; a second OnClose would throw
  Closed.get_future().wait();

  struct THandler : TZnIOHandler {
    std::unique_ptr<TZnVio> CreateHandle(const TZnRoute& route) override { return CreateLink(route); }
  } handler;
  EXPECT_EQ(MessageOf([&] { TZnVioHandler(handler, {}).BeginReceive(Buffer, [] {}); }), "Input/Output error");
}

TEST_F(AsyncReceive, NonBlockingCanBeSwitchedOffAndStopped) {
  std::atomic<int> calls = 0;
  Vio.SetOnAsyncReceive([&](TZnVio& sender) {
    Received += Take(sender, 1);
    ++calls;
    calls.notify_one();
  });
  Vio.SetNonBlocking(true);
  Put(Peer, "ab");
  // One wait could return after the first byte, so it repeats until both are counted.
  for (int seen = 0; seen < 2; seen = calls) calls.wait(seen);
  Vio.SetNonBlocking(false);
  Put(Peer, "c");
  EXPECT_EQ(Take(Vio, 1), "c");

  Vio.SetNonBlocking(true);
  Put(Peer, "d");
  calls.wait(2);
  Vio.StopAsync();
  Put(Peer, "e");
  Closed.get_future().wait();
  EXPECT_EQ(Received, "abd");
}

TEST_F(AsyncReceive, ACallbackMayCloseOrDestroyTheTransport) {
  const auto destroyed = std::make_shared<std::promise<void>>();
  // Holds the handler back until SetNonBlocking has returned, since the handler destroys the very
  // object that call runs on.
  std::promise<void> go;
  Vio.SetOnAsyncReceive([](TZnVio& sender) { sender.Close(); });
  Peer.SetOnAsyncReceive([this, destroyed, go = go.get_future().share()](TZnVio&) {
    go.wait();
    Pair.Server.reset();
    destroyed->set_value();
  });
  Vio.SetNonBlocking(true);
  Put(Peer, "x");
  Peer.SetNonBlocking(true);
  go.set_value();
  Closed.get_future().wait();
  destroyed->get_future().wait();
  EXPECT_FALSE(Vio.Connected());
}

TEST_F(AsyncReceive, AForkedChildLeavesTheConnectionAlone) {
  Begin();
  // The child closes its own copy of the socket; a shutdown there would end the connection for the
  // parent, too.
  EXPECT_TRUE(SucceedsInChild([&] { Vio.Close(); }));
  Put(Peer, "still there");
  Peer.Close();
  Closed.get_future().wait();
  EXPECT_EQ(Received, "still there");
}
