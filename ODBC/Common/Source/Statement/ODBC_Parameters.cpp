#include "Statement/ODBC_Parameters.h"

#include <algorithm>

namespace odbc {

using kelvorn::Load;

namespace {

bool IsInput(const TIPDesc& parameter) {
  return parameter.ParameterType != SQL_PARAM_OUTPUT && parameter.ParameterType != SQL_PARAM_OUTPUT_STREAM;
}

bool IsAtExecution(SQLLEN length) {
  return length == SQL_DATA_AT_EXEC || length <= SQL_LEN_DATA_AT_EXEC_OFFSET;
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

SQLLEN TODBCParameters::LengthOf(const TBinding& binding, SQLULEN set) const {
  if (!binding.IsInput) return SQL_NULL_DATA;
  const void* const indicator = binding.Buffer.IndicatorOf(set, offset_);
  if (indicator && Load<SQLLEN>(indicator) == SQL_NULL_DATA) return SQL_NULL_DATA;
  const void* const length = binding.Buffer.LengthOf(set, offset_);
  return length ? Load<SQLLEN>(length) : SQL_NTS;
}

size_t TODBCParameters::NextAwaited(SQLULEN set) const {
  size_t index = asked_;
  while (index < values_.size() && !IsAtExecution(LengthOf(bindings_[index], set))) ++index;
  return index;
}

std::optional<SQLPOINTER> TODBCParameters::Ask(SQLULEN set) {
  const size_t index = NextAwaited(set);
  if (index == values_.size()) {
    asked_ = index;
    return std::nullopt;
  }
  put_[index] = {};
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
    const size_t size = reader.SizeOf(data, length);
    if (!put.Data) put.Data.emplace();
    put.Data->append(static_cast<const char*>(data), size);
  }
  put.IsPut = true;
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
  const SQLLEN length = LengthOf(binding, set);
  if (length == SQL_NULL_DATA) return ssSuccess;
  try {
    if (IsAtExecution(length)) {
      const auto& data = put_[index].Data;
      return data ? binding.Reader.Read(data->data(), data->size(), value) : ssSuccess;
    }
    const void* const data = binding.Buffer.DataOf(set, offset_);
    return binding.Reader.Read(data, binding.Reader.SizeOf(data, length), value);
  } catch (const EODBCError& e) {
    return e.State();
  }
}

}  // namespace odbc
