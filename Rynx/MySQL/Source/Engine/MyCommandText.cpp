// TMySQLCommand with a text and parameters of its own, and its settings by their codes.
#include <algorithm>

#include "Data/Blobs/CompressedBlob.h"
#include "Engine/MyBatch.h"
#include "Engine/MyParamDesc.h"
#include "SQL/ParamList.h"

namespace rynx {

struct TMySQLCommand::TOwnText {
  explicit TOwnText(TMySQLCommand& command) : Batch(command) {}

  std::string UserSQL;
  std::string SQL;
  TSQLParser Parser{{}};
  TStatementText Scanned;
  TParamDescs Params;
  TMyBatch Batch;
  bool IsPrepared = false;
};

namespace {

using C = TMySQLCommand;
using O = TMySQLCommand::TOptions;

constexpr auto kFalse = [](C&) { return Variant(false); };

constexpr TProperty<C> kProperties[] = {
    Accessors<&C::SetScanParams>(propScanParams),
    Property<&C::Options, &O::ScanParams>(propScanParams),
    Property<&C::Options, &O::DisableParamScan>(propDisableParamScan),
    Property<&C::Options, &O::QuoteNames>(propQuoteNames),
    Property<&C::Options, &O::CanReadParams>(propCanReadParams),
    Property<&C::Options, &O::StoredProc>(propStoredProc),
    SetOnly(Property<&C::Options, &O::AutoCommit>(propAutoCommit)),
    SetOnly(Property<&C::Options, &O::CompressBlob>(propCompressBlob)),
    SetOnly(Property<&C::Options, &O::EnableBCD>(propEnableBCD)),
    SetOnly(Property<&C::Options, &O::EnableFMTBCD>(propEnableFMTBCD)),
    SetOnly(Property<&C::Options, &O::BatchIters>(propBatchIters)),
    SetOnly(Property<&C::Options, &O::BatchOffset>(propBatchOffset)),
    Accessors<&C::Begin, &C::Timeout>(propCommandTimeout),
    Accessors<nullptr, &C::RowsAffected>(propRowsAffected),
    Accessors<nullptr, &C::IsSelectParams>(propIsSelectParams),
    Accessors<nullptr, &C::ParamsProcessed>(propParamsProcessed),
    {propParamsProcessed, kNoEffect},
    // Reserved.
    {TPropertyCode{40}, nullptr, kFalse},
    {TPropertyCode{92}, kNoEffect, kFalse},
};

std::vector<const TNamedParam*> ParamsOfMarkers(const TParamDescs& params, bool isStoredProc, size_t markers) {
  std::vector<const TNamedParam*> found;
  for (const TNamedParam& param : params)
    if (isStoredProc ? param.ParamType == pdInputOutput : param.ParamType != pdResult) found.push_back(&param);
  for (const TNamedParam& param : params)
    if (isStoredProc && param.ParamType == pdInput) found.push_back(&param);
  if (found.size() != markers)
    throw kelvorn::Exception(
        kelvorn::Format("Incorrect parameter count. Expected: %d; Actual: %d", markers, found.size()));
  return found;
}

// The values of a command's parameters, a set at a time.
class TParamSets {
 public:
  TParamSets(const TParamDescs& params, const O& options, size_t markers)
      : params_(ParamsOfMarkers(params, options.StoredProc, markers)),
        compresses_(options.CompressBlob == cbServer || options.CompressBlob == cbClientServer),
        holders_(markers),
        values_(markers) {}

  void CheckRange(size_t iters, size_t offset) const {
    for (const TNamedParam* param : params_)
      if (offset > param->GetArraySize() || iters > param->GetArraySize() - offset)
        throw kelvorn::Exception("Invalid batch parameters count");
  }

  // Good until the next is read.
  std::span<const TParamValue> Read(size_t set, const TMyLiterals& literals) {
    for (size_t i = 0; i < params_.size(); ++i) values_[i] = ValueOf(*params_[i], set, holders_[i], literals);
    return values_;
  }

 private:
  // What is encrypted would not get shorter by compressing it.
  TParamValue ValueOf(const TNamedParam& param, size_t set, TParamDesc& holder, const TMyLiterals& literals) const {
    if (param.GetItemNull(set)) return {};
    if (!param.GetEncryptor())
      return literals.ValueOf(holder, param.GetDataType(), param.GetItemValue(set), compresses_);
    holder = TParamDesc(param.GetDataType());
    holder.SetEncryptor(param.GetEncryptor());
    holder.SetValue(param.GetItemValue(set));
    return holder.GetValue();
  }

