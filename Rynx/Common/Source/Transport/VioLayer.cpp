/*
 * Carries a protocol over another transport: bytes go to and come from the link below, and its
 * errors are copied up. Below() hands on the time-outs and deadline at each use, so changes made
 * at the top reach the link with the next call. Connect opens the link before the layer, and Close
 * takes them down in the opposite order.
 */
#include "Transport/VioLayer.h"

#include <cerrno>

namespace rynx {

void TZnVioLayer::Connect() {
  if (IsClosedByReceiveThread()) Close();
  const TDeadlineScope connecting(*this, TDeadline::OfSeconds(ConnectionTimeout()));
  Release();
  DropBuffer();
  ClearLastError();
  process_ = {};
  Below().Connect();
  try {
    Open();
  } catch (...) {
    Release();
    below_->Close();
    throw;
  }
}

void TZnVioLayer::Close() {
  CloseWith([this] {
    if (below_->Connected() && !IsInherited()) {
      const TDeadlineScope leaving(*this, TDeadline::OfSeconds(1));
      SayGoodbye();
    }
    Release();
    // The one-second deadline has been taken back by now, and Below() passes the former one on to
    // the link.
    Below().Close();
    DropBuffer();
  });
}

size_t TZnVioLayer::ReadNoWait(void* to, size_t count) {
  const size_t came = Below().ReadSome(to, count);
  if (came == 0)
    TakeLastError();
  else
    ClearLastError();
  return came;
}

size_t TZnVioLayer::Write(std::span<const TByteView> parts) {
  const size_t sent = Below().Write(parts);
  // Done after a success as well, which clears an older error.
  TakeLastError();
  return sent;
}

TZnVio& TZnVioLayer::Below() {
  below_->SetConnectionTimeout(ConnectionTimeout());
  below_->SetReceiveTimeout(ReceiveTimeout());
  below_->SetSendTimeout(SendTimeout());
  below_->SetDeadline(Deadline());
  return *below_;
}

kelvorn::TKvLink TZnVioLayer::Link() {
  return {
      .Receive = [this](void* to, size_t count) -> std::optional<size_t> {
        // Named with its class to bypass a descendant's override, which would call itself without
        // end if it reads through this link. No value means a time-out, 0 the end or a failure.
        const size_t came = TZnVioLayer::ReadNoWait(to, count);
        if (TimedOut()) return {};
        return came;
      },
      .Send = [this](TByteView bytes) { return TZnVioLayer::Write(std::span(&bytes, 1)) == bytes.size(); },
      .WaitForData = [this](int milliseconds) { return !below_->Connected() || Below().WaitForData(milliseconds); },
  };
}

void TZnVioLayer::NoteFailedRead(const std::string& reason) {
  NoteFailure("Error on data reading from the connection", reason);
}

size_t TZnVioLayer::NoteWrite(std::span<const TByteView> parts, bool isSent, const std::string& reason) {
  if (!isSent) {
    NoteFailure("Error on data writing to the connection", reason);
    // If neither the link nor the client gave a reason, this one makes sure that a failed write
    // leaves an error.
    if (LastError().empty()) SetLastError(kelvorn::ErrorText(kelvorn::seConnectionClosed), EPIPE);
    return 0;
  }
  // The client only tells whether all was sent, so the result is the sum of the parts: 5 and 100
  // bytes give 105.
  size_t total = 0;
  for (const TByteView part : parts) total += part.size();
  return total;
}

void TZnVioLayer::NoteFailure(const char* failure, const std::string& reason) {
  if (LastError().empty() && !reason.empty()) SetLastError(kelvorn::Format("%s:\r\n%s.", failure, reason), EPROTO);
}

}  // namespace rynx
