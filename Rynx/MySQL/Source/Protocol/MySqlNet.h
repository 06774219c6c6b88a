// Packets over a byte transport: framing, sequence numbers, compression, and the patience with a silent server.
#pragma once

#include <array>
#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "Base/Compression.h"
#include "Protocol/MySqlPacket.h"
#include "Transport/Vio.h"

namespace rynx {

// Failures of the transport are thrown as 2013, or as a time-out; the conversation cannot go on after either.
class TMySqlNet {
 public:
  explicit TMySqlNet(std::unique_ptr<TZnVio> vio) : vio_(std::move(vio)) {}

  // Everything after the login travels compressed.
  void UseCompression() { isCompressed_ = isAhead_ = true; }

  // What the login announces.
  static constexpr uint32_t kMaxPacketSize = 1 << 30;
  // Before the login a peer is nobody whom we would give much memory.
  void AllowLargePackets(size_t limit = kMaxPacketSize) { packetLimit_ = limit; }

  // Asked when the server has said nothing for the receive time-out; true means to wait on.
  void SetOnSilence(std::function<bool()> onSilence) { onSilence_ = std::move(onSilence); }

  // Sends a command in one write; the body may be large. Both sides count their packets anew.
  void SendCommand(TServerCommand command, std::string_view head, std::string_view body);
  // Sends a command although the answer to the one before may still be on its way. Numbers do not tell the packets of
  // the two apart then, so the content has to.
  void SendBehind(TServerCommand command, std::string_view body) {
    SendCommand(command, {}, body);
    hasNumbers_ = false;
  }
  // Sends a packet that goes on with the conversation.
  void Send(std::string_view body) { SendPacket({}, body); }
  // Sends the content of a file: small packets, but many in one write.
  void SendStream(std::string_view content);

  // Waits for a whole packet, which may be an error packet.
  void Receive(TPacketBuffer& packet) {
    packet.Clear();
    size_t length;
    do {
      length = ReceiveHeader();
      if (length > packetLimit_ - packet.Size()) throw EMySqlException(2020);
      Read(packet.Extend(length), length);
    } while (length == kMaxPayload);
  }
  // The same for the other side, where a command begins.
  void ReceiveCommand(TPacketBuffer& packet) {
    packetNumber_ = 0;
    Receive(packet);
  }
  // As Receive, but an error packet is thrown.
  void ReceiveAnswer(TPacketBuffer& packet) {
    Receive(packet);
    if (packet.Kind() == kError) throw ServerError(packet);
  }

  // Whether something arrives within that time.
  bool WaitForData(int milliseconds) { return aheadRead_ < ahead_.Size() || vio_->WaitForData(milliseconds); }
  // For those who cannot wait in Receive until the rest of a packet comes: whether the next one has been read ahead
  // to its last byte, and a step towards it, which takes what comes within that time; false when nothing does.
  bool HasPacket() const;
  bool ReadAhead(int milliseconds);

  TZnVio& Vio() { return *vio_; }

 private:
  // A longer packet is continued by the next one, and one of just this length by an empty one.
  static constexpr size_t kMaxPayload = 0xFFFFFF;

  using THeader = std::array<uint8_t, 4>;

  size_t ReceiveHeader();
  void ReceiveGoodbye(size_t length);
  THeader NextHeader(size_t length);
  void SendPacket(std::string_view start, std::string_view body);
  void Write(std::span<const TByteView> parts);
  void WriteCompressed(std::string_view stream);

  void Read(void* to, size_t count) {
    if (isAhead_)
      ReadFromAhead(static_cast<char*>(to), count);
    else
      ReadWire(to, count);
  }
  void ReadWire(void* to, size_t count) {
    if (const size_t got = vio_->Read(to, count); got < count) WaitOn(static_cast<char*>(to) + got, count - got);
  }
  void WaitOn(char* to, size_t count);
  void ReadFromAhead(char* to, size_t count);
  void DropRead();
  void ReceiveFrame();
  void ReadFrameContent(size_t size, size_t plainSize);
  [[noreturn]] void ThrowLost() const;

  std::unique_ptr<TZnVio> vio_;
  std::function<bool()> onSilence_;
  size_t packetLimit_ = 1 << 20;
  uint8_t packetNumber_ = 0;
  bool hasNumbers_ = true;  // false: the next packet may belong to either of two answers

  // Packets, or pieces of them: what the frames hold, or what ReadAhead has met.
  TPacketBuffer ahead_;
  size_t aheadRead_ = 0;
  bool isAhead_ = false;  // there may be some, or frames

  bool isCompressed_ = false;
  uint8_t frameNumber_ = 0;
  TPacketBuffer frame_;
  kelvorn::TCompressor compressor_;
};

}  // namespace rynx