  const std::vector<const TNamedParam*> params_;
  const bool compresses_;
  std::vector<TParamDesc> holders_;
  std::vector<TParamValue> values_;
};

}  // namespace

void TMySQLCommand::SetProp(TPropertyCode code, const Variant& value) {
  SetProperty(kProperties, *this, code, value);
}

Variant TMySQLCommand::GetProp(TPropertyCode code) {
  return GetProperty(kProperties, *this, code);
}

TMySQLCommand::TOwnText& TMySQLCommand::OwnText() {
  if (!ownText_) ownText_ = std::make_shared<TOwnText>(*this);
  return *ownText_;
}

const std::string& TMySQLCommand::SQL() {
  return OwnText().SQL;
}

std::string TMySQLCommand::SQLWithValues() {
  const TOwnText& text = OwnText();
  TParamSets sets(text.Params, Options, text.Scanned.Markers.size());
  sets.CheckRange(1, Options.BatchOffset);
  TMyBatch batch(*this);
  batch.SetSQL(text.Parser, text.Scanned);
  batch.Start(1, false);
  batch.Add(sets.Read(Options.BatchOffset, Literals()));
  return std::string(batch.Text());
}

TParamDescs& TMySQLCommand::Params() {
  return OwnText().Params;
}

void TMySQLCommand::SetSQL(std::string sql) {
  TOwnText& text = OwnText();
  const bool escapes = !connection_.IsConnected() || !connection_.NoBackslashEscapes();
  TNamedSQL named = Options.DisableParamScan ? TNamedSQL{sql, {}} : ParseSQL(TSQLParser(sql, escapes));
  if (Options.ScanParams && !Options.DisableParamScan) {
    text.Params.clear();
    for (const std::string& name : named.Names) text.Params.emplace_back().Name = name;
  }
  text.UserSQL = std::move(sql);
  text.SQL = std::move(named.Text);
  text.Parser = TSQLParser(text.SQL, escapes);
  text.Scanned = ScanStatement(text.Parser);
  text.Batch.SetSQL(text.Parser, text.Scanned, /*isRewritten=*/Options.StoredProc);
  text.IsPrepared = false;
  Options.BatchIters = 1;
  Options.BatchOffset = 0;
}

void TMySQLCommand::SetScanParams(bool on) {
  const bool goesOn = !std::exchange(Options.ScanParams, on) && on;
  if (goesOn && ownText_ && !ownText_->UserSQL.empty()) SetSQL(ownText_->UserSQL);
}

void TMySQLCommand::Prepare() {
  // The outputs of a call are read by a second statement, and the server prepares but one.
  if (Options.StoredProc && OwnText().Scanned.HasSeveralStatements) return;
  Begin(timeout_);
  OwnText().Batch.Prepare(1);
  ownText_->IsPrepared = true;
}

void TMySQLCommand::Unprepare() {
  OwnText().Batch.Unprepare();
  ownText_->IsPrepared = false;
}

bool TMySQLCommand::GetPrepared() const {
  return ownText_ && ownText_->IsPrepared;
}

void TMySQLCommand::Execute() {
  ExecuteSets(Options.BatchIters, Options.BatchOffset, Options.BatchIters > 1);
}

bool TMySQLCommand::IsValidBatchSQL() {
  const TParsedSQLType type = OwnText().Scanned.Type;
  return type == qtInsert || type == qtUpdate || type == qtDelete;
}

void TMySQLCommand::ExecuteBatch(size_t iters, size_t offset) {
  if (!IsValidBatchSQL()) throw kelvorn::Exception("The SQL statement is not allowable for a bulk operation");
  ExecuteSets(iters, offset, true);
}

void TMySQLCommand::ExecuteSets(size_t iters, size_t offset, bool isBatch) {
  TOwnText& text = OwnText();
  TParamSets sets(text.Params, Options, text.Scanned.Markers.size());
  sets.CheckRange(iters, offset);

  Begin(timeout_);
  Options.CanReadParams = false;
  paramsProcessed_ = 0;
  int64_t rowsAffected = rowsAffected_ = 0;
  if (iters == 0) return;
  connection_.StartTransaction();
  // The server allows only so many prepared statements, so a failed batch must not keep its own.
  const struct TUnprepare {
    TOwnText& Text;
    ~TUnprepare() {
      if (!Text.IsPrepared) Text.Batch.Unprepare();
    }
  } unprepare{text};
  text.Batch.Start(iters, text.IsPrepared || (iters > 1 && text.Scanned.Type == qtInsert));
  TMyLiterals literals = Literals();
  literals.BooleanAsBit &= !text.Batch.IsPrepared();

  const bool countsRows = isBatch && text.Scanned.HasReturning && IsValidBatchSQL();
  try {
    for (size_t set = offset; set < offset + iters; ++set) {
      const std::span<const TParamValue> values = sets.Read(set, literals);
      if (!text.Batch.HasRoomFor(values)) SendSets(rowsAffected, countsRows);
      text.Batch.Add(values);
    }
    SendSets(rowsAffected, countsRows);
  } catch (const EFailOver& failOver) {
    if (paramsProcessed_ == 0) throw;
    throw failOver.Error;
  }
  Options.CanReadParams = IsSelectParams();
}

void TMySQLCommand::SendSets(int64_t& rowsAffected, bool countsRows) {
  TMyBatch& batch = ownText_->Batch;
  const size_t sets = batch.Count();
  try {
    batch.Send();
    // The server gives no count beside these rows, and an error may stand behind them.
    for (; countsRows && HasResult(); NextResult())
      while (Fetch()) ++rowsAffected;
  } catch (...) {
    paramsProcessed_ += batch.CountDone();
    throw;
  }
  paramsProcessed_ += sets;
  rowsAffected_ = rowsAffected += rowsAffected_;
}

bool TMySQLCommand::IsSelectParams() const {
  const auto isOutput = [](const TNamedParam& param) { return param.ParamType >= pdOutput; };
  return Options.StoredProc && ownText_ && std::ranges::any_of(ownText_->Params, isOutput) && answer_ &&
         !answer_->MoreResults();
}

}  // namespace rynx
