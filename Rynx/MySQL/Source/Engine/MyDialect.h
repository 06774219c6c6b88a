// How names of tables, columns and routines are written in MySQL.
#pragma once

#include <string>
#include <string_view>

namespace rynx {

// The name in backquotes, whatever characters it holds: for names that come from the server.
std::string QuoteName(std::string_view name);

// The name that a text in backquotes, double quotes or apostrophes spells. Other text is the name itself.
std::string UnquoteName(std::string_view text);

// The last two parts of a name written with dots, out of their quotes. MySQL's databases are ODBC's catalogs.
struct TObjectName {
  std::string Database;  // may be empty
  std::string Name;
};
TObjectName SplitObjectName(std::string_view text);

// A name as an application writes it, dots and quotes included, made safe for SQL: each part is quoted if it was, or
// if it holds other characters than plain names do.
std::string NormalizeName(std::string_view text);

}  // namespace rynx
