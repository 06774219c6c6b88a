#include "Library/MySqlLibraryStmt.h"

#include <algorithm>

namespace rynx {
namespace {

// 0 for the types whose values have their length in front.
size_t SizeOfNumber(TMySqlFieldType type) {
  constexpr std::pair<TMySqlFieldType, size_t> kSizes[] = {
      {mtTiny, 1}, {mtShort, 2}, {mtLong, 4}, {mtLongLong, 8}, {mtDouble, 8}};
  for (const auto& [number, size] : kSizes)
    if (number == type) return size;
  return 0;
}

MYSQL_BIND BindTo(TMySqlFieldType type, const void* buffer, size_t length) {
  MYSQL_BIND bind{};
  bind.Type = static_cast<unsigned>(type);
  bind.Buffer = const_cast<void*>(buffer);
  bind.BufferLength = length;
  return bind;
}

// From the forms that TMySqlParams writes. Of a time, Day counts the whole days.
MYSQL_TIME DateTimeToMySqlTime(TMySqlFieldType type, TPacketReader value) {
  MYSQL_TIME time{};
  if (type == mtTime) {
    time.IsNegative = value.Read<char>();
    time.Day = value.Read<uint32_t>();
  } else {
    time.Year = value.Read<uint16_t>();
    for (unsigned* part : {&time.Month, &time.Day}) *part = value.Read<uint8_t>();
  }
  if (type == mtDate) return time;
  for (unsigned* part : {&time.Hour, &time.Minute, &time.Second}) *part = value.Read<uint8_t>();
  time.Microseconds = value.Read<uint32_t>();
  return time;
}

}  // namespace

TLibraryStmt::TLibraryStmt(const TLibraryConnection& connection)
    : connection_(connection), library_(connection.Library), handle_(library_.mysql_stmt_init(connection.Handle)) {
  connection_.Check(!handle_);
}

TLibraryStmt::~TLibraryStmt() {
  try {
    library_.mysql_stmt_close(handle_);
  } catch (const std::exception&) {
    // It ends with its connection then.
  }
}

void TLibraryStmt::Prepare(std::string_view sql) {
  Check(library_.mysql_stmt_prepare(handle_, sql.data(), sql.size()));
  params_.resize(library_.mysql_stmt_param_count(handle_));
  sql_ = sql;
  mustPrepareAgain_ = false;
}

// A library takes pieces only for a parameter that is bound, and the type is not known before the execution. So they
// are gathered here, and go as one value.
void TLibraryStmt::AddLongData(size_t paramNumber, std::string_view data) {
  auto& pieces = params_.at(paramNumber).LongData;
  (pieces ? *pieces : pieces.emplace()) += data;
}

void TLibraryStmt::DropLongData() {
  for (TParam& param : params_) param.LongData.reset();
}

void TLibraryStmt::Execute(TPacketReader request) {
  if (mustPrepareAgain_) Prepare(sql_);
  std::vector<MYSQL_BIND> binds;
  if (!params_.empty()) {
    const std::string_view nulls = request.Take((params_.size() + 7) / 8);
    if (request.Read<uint8_t>()) {
      for (TParam& param : params_) {
        param.Type = request.Read<uint8_t>();
        param.IsUnsigned = request.Read<uint8_t>() != 0;
      }
    }
    for (size_t i = 0; i < params_.size(); ++i)
      binds.push_back(nulls[i / 8] >> i % 8 & 1 ? BindTo(mtNull, nullptr, 0) : BindOf(params_[i], request));
    Check(library_.mysql_stmt_bind_param(handle_, binds.data()));
  }
  try {
    Check(library_.mysql_stmt_execute(handle_));
  } catch (const EMySqlException& error) {
    mustPrepareAgain_ = error.ErrorCode() == kColumnsHaveChanged;
    if (mustPrepareAgain_) library_.mysql_stmt_free_result(handle_);  // or its rows would hinder the next command
    throw;
  }
  DropLongData();
}

MYSQL_BIND TLibraryStmt::BindOf(TParam& param, TPacketReader& values) const {
  const auto type = static_cast<TMySqlFieldType>(param.Type);
  if (param.LongData) return BindTo(type, param.LongData->data(), param.LongData->size());
  if (const size_t size = SizeOfNumber(type)) {
    std::memcpy(&param.Number, values.Take(size).data(), size);
    MYSQL_BIND bind = BindTo(type, &param.Number, size);
    bind.IsUnsigned = param.IsUnsigned;
    return bind;
  }
  const bool isTemporal = type == mtDate || type == mtTime || type == mtDateTime;
  if (isTemporal && !library_.IsEmbedded()) {
    param.Time = DateTimeToMySqlTime(type, TPacketReader(values.ReadText()));
    return BindTo(type, &param.Time, sizeof param.Time);
  }
  // The embedded library gets dates and times as texts: given that record, it stores zeros and reports success.
  TMySqlFieldInfo field;
  field.MyType = type;
  field.Scale = UINT8_MAX;
  const std::string_view value = ReadBinaryValue(values, field, param.Text);
  return BindTo(isTemporal ? mtVarString : type, value.data(), value.size());
}

MYSQL_BIND TLibraryStmt::BindOf(TColumn& column) {
  MYSQL_BIND bind = BindTo(mtString, column.Text.data(), column.Text.size());
  bind.Length = &column.Length;
  bind.IsNull = &column.IsNull;
  return bind;
}

void TLibraryStmt::BindResult(size_t columns) {
  constexpr size_t kRoomForAnyNumber = 400;  // with less a library rounds it to fit
  columns_.assign(columns, {std::string(kRoomForAnyNumber, '\0')});
  row_.resize(columns);
  // It has the rows in any case, and without this frees memory twice where more results follow.
  if (library_.IsEmbedded()) Check(library_.mysql_stmt_store_result(handle_));
  Bind();
}

void TLibraryStmt::Bind() {
  std::vector<MYSQL_BIND> binds;
  for (TColumn& column : columns_) binds.push_back(BindOf(column));
  Check(library_.mysql_stmt_bind_result(handle_, binds.data()));
}

bool TLibraryStmt::Fetch() {
  constexpr int kFailed = 1, kNoMoreRows = 100;
  const int outcome = library_.mysql_stmt_fetch(handle_);
  Check(outcome == kFailed);
  if (outcome == kNoMoreRows) return false;

  bool hasGrown = false;
  for (size_t i = 0; i < columns_.size(); ++i) {
    TColumn& column = columns_[i];
    if (!column.IsNull && column.Length > column.Text.size()) {
      column.Text.resize(column.Length);
      MYSQL_BIND whole = BindOf(column);
      Check(library_.mysql_stmt_fetch_column(handle_, &whole, i, 0));
      hasGrown = true;
    }
    row_[i] = column.IsNull ? TWireValue() : TWireValue{column.Text.data(), column.Length};
  }
  if (hasGrown) Bind();
  return true;
}

void TLibraryStmt::NextResult() {
  library_.mysql_stmt_free_result(handle_);
  const bool hasFailed = library_.mysql_stmt_next_result(handle_);
  // The embedded library would hold the next execution to the columns of the result before.
  mustPrepareAgain_ = hasFailed && library_.IsEmbedded();
  Check(hasFailed);
}

}  // namespace rynx
