/*
 * Queues bytes under one lock and calls the handler under another, so that reading goes on while a
 * handler runs. Write appends, wakes whoever waits, and then calls the handler; the reading
 * methods take from the front or look without taking.
 */
#include "Async/ReceiveBuffer.h"

#include <algorithm>

#include "Base/Errors.h"
#include "Base/Streams.h"

namespace kelvorn {

void TReceiveBuffer::Write(TByteView bytes) {
  if (bytes.empty()) return;
  {
    const std::lock_guard guard(lock_);
    bytes_.insert(bytes_.end(), bytes.data(), bytes.data() + bytes.size());
    changed_.notify_all();
  }
  // The lock is recursive, so a handler may itself write or replace the handler.
  const std::lock_guard guard(handlerLock_);
  if (const auto handler = onReceiveData_) (*handler)();
}

void TReceiveBuffer::SetOnReceiveData(std::function<void()> handler) {
  // Waits for a handler that runs on another thread, so the old one is not called any more once
  // this returns.
  const std::lock_guard guard(handlerLock_);
  onReceiveData_ = handler ? std::make_shared<std::function<void()>>(std::move(handler)) : nullptr;
}

size_t TReceiveBuffer::DataLength() const {
  const std::lock_guard guard(lock_);
  return bytes_.size();
}

bool TReceiveBuffer::WaitForData(size_t count, std::chrono::milliseconds timeout) {
  std::unique_lock lock(lock_);
  WaitFor(changed_, lock, timeout, [&] { return bytes_.size() >= count || isClosed_; });
  // Closing does not hide bytes: if enough are there, the answer is still true.
  return bytes_.size() >= count;
}

void TReceiveBuffer::CloseBuffer() {
  const std::lock_guard guard(lock_);
  isClosed_ = true;
  changed_.notify_all();
}

size_t TReceiveBuffer::Read(void* to, size_t count) {
  const std::lock_guard guard(lock_);
  count = std::min(count, bytes_.size());
  if (to) std::copy_n(bytes_.begin(), count, static_cast<uint8_t*>(to));
  bytes_.erase(bytes_.begin(), bytes_.begin() + count);
  return count;
}

// The writer does not wait for the stream, and a block that the stream refuses stays here.
size_t TReceiveBuffer::Read(std::ostream& to) {
  constexpr size_t kBlock = 65536;
  size_t count = 0;
  // Each block is copied, written with the lock open, and dropped only after that: 150000 bytes go
  // as 65536, 65536 and 18928. A second reader in between would make this drop the wrong bytes.
  // Bytes that arrive meanwhile are taken too.
  for (TBytes block; !(block = Peek(kBlock)).empty(); count += Read(nullptr, block.size())) WriteBlock(to, block);
  return count;
}

TBytes TReceiveBuffer::Peek(size_t count) const {
  const std::lock_guard guard(lock_);
  return {bytes_.begin(), bytes_.begin() + std::min(count, bytes_.size())};
}

uint8_t TReceiveBuffer::GetByte(size_t index) const {
  const std::lock_guard guard(lock_);
  if (index >= bytes_.size()) throw EKvError(seNotEnoughData);
  return bytes_[index];
}

std::optional<size_t> TReceiveBuffer::SearchFromIndex(uint8_t searchByte, size_t index) const {
  const std::lock_guard guard(lock_);
  // An index past the end is cut to the end and finds nothing. The answer counts from the front,
  // not from the index.
  const auto found = std::find(bytes_.begin() + std::min(index, bytes_.size()), bytes_.end(), searchByte);
  return found != bytes_.end() ? std::optional<size_t>(found - bytes_.begin()) : std::nullopt;
}

}  // namespace kelvorn
