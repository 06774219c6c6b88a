// Bytes on their way from the thread that receives them to the thread that reads them.
#pragma once

#include <deque>
#include <functional>
#include <iosfwd>
#include <memory>
#include <optional>

#include "Async/Wait.h"
#include "Base/Bytes.h"

namespace kelvorn {

// For one writer and one reader, neither of which may be inside when it is destroyed. Indexes count from the first
// byte that has not been read.
class TReceiveBuffer {
 public:
  void Write(TByteView bytes);
  // Called by Write once its bytes can be read. A slow handler does not hold up the reader.
  void SetOnReceiveData(std::function<void()> handler);

  size_t DataLength() const;
  // False when the time is over, or the buffer closed, before that many bytes are there.
  bool WaitForData(size_t count, std::chrono::milliseconds timeout);
  // Ends all waiting, for good. Writing and reading go on.
  void CloseBuffer();

  // They take what is there without waiting, and answer how much that was. Without a destination the bytes are
  // dropped.
  size_t Read(void* to, size_t count);
  size_t Read(std::ostream& to);

  // Throws seNotEnoughData.
  uint8_t GetByte(size_t index) const;
  std::optional<size_t> SearchFromIndex(uint8_t searchByte, size_t index) const;

 private:
  TBytes Peek(size_t count) const;

  mutable std::mutex lock_;
  std::condition_variable changed_;
  std::deque<uint8_t> bytes_;
  bool isClosed_ = false;

  std::recursive_mutex handlerLock_;
  std::shared_ptr<std::function<void()>> onReceiveData_;  // a call keeps its handler alive
};

}  // namespace kelvorn
