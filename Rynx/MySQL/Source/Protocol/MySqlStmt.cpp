#include "Protocol/MySqlStmt.h"

#include "Protocol/MySqlParams.h"
#include "Protocol/MySqlResultSet.h"

namespace rynx {
namespace {

// Descriptions of columns or parameters, up to the packet that ends them.
TMySqlFieldInfos ReadFields(TMySqlNet& net, size_t count, uint32_t capabilities) {
  TMySqlFieldInfos fields;
  if (count == 0) return fields;
  fields.reserve(count);
  TPacketBuffer packet;
  for (net.ReceiveAnswer(packet); !IsEndOfRows(packet); net.ReceiveAnswer(packet))
    fields.push_back(ReadFieldInfo(packet.View(), capabilities));
  if (fields.size() != count) throw EMySqlException(2000);
  return fields;
}

}  // namespace

TMySqlStmt::TMySqlStmt(std::shared_ptr<TMySqlSession> session, std::string_view sql, TMySqlPatience patience)
    : session_(std::move(session)) {
  session_->Exchange(scPrepare, sql, patience, [this](TMySqlNet& net) { ReadPrepared(net); });
}

TMySqlStmt::~TMySqlStmt() {
  session_->CloseStatement(id_);
}

void TMySqlStmt::ReadPrepared(TMySqlNet& net) {
  TPacketBuffer packet;
  net.ReceiveAnswer(packet);
  TPacketReader reader(packet.View());
  reader.Read<uint8_t>();
  id_ = reader.Read<uint32_t>();
  const size_t fieldCount = reader.Read<uint16_t>();
  paramCount_ = reader.Read<uint16_t>();
  const uint32_t capabilities = session_->Login().Capabilities;
  ReadFields(net, paramCount_, capabilities);  // which say nothing about the parameters
  fields_ = ReadFields(net, fieldCount, capabilities);
}

std::unique_ptr<TMySqlAnswer> TMySqlStmt::Execute(const TMySqlParams& params, TMySqlPatience patience) {
  constexpr uint8_t kNoCursor = 0;
  // With fewer values the server would take the bytes of one for another. It may count more markers than we do: also
  // those in comments that it runs.
  if (params.Count() != paramCount_) throw EMySqlException(2030);
  std::string head;
  AppendInt<uint32_t>(head, id_);
  AppendInt<uint8_t>(head, kNoCursor);
  AppendInt<uint32_t>(head, 1);  // executions
  if (params.Count() > 0) {
    head += params.Nulls();
    const bool typesChanged = params.Types() != sentTypes_;
    head += static_cast<char>(typesChanged);
    if (typesChanged) head += sentTypes_ = params.Types();
  }
  auto answer =
      std::make_unique<TMySqlResultSet>(session_, session_->Start(scExecute, params.Values(), patience, head), true);
  answer->NextResult();
  return answer;
}

}  // namespace rynx
