// How names of tables, columns and routines are written in MySQL.
#pragma once

#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace rynx {

// The name in backquotes, whatever characters it holds: for names that come from the server.
std::string QuoteName(std::string_view name);

// Whether the text begins and ends with the same one of the backquote, the double quote and the apostrophe.
bool IsQuoted(std::string_view text);
// Whether it has other characters than a letter of ASCII and then those, digits, "_" and "$".
bool QuotesNeeded(std::string_view text);
// For names that an application has written: what is quoted already stays one name.
std::string Quote(std::string_view text);
std::string QuoteIfNeed(std::string_view text);

// The name that a text in backquotes, double quotes or apostrophes spells. Other text is the name itself.
std::string UnquoteName(std::string_view text);

// The last two parts of a name written with dots, out of their quotes. MySQL's databases are ODBC's catalogs.
struct TObjectName {
  std::string Database;  // may be empty
  std::string Name;
};
TObjectName SplitObjectName(std::string_view text);
std::string QuoteName(const TObjectName& name);
// With its database only where that is another than the current one, and with quotes only where they are needed.
std::string QualifyTableName(std::string_view database, std::string_view table, std::string_view currentDatabase);

// A name as an application writes it, dots and quotes included, made safe for SQL: each part is quoted if it was, or
// if it holds other characters than plain names do; with `quoteNames`, always. With `unQuoteNames` the parts
// lose their quotes instead, and only `quoteNames` gives them back to those that need them.
std::string NormalizeName(std::string_view text, bool quoteNames = false, bool unQuoteNames = false);

// Lists of names. They are read at each comma and semicolon, also in quotes, and written with commas.
std::vector<std::string> NamesToList(std::string_view text, bool normalizedName);
std::string NamesFromList(std::span<const std::string> names, bool normalizedName);
// Takes what stands before the next semicolon off the text, and answers it without its blanks.
std::string_view ExtractNextItem(std::string_view& text);

}  // namespace rynx
