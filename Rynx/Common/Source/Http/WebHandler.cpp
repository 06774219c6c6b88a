#include "Http/WebHandler.h"

#include <algorithm>
#include <utility>

#include "Base/Errors.h"
#include "Base/Streams.h"

namespace rynx {

using kelvorn::TByteView;

namespace {

constexpr size_t kReadStep = 32768;
constexpr size_t kDirectRead = 2048;
constexpr size_t kLongestLine = 100 * kReadStep;
constexpr size_t kWriteBuffer = 16384;
constexpr size_t kDirectWrite = 14336;  // of what a full buffer has left over

}  // namespace

void TZnWebHandler::EndWriteBuffering() {
  isWriteBuffering_ = false;
  Flush();
}

void TZnWebHandler::Flush() {
  if (!writeBuffer_.empty()) InternalWrite(writeBuffer_);
  writeBuffer_.clear();
}

void TZnWebHandler::Write(TByteView bytes) {
  if (!isWriteBuffering_ || (writeBuffer_.empty() && bytes.size() >= kWriteBuffer)) return InternalWrite(bytes);
  const size_t fitting = std::min(bytes.size(), kWriteBuffer - writeBuffer_.size());
  writeBuffer_.insert(writeBuffer_.end(), bytes.begin(), bytes.begin() + fitting);
  if (writeBuffer_.size() < kWriteBuffer) return;

  Flush();
  const TByteView rest = bytes.subspan(fitting);
  if (rest.size() >= kDirectWrite) return InternalWrite(rest);
  writeBuffer_.assign(rest.begin(), rest.end());
}

void TZnWebHandler::WriteLine(std::string_view text, const kelvorn::Encoding& encoding) {
  Write(encoding.GetBytes(std::string(text) + "\r\n"));
}

// At most so many of the buffered bytes. They stay where they are until the next Fill.
TByteView TZnWebHandler::Take(size_t count) {
  const TByteView bytes = Unread().first(std::min(count, Buffered()));
  readStart_ += bytes.size();
  return bytes;
}

bool TZnWebHandler::Fill() {
  if (readStart_ != 0) {
    std::ranges::copy(Unread(), readBuffer_.begin());
    readEnd_ -= std::exchange(readStart_, 0);
  }
  if (readEnd_ == readBuffer_.size()) readBuffer_.resize(readEnd_ + kReadStep);
  const size_t came = ReadNoWait(readBuffer_.data() + readEnd_, readBuffer_.size() - readEnd_);
  readEnd_ += came;
  return came != 0;
}

size_t TZnWebHandler::Read(void* to, size_t count) {
  auto* const target = static_cast<uint8_t*>(to);
  size_t done = 0;
  const auto deliver = [&] {
    const TByteView bytes = Take(count - done);
    if (target) std::ranges::copy(bytes, target + done);
    done += bytes.size();
  };
  deliver();
  if (target && count - done >= kDirectRead) return done + ReadNoWait(target + done, count - done);
  if (done < count && Fill()) deliver();
  return done;
}

size_t TZnWebHandler::Read(std::ostream& stream, size_t count) {
  size_t done = 0;
  const auto deliver = [&] {
    const TByteView bytes = Take(count - done);
    kelvorn::WriteBlock(stream, bytes);
    done += bytes.size();
  };
  deliver();
  if (done < count && Fill()) deliver();
  return done;
}

std::string TZnWebHandler::ReadLine(const kelvorn::TKvCancellationToken* token, const kelvorn::Encoding& encoding) {
  if (!IsValid()) return {};
  size_t scanned = 0;
  size_t length;
  while ((length = kelvorn::AsText(Unread()).find("\r\n", scanned)) == std::string_view::npos) {
    if (Buffered() >= kLongestLine) throw kelvorn::Exception("Read string is too large to process");
    scanned = Buffered() == 0 ? 0 : Buffered() - 1;  // the last byte may be the CR
    if (!Fill()) RaiseLastError();
    if (token) token->ThrowIfCancellationRequested();
  }
  return encoding.GetString(Take(length + 2).first(length));
}

size_t TZnWebHandler::CheckForDataOnSource(size_t needed, int milliseconds) {
  if (Buffered() < needed && milliseconds >= 0 && WaitForInput(milliseconds)) Fill();
  return Buffered();
}

void TZnWebHandler::ClearBuffer() {
  readBuffer_.resize(std::min(readBuffer_.size(), kReadStep));
  readBuffer_.shrink_to_fit();
  readStart_ = readEnd_ = 0;
}

}  // namespace rynx
