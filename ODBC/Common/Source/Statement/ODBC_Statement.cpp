/*
 * Carries a statement from its text through execution to an open cursor and back. SetSQL trims,
 * scans and rewrites the text and hands it to the execution; OpenSmartFetch or OpenResult then
 * loads the records, and OpenCursor marks the cursor as open. LeaveResult undoes this in one
 * place, and Close ends the command as well. The state decides what a cancel has to give up. Other
 * threads may reach the statement through StopUsing and Break, which is why the descriptors in use
 * are atomic pointers.
 */
#include "Statement/ODBC_Statement.h"

#include <chrono>

#include "Handles/ODBC_Connection.h"
#include "Statement/ODBC_Positioned.h"
#include "Statement/ODBC_Rewrite.h"

namespace odbc {

TODBCStatement::TODBCStatement(TODBCConnection& connection)
    : TODBCObject(kHandleType, &connection),
      QueryTimeout(connection.QueryTimeout()),
      MetadataId(connection.MetadataID),
      command_(connection.Engine),
      records_(connection.Engine, command_),
      ownARD_(*this, dtARD),
      ownAPD_(*this, dtAPD),
      ird_(*this),
      ipd_(*this) {
  // The face converts values itself, from the types that ODBC expects.
  records_.Options.Types = {};
  records_.DataTypeMap.Enabled = false;
}

// Defined here because the header only declares TODBCPositioned, and its unique_ptr needs the
// whole type to delete it.
TODBCStatement::~TODBCStatement() = default;

TODBCPositioned& TODBCStatement::Positioned() {
  if (!positioned_) positioned_ = std::make_unique<TODBCPositioned>(*this);
  return *positioned_;
}

TODBCConnection& TODBCStatement::Connection() const {
  return static_cast<TODBCConnection&>(*Parent());
}

TODBCStatement::TInsideDescriptors TODBCStatement::EnterExplicit() {
  // The clock starts once, so the waits for both descriptors share a single time-out. A
  // QueryTimeout of 0 waits without limit, but a cancel still ends it.
  const auto checkPatience = [this, start = std::chrono::steady_clock::now()] {
    if (Presence().IsCancelled()) throw EODBCError(ssHY008);
    const bool isInTime = std::chrono::steady_clock::now() - start <= std::chrono::seconds(QueryTimeout);
    if (QueryTimeout != 0 && !isInTime) throw EODBCError(ssHYT00);
  };
  const auto enter = [&](TAppDescriptors* used) -> std::unique_lock<TPresence> {
    if (used->IsImplicit()) return {};
    auto inside = used->TODBCObject::Enter(checkPatience);
    // A descriptor that cannot be entered any more is given up, and the statement goes on with its
    // own.
    if (!inside) UseOwnFor(*used);
    return inside;
  };
  // Entering in the order of addresses keeps two statements that use the same pair in opposite
  // roles from waiting for each other. A descriptor that serves as both is entered once.
  const auto [first, second] = std::minmax({ard_.load(), apd_.load()});
  TInsideDescriptors inside{enter(first)};
  if (second != first) inside[1] = enter(second);
  return inside;
}

void TODBCStatement::StopUsing(const TAppDescriptors& descriptors) {
  if (ard_ != &descriptors && apd_ != &descriptors) return;
  const auto inside = IsInherited() ? std::unique_lock<TPresence>() : Enter();
  if (!inside && !IsInherited()) Presence().Close();  // another thread frees it; a call may still be inside
  UseOwnFor(descriptors);
}

void TODBCStatement::UseOwnFor(const TAppDescriptors& freed) {
  if (ard_ == &freed) SetARD(nullptr);
  if (apd_ == &freed) SetAPD(nullptr);
}

void TODBCStatement::SetSQL(std::string sql) {
  Close();
  // Must follow Close, which sets ssSqlParsed when there was an earlier text. If reading the new
  // one fails, the statement stays inactive.
  state_ = ssInactive;
  try {
    sql_ = std::move(sql);
    sql_ = kelvorn::Trim(sql_);
    ReadSQL();
  } catch (...) {
    sql_.clear();  // or closing the statement would make it one that can be run
    throw;
  }
  state_ = ssSqlParsed;
}

void TODBCStatement::ReadSQL() {
  rynx::TSQLParser parser(sql_, !Connection().Engine.NoBackslashEscapes());
  text_ = rynx::ScanStatement(parser);
  std::optional<TTranslatedText> translated = RewriteText(Connection(), parser, text_);
  if (translated) {
    // The parser and the scanned markers refer to the old text, so both are renewed before the
    // execution gets them.
    parser.SetText(sql_ = std::move(translated->SQL));
    text_ = rynx::ScanStatement(parser);
  }
  // The limit also keeps the cast in ParameterCount exact: 65536 would become 0.
  constexpr size_t kMostParameters = 65535;  // that ODBC has numbers for
  if (text_.Markers.size() > kMostParameters) throw EODBCError(ss42000, "A statement has 65535 parameters at most");
  execution_.SetSQL(parser, text_, translated.has_value(), translated && translated->IsStoredProc);
  // What is bound stays, also through texts that have fewer parameters.
  if (ipd_.Count() < ParameterCount()) ipd_.SetCount(ParameterCount());
}

void TODBCStatement::ResetParameters() {
  APD().UnbindAll();
  // Going down to none first drops the old records, and with them their types, before empty ones
  // are made.
  ipd_.SetCount(0);
  ipd_.SetCount(ParameterCount());
}

bool TODBCStatement::ChangesRows() const {
  return text_.Type == rynx::qtInsert || text_.Type == rynx::qtUpdate || text_.Type == rynx::qtDelete;
}

void TODBCStatement::DescribeResult() {
  if (state_ != ssSqlParsed || isDescribed_) return;
  command_.Begin(static_cast<int>(QueryTimeout));
  if (!ChangesRows() && !text_.HasSeveralStatements && !execution_.IsProcedureCall())
    SetFields(command_.Describe(sql_));
  // Set even when there was nothing to ask the server, so the question is not raised again. If
  // Describe throws, it stays false and the next call tries once more.
  isDescribed_ = true;
}

bool TODBCStatement::IsQuery() const {
  return text_.Type == rynx::qtSelect && !text_.HasSeveralStatements && !execution_.IsProcedureCall();
}

rynx::TFieldContext TODBCStatement::FieldContext() const {
  rynx::TFieldContext context = Connection().FieldContext();
  context.IsShowStatement = text_.Type == rynx::qtCursor;
  return context;
}

void TODBCStatement::ForgetFields() {
  // The IRD points at the fields inside records_, so it lets go of them before the records are
  // closed or filled anew.
  ird_.SetFields(nullptr);
  isDescribed_ = false;
}

void TODBCStatement::SetFields(const rynx::TMySqlFieldInfos& infos) {
  records_.InitFields(infos, FieldContext());
  ird_.SetFields(&Fields());
}

bool TODBCStatement::OpenSmartFetch(std::string_view sql) {
  // Only keyset-driven and dynamic cursors go on from here.
  if (CursorType <= ctStatic || !IsQuery()) return false;
  ForgetFields();
  records_.FetchRows = TODBCSettings::kMinSmartFetchRows;
  try {
    records_.OpenSmartFetch(std::string(sql), FieldContext(), {.LiveBlockOnSmartFetch = CursorType == ctDynamic});
    // Only this kind of failure means that the query cannot carry such a cursor. Other errors go
    // to the caller.
    return true;
  } catch (const rynx::ESmartFetchError&) {
    return false;
  }
}

void TODBCStatement::OpenResult() {
  // These rows come from the records, not from a result of the command, so this has to be asked
  // first.
  if (records_.IsSmartFetch()) return OpenCursor();
  if (!command_.HasResult()) return;
  ForgetFields();
  records_.Open(IsQuery() ? sql_ : std::string_view(), FieldContext(),
                CursorType == ctForwardOnly ? rynx::fmUniDirectional : rynx::fmFetchAll);
  // A cursor that was to keep keys gets here when OpenSmartFetch has not served it. All rows have
  // been fetched, which makes it static, and 01S02 tells the application of the change.
  if (CursorType > ctStatic) {
    CursorType = ctStatic;
    Diagnostics().Add(ss01S02);
  }
  OpenCursor();
}

void TODBCStatement::OpenRows(rynx::TMySQLFieldDescs fields, rynx::TMemData rows) {
  records_.Open(std::move(fields), std::move(rows));
  OpenCursor();
}

void TODBCStatement::OpenCursor() {
  ird_.SetFields(&Fields());
  RowCount = -1;
  state_ = ssFetching;
}

void TODBCStatement::Close() {
  // The result goes before the command that it was read from.
  LeaveResult();
  command_.Close();
}

void TODBCStatement::LeaveResult() {
  ForgetFields();
  rowset_.Close();
  cursor_.Close();
  records_.Close();
  RowCount = -1;
  // A result that the driver made itself has no text to run again.
  state_ = sql_.empty() ? ssInactive : ssSqlParsed;
}

// The rows and records are the other thread's own: it only learns that it is to stop.
void TODBCStatement::Break() {
  try {
    records_.BreakFetch();
  } catch (const std::exception& e) {
    // The message is kept for the application, and the exception still reaches the caller.
    Diagnostics().Add(ssHY018, e.what());
    throw;
  }
}

void TODBCStatement::CancelIdle() {
  Diagnostics().Clear();
  if (state_ == ssNeedColumnData) return positioned_->CancelNeedPutData();
  // Nothing has run yet, so the text is simply ready to be executed again.
  if (state_ == ssNeedParamData) state_ = ssSqlParsed;
  try {
    if (state_ == ssParamDataAvailable) execution_.LeaveOutputs();
    // The state is read anew here, so a cursor that is open once the outputs are left is closed,
    // too.
    if (state_ == ssFetching || state_ == ssFetched) Close();
  } catch (const std::exception& e) {
    Diagnostics().Add(ssHY000, e.what());
    throw;
  }
}

void TODBCStatement::CloseForGood() {
  // These four descriptors are members of the statement, so their handles must not outlast it.
  for (TODBCDescriptors* descriptors : std::initializer_list<TODBCDescriptors*>{&ownARD_, &ownAPD_, &ird_, &ipd_})
    Retire<TODBCDescriptors>(descriptors->Handle());
  try {
    Close();
  } catch (const std::exception&) {
    // There is no handle left to tell it on. If it has cost the transaction, the commit says so.
  }
}

}  // namespace odbc
