// The escape clauses of ODBC, {fn ...}, {d ...} and their like, and names in square brackets: what they become for a
// server. What is not known is passed on, for the server to read or to refuse.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "Handles/ODBC_Platform.h"
#include "SQL/Lexer.h"

namespace odbc {

// Reads one text, through a parser that passes over neither blanks nor comments. Throws 42000 at clauses that are
// nested too deeply.
class TODBCMacros {
 public:
  // Without a quote, square brackets stay. A server that reads clauses itself has them kept.
  TODBCMacros(rynx::TSQLParser parser, char identifierQuote, bool keepEscapeClauses);
  virtual ~TODBCMacros() = default;

  // Reads a token, or a whole name in square brackets, and appends it as the server takes it. False at the end.
  bool CopyNext(std::string& text);
  const rynx::TSQLToken& Token() const { return parser_.Token(); }
  // Reads on past these words and symbols, if they are what follows.
  bool Take(std::initializer_list<std::string_view> wordsAndSymbols);

  // Behind an opening brace: reads the clause with its closing one. Reads nothing when it is none of those known
  // here.
  std::optional<std::string> ParseMacro();
  // Up to the closing brace or the end of the text: nested clauses translated, comments as blanks.
  std::string ParseContent();

  // A text with a list in round brackets, as ParseContent makes it. The arguments keep their blanks; one that is left
  // out is NULL.
  struct TParams {
    std::string_view Before;
    std::vector<std::string_view> List;
    bool IsClosed = false;
  };
  TParams ParseParams(std::string_view text) const;
  // None, when the list is not closed.
  std::vector<std::string_view> GetParams(std::string_view text) const;

  // "SQL_VARCHAR(20)". SQL_UNKNOWN_TYPE for what is no name of a type.
  struct TConvertType {
    SQLSMALLINT Code;
    std::string_view Suffix;
  };
  static TConvertType ParseConvertType(std::string_view text);

  // The arguments come with their brackets.
  virtual std::string GetFunctionText(std::string_view name, const std::string& args) const;
  virtual std::string GetConvertText(std::string_view expression, std::string_view type) const;

 protected:
  // Of the clauses but {fn}. The keyword is in lower case.
  virtual std::string GetClauseText(std::string_view keyword, const std::string& content) const;

 private:
  bool CopyBracketedName(std::string& text);
  std::string ParseFunction();

  rynx::TSQLParser parser_;
  char identifierQuote_;
  bool keepEscapeClauses_;
  bool isAfterValue_ = false;  // a square bracket here would be a subscript
  int depth_ = 0;
};

class TODBCMySQLMacros : public TODBCMacros {
 public:
  TODBCMySQLMacros(rynx::TSQLParser parser, std::string usedCharset, int serverPrimaryVer)
      : TODBCMacros(parser, '`', true), usedCharset_(std::move(usedCharset)), serverPrimaryVer_(serverPrimaryVer) {}

  std::string GetFunctionText(std::string_view name, const std::string& args) const override;
  std::string GetConvertText(std::string_view expression, std::string_view type) const override;

 protected:
  std::string GetClauseText(std::string_view keyword, const std::string& content) const override;

 private:
  std::string usedCharset_;
  int serverPrimaryVer_;
};

// Puts a translation in the place of the opening brace that ends the text, without letting two words run together.
void ReplaceBrace(std::string& text, std::string_view translation);

}  // namespace odbc
