// What becomes of an application's text before the engine sees it.
#pragma once

#include "SQL/StatementText.h"
#include "Statement/ODBC_Macros.h"

namespace odbc {

struct TTranslatedText {
  std::string SQL;
  bool IsStoredProc = false;  // it had {call p(...)}, now CALL p(...), or {? = call f(...)}, now SET ? = f(...)
};

class TODBCConnection;

// All that the connection's server needs. Nothing when the text stays as it is.
std::optional<TTranslatedText> RewriteText(const TODBCConnection& connection, const rynx::TSQLParser& parser,
                                           const rynx::TStatementText& scanned);

// Translates the escape clauses and the names in square brackets; all else stays as it is written.
TTranslatedText TranslateEscapes(TODBCMacros& macros);

// For servers that know neither catalogs nor schemas: removes the qualifiers that name the one we have made up.
std::string RemoveVirtualCatalogAndSchema(std::string_view sql, std::string_view virtualName);

// For servers that cannot cast AS VARCHAR: puts another type in the place of that one and its length.
std::string ReplaceCastVarchar(std::string_view sql, std::string_view replacement);

}  // namespace odbc
