#include "Protocol/MySqlPacket.h"

#include <algorithm>

namespace rynx {

void TPacketBuffer::Grow(size_t needed) {
  // A packet of 16 MB is continued by the next, so it gets room for that at once. Blocks of twice this size are
  // remapped when they grow, not copied: a huge packet is never in memory twice.
  constexpr size_t kFirst = 8192, kFull = 16 << 20;
  const size_t capacity = std::max({needed, capacity_ + capacity_ / 2, needed < kFull ? kFirst : 2 * kFull});
  char* const data = static_cast<char*>(std::realloc(data_.get(), capacity));
  if (!data) throw std::bad_alloc();
  std::ignore = data_.release();
  data_.reset(data);
  capacity_ = capacity;
}

EMySqlException ServerError(const TPacketBuffer& errorPacket) {
  TPacketReader reader(errorPacket.View().substr(1));
  const auto code = reader.Read<uint16_t>();
  std::string message(reader.TakeRest());
  return code == kTimeExceeded ? EMySqlException::Timeout(code, std::move(message))
                               : EMySqlException::FromServer(code, std::move(message));
}

void WriteError(TPacketBuffer& packet, uint16_t code, std::string_view message) {
  packet.Clear();
  packet.Extend(1)[0] = static_cast<char>(kError);
  kelvorn::Store<uint16_t>(packet.Extend(sizeof code), code);
  std::memcpy(packet.Extend(message.size()), message.data(), message.size());
}

TOkPacket ReadOk(const TPacketBuffer& packet, uint32_t capabilities) {
  TPacketReader reader(packet.View().substr(1));
  TOkPacket ok;
  ok.AffectedRows = reader.ReadFieldLength();
  ok.InsertId = reader.ReadFieldLength();
  if (capabilities & (capProtocol41 | capTransactions)) ok.Status = reader.Read<uint16_t>();
  if (capabilities & capProtocol41) ok.Warnings = reader.Read<uint16_t>();
  ok.Info = reader.ReadString();
  // Most servers put its length in front.
  if (!ok.Info.empty() && static_cast<uint8_t>(ok.Info[0]) == ok.Info.size() - 1) ok.Info.remove_prefix(1);
  return ok;
}

TEndPacket ReadEnd(const TPacketBuffer& packet, uint16_t status) {
  TPacketReader reader(packet.View().substr(1));
  TEndPacket end{.Status = status};
  if (reader.Left() == 0) return end;
  end.Warnings = reader.Read<uint16_t>();
  end.Status = reader.Read<uint16_t>();
  return end;
}

void AppendFieldLength(std::string& packet, uint64_t length) {
  if (length < 251) {
    AppendInt<uint8_t>(packet, length);
  } else if (length <= 0xFFFF) {
    AppendInt<uint8_t>(packet, 252);
    AppendInt<uint16_t>(packet, length);
  } else if (length <= 0xFFFFFF) {
    AppendInt<uint8_t>(packet, 253);
    packet.append(reinterpret_cast<const char*>(&length), 3);
  } else {
    AppendInt<uint8_t>(packet, 254);
    AppendInt<uint64_t>(packet, length);
  }
}

}  // namespace rynx
