// The inside of packets: little-endian integers, lengths of one to nine bytes, texts with a length or an ending zero.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>

#include "Base/Bytes.h"
#include "Protocol/MySqlTypes.h"

namespace rynx {

// Memory for one packet. It only grows, and growing does not clear it.
class TPacketBuffer {
 public:
  const char* Data() const { return data_.get(); }
  size_t Size() const { return size_; }
  std::string_view View() const { return {data_.get(), size_}; }
  // The first byte tells what a packet is. An empty one is of none of the kinds below.
  uint8_t Kind() const { return size_ > 0 ? static_cast<uint8_t>(data_[0]) : 0xFD; }

  void Clear() { size_ = 0; }
  void DropFront(size_t count) {
    if (count == 0) return;
    size_ -= count;
    std::memmove(data_.get(), data_.get() + count, size_);
  }

  // Room for more bytes behind the present ones. There is always one byte to spare, so that even an empty value has
  // an address.
  char* Extend(size_t count) {
    if (size_ + count >= capacity_) Grow(size_ + count + 1);
    char* const added = data_.get() + size_;
    size_ += count;
    return added;
  }

 private:
  struct TFree {
    void operator()(char* data) const { std::free(data); }
  };

  void Grow(size_t needed);

  std::unique_ptr<char[], TFree> data_;
  size_t size_ = 0;
  size_t capacity_ = 0;
};

constexpr uint8_t kOk = 0x00;
constexpr uint8_t kMoreAuthData = 0x01;
constexpr uint8_t kNullValue = 0xFB;
constexpr uint8_t kFileRequest = 0xFB;  // where a result is expected
constexpr uint8_t kEnd = 0xFE;
constexpr uint8_t kError = 0xFF;

// A row may begin with the same byte, but is longer then.
inline bool IsEndOfRows(const TPacketBuffer& packet) {
  return packet.Kind() == kEnd && packet.Size() <= 8;
}

// MySQL's own number for a statement that ran out of its time; thrown as a time-out.
constexpr uint16_t kTimeExceeded = 3024;
// The number with which MySQL's own programs report a local file that cannot be read.
constexpr uint16_t kFileNotRead = 2;

// The message stays as the server sends it, with "#" and the SQLSTATE in front since 4.1.
EMySqlException ServerError(const TPacketBuffer& errorPacket);
void WriteError(TPacketBuffer& packet, uint16_t code, std::string_view message);

// Reads a packet's items one after the other. An item that would pass the packet's end throws 2027.
class TPacketReader {
 public:
  explicit TPacketReader(std::string_view packet) : rest_(packet) {}

  size_t Left() const { return rest_.size(); }

  template <class T>
  T Read() {
    return kelvorn::Load<T>(Take(sizeof(T)).data());
  }
  uint32_t ReadInt24() {
    const auto bytes = Take(3);
    return kelvorn::Load<uint16_t>(bytes.data()) | static_cast<uint32_t>(static_cast<uint8_t>(bytes[2])) << 16;
  }
  std::string_view Take(size_t count) {
    if (count > rest_.size()) throw EMySqlException(2027);
    const auto taken = rest_.substr(0, count);
    rest_.remove_prefix(count);
    return taken;
  }
  std::string_view TakeRest() { return Take(rest_.size()); }

  // Up to the next zero byte, which is read too, or to the packet's end.
  std::string_view ReadString() {
    const size_t length = rest_.find('\0');
    if (length == rest_.npos) return TakeRest();
    return Take(length + 1).substr(0, length);
  }

  uint64_t ReadFieldLength() {
    const uint8_t first = Read<uint8_t>();
    switch (first) {
      case 252:
        return Read<uint16_t>();
      case 253:
        return ReadInt24();
      case 254:
        return Read<uint64_t>();
      case 251:  // a null value: none of the items read here may be one
      case 255:
        throw EMySqlException(2027);
      default:
        return first;
    }
  }
  std::string_view ReadText() { return Take(ReadFieldLength()); }

 private:
  std::string_view rest_;
};

// The packet that answers a statement without rows.
struct TOkPacket {
  uint64_t AffectedRows = 0;
  uint64_t InsertId = 0;
  uint16_t Status = stAutocommit;
  uint16_t Warnings = 0;
  std::string_view Info;
};
// The capabilities are those of both sides: old servers say less.
TOkPacket ReadOk(const TPacketBuffer& packet, uint32_t capabilities);

// The packet behind the columns, and again behind the rows.
struct TEndPacket {
  uint16_t Warnings = 0;
  uint16_t Status = stAutocommit;
};
// An old server says nothing in it. Then the status is still this one.
TEndPacket ReadEnd(const TPacketBuffer& packet, uint16_t status = stAutocommit);

// The same items, written.
template <class T>
void AppendInt(std::string& packet, std::type_identity_t<T> value) {
  packet.append(reinterpret_cast<const char*>(&value), sizeof value);
}
void AppendFieldLength(std::string& packet, uint64_t length);

}  // namespace rynx
