/*
 * Carries a connection from plain bytes into TLS and back, and sends reads, writes and waits
 * through the TLS client while there is one. The pointer client_ is the whole state: without it
 * these calls fall to the plain layer, and Release, by dropping it, makes the connection plain
 * again.
 */
#include "Transport/VioTls.h"

namespace rynx {

void TZnVioTls::SetIsSecure(bool value) {
  if (value == IsSecure()) return;
  if (!Connected()) throw kelvorn::EKvError(kelvorn::seSocketNotConnected);
  const TDeadlineScope switching(*this, TDeadline::OfSeconds(ConnectionTimeout()));
  ClearLastError();
  try {
    value ? StartTls() : StopTls();
  } catch (...) {
    // With the client gone SayGoodbye does nothing, so no goodbye goes out over a link that failed
    // halfway.
    Release();
    Close();
    if (!LastError().empty()) throw SocketException(LastError(), LastErrorCode());
    throw;
  }
}

void TZnVioTls::StartTls() {
  RefuseReadAhead();
  client_ = std::make_unique<kelvorn::TKvSSLClient>(context_, Link(), hostName_, session_);
  // Reading ahead could swallow the plain bytes behind the peer's goodbye, so it is off where the
  // connection goes on after TLS.
  client_->SetReadAhead(!staysOpenAfterTls_);
}

// Both sides say goodbye; behind the peer's, the bytes are plain again.
void TZnVioTls::StopTls() {
  client_->SetReadAhead(false);
  client_->Shutdown();
  uint8_t unexpected;
  // Data that comes in place of the goodbye would be lost with the client, so a single byte is an
  // error.
  if (client_->ReadNoWait(&unexpected, 1).value_or(0) != 0) throw kelvorn::EKvError(kelvorn::seDataSentAfterShutdown);
  if (!client_->IsShutDownByPeer()) throw kelvorn::EKvError(kelvorn::seConnectionClosed);
  Release();
}

void TZnVioTls::SetDisableCloseSocketOnShutdownAlert(bool value) {
  staysOpenAfterTls_ = value;
  if (client_) client_->SetReadAhead(!value);
}

void TZnVioTls::Renegotiate() {
  if (client_) client_->Renegotiate();
}

void TZnVioTls::SayGoodbye() {
  if (client_) client_->Shutdown();
}

void TZnVioTls::Shutdown() {
  SayGoodbye();
  TZnVioLayer::Shutdown();
}

size_t TZnVioTls::ReadNoWait(void* to, size_t count) {
  if (!client_) return TZnVioLayer::ReadNoWait(to, count);
  ClearLastError();
  const size_t came = client_->ReadNoWait(to, count).value_or(0);
  if (came != 0) return came;
  NoteFailedRead(client_->LastError());
  // This read still returns 0; the next one finds no client and reads plain bytes.
  if (staysOpenAfterTls_ && client_->IsShutDownByPeer()) {
    SayGoodbye();
    Release();
  }
  return 0;
}

size_t TZnVioTls::Write(std::span<const TByteView> parts) {
  if (!client_) return TZnVioLayer::Write(parts);
  ClearLastError();
  const bool isSent = client_->WriteBuffer(parts);
  return NoteWrite(parts, isSent, client_->LastError());
}

bool TZnVioTls::WaitForInput(int milliseconds) {
  if (!client_) return TZnVioLayer::WaitForInput(milliseconds);
  // Fixed once before the loop, so records that bring no data cannot prolong the wait.
  const TDeadline deadline = Earlier(Deadline(), TDeadline(milliseconds));
  while (!client_->HasData())
    if (deadline.HasPassed() || !Below().WaitForData(deadline.Left())) return false;
  return true;
}

}  // namespace rynx
