// The escape clause that calls a procedure, {call p(?, 1)}, or a function, {? = call f(?)}.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "Descriptors/ODBC_Descriptors.h"
#include "Engine/MyLiterals.h"
#include "Protocol/MySqlTypes.h"
#include "SQL/Lexer.h"

namespace odbc {

class TProcedureCall {
 public:
  // Nothing when the text is something else.
  static std::optional<TProcedureCall> Parse(rynx::TSQLParser parser);

  // Whether the call sets the parameter with this number.
  bool IsOutput(const TIPDesc& parameter, SQLUSMALLINT number) const;

  // The text that runs the call with these values. What it sets goes through variables of the session, which a query
  // at the end reads: it has a column for each parameter, NULL where nothing is set.
  std::string SQL(const TIPDescriptors& parameters, std::span<const rynx::TParamValue> values,
                  const rynx::TMyLiterals& literals) const;
  // Whether a result is that query's.
  bool IsOutput(const rynx::TMySqlFieldInfos& fields) const;

 private:
  bool returnsValue_ = false;
  std::string name_;
  std::string arguments_;        // with their brackets
  std::vector<size_t> markers_;  // in the arguments
};

}  // namespace odbc
