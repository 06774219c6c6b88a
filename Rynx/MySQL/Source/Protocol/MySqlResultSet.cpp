#include "Protocol/MySqlResultSet.h"

#include <array>

namespace rynx {
namespace {

// The sizes of the binary values that travel without their length.
constexpr auto kWireSizes = [] {
  std::array<uint8_t, 256> sizes{};
  const auto set = [&sizes](TMySqlFieldType type, uint8_t size) { sizes[static_cast<uint8_t>(type)] = size; };
  set(mtTiny, 1);
  set(mtShort, 2);
  set(mtYear, 2);
  set(mtLong, 4);
  set(mtInt24, 4);
  set(mtFloat, 4);
  set(mtDouble, 8);
  set(mtLongLong, 8);
  return sizes;
}();

// A value behind its length; `at` moves past both.
inline TWireValue TakeValue(const char*& at, const char* end) {
  const size_t left = end - at;
  if (left == 0) throw EMySqlException(2027);
  const auto first = static_cast<uint8_t>(*at);
  size_t length = first;
  size_t start = 1;
  if (first >= kNullValue) [[unlikely]] {
    if (first == kNullValue) {
      ++at;
      return {};
    }
    TPacketReader reader({at, left});
    length = reader.ReadFieldLength();
    start = left - reader.Left();
  }
  if (length > left - start) throw EMySqlException(2027);
  const TWireValue value{at + start, length};
  at += start + length;
  return value;
}

}  // namespace

TMySqlFieldInfo ReadFieldInfo(std::string_view packet, uint32_t capabilities) {
  TPacketReader reader(packet);
  TMySqlFieldInfo field;
  if (capabilities & capProtocol41) {
    reader.ReadText();  // the catalog, always "def"
    field.Database = reader.ReadText();
    field.Table = reader.ReadText();
    field.OrgTable = reader.ReadText();
    field.Name = reader.ReadText();
    field.OrgName = reader.ReadText();
    TPacketReader numbers(reader.ReadText());
    field.CharsetNr = numbers.Read<uint16_t>();
    field.Length = numbers.Read<uint32_t>();
    field.MyType = numbers.Read<TMySqlFieldType>();
    field.Flags = numbers.Read<uint16_t>();
    field.Scale = numbers.Read<uint8_t>();
  } else {
    field.Table = field.OrgTable = reader.ReadText();
    field.Name = reader.ReadText();
    field.Length = TPacketReader(reader.ReadText()).ReadInt24();
    field.MyType = TPacketReader(reader.ReadText()).Read<TMySqlFieldType>();
    TPacketReader numbers(reader.ReadText());
    field.Flags = capabilities & capLongFlag ? numbers.Read<uint16_t>() : numbers.Read<uint8_t>();
    field.Scale = numbers.Read<uint8_t>();
  }
  if (field.OrgName.empty()) field.OrgName = field.Name;
  return field;
}

// An error ends the whole answer. One that neither the server nor the clock gave means that we no longer understand
// the server.
template <class TStep>
auto TMySqlResultSet::Checked(TStep step) {
  try {
    return step();
  } catch (const EMySqlException& error) {
    hasRows_ = false;
    status_ = 0;
    if (!error.IsServerError() && !error.IsTimeout()) stream_->Reject();
    throw;
  }
}

TMySqlResultSet::TMySqlResultSet(std::shared_ptr<TMySqlSession> session, std::shared_ptr<TAnswerStream> stream,
                                 bool isBinary)
    : session_(std::move(session)), stream_(std::move(stream)) {
  isBinary_ = isBinary;
  status_ = stMoreResults;
}

TMySqlResultSet::~TMySqlResultSet() {
  try {
    stream_->Abandon();
  } catch (const std::exception&) {
    // The session is closed by now, and the next command says so.
  }
}

void TMySqlResultSet::ReadResult() {
  fields_.clear();
  row_.clear();
  stream_->Receive(packet_);
  if (packet_.Kind() != kOk) {
    affectedRows_ = insertId_ = 0;
    info_.clear();
    return ReadColumns(TPacketReader(packet_.View()).ReadFieldLength());
  }
  const TOkPacket ok = ReadOk(packet_, session_->Login().Capabilities);
  affectedRows_ = ok.AffectedRows;
  insertId_ = ok.InsertId;
  warnings_ = ok.Warnings;
  status_ = ok.Status;
  info_ = ok.Info;
}

void TMySqlResultSet::ReadColumns(size_t count) {
  constexpr size_t kMostColumns = 4096;  // that a server allows
  fields_.reserve(std::min(count, kMostColumns));
  for (stream_->Receive(packet_); !IsEndOfRows(packet_); stream_->Receive(packet_))
    fields_.push_back(ReadFieldInfo(packet_.View(), session_->Login().Capabilities));
  if (fields_.size() != count) throw EMySqlException(2000);
  row_.resize(count);
  hasRows_ = true;
  status_ = ReadEnd(packet_).Status;
}

bool TMySqlResultSet::ReceiveRow() {
  if (!hasRows_) return false;
  stream_->Receive(packet_);
  if (!IsEndOfRows(packet_)) return true;
  hasRows_ = false;
  const TEndPacket end = ReadEnd(packet_);
  warnings_ = end.Warnings;
  status_ = end.Status;
  return false;
}

bool TMySqlResultSet::Fetch() {
  return Checked([&] {
    if (!ReceiveRow()) return false;
    if (isBinary_)
      SplitBinary();
    else
      SplitText();
    return true;
  });
}

void TMySqlResultSet::SplitText() {
  const char* at = packet_.Data();
  const char* const end = at + packet_.Size();
  for (TWireValue& value : row_) value = TakeValue(at, end);
}

void TMySqlResultSet::SplitBinary() {
  // Behind a zero byte one bit tells for each column whether it is null; the first two bits are not used.
  constexpr size_t kUnusedBits = 2;
  const size_t start = 1 + (row_.size() + kUnusedBits + 7) / 8;
  if (packet_.Size() < start) throw EMySqlException(2027);
  const char* const nulls = packet_.Data() + 1;
  const char* at = packet_.Data() + start;
  const char* const end = packet_.Data() + packet_.Size();
  for (size_t i = 0; i < row_.size(); ++i) {
    const size_t bit = i + kUnusedBits;
    if (nulls[bit / 8] >> (bit % 8) & 1) {
      row_[i] = {};
    } else if (const size_t size = kWireSizes[static_cast<uint8_t>(fields_[i].MyType)]; size == 0) {
      row_[i] = TakeValue(at, end);
    } else {
      if (size > static_cast<size_t>(end - at)) throw EMySqlException(2027);
      row_[i] = {at, size};
      at += size;
    }
  }
}

bool TMySqlResultSet::NextResult() {
  return Checked([&] {
    while (ReceiveRow()) {
    }
    if (!MoreResults()) return false;
    ReadResult();
    return true;
  });
}

}  // namespace rynx
