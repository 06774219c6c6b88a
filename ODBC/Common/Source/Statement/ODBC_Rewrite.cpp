/*
 * Rewrites an application's SQL in up to three passes, each working on the text that the one
 * before has left. Escape clauses are always translated; made-up qualifiers and casts to VARCHAR
 * are changed only where the connection's server or client asks for it. The last two passes share
 * ReplaceTokens, which copies a text token by token and lets a callback replace a run of tokens.
 * RewriteText picks the passes and answers nothing if the text comes out unchanged.
 */
#include "Statement/ODBC_Rewrite.h"

#include "Engine/MyDialect.h"
#include "Handles/ODBC_Connection.h"

namespace odbc {
namespace {

using namespace rynx;

// Behind the word CALL. A clause whose list is not closed is passed on.
std::string ParseProcCall(TODBCMacros& macros) {
  const std::string content = macros.ParseContent();
  const TODBCMacros::TParams params = macros.ParseParams(content);
  if (!params.IsClosed && params.Before.size() < content.size()) return content;
  // The parentheses are written even when the clause had none, so a bare name p becomes p().
  return NormalizeName(kelvorn::Trim(params.Before)) + '(' + kelvorn::Join(params.List, ",", std::identity()) + ')';
}

// Reads standard SQL, blanks too. `replace` may read on from a token, and answer what stands for all that it read.
std::string ReplaceTokens(std::string_view sql, auto replace) {
  TSQLParser parser(sql, kStandardSQLRules);
  parser.OmitBlank = parser.OmitComment = false;
  std::string text;
  while (parser.GetNext()) {
    // The callback reads ahead on a copy, so a pattern that breaks off half-way costs nothing: the
    // token is copied as it is and reading goes on right behind it.
    TSQLParser ahead = parser;
    const std::optional<std::string> replacement = replace(ahead);
    text += replacement ? *replacement : parser.Token().Text;
    if (replacement) parser = ahead;
  }
  return text;
}

bool NextIs(TSQLParser& parser, std::string_view wordOrSymbol) {
  return parser.GetNext() && parser.Token().Is(wordOrSymbol);
}

bool NextIs(TSQLParser& parser, TTokenKind kind) {
  return parser.GetNext() && parser.Token().Kind == kind;
}

}  // namespace

std::optional<TTranslatedText> RewriteText(const TODBCConnection& connection, const TSQLParser& parser,
                                           const TStatementText& scanned) {
  const TODBCCapabilities& server = connection.Capabilities;
  const bool hasVirtualNames = server.IsVirtualCatalogRequired || server.IsVirtualSchemaRequired;
  const bool replacesCast = !server.TableauCastVarcharReplacement.empty() && connection.IsClient(caTableau);
  // The common case leaves here, before a second parser goes through the text.
  if (scanned.Escapes.empty() && !hasVirtualNames && !replacesCast) return std::nullopt;

  TODBCMySQLMacros macros(parser, connection.Engine.UsedCharset(), connection.Engine.Version().Major);
  TTranslatedText text = TranslateEscapes(macros);
  if (hasVirtualNames) text.SQL = RemoveVirtualCatalogAndSchema(text.SQL, kVirtualName);
  if (replacesCast) text.SQL = ReplaceCastVarchar(text.SQL, server.TableauCastVarcharReplacement);
  if (text.SQL == parser.Text()) return std::nullopt;
  return text;
}

TTranslatedText TranslateEscapes(TODBCMacros& macros) {
  TTranslatedText translated;
  std::string& sql = translated.SQL;
  while (macros.CopyNext(sql)) {
    if (!macros.Token().Is("{")) continue;
    // The longer form is tried first. Its marker is put directly behind SET, which is how
    // TProcedureCall later knows it for a return value.
    const bool returnsValue = macros.Take({"?", "=", "CALL"});
    if (returnsValue || macros.Take({"CALL"})) {
      translated.IsStoredProc = true;
      ReplaceBrace(sql, (returnsValue ? "SET ? = " : "CALL ") + ParseProcCall(macros));
    } else if (const std::optional<std::string> clause = macros.ParseMacro()) {
      ReplaceBrace(sql, *clause);
    }
  }
  return translated;
}

std::string RemoveVirtualCatalogAndSchema(std::string_view sql, std::string_view virtualName) {
  const std::string quoted = '"' + std::string(virtualName) + '"';
  // Each qualifier goes with its dot. If v is the made-up name, v.v.t loses v. twice and becomes
  // t, while a v with no dot directly behind it stays.
  return ReplaceTokens(sql, [&](TSQLParser& parser) -> std::optional<std::string> {
    const bool isVirtual = parser.Token().Is(virtualName) || kelvorn::EqualsNoCase(parser.Token().Text, quoted);
    if (!isVirtual || !NextIs(parser, ".")) return std::nullopt;
    return "";
  });
}

std::string ReplaceCastVarchar(std::string_view sql, std::string_view replacement) {
  return ReplaceTokens(sql, [&](TSQLParser& parser) -> std::optional<std::string> {
    const size_t start = parser.Token().Position;
    if (!parser.Token().Is("AS") || !NextIs(parser, tkBlank) || !NextIs(parser, "VARCHAR")) return std::nullopt;
    // Takes AS and the blank exactly as they were written, then the new type. With CHAR as the
    // replacement, AS VARCHAR(20) becomes AS CHAR.
    const std::string cast = std::string(sql.substr(start, parser.Token().Position - start)).append(replacement);
    // This parenthesis closes the cast and has been read already, so it is put back. In the next
    // case the one that was read closes the length, and goes with it.
    if (NextIs(parser, ")")) return cast + ')';
    if (parser.Token().Is("(") && NextIs(parser, tkNumber) && NextIs(parser, ")")) return cast;
    return std::nullopt;
  });
}

}  // namespace odbc
