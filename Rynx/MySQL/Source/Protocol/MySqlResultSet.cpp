#include "Protocol/MySqlResultSet.h"

namespace rynx {
namespace {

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

// Old servers write a TIMESTAMP as nothing but digits.
bool IsNumber(const TMySqlFieldInfo& field) {
  if (field.MyType == mtTimestamp) return field.Length == 14 || field.Length == 8;
  return field.MyType <= mtInt24 || field.MyType == mtYear;
}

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
    // Such a server names no character set. Its flag makes a TEXT a BLOB, but of a CHAR it only changes the order.
    const bool isBlob = field.MyType >= mtTinyBlob && field.MyType != mtVarString && field.MyType != mtString;
    if (isBlob ? field.Flags & ffBinary : field.MyType == mtDecimal) field.CharsetNr = kBinaryCharset;
  }
  if (field.OrgName.empty()) field.OrgName = field.Name;
  if (IsNumber(field)) field.Flags |= ffNumber;
  return field;
}

}  // namespace

TMySqlFieldInfos ReadFieldInfos(size_t count, uint32_t capabilities, const TPacketBuffer& packet,
                                const std::function<void()>& receive) {
  if (count > UINT16_MAX) throw EMySqlException(2000);
  TMySqlFieldInfos fields;
  fields.reserve(count);
  for (receive(); fields.size() < count && !IsEndOfRows(packet); receive())
    fields.push_back(ReadFieldInfo(packet.View(), capabilities));
  if (fields.size() < count || !IsEndOfRows(packet)) throw EMySqlException(2000);
  return fields;
}

// A failure ends the whole answer. After one that neither the server nor the clock gave, we no longer know where in
// the answer we are.
template <class TStep>
auto TMySqlResultSet::Checked(TStep step) {
  const auto end = [this](bool isUnderstood) {
    hasRows_ = false;
    status_ = 0;
    if (!isUnderstood) stream_->Reject();
  };
  try {
    return step();
  } catch (const EMySqlException& error) {
    end(error.IsServerError() || error.IsTimeout());
    throw;
  } catch (...) {
    end(false);
    throw;
  }
}

std::unique_ptr<TMySqlAnswer> TMySqlResultSet::Open(std::shared_ptr<TMySqlSession> session, TServerCommand command,
                                                    std::string_view body, TMySqlPatience patience,
                                                    std::string_view text, std::string_view head) {
  const bool isBinary = command == scExecute && session->Login().HasBinaryRows;
  std::unique_ptr<TMySqlResultSet> answer(new TMySqlResultSet(std::move(session), isBinary));
  answer->stream_ = answer->session_->Start(command, body, patience, text, head);
  answer->Checked([&] {
    answer->ReadResult();
    answer->stream_->KeepText();
  });
  return answer;
}

TMySqlResultSet::~TMySqlResultSet() {
  if (HasMore()) stream_->Abandon(std::move(changesNothing_));
}

void TMySqlResultSet::Close() {
  if (!HasMore()) return;
  hasRows_ = false;
  status_ = 0;
  stream_->Close(std::move(changesNothing_));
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
  fields_ = ReadFieldInfos(count, session_->Login().Capabilities, packet_, [this] { stream_->Receive(packet_); });
  if (isBinary_) texts_.resize(count);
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
  TPacketReader reader(packet_.View());
  const std::string_view nulls = reader.Take(1 + (row_.size() + kUnusedBits + 7) / 8).substr(1);
  for (size_t i = 0; i < row_.size(); ++i) {
    const size_t bit = i + kUnusedBits;
    const bool isNull = nulls[bit / 8] >> (bit % 8) & 1;
    const std::string_view text = isNull ? std::string_view() : ReadBinaryValue(reader, fields_[i], texts_[i]);
    row_[i] = {text.data(), text.size()};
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
