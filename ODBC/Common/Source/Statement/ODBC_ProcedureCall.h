// A text that calls procedures or functions, as TranslateEscapes has written it, and so may set its parameters.
#pragma once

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
  // The parser's text must outlive the call.
  explicit TProcedureCall(rynx::TSQLParser parser);

  // Whether the call sets the parameter with this number.
  bool IsOutput(const TIPDesc& parameter, SQLUSMALLINT number) const;

  // The text that runs the call with these values. What it sets goes through variables of the session, which a query
  // at the end reads: it has a column for each parameter, NULL where nothing is set.
  std::string SQL(const TIPDescriptors& parameters, std::span<const rynx::TParamValue> values,
                  const rynx::TMyLiterals& literals) const;
  // Whether a result is that query's.
  bool IsOutput(const rynx::TMySqlFieldInfos& fields) const;

 private:
  struct TMarker {
    size_t Position;
    bool IsReturnValue;
  };

  std::string_view sql_;
  std::vector<TMarker> markers_;
  bool isEnded_ = false;  // by a semicolon
};

}  // namespace odbc
