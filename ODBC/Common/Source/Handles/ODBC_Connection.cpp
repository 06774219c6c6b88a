/*
 * Carries a connection through its life: Connect stores the settings, builds both sets of type
 * rules and opens the engine, and Disconnect frees the children before it closes the session.
 * Recognised applications are kept in the environment, so what one connection learns counts for
 * its siblings too. Setters for live values tell the engine and keep two copies, one for this
 * session and one as attributes.
 */
#include "Handles/ODBC_Connection.h"

#include "Handles/ODBC_Environment.h"

namespace odbc {
namespace {

// Takes exactly one level. The constants are single bits, so a combination such as 3 throws.
rynx::TZnIsolationLevel LevelOf(SQLUINTEGER isolation) {
  switch (isolation) {
    case SQL_TXN_READ_UNCOMMITTED:
      return rynx::ilReadUnCommitted;
    case SQL_TXN_READ_COMMITTED:
      return rynx::ilReadCommitted;
    case SQL_TXN_REPEATABLE_READ:
      return rynx::ilRepeatableRead;
    case SQL_TXN_SERIALIZABLE:
      return rynx::ilIsolated;
    default:
      throw kelvorn::Exception("Internal error: unsupported transaction isolation level");
  }
}

rynx::TMyMapRules MapRulesOf(const TODBCSettings& settings, bool isSignedOnly) {
  using namespace rynx;
  TMyMapRules rules;
  const auto hold = [&rules](std::initializer_list<TDBType> types, TDataType dataType) {
    for (const TDBType type : types) rules.AddRule({type, dataType});
  };
  if (settings.MappingTimeStampAsVarChar) hold({dbTimestamp}, dtAStr);
  if (settings.StringTypes != stmDefault) {
    const bool isWide = settings.StringTypes == stmUnicode;
    hold({dbChar, dbVarchar}, isWide ? dtWStr : dtAStr);
    hold({dbTinyText, dbText, dbMediumText, dbLongText}, isWide ? dtWideMemo : dtMemo);
  }
  // Each unsigned type moves to a wider signed one: 255 does not fit a signed byte but does fit
  // dtInt16, and 65535 needs dtInt32.
  if (isSignedOnly) {
    hold({dbTinyintUnsigned, dbYear}, dtInt16);
    hold({dbSmallintUnsigned, dbMediumintUnsigned}, dtInt32);
    hold({dbIntegerUnsigned, dbBigintUnsigned}, dtInt64);
  }
  return rules;
}

}  // namespace

TODBCConnection::TODBCConnection(TODBCEnvironment& environment) : TODBCObject(kHandleType, &environment) {}

// FreeAll also waits for children that other threads are still freeing, which the plain
// destruction of the members would not do.
TODBCConnection::~TODBCConnection() {
  Statements.FreeAll();
  Descriptors.FreeAll();
}

TODBCEnvironment& TODBCConnection::Environment() const {
  return static_cast<TODBCEnvironment&>(*Parent());
}

// Zero means that the settings name no version, and the environment's counts.
int TODBCConnection::Behavior() const {
  return settings_.Behavior ? settings_.Behavior : Environment().Version;
}

void TODBCConnection::Connect(const TODBCSettings& settings) {
  if (IsConnected()) Disconnect();
  if (Engine.SessionNumber() != 0) FreeChildren();  // of a session that was lost
  settings_ = settings;
  // A fresh string for each connect, shared with the engine through settings_, so that a warning
  // of an earlier connect is not reported again.
  settings_.SSH.Warning = std::make_shared<std::string>();
  usualRules_ = MapRulesOf(settings, false);
  signedRules_ = MapRulesOf(settings, true);
  // Comes after both sets are built. If Management Studio is already known to the environment, the
  // signed rules hold from the start.
  InitDataTypeMapRules();
  formats_ = rynx::RegionalFormatSettings(settings.RegionalNumberSettings, settings.RegionalDateTimeSettings);
  try {
    Engine.SetReadOnly(settings.ReadOnly);
    Engine.Connect(settings_);
  } catch (const kelvorn::EZnError& e) {
    throw EODBCError(ss08001, e.Message());
  }
  if (!settings_.SSH.Warning->empty()) Diagnostics().Add(ss01000, *settings_.SSH.Warning);
}

// The detector starts over, since the next connect brings its sequence of questions from the
// beginning. Statements have to go while the engine still has its session, because closing them
// may deal with results that are left.
void TODBCConnection::Disconnect() {
  detector_ = {};
  FreeChildren();
  Engine.Disconnect();
}

void TODBCConnection::FreeChildren() {
  Statements.FreeAll([](TODBCStatement& statement) { statement.CloseForGood(); });
  Descriptors.FreeAll();
}

// Expects a statement that is already retired. It must leave the list on every way out: FreeAll
// cannot retire it a second time and would wait for it forever.
void TODBCConnection::Free(TODBCStatement* statement) {
  const auto free = [this](TODBCStatement* closed) { Statements.Free(closed); };
  // Also when the host cancels this thread meanwhile.
  const std::unique_ptr<TODBCStatement, decltype(free)> freed(statement, free);
  statement->CloseForGood();
}

rynx::TFieldContext TODBCConnection::FieldContext() const {
  return Engine.FieldContext(*mapRules_);
}

// Only swaps a pointer, so a thread that reads the rules meanwhile sees one complete set or the
// other.
void TODBCConnection::InitDataTypeMapRules() {
  mapRules_ = IsClient(caMicrosoftSMS) ? &signedRules_ : &usualRules_;
}

bool TODBCConnection::IsClient(TClientApplication application) const {
  return Environment().Clients.Has(application);
}

void TODBCConnection::DetectClient(SQLUSMALLINT infoType) {
  for (const TClientApplication application : detector_.Detect(infoType)) Recognise(application);
}

void TODBCConnection::DetectMicrosoftJet(std::string_view applicationName) {
  if (applicationName == "Microsoft Jet") Recognise(caMicrosoftJet);
}

// The application is noted first, because InitDataTypeMapRules asks IsClient for it.
void TODBCConnection::Recognise(TClientApplication application) {
  Environment().Clients.Add(application);
  if (application == caMicrosoftJet || application == caMicrosoftSMS || application == caDBeaver)
    InitDataTypeMapRules();
}

void TODBCConnection::SetTransactionIsolation(SQLUINTEGER isolation) {
  transactionIsolation_ = isolation;
  Engine.SetIsolationLevel(LevelOf(isolation));
}

std::string TODBCConnection::CurrentCatalog() {
  if (!Capabilities.IsCatalogSupported) {
    const bool isOffered = Capabilities.IsVirtualCatalogSupported && IsClient(caMicrosoftSMS_0);
    return isOffered || Capabilities.IsVirtualCatalogRequired ? kVirtualName : "";
  }
  const std::string database = Engine.Database();
  if (!database.empty()) return database;
  // With no database chosen, a system one stands in. Servers before 5 have no information_schema.
  return Engine.Version().Major < 5 ? "mysql" : "information_schema";
}

// The reference points into settings_, so the next Connect changes what it shows.
const std::string& TODBCConnection::DataSourceName() const {
  if (!settings_.DSN.empty()) return settings_.DSN;
  return settings_.FileDSN.empty() ? settings_.SaveFile : settings_.FileDSN;
}

void TODBCConnection::SetTimeout(SQLUINTEGER seconds) {
  settings_.ConnectionTimeout = attributes_.ConnectionTimeout = seconds;
  hasTimeoutAttribute_ = true;
  Engine.SetTimeout(settings_.ConnectionTimeout);
}

// A time-out set as an attribute counts as chosen even if it equals kUsualTimeout. With no query
// time-out, that same number from the defaults gives 0 instead.
int TODBCConnection::EndTransactionTimeout() const {
  if (settings_.QueryTimeout > 0) return settings_.QueryTimeout;
  const bool isChosen = hasTimeoutAttribute_ || settings_.ConnectionTimeout != rynx::TMySqlOptions::kUsualTimeout;
  return isChosen ? settings_.ConnectionTimeout : 0;
}

// The engine goes first: if it throws, both copies keep the old value.
void TODBCConnection::SetReadOnly(bool on) {
  Engine.SetReadOnly(on);
  settings_.ReadOnly = attributes_.ReadOnly = on;
}

void TODBCConnection::SetCurrentCatalog(const std::string& name) {
  if (!Capabilities.IsCatalogSupported) return;
  Engine.SetDatabase(name);
  settings_.Database = attributes_.Database = name;
}

}  // namespace odbc
