#include "Transport/VioLayer.h"

#include <unistd.h>

namespace rynx {

void TZnVioLayer::Connect() {
  if (IsClosedByReceiveThread()) Close();
  const TDeadlineScope connecting(*this, TDeadline::OfSeconds(ConnectionTimeout()));
  Release();
  DropBuffer();
  ClearLastError();
  process_ = getpid();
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
        const size_t came = TZnVioLayer::ReadNoWait(to, count);
        if (TimedOut()) return {};
        return came;
      },
      .Send = [this](TByteView bytes) { return TZnVioLayer::Write(std::span(&bytes, 1)) == bytes.size(); },
      .WaitForData = [this](int milliseconds) { return !below_->Connected() || Below().WaitForData(milliseconds); },
  };
}

bool TZnVioLayer::IsInherited() const {
  return getpid() != process_;
}

}  // namespace rynx
