// The connection handle.
#pragma once

#include "Engine/MyConnection.h"
#include "Handles/ODBC_Clients.h"
#include "Handles/ODBC_ConnectionString.h"
#include "Statement/ODBC_Statement.h"

namespace odbc {

class TODBCEnvironment;

// The kinds of objects that a server has; here those of MySQL. For applications that cannot do without catalogs or
// schemas, a server that has none gets a virtual one.
struct TODBCCapabilities {
  bool IsCatalogSupported = true;
  bool IsSchemaSupported = false;
  bool IsProceduresSupported = true;
  bool IsVirtualCatalogSupported = false;  // only Management Studio is shown it
  bool IsVirtualCatalogRequired = false;
  bool IsVirtualSchemaRequired = false;
  std::string_view TableauCastVarcharReplacement = {};  // for a server that cannot cast to VARCHAR
};
// Of the virtual catalog, and of the virtual schema.
constexpr char kVirtualName[] = "default";

class TODBCConnection : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DBC;

  explicit TODBCConnection(TODBCEnvironment& environment);
  ~TODBCConnection() override;

  TODBCEnvironment& Environment() const;
  // The ODBC version whose SQLSTATEs and date and time types the application gets.
  int Behavior() const;

  // Opens the connection with these settings, in place of one that is open. Throws 08001 with the server's words when
  // it refuses.
  void Connect(const TODBCSettings& settings);
  // Frees the statements and descriptors first.
  void Disconnect();
  // For who has retired the statement. Sees what is left of its results through, first.
  void Free(TODBCStatement* statement);
  bool IsConnected() const { return Engine.IsConnected(); }

  // What the connection is open with, or was opened with last.
  const TODBCSettings& Settings() const { return settings_; }
  // What the application has set as attributes: it stands in for keywords that a connection string leaves out.
  const TODBCSettings& Attributes() const { return attributes_; }
  // A value that is set acts as an attribute does. Codes that are not ours are the engine's.
  void SetProp(rynx::TPropertyCode code, const rynx::Variant& value);
  rynx::Variant GetProp(rynx::TPropertyCode code);
  // How result columns are typed.
  rynx::TFieldContext FieldContext() const;
  // How numbers and dates look as text.
  const rynx::TFormatSettings& Formats() const { return formats_; }

  // Takes note of a question to SQLGetInfo, and of the name that an application gives itself.
  void DetectClient(SQLUSMALLINT infoType);
  void DetectMicrosoftJet(std::string_view applicationName);
  bool IsClient(TClientApplication application) const;

  // Attributes.
  SQLUINTEGER TransactionIsolation() const { return transactionIsolation_; }
  void SetTransactionIsolation(SQLUINTEGER isolation);
  SQLUINTEGER Timeout() const { return settings_.ConnectionTimeout; }
  void SetTimeout(SQLUINTEGER seconds);
  SQLUINTEGER QueryTimeout() const { return settings_.QueryTimeout; }
  void SetQueryTimeout(SQLUINTEGER seconds) { settings_.QueryTimeout = attributes_.QueryTimeout = seconds; }
  // For COMMIT and ROLLBACK: a time-out that the application has chosen, else none. Given up half-way, nobody can say
  // what has become of the transaction.
  int EndTransactionTimeout() const;
  bool IsReadOnly() const { return settings_.ReadOnly; }
  void SetReadOnly(bool on);
  std::string CurrentCatalog();
  void SetCurrentCatalog(const std::string& name);
  std::string CurrentSchema() const { return Capabilities.IsVirtualSchemaRequired ? kVirtualName : ""; }
  bool MetadataID = false;

  // Names for diagnostics and information. The data source's is that of the file for connections made with one; those
  // made by SQLConnect have none.
  const std::string& Server() const { return settings_.Server; }
  const std::string& DataSourceName() const;

  TODBCCapabilities Capabilities;
  rynx::TMySQLConnection Engine;
  TChildren<TODBCStatement> Statements;
  TChildren<TAppDescriptors> Descriptors;

 private:
  void FreeChildren();
  void Recognise(TClientApplication application);
  void InitDataTypeMapRules();

  TODBCSettings attributes_;
  TODBCSettings settings_;
  TClientDetector detector_;
  // Both stay as they are while the connection is open: an application may be recognised while another of its threads
  // reads the rules.
  rynx::TMyMapRules usualRules_, signedRules_;
  std::atomic<const rynx::TMyMapRules*> mapRules_ = &usualRules_;
  rynx::TFormatSettings formats_;
  bool hasTimeoutAttribute_ = false;
  SQLUINTEGER transactionIsolation_ = SQL_TXN_READ_COMMITTED;
};

}  // namespace odbc
