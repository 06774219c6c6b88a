/*
 * Cuts commands and file contents into numbered packets, wraps these in frames once compression is
 * on, and undoes both when reading. Sending goes from SendPacket or SendStream through Write to
 * the transport, by way of WriteCompressed if needed. Bytes received early and the contents of
 * frames wait in ahead_, with aheadRead_ marking how much of it is used. Packet and frame numbers
 * run on from a command into its answer and start again at 0 with SendCommand.
 */
#include "Protocol/MySqlNet.h"

#include <algorithm>

namespace rynx {
namespace {

constexpr size_t kPacketHeader = 4;
constexpr size_t kFrameHeader = 7;
constexpr size_t kWorthCompressing = 50;

void StoreInt24(uint8_t* to, size_t value) {
  // Lowest byte first: 300 becomes 2C 01 00.
  to[0] = static_cast<uint8_t>(value);
  to[1] = static_cast<uint8_t>(value >> 8);
  to[2] = static_cast<uint8_t>(value >> 16);
}

size_t LoadInt24(const uint8_t* from) {
  return from[0] | from[1] << 8 | from[2] << 16;
}

// The number is a byte and goes from 255 back to 0, so long exchanges pass too.
void CheckNumber(const char* format, uint8_t received, uint8_t& expected) {
  if (received != expected) throw EMySqlException(1156, kelvorn::Format(format, received, expected));
  ++expected;
}

// Whether a frame begins with the error "Got a packet bigger than 'max_allowed_packet' bytes".
bool RefusesSize(std::string_view frame) {
  // 0xFF marks an error, and 81 04 is 0x0481 = 1153, lowest byte first.
  constexpr std::string_view kError1153 = "\xFF\x81\x04";
  return frame.size() > kPacketHeader && frame.substr(kPacketHeader).starts_with(kError1153);
}

// For a packet with the number 0, which is no answer: MySQL ends an idle session with an error that says why.
void ThrowGoodbye(std::string_view packet) {
  TPacketBuffer error;
  std::ranges::copy(packet, error.Extend(packet.size()));
  // Returns for anything but an error; the callers then report the number as out of order.
  if (error.Kind() == kError) throw EMySqlException(2013, ServerError(error).Message());
}

}  // namespace

void TMySqlNet::SendCommand(TServerCommand command, std::string_view head, std::string_view body) {
  packetNumber_ = frameNumber_ = 0;
  hasNumbers_ = true;
  std::string start(1, static_cast<char>(command));
  try {
    SendPacket(start.append(head), body);
  } catch (const EMySqlException& error) {
    // A server that finds a command too large says so and hangs up, while we are still writing.
    constexpr size_t kLeastUsualLimit = 1 << 20;
    // Below 1 MiB the size is not blamed, and a time-out is passed on as what it is.
    if (error.IsTimeout() || body.size() < kLeastUsualLimit) throw;
    throw EMySqlException(2013,
                          kelvorn::Format("%s\r\nThe statement has %d bytes, which may be more than the server's "
                                          "max_allowed_packet.",
                                          vio_->LastError(), body.size()));
  }
}

TMySqlNet::THeader TMySqlNet::NextHeader(size_t length) {
  THeader header;
  StoreInt24(header.data(), length);
  header[3] = packetNumber_++;
  return header;
}

void TMySqlNet::SendPacket(std::string_view start, std::string_view body) {
  size_t length;
  // A packet of kMaxPayload bytes tells the server that more follows, so a body that ends exactly
  // there needs an empty packet behind it. An empty body still makes one packet.
  do {
    const auto piece = body.substr(0, kMaxPayload - start.size());
    body.remove_prefix(piece.size());
    length = start.size() + piece.size();
    const THeader header = NextHeader(length);
    const TByteView parts[] = {header, kelvorn::AsBytes(start), kelvorn::AsBytes(piece)};
    Write(parts);
    start = {};
  } while (length == kMaxPayload);
}

void TMySqlNet::SendStream(std::string_view content) {
  constexpr size_t kPiece = 8192;
  constexpr size_t kAtOnce = 16;
  while (!content.empty()) {
    // The parts point into this array, so it has to live until Write is done. 20000 bytes make
    // pieces of 8192, 8192 and 3616, which is 3 headers and 6 parts.
    std::array<THeader, kAtOnce> headers;
    std::array<TByteView, 2 * kAtOnce> parts;
    size_t count = 0;
    for (; count < kAtOnce && !content.empty(); ++count) {
      const auto piece = content.substr(0, kPiece);
      content.remove_prefix(piece.size());
      headers[count] = NextHeader(piece.size());
      parts[2 * count] = headers[count];
      parts[2 * count + 1] = kelvorn::AsBytes(piece);
    }
    Write(std::span(parts).first(2 * count));
  }
}

void TMySqlNet::Write(std::span<const TByteView> parts) {
  size_t total = 0;
  for (const auto part : parts) total += part.size();
  if (isCompressed_) {
    std::string stream;
    stream.reserve(total);
    for (const auto part : parts) stream += kelvorn::AsText(part);
    WriteCompressed(stream);
  } else if (vio_->Write(parts) < total) {
    ThrowLost();
  }
}

void TMySqlNet::WriteCompressed(std::string_view stream) {
  while (!stream.empty()) {
    auto content = kelvorn::AsBytes(stream.substr(0, kMaxPayload));
    stream.remove_prefix(content.size());

    frame_.Clear();
    size_t plainSize = 0;  // 0: the content is as it was
    if (content.size() > kWorthCompressing) {
      // One byte less than the content, so that a packed form is used only if it is smaller.
      // Otherwise plainSize stays 0 and the content goes as it is.
      const size_t room = content.size() - 1;
      auto* const packed = reinterpret_cast<uint8_t*>(frame_.Extend(room));
      if (const size_t size = compressor_.Compress(content, {packed, room}); size != 0) {
        plainSize = content.size();
        content = {packed, size};
      }
    }
    uint8_t header[kFrameHeader];
    StoreInt24(header, content.size());
    header[3] = frameNumber_++;
    StoreInt24(header + 4, plainSize);
    const TByteView parts[] = {header, content};
    if (vio_->Write(parts) < kFrameHeader + content.size()) ThrowLost();
  }
}

size_t TMySqlNet::ReceiveHeader() {
  uint8_t header[4];
  Read(header, sizeof header);
  // Frames have numbers of their own, and servers disagree about those of the packets inside.
  if (!isCompressed_ && hasNumbers_) {
    // Throws if the packet is an error; if not, CheckNumber refuses the 0 right after.
    if (header[3] == 0 && packetNumber_ != 0) ReceiveGoodbye(LoadInt24(header));
    CheckNumber("ReceiveHeader: Net packets out of order: received[%d], expected[%d]", header[3], packetNumber_);
  }
  return LoadInt24(header);
}

void TMySqlNet::ReceiveGoodbye(size_t length) {
  constexpr size_t kLongest = 1024;
  std::string packet(std::min(length, kLongest), '\0');
  Read(packet.data(), packet.size());
  ThrowGoodbye(packet);
}

bool TMySqlNet::HasPacket() const {
  std::string_view rest = ahead_.View().substr(aheadRead_);
  if (rest.size() > packetLimit_) return true;  // which Receive will refuse
  // Follows the pieces of one packet without taking them: a piece of kMaxPayload has a successor,
  // a shorter one is the last. For a length of 5, 9 bytes are enough and 8 are not.
  for (size_t length = kMaxPayload; length == kMaxPayload; rest.remove_prefix(length)) {
    if (rest.size() < kPacketHeader) return false;
    length = LoadInt24(reinterpret_cast<const uint8_t*>(rest.data()));
    rest.remove_prefix(kPacketHeader);
    if (rest.size() < length) return false;
  }
  return true;
}

bool TMySqlNet::ReadAhead(int milliseconds) {
  if (!vio_->WaitForData(milliseconds)) return false;
  if (isCompressed_) {
    ReceiveFrame();
    return true;
  }
  char bytes[16384];
  const size_t came = vio_->ReadSome(bytes, sizeof bytes);
  // No bytes and no time-out means that the connection has ended.
  if (came == 0 && !vio_->TimedOut()) ThrowLost();
  DropRead();
  std::copy_n(bytes, came, ahead_.Extend(came));
  isAhead_ = true;
  return came > 0;
}

void TMySqlNet::DropRead() {
  ahead_.DropFront(aheadRead_);
  aheadRead_ = 0;
}

void TMySqlNet::ReadFromAhead(char* to, size_t count) {
  for (;;) {
    const size_t ready = std::min(count, ahead_.Size() - aheadRead_);
    std::copy_n(ahead_.Data() + aheadRead_, ready, to);
    aheadRead_ += ready;
    to += ready;
    count -= ready;
    if (count == 0) return;
    // In a plain stream the rest comes straight from the wire: of 10 bytes with 6 ahead, 4 are
    // read below. A compressed stream has to unpack another frame first.
    if (!isCompressed_) break;
    ReceiveFrame();
  }
  constexpr size_t kWorthKeeping = 1 << 20;
  if (ahead_.Size() > kWorthKeeping) ahead_ = {};
  ahead_.Clear();
  aheadRead_ = 0;
  isAhead_ = false;
  ReadWire(to, count);
}

void TMySqlNet::ReceiveFrame() {
  uint8_t header[kFrameHeader];
  ReadWire(header, sizeof header);
  const size_t size = LoadInt24(header);
  const size_t plainSize = LoadInt24(header + 4);
  // A server that finds a command too large answers without having counted its last frames.
  if (header[3] < frameNumber_ && hasNumbers_) {
    // The content is looked at before the number is judged. Only a refused size is let through;
    // anything else throws here or in CheckNumber, so the content is not read twice.
    ReadFrameContent(size, plainSize);
    if (RefusesSize(ahead_.View())) return;
    if (header[3] == 0 && ahead_.Size() > kPacketHeader) ThrowGoodbye(ahead_.View().substr(kPacketHeader));
  }
  if (hasNumbers_)
    CheckNumber("ReceiveCompHeader: Net packets out of order: received[%d], expected[%d]", header[3], frameNumber_);
  ReadFrameContent(size, plainSize);
}

void TMySqlNet::ReadFrameContent(size_t size, size_t plainSize) {
  // What is unread stays in front of the new content, as a packet may span frames.
  DropRead();
  if (plainSize == 0) {
    ReadWire(ahead_.Extend(size), size);
    return;
  }
  frame_.Clear();
  char* const packed = frame_.Extend(size);
  ReadWire(packed, size);
  const auto bytes = [](char* at, size_t count) { return std::span(reinterpret_cast<uint8_t*>(at), count); };
  if (!kelvorn::Uncompress(bytes(packed, size), bytes(ahead_.Extend(plainSize), plainSize)))
    throw EMySqlException(1157, "Couldn't uncompress communication packet");
}

void TMySqlNet::WaitOn(char* to, size_t count) {
  // onSilence_ decides after each time-out whether to go on. A read that falls short for another
  // reason ends the loop, and the connection counts as lost.
  while (vio_->TimedOut() && onSilence_ && onSilence_()) {
    const size_t got = vio_->Read(to, count);
    if (got == count) return;
    to += got;
    count -= got;
  }
  ThrowLost();
}

void TMySqlNet::ThrowLost() const {
  const EMySqlException lost(2013, vio_->LastError());
  // SendCommand tells the two apart by IsTimeout.
  if (vio_->TimedOut()) throw EMySqlException::Timeout(lost.ErrorCode(), lost.Message());
  throw lost;
}

}  // namespace rynx
