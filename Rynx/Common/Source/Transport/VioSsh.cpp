#include "Transport/VioSsh.h"

#include "Transport/VioTcp.h"

namespace rynx {
namespace {

// Without a terminal, an SSH server holds a short packet back until the one before is acknowledged, which our system
// puts off for 40 ms. So when we need more than has come, and have nothing to send, we acknowledge at once.
kelvorn::TKvLink Acknowledging(kelvorn::TKvLink link, TZnVioTcp* tcp) {
  if (!tcp) return link;
  const auto isDue = std::make_shared<bool>(false);
  const auto acknowledge = [=] {
    if (std::exchange(*isDue, false)) tcp->AcknowledgeNow();
  };
  return {.Receive =
              [=](void* to, size_t count) {
                acknowledge();
                *isDue = true;
                return link.Receive(to, count);
              },
          .Send =
              [=](TByteView bytes) {
                *isDue = false;
                return link.Send(bytes);
              },
          .WaitForData =
              [=](int milliseconds) {
                acknowledge();
                return link.WaitForData(milliseconds);
              }};
}

}  // namespace

void TZnVioSsh::Open() {
  try {
    client_.emplace(Acknowledging(Link(), dynamic_cast<TZnVioTcp*>(&Below())), options_());
    channel_.emplace(*client_, destHost_, destPort_);
  } catch (const kelvorn::EKvError&) {
    if (!LastError().empty() && !TimedOut()) throw SocketException(LastError(), LastErrorCode());
    throw;
  }
  keepAlive_.emplace();
  keepAlive_->SetInterval(keepAliveInterval_);
  keepAlive_->SetOnTimer([this, &link = Below()] { KeepAlive(link); });
}

void TZnVioSsh::Release() {
  keepAlive_.reset();
  channel_.reset();
  client_.reset();
}

// An owner who is inside answers the server itself. Our own time-outs and last error are the owner's, so this goes
// straight to the link; a failure shows at the owner's next call.
void TZnVioSsh::KeepAlive(TZnVio& link) {
  constexpr int kPatience = 10;
  const std::unique_lock lock(lock_, std::try_to_lock);
  if (!lock) return;
  link.SetDeadline(TDeadline::OfSeconds(kPatience));
  client_->SendKeepAlive([&](TByteView bytes) { return link.Write(bytes) == bytes.size(); });
}

size_t TZnVioSsh::ReadNoWait(void* to, size_t count) {
  if (!channel_) return TZnVioLayer::ReadNoWait(to, count);  // and the closed link says so
  const std::lock_guard guard(lock_);
  ClearLastError();
  const std::optional<size_t> came = channel_->ReadNoWait(to, count);
  if (came == 0) NoteFailedRead(channel_->LastError());
  return came.value_or(0);
}

size_t TZnVioSsh::Write(std::span<const TByteView> parts) {
  if (!channel_) return TZnVioLayer::Write(parts);
  const std::lock_guard guard(lock_);
  ClearLastError();
  // To wait until the server has room is to receive, but it is part of sending.
  const int receiveTimeout = ReceiveTimeout();
  SetReceiveTimeout(SendTimeout());
  const bool isSent = channel_->WriteBuffer(parts);
  SetReceiveTimeout(receiveTimeout);
  return NoteWrite(parts, isSent, channel_->LastError());
}

bool TZnVioSsh::WaitForInput(int milliseconds) {
  if (!channel_) return TZnVioLayer::WaitForInput(milliseconds);
  const std::lock_guard guard(lock_);
  const TDeadline deadline = Earlier(Deadline(), TDeadline(milliseconds));
  while (!channel_->Readable(deadline.IsLimited() ? deadline.Left() : INT_MAX))
    if (deadline.HasPassed()) return false;
  return true;
}

void TZnVioSsh::Shutdown() {
  const std::lock_guard guard(lock_);
  if (channel_) channel_->Shutdown();
}

}  // namespace rynx
