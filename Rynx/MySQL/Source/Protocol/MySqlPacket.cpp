#include "Protocol/MySqlPacket.h"

#include <algorithm>

namespace rynx {

void TPacketBuffer::Grow(size_t needed) {
  constexpr size_t kFirst = 8192;
  const size_t capacity = std::max({needed, capacity_ + capacity_ / 2, kFirst});
  auto data = std::make_unique_for_overwrite<char[]>(capacity);
  if (size_ > 0) std::memcpy(data.get(), data_.get(), size_);
  data_ = std::move(data);
  capacity_ = capacity;
}

EMySqlException ServerError(const TPacketBuffer& errorPacket) {
  TPacketReader reader(errorPacket.View().substr(1));
  const auto code = reader.Read<uint16_t>();
  return EMySqlException::FromServer(code, std::string(reader.TakeRest()));
}

TOkPacket ReadOk(const TPacketBuffer& packet) {
  TPacketReader reader(packet.View().substr(1));
  TOkPacket ok;
  ok.AffectedRows = reader.ReadFieldLength();
  ok.InsertId = reader.ReadFieldLength();
  ok.Status = reader.Read<uint16_t>();
  ok.Warnings = reader.Read<uint16_t>();
  ok.Info = reader.ReadString();
  return ok;
}

TEndPacket ReadEnd(const TPacketBuffer& packet) {
  TPacketReader reader(packet.View().substr(1));
  TEndPacket end;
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
