/*
 * Exercises a byte queue between a writing and a reading thread: indexes count from the first
 * unread byte, waiting ends on enough data, closing or a timeout, and a handler is told of new
 * data.
 */
#include "Async/ReceiveBuffer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <sstream>
#include <thread>

#include "ErrorOf.h"
#include "Support/Waiting.h"

using namespace kelvorn;
using namespace std::chrono_literals;

TEST(ReceiveBuffer, CountsFromWhatIsUnread) {
  TReceiveBuffer buffer;
  buffer.Write(AsBytes("!ab" + std::string(70000, '.')));
  buffer.Write(AsBytes("a"));
  // Reading into null discards the "!". That leaves 70003 bytes, with 70002 as the last valid
  // index.
  EXPECT_EQ(buffer.Read(nullptr, 1), 1u);
  EXPECT_EQ(buffer.GetByte(1), 'b');
  EXPECT_EQ(ErrorOf([&] { buffer.GetByte(70003); }), seNotEnoughData);
  EXPECT_EQ(buffer.SearchFromIndex('a', 0), 0u);
  // The result counts from the first unread byte, not from where the search began.
  EXPECT_EQ(buffer.SearchFromIndex('a', 1), 70002u);
  EXPECT_FALSE(buffer.SearchFromIndex('!', 0) || buffer.SearchFromIndex('a', 80000));

  std::ostringstream broken, stream;
  broken.setstate(std::ios::badbit);
  // A failed stream must not cost any data: the next read still gets all 70003 bytes.
  EXPECT_THROW(buffer.Read(broken), Exception);
  EXPECT_EQ(buffer.Read(stream), 70003u);
  EXPECT_TRUE(stream.str() == "ab" + std::string(70000, '.') + "a");
  EXPECT_EQ(buffer.DataLength(), 0u);
}

TEST(ReceiveBuffer, CarriesBytesBetweenThreadsUntilClosed) {
  TReceiveBuffer buffer;
  std::string sent, received;
  for (int i = 0; i < 20000; ++i) sent += std::to_string(i);
  const std::jthread writer([&] {
    for (size_t at = 0; at < sent.size(); at += 37) buffer.Write(AsBytes(std::string_view(sent).substr(at, 37)));
    buffer.CloseBuffer();
  });
  char piece[100];
  while (buffer.WaitForData(sizeof piece, kNoTimeout)) received.append(piece, buffer.Read(piece, sizeof piece));
  // Once closed, WaitForData returns false for fewer than 100 bytes. The text has 88890, so the
  // last 90 are fetched here.
  received.append(piece, buffer.Read(piece, sizeof piece));
  EXPECT_TRUE(received == sent);
  buffer.Write(AsBytes("late"));
  EXPECT_TRUE(buffer.WaitForData(4, 0ms));
}

TEST(ReceiveBuffer, WakesItsReader) {
  TReceiveBuffer buffer;
  auto reader = StartWaiting([&] { return buffer.WaitForData(1, 2min); });
  buffer.Write(AsBytes("a"));
  EXPECT_TRUE(IsWoken(reader) && reader.get());
  // The unread "a" is one byte of the two awaited, so only closing ends this wait, with false.
  reader = StartWaiting([&] { return buffer.WaitForData(2, 2min); });
  buffer.CloseBuffer();
  EXPECT_TRUE(IsWoken(reader) && !reader.get());
}

TEST(ReceiveBuffer, TimesOutWhileTooLittleTricklesIn) {
  TReceiveBuffer buffer;
  EXPECT_FALSE(buffer.WaitForData(1, 0ms));
  const std::jthread writer([&](std::stop_token stop) {
    for (; !stop.stop_requested(); std::this_thread::yield()) buffer.Write(AsBytes("x"));
  });
  // Each write may wake the waiter, yet the 20 ms must run on in total instead of starting afresh.
  // The writer stops when its jthread is destroyed.
  EXPECT_FALSE(buffer.WaitForData(SIZE_MAX, 20ms));
}

TEST(ReceiveBuffer, ASlowHandlerHoldsUpOnlyTheWriter) {
  TReceiveBuffer buffer;
  std::atomic<bool> isCalled = false, mayReturn = false;
  buffer.SetOnReceiveData([&] {
    isCalled = true;
    isCalled.notify_all();
    mayReturn.wait(false);
    throw EKvError(seCorruptMessage);
  });
  // An empty write must not call the handler, which would block this thread for good.
  buffer.Write({});
  const std::jthread writer([&] { EXPECT_EQ(ErrorOf([&] { buffer.Write(AsBytes("ab")); }), seCorruptMessage); });
  isCalled.wait(false);
  // Succeeds while the handler is still blocked, so the handler cannot be running under the
  // buffer's lock.
  EXPECT_EQ(buffer.Read(nullptr, 5), 2u);
  // Must come before the writer is joined at the end of the scope, or the join would never return.
  mayReturn = true;
  mayReturn.notify_all();
}
