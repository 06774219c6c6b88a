#include "Statement/ODBC_Parameters.h"

#include <algorithm>
#include <utility>

namespace odbc {

namespace {

bool IsInput(const TIPDesc& parameter) {
  return parameter.ParameterType != SQL_PARAM_OUTPUT && parameter.ParameterType != SQL_PARAM_OUTPUT_STREAM;
}

}  // namespace

void TODBCParameters::Start(const TAppDescriptors& buffers, const TIPDescriptors& parameters, SQLUSMALLINT count,
                            const rynx::TFormatSettings& formats) {
  put_.assign(count, {});
  values_.resize(count);
  asked_ = 0;
  offset_ = buffers.BindOffset();
  const std::pair versions(buffers.Version(), parameters.Version());
  if (versions == boundVersions_ && bindings_.size() >= count) return;

  boundVersions_ = {};
  bindings_.clear();
  if (buffers.Count() < count || parameters.Count() < count) throw EODBCError(ss07002);
  for (int number = 1; number <= count; ++number) {
    const TAppDesc& buffer = *buffers.Record(number);
    const TIPDesc& parameter = *parameters.Record(number);
    if (!parameter.IsConsistent()) throw EODBCError(ssHY021);
    const bool isBound = buffer.DataPtr || buffer.IndicatorPtr || buffer.OctetLengthPtr;
    if (IsInput(parameter) && !isBound) throw EODBCError(ss07002);
    TParameterReader reader(buffer, parameter, formats);
    const size_t size = reader.IsVariable() ? buffer.OctetLength() : reader.FixedSize();
    bindings_.push_back({buffers.Locate(buffer, static_cast<SQLLEN>(size)), IsInput(parameter), std::move(reader)});
  }
  boundVersions_ = versions;
}

void TODBCParameters::StartColumns(const TAppDescriptors& buffers) {
  *this = {};
  offset_ = buffers.BindOffset();
}

void TODBCParameters::AddColumn(const TAppDescriptors& buffers, const TAppDesc& buffer, const TIPDesc& column,
                                const rynx::TFormatSettings& formats) {
  bindings_.push_back(
      {buffers.Locate(buffer, buffer.OctetLength()), true, TParameterReader(buffer, column, formats), true});
  values_.emplace_back();
  put_.emplace_back();
}

bool TODBCParameters::IsIgnored(size_t index, SQLULEN set) const {
  return LengthOf(bindings_[index], set) == SQL_COLUMN_IGNORE;
}

SQLLEN TODBCParameters::LengthOf(const TBinding& binding, SQLULEN set) const {
  return binding.IsInput ? binding.Buffer.SuppliedLength(set, offset_, binding.IsColumn) : SQL_NULL_DATA;
}

bool TODBCParameters::IsAwaited(size_t index, SQLULEN set) const {
  return asked_ > 0 ? put_[index].IsAwaited : IsAtExecution(LengthOf(bindings_[index], set));
}

size_t TODBCParameters::NextAwaited(SQLULEN set) const {
  size_t index = asked_;
  while (index < values_.size() && !IsAwaited(index, set)) ++index;
  return index;
}

std::optional<SQLPOINTER> TODBCParameters::Ask(SQLULEN set) {
  if (asked_ == 0)
    for (size_t index = 0; index < put_.size(); ++index) put_[index] = {.IsAwaited = IsAwaited(index, set)};
  const size_t index = NextAwaited(set);
  if (index == values_.size()) {
    asked_ = index;
    return std::nullopt;
  }
  asked_ = index + 1;
  return bindings_[index].Buffer.DataOf(set, offset_);
}

void TODBCParameters::Put(const void* data, SQLLEN length) {
  if (asked_ == 0) throw EODBCError(ssHY010);
  const TParameterReader& reader = bindings_[asked_ - 1].Reader;
  TPutValue& put = put_[asked_ - 1];
  if (put.IsPut && !reader.IsVariable()) throw EODBCError(ssHY019);
  if (put.IsPut && (!put.Data || length == SQL_NULL_DATA)) throw EODBCError(ssHY020);
  if (length != SQL_NULL_DATA) {
    const size_t size = reader.SizeOfPiece(data, length);
    if (!put.Data) put.Data.emplace();
    put.Data->append(static_cast<const char*>(data), size);
  }
  put.IsPut = true;
}

void TODBCParameters::KeepSet(SQLULEN set) {
  kept_[set] = std::exchange(put_, std::vector<TPutValue>(put_.size()));
  asked_ = 0;
}

void TODBCParameters::ResumeSet(SQLULEN set) {
  if (auto kept = kept_.extract(set)) put_ = std::move(kept.mapped());
}

TSQLState TODBCParameters::Read(SQLULEN set, TDiagnostics& diagnostics) {
  TSQLState worst = ssSuccess;
  for (size_t index = 0; index < values_.size(); ++index) {
    const TSQLState state = ReadValue(index, set);
    if (state == ssSuccess) continue;
    diagnostics.Add(state, {}, static_cast<int64_t>(set) + 1, static_cast<int32_t>(index) + 1);
    worst = std::max(worst, state);
    if (IsError(state)) break;
  }
  return worst;
}

void TODBCParameters::LeaveSet() {
  if (asked_ > 0) put_.assign(put_.size(), {});
  asked_ = 0;
}

TSQLState TODBCParameters::ReadValue(size_t index, SQLULEN set) {
  rynx::TParamValue& value = values_[index];
  value = {};
  TBinding& binding = bindings_[index];
  const SQLLEN length = put_[index].IsAwaited ? SQL_DATA_AT_EXEC : LengthOf(binding, set);
  if (length == SQL_NULL_DATA || (length == SQL_COLUMN_IGNORE && binding.IsColumn)) return ssSuccess;
  try {
    if (IsAtExecution(length)) {
      const auto& data = put_[index].Data;
      return data ? binding.Reader.Read(data->data(), data->size(), value) : ssSuccess;
    }
    const void* const data = binding.Buffer.DataOf(set, offset_);
    if (binding.IsColumn && binding.Reader.IsCut(data, length)) return ss22001;
    return binding.Reader.Read(data, binding.Reader.SizeOf(data, length), value);
  } catch (const EODBCError& e) {
    return e.State();
  }
}

}  // namespace odbc
