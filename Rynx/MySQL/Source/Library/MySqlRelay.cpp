#include "Library/MySqlRelay.h"

#include <algorithm>

namespace rynx {
namespace {

void AppendText(std::string& packet, std::string_view text) {
  AppendFieldLength(packet, text.size());
  packet += text;
}

}  // namespace

void SendError(TMySqlNet& net, const std::exception& error) {
  const auto* const numbered = dynamic_cast<const kelvorn::EZnError*>(&error);
  TPacketBuffer packet;
  WriteError(packet, numbered ? numbered->ErrorCode() : 2000, error.what());
  net.Send(packet.View());
}

void TMySqlRelay::TFreeResult::operator()(MYSQL_RES* result) const noexcept try {
  Library->mysql_free_result(result);
} catch (const std::exception&) {
  // The library has no way to.
}

// Left alone, a library sends any file that a server asks for. The request goes to the session, which knows better.
TMySqlRelay::TMySqlRelay(TLibraryConnection& connection, TMySqlNet& net)
    : connection_(connection),
      library_(connection.Library),
      mysql_(connection.Handle),
      net_(net),
      result_(nullptr, {&library_}) {
  const auto open = [](void** file, const char* name, void* self) {
    return static_cast<TMySqlRelay*>(*file = self)->AskForFile(name);
  };
  const auto read = [](void* self, char* to, unsigned room) {
    return static_cast<TMySqlRelay*>(self)->ReadFile(to, room);
  };
  const auto error = [](void*, char* message, unsigned) { return *message = '\0', 2013; };
  library_.mysql_set_local_infile_handler(
      mysql_, +open, +read, +[](void*) {}, +error, this);
}

bool TMySqlRelay::ServeCommand() {
  constexpr int32_t kConnectionKilled = 1927;
  net_.ReceiveCommand(command_);
  TPacketReader request(command_.View());
  const auto command = request.Read<TServerCommand>();
  if (command == scQuit) return false;
  try {
    Serve(command, request);
  } catch (const EMySqlException& error) {
    if (IsLibraryError(error) || error.ErrorCode() == kConnectionKilled) throw;
    SendError(net_, error);
  }
  result_.reset();
  return true;
}

void TMySqlRelay::Serve(TServerCommand command, TPacketReader request) {
  switch (command) {
    case scQuery:
      return Query(request.TakeRest());
    case scPrepare:
      return Prepare(request.TakeRest());
    case scExecute: {
      TLibraryStmt& statement = StatementOf(request);
      return Execute(statement, request);
    }
    case scLongData: {
      TLibraryStmt& statement = StatementOf(request);
      const size_t paramNumber = request.Read<uint16_t>();
      return statement.AddLongData(paramNumber, request.TakeRest());
    }
    case scCloseStmt:
      statements_.erase(request.Read<uint32_t>());
      return;
    case scStatistics: {
      const char* const text = library_.mysql_stat(mysql_);
      connection_.Check(!text || library_.mysql_errno(mysql_));
      return net_.Send(text);
    }
    case scSetOption:
      return SendEnd();
    case scResetStmt:
      StatementOf(request).DropLongData();
      break;
    case scInitDb:
      connection_.SelectDatabase(request.TakeRest());
      break;
    default:
      connection_.Ping();
  }
  SendOk();
}

void TMySqlRelay::Query(std::string_view sql) {
  connection_.Check(library_.mysql_real_query(mysql_, sql.data(), sql.size()));
  for (;; connection_.Check(library_.mysql_next_result(mysql_))) {
    const bool hasRows = library_.mysql_field_count(mysql_) > 0;
    MYSQL_RES* const result = hasRows ? library_.mysql_use_result(mysql_) : nullptr;
    connection_.Check(hasRows && !result);
    if (std::vector<TWireValue> row(SendHead(result)); hasRows) {
      while (char** const values = library_.mysql_fetch_row(result)) {
        const unsigned long* const lengths = library_.mysql_fetch_lengths(result);
        for (size_t i = 0; i < row.size(); ++i) row[i] = {values[i], lengths[i]};
        SendRow(row);
      }
      connection_.Check(library_.mysql_errno(mysql_));
      SendEnd();
      result_.reset();
    }
    if (!library_.mysql_more_results(mysql_)) return;
  }
}

void TMySqlRelay::Prepare(std::string_view sql) {
  const uint32_t id = ++lastStatement_;
  TLibraryStmt& statement = statements_.try_emplace(id, connection_).first->second;
  try {
    statement.Prepare(sql);
  } catch (const EMySqlException&) {
    statements_.erase(id);
    throw;
  }
  result_.reset(statement.Columns());
  const size_t columns = result_ ? library_.mysql_num_fields(result_.get()) : 0;
  packet_ = kOk;
  AppendInt<uint32_t>(packet_, id);
  AppendInt<uint16_t>(packet_, columns);
  AppendInt<uint16_t>(packet_, statement.ParamCount());
  net_.Send(packet_);
  for (size_t i = 0; i < statement.ParamCount(); ++i) SendColumn({});
  if (statement.ParamCount() > 0) SendEnd();
  if (columns > 0) SendColumns(columns);
}

void TMySqlRelay::Execute(TLibraryStmt& statement, TPacketReader request) {
  constexpr size_t kCursorAndExecutions = 5;
  request.Take(kCursorAndExecutions);
  for (statement.Execute(request);; statement.NextResult()) {
    if (const size_t columns = SendHead(library_.mysql_field_count(mysql_) > 0 ? statement.Columns() : nullptr)) {
      for (statement.BindResult(columns); statement.Fetch();) SendRow(statement.Row());
      SendEnd();
      result_.reset();
    }
    if (!library_.mysql_more_results(mysql_)) return;
  }
}

// All of a result that comes before its rows. Takes the description of the columns over, and returns their number.
size_t TMySqlRelay::SendHead(MYSQL_RES* columns) {
  result_.reset(columns);
  const size_t count = columns ? library_.mysql_num_fields(columns) : 0;
  if (count == 0) {
    SendOk();
    return 0;
  }
  packet_.clear();
  AppendFieldLength(packet_, count);
  net_.Send(packet_);
  SendColumns(count);
  return count;
}

void TMySqlRelay::SendOk() {
  packet_ = kOk;
  AppendFieldLength(packet_, library_.mysql_affected_rows(mysql_));
  AppendFieldLength(packet_, library_.mysql_insert_id(mysql_));
  AppendInt<uint16_t>(packet_, connection_.Status());
  AppendInt<uint16_t>(packet_, library_.mysql_warning_count(mysql_));
  if (const char* const info = library_.mysql_info(mysql_)) AppendText(packet_, info);
  net_.Send(packet_);
}

void TMySqlRelay::SendColumns(size_t count) {
  for (size_t i = 0; i < count; ++i) SendColumn(*library_.mysql_fetch_field_direct(result_.get(), i));
  SendEnd();
}

void TMySqlRelay::SendColumn(const MYSQL_FIELD& field) {
  packet_.clear();
  for (const char* text : {field.Catalog, field.Database, field.Table, field.OrgTable, field.Name, field.OrgName})
    AppendText(packet_, text ? text : "");
  std::string numbers;
  AppendInt<uint16_t>(numbers, field.CharsetNr);
  AppendInt<uint32_t>(numbers, std::min<unsigned long>(field.Length, UINT32_MAX));
  AppendInt<uint8_t>(numbers, field.Type);
  AppendInt<uint16_t>(numbers, field.Flags & ~ffNumber);  // which the library adds by a rule of its own
  AppendInt<uint8_t>(numbers, field.Decimals);
  AppendText(packet_, numbers);
  net_.Send(packet_);
}

// Each row goes at once: the library may wait long for the next one.
void TMySqlRelay::SendRow(std::span<const TWireValue> row) {
  packet_.clear();
  for (const TWireValue& value : row) {
    if (value.IsNull())
      packet_ += kNullValue;
    else
      AppendText(packet_, value.Text());
  }
  net_.Send(packet_);
}

void TMySqlRelay::SendEnd() {
  packet_ = kEnd;
  AppendInt<uint16_t>(packet_, library_.mysql_warning_count(mysql_));
  AppendInt<uint16_t>(packet_, connection_.Status());
  net_.Send(packet_);
}

int TMySqlRelay::AskForFile(const char* name) noexcept try {
  packet_ = kFileRequest;
  net_.Send(packet_ += name);
  filePiece_.Clear();
  fileRead_ = 0;
  return 0;
} catch (const std::exception&) {
  return 1;
}

// 0 at the end of the file, which an empty packet marks.
int TMySqlRelay::ReadFile(char* to, size_t room) noexcept try {
  if (fileRead_ == filePiece_.Size()) {
    net_.Receive(filePiece_);
    fileRead_ = 0;
  }
  const size_t count = filePiece_.View().copy(to, room, fileRead_);
  fileRead_ += count;
  return count;
} catch (const std::exception&) {
  return -1;
}

}  // namespace rynx
