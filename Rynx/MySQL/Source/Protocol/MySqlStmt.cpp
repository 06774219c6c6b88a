#include "Protocol/MySqlStmt.h"

#include <algorithm>

#include "Protocol/MySqlParams.h"
#include "Protocol/MySqlResultSet.h"
#include "SQL/Lexer.h"

namespace rynx {
namespace {

bool IsCall(std::string_view sql) {
  TSQLParser parser(sql);
  return parser.GetNext() && parser.Token().Is("CALL");
}

}  // namespace

TMySqlStmt::TMySqlStmt(std::shared_ptr<TMySqlSession> session, std::string_view sql, TMySqlPatience patience)
    : session_(std::move(session)), text_(sql), keepsTypes_(!IsCall(sql)) {
  session_->Exchange(scPrepare, sql, patience, [this](TMySqlNet& net) { ReadPrepared(net); });
}

TMySqlStmt::~TMySqlStmt() {
  session_->CloseStatements(id_);
}

void TMySqlStmt::ReadPrepared(TMySqlNet& net) {
  TPacketBuffer packet;
  net.ReceiveAnswer(packet);
  TPacketReader reader(packet.View());
  reader.Read<uint8_t>();
  id_.front() = reader.Read<uint32_t>();
  const size_t fieldCount = reader.Read<uint16_t>();
  paramCount_ = reader.Read<uint16_t>();
  const auto receive = [&] { net.ReceiveAnswer(packet); };
  if (paramCount_ > 0) {
    size_t described = 0;  // in a way that says nothing about them
    for (receive(); !IsEndOfRows(packet); receive()) ++described;
    if (described != paramCount_) throw EMySqlException(2000);
  }
  if (fieldCount > 0) fields_ = ReadFieldInfos(fieldCount, session_->Login().Capabilities, packet, receive);
}

std::string TMySqlStmt::Id() const {
  std::string id;
  AppendInt<uint32_t>(id, id_.front());
  return id;
}

void TMySqlStmt::SendLongData(size_t paramNumber, std::string_view data, TMySqlPatience patience) {
  if (paramNumber >= paramCount_) throw EMySqlException(2033);
  DropStalePieces(patience);
  std::string body = Id();
  AppendInt<uint16_t>(body, paramNumber);
  session_->Exchange(scLongData, body.append(data), patience, [&](TMySqlNet&) { longData_.insert(paramNumber); });
}

void TMySqlStmt::DropStalePieces(TMySqlPatience patience) {
  if (!hasStalePieces_) return;
  session_->Exchange(scResetStmt, Id(), patience, [](TMySqlNet& net) {
    TPacketBuffer answer;
    net.ReceiveAnswer(answer);
  });
  hasStalePieces_ = false;
}

std::unique_ptr<TMySqlAnswer> TMySqlStmt::Execute(const TMySqlParams& params, TMySqlPatience patience) {
  constexpr uint8_t kNoCursor = 0;
  DropStalePieces(patience);
  const std::set<size_t> longData = std::exchange(longData_, {});
  hasStalePieces_ = !longData.empty();
  // With fewer values the server would take the bytes of one for another. It may count more markers than we do: also
  // those in comments that it runs.
  if (params.Count() != paramCount_ || !std::ranges::equal(params.LongData(), longData)) throw EMySqlException(2030);
  std::string head = Id();
  AppendInt<uint8_t>(head, kNoCursor);
  AppendInt<uint32_t>(head, 1);  // executions
  // After a failure nobody knows which types the server has: the old ones, or these.
  std::string types = std::exchange(sentTypes_, {});
  if (params.Count() > 0) {
    head += params.Nulls();
    const bool typesChanged = params.Types() != types;
    head += static_cast<char>(typesChanged);
    if (typesChanged) head += types = params.Types();
  }
  auto answer = TMySqlResultSet::Open(session_, scExecute, params.Values(), patience, text_, head);
  if (keepsTypes_) sentTypes_ = std::move(types);
  hasStalePieces_ = false;
  return answer;
}

}  // namespace rynx
