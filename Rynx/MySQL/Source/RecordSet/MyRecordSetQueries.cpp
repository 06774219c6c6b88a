// TMySQLRecordSet: opening and reopening texts of its own, with what their output parameters give back.
#include "Data/FieldValue.h"
#include "RecordSet/MyRecordSet.h"
#include "SQL/ParamList.h"

namespace rynx {
namespace {

TFetchMode ModeOf(const TRecordSetOptions& options) {
  if (options.UniDirectional) return fmUniDirectional;
  return options.FetchAll ? fmFetchAll : fmOnDemand;
}

// A large object of the caller's stays the parameter's value, with the new content.
void SetOutput(TNamedParam& param, const Variant& value) {
  const TDataType type = param.GetDataType();
  // A short text is a large object, too, once it has been in a variable.
  if (IsTextDataType(type) && !value.IsNull()) return param.SetValue(AsTypedValue(value).second);
  if (!IsBlobDataType(type)) return param.SetValue(value);
  param.CheckObject();
  param.SetItemNull(0);
  if (!value.IsNull()) param.GetItemObject(0)->SetAsString(AsTypedValue(value).second);
  param.SetNull(value.IsNull());
}

// A function's result is the first field; the other outputs have the names of their variables.
void ReadOutParams(TMySQLRecordSet& records, TParamDescs& params) {
  constexpr TItem kOnlyRow = 1;
  const TFieldDescs fields(records.Fields().begin(), records.Fields().end());
  for (TNamedParam& param : params) {
    if (param.ParamType < pdOutput) continue;
    const std::optional<size_t> field = param.ParamType == pdResult ? 0 : FindField(fields, '@' + param.Name);
    if (field) SetOutput(param, records.GetFieldAsVariant(kOnlyRow, *field));
  }
}

}  // namespace

void TMySQLRecordSet::OpenQuery(std::string sql, const TFieldContext& context) {
  Close();
  if (!Options.OpenNext) {
    ownSQL_ = std::move(sql);
    return ExecQuery(context, ModeOf(Options));
  }
  ownSQL_.clear();
  BeginCommands();
  CheckNextResult();
  OpenOwnSQL(context, ModeOf(Options));
}

void TMySQLRecordSet::OpenCommand(const TFieldContext& context) {
  if (Options.OpenNext) return OpenQuery({}, context);
  Close();
  ExecCommand(context, ModeOf(Options));
}

void TMySQLRecordSet::BeginCommands() {
  command_.Begin(command_.Timeout());
  Begin(command_.Timeout());
}

void TMySQLRecordSet::ExecQuery(const TFieldContext& context, TFetchMode mode) {
  BeginCommands();
  command_.Execute(ownSQL_, /*quotesNames=*/true);  // GenerateTableSQL may have made it
  OpenOwnSQL(context, mode);
  exec_ = &TMySQLRecordSet::ExecQuery;
}

// The statements that are made of the query have no place for its parameters.
void TMySQLRecordSet::ExecCommand(const TFieldContext& context, TFetchMode mode) {
  BeginCommands();
  ownSQL_ = command_.SQLWithValues();
  command_.Execute();
  OpenOwnSQL(context, mode);
  exec_ = &TMySQLRecordSet::ExecCommand;
}

void TMySQLRecordSet::OpenOwnSQL(const TFieldContext& context, TFetchMode mode) {
  const TSQLParser parser(ownSQL_, !connection_.NoBackslashEscapes());
  const TStatementText scanned = ScanStatement(parser);
  TFieldContext own = context;
  own.IsShowStatement = scanned.Type == qtCursor;
  const bool hasOutputs = command_.IsSelectParams();
  const bool isOneSource = !scanned.HasSeveralStatements || (Options.Keys.UseHandler && IsHandlerText(parser));
  Open(isOneSource ? ownSQL_ : std::string_view(), own, hasOutputs ? fmFetchAll : mode);
  if (!hasOutputs) return;
  command_.Options.CanReadParams = RecordCount() == 1;  // sql_select_limit may be 0
  if (command_.Options.CanReadParams) ReadOutParams(*this, command_.Params());
}

bool TMySQLRecordSet::CheckNextResult() {
  Close();
  if (!std::exchange(isAtNextResult_, true)) command_.NextResult();
  return command_.HasResult();
}

void TMySQLRecordSet::Reopen() {
  const auto exec = exec_;
  if (sql_.empty() && !exec) return;
  BeginCommands();
  const std::string_view sql = sql_;
  const TFieldContext context = *context_;
  std::optional<TMemData> before;
  before.swap(data_);
  if (before) before->Close();
  if (smartFetch_) {
    OpenSmartFetch(ownSQL_, context, smartFetch_->Options());
  } else {
    Close();
    if (OnReopen) OnReopen();
    if (exec) {
      (this->*exec)(context, mode_);
    } else {
      command_.Execute(sql);
      Open(sql, context, mode_);
    }
  }
  try {
    if (before && data_) data_->TakeSettings(*before);
  } catch (...) {
    Close();
    throw;
  }
}

std::shared_ptr<TMySQLRecordSet> OpenRecordSet(TMySQLConnection& connection, std::string sql) {
  struct TOpened {
    TOpened(TMySQLConnection& connection, std::string sql)
        : SQL(std::move(sql)), Command(connection), Records(connection, Command) {}

    std::string SQL;
    TMySQLCommand Command;
    TMySQLRecordSet Records;
  };
  const auto opened = std::make_shared<TOpened>(connection, std::move(sql));
  opened->Command.Begin(connection.Timeout());
  opened->Records.Begin(connection.Timeout());
  opened->Command.Execute(opened->SQL);
  opened->Records.Open(opened->SQL, connection.FieldContext(connection.DataTypeMap), fmFetchAll);
  opened->Command.Close();
  if (opened->Records.RecordCount() == 0) return nullptr;
  return {opened, &opened->Records};
}

}  // namespace rynx
