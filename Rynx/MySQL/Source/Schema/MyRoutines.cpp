/*
 * Finds the declaration of a stored routine and writes the SQL that calls it. CreateProcCall goes
 * the whole way: GetRoutineInfo fetches the parameter list, the return type and the sql_mode,
 * ParseRoutineParams reads them into parameters, CreateProcCallByParams builds the text, and the
 * command gets both. The sql_mode travels with the declaration because it decides how strings are
 * escaped and what DATE means. For a function the result is the first parameter, and the later
 * steps count on that.
 */
#include "Schema/MyRoutines.h"

#include <algorithm>
#include <charconv>

#include "Base/ScopedValue.h"
#include "Engine/MyDialect.h"
#include "Schema/MyCatalogQuery.h"
#include "SQL/ParamList.h"
#include "SQL/QueryText.h"

namespace rynx {
namespace {

using kelvorn::Exception;
using kelvorn::Format;

// Signed is also the type for entries that make no difference between the two. An empty Cast means
// that the variable is selected as it is.
struct TParamType {
  std::string_view Names;  // with blanks between them
  TDataType Signed;
  TDataType Unsigned = Signed;
  std::string_view Cast = {};  // gives a variable this type again
};
constexpr TParamType kParamTypes[] = {
    {"BIT", dtUInt64},
    {"BOOL BOOLEAN", dtInt8},
    {"TINYINT", dtInt8, dtUInt8, "SIGNED"},
    {"SMALLINT", dtInt16, dtUInt16, "SIGNED"},
    {"MEDIUMINT INT INTEGER", dtInt32, dtUInt32, "SIGNED"},
    {"BIGINT", dtInt64, dtUInt64, "SIGNED"},
    {"YEAR", dtUInt16, dtUInt16, "SIGNED"},
    {"DOUBLE FLOAT", dtFloat},
    {"DECIMAL NUMERIC", dtDecimal, dtDecimal, "DECIMAL"},
    {"CHAR NCHAR VARCHAR NVARCHAR VARCHARACTER ENUM SET", dtAStr},
    {"DATE", dtDate, dtDate, "DATE"},
    {"TIME", dtTime, dtTime, "TIME"},
    {"DATETIME", dtDateTime, dtDateTime, "DATETIME"},
    {"TIMESTAMP", dtDateTime},
    {"BINARY", dtBytes},
    {"VARBINARY", dtVarBytes},
    {"TINYBLOB BLOB MEDIUMBLOB LONGBLOB", dtBlob, dtBlob, "BINARY"},
    {"GEOMETRY POINT LINESTRING POLYGON GEOMETRYCOLLECTION MULTIPOINT MULTILINESTRING MULTIPOLYGON", dtBlob},
    {"TINYTEXT TEXT MEDIUMTEXT LONGTEXT JSON", dtMemo},
};

// Other words for them. One that stands for two is replaced before the second is looked at.
constexpr std::pair<std::string_view, std::string_view> kSynonyms[] = {
    {"INT1", "TINYINT"},
    {"INT2", "SMALLINT"},
    {"INT3", "MEDIUMINT"},
    {"MIDDLEINT", "MEDIUMINT"},
    {"INT4", "INT"},
    {"INT8", "BIGINT"},
    {"FLOAT4", "FLOAT"},
    {"FLOAT8", "DOUBLE"},
    {"REAL", "DOUBLE"},
    {"DEC", "DECIMAL"},
    {"FIXED", "DECIMAL"},
    {"CHARACTER", "CHAR"},
    {"CHAR VARYING", "VARCHAR"},
    {"NCHAR VARYING", "NVARCHAR"},
    {"NCHAR VARCHAR", "NVARCHAR"},
    {"LONG", "MEDIUMTEXT"},
    {"MEDIUMTEXT VARBINARY", "MEDIUMBLOB"},
};

// What follows a bracket is cut off, so DECIMAL(10,2) is looked up as DECIMAL. Names are compared
// as whole words, which keeps INT from being found inside POINT. Null for an unknown type.
const TParamType* FindParamType(std::string_view type) {
  for (const TParamType& entry : kParamTypes)
    if (TParser(entry.Names).ToLexem(type.substr(0, type.find('(')))) return &entry;
  return nullptr;
}

// Compares exactly, so the words must be in capitals with one blank between them. Nothing is
// returned for a name that is already the usual one.
std::optional<std::string_view> UsualName(std::string_view words) {
  for (const auto& [synonym, name] : kSynonyms)
    if (synonym == words) return name;
  return std::nullopt;
}

TDataType DataTypeOf(const TParamInfo& param, const TRoutineOptions& options, std::string_view text) {
  const TParamType* type = FindParamType(param.ParamType);
  if (!type) throw Exception(Format("Unknown column type \"%s\" in \"%s\"", param.ParamType, text));
  // BIT without a length has a negative size and counts as BIT(1), hence a boolean; BIT(8) goes on
  // to the table and becomes an unsigned integer.
  if (param.ParamType == "BIT" && param.Size <= 1) return dtBool;
  // This comes before the sign is looked at, so an unsigned TINYINT(1) is a boolean too.
  if (param.ParamType == "TINYINT" && param.Size == 1 && options.EnableBoolean) return dtBool;
  if (options.UseUnicode && type->Signed == dtAStr) return dtWStr;
  if (options.UseUnicode && type->Signed == dtMemo) return dtWideMemo;
  return param.Unsigned ? type->Unsigned : type->Signed;
}

void Expect(bool holds, const TSQLParser& parser, const TParamInfo& param) {
  if (!holds) throw Exception(Format("%s in %s, Name = %s", parser.Token().Text, parser.Text(), param.Name));
}

void ReadDirection(TSQLParser& parser, TParamInfo& param) {
  // IN OUT, written as two words, sets isIn at the first and keeps it at the second, which gives
  // the same direction as INOUT. OUT alone leaves it false and means output. With IN or no word at
  // all the direction is not touched, so the second call from ReadName does not undo the first.
  for (bool isIn = false; IsKeyword(parser, {"IN", "OUT", "INOUT"}); parser.GetNext()) {
    isIn |= !parser.Token().Is("OUT");
    if (!parser.Token().Is("IN")) param.Direction = isIn ? pdInputOutput : pdOutput;
  }
}

// Under ANSI_QUOTES a name stands in double quotes. In the mode ORACLE the direction follows it, and may be IN OUT.
void ReadName(TSQLParser& parser, TParamInfo& param) {
  // The reference follows the parser: after each GetNext it shows the new token. The name
  // therefore has to be copied before the parser moves on.
  const TSQLToken& token = parser.Token();
  ReadDirection(parser, param);
  Expect(token.Kind == tkWord || token.Kind == tkQuotedName || token.Kind == tkString, parser, param);
  param.Name = UnquoteName(token.Text);
  parser.GetNext();
  ReadDirection(parser, param);
}

// Reads up to the comma behind the type, or to the end.
void ReadType(TSQLParser& parser, TParamInfo& param) {
  const TSQLToken& token = parser.Token();
  if (token.Is("NATIONAL")) parser.GetNext();
  Expect(token.Kind == tkWord, parser, param);
  std::string& type = param.ParamType;
  type = kelvorn::ToUpper(token.Text);
  // The view may point into the type itself, so a copy is made before the assignment.
  type = std::string(UsualName(type).value_or(type));
  // OutputColumn turns this into a cast to UNSIGNED.
  param.Unsigned = type == "YEAR";
  while (parser.GetNext() && !token.Is(",")) {
    // Joins a second word to the first: CHAR VARYING becomes VARCHAR. LONG has already become
    // MEDIUMTEXT above, so LONG VARBINARY ends as MEDIUMBLOB.
    if (const auto name = UsualName(type + ' ' + kelvorn::ToUpper(token.Text))) type = *name;
    // In MySQL ZEROFILL makes a number unsigned even if the declaration does not say so.
    param.Unsigned |= token.Is("UNSIGNED") || token.Is("ZEROFILL");
    if (!token.Is("(")) continue;
    // Reading the brackets here keeps a comma in DECIMAL(10, 2) from ending the parameter. The
    // tokens are joined without blanks, to "10,2".
    std::string inside;
    while (parser.GetNext() && !token.Is(")")) inside += token.Text;
    // Takes the number at the start, 10 from "10,2". The values of an ENUM begin with no number
    // and leave the size negative.
    if (param.Size < 0) std::from_chars(inside.data(), inside.data() + inside.size(), param.Size);
    // The precision and scale stay in the type, because OutputColumn needs both for its cast and
    // the size holds just the first.
    if (type == "DECIMAL" || type == "NUMERIC") type += '(' + inside + ')';
  }
}

bool HasBackslashEscapes(const TRoutineInfo& info) {
  return TEscapeRules::OfMode(info.Mode).InApostrophes;
}

// CREATE ... PROCEDURE name(parameters) body, or CREATE ... FUNCTION name(parameters) RETURNS type body.
void ReadCreationText(std::string_view text, TRoutineInfo& info) {
  TSQLParser parser(text, HasBackslashEscapes(info));
  // Skips what stands before the word, such as the DEFINER.
  parser.ToLexem({"PROCEDURE", "FUNCTION"});
  parser.GetNext();  // the name; in the mode ORACLE no brackets need follow
  if (parser.GetNext() && parser.Token().Is("(")) {
    const size_t start = parser.Token().EndPosition();
    parser.ToLexem({")"});
    info.ParamList = text.substr(start, parser.Token().Position - start);
    parser.GetNext();
  }
  // For a function the parser now stands on the word before the return type and steps over it. A
  // procedure keeps an empty Returns, which later gives it no result parameter.
  if (!info.IsFunction || !parser.GetNext()) return;

  const size_t start = parser.Token().Position;
  // The type ends behind its brackets and sign. From "RETURNS DECIMAL(10,2) UNSIGNED
  // DETERMINISTIC" the part "DECIMAL(10,2) UNSIGNED" is kept.
  if (parser.GetNext() && parser.Token().Is("(") && parser.ToLexem({")"})) parser.GetNext();
  while (IsKeyword(parser, {"UNSIGNED", "ZEROFILL"})) parser.GetNext();
  info.Returns = text.substr(start, parser.PreviousEnd() - start);
}

TRoutineInfo ShowCreate(TMyCatalogQuery& query, const TObjectName& name, bool isFunction) {
  enum { kMode = 1, kText };
  const TCatalogRows rows =
      query.Ask((isFunction ? "SHOW CREATE FUNCTION " : "SHOW CREATE PROCEDURE ") + QuoteName(name));
  // The server answers with NULL instead of the text when the user may not see it, and Text reads
  // that as empty.
  if (rows.empty() || rows[0].Text(kText).empty())
    throw Exception(Format("The user has no right to see the definition of %s", QuoteName(name)));
  // The mode has to be in place before the text is read, since the parser takes its rule for
  // backslashes from it.
  TRoutineInfo info{isFunction, {}, {}, rows[0].Text(kMode)};
  ReadCreationText(rows[0].Text(kText), info);
  return info;
}

// The server may have stored the name of the database in lower case. A procedure goes before a function of its name.
TRoutineInfo ReadCatalogTable(TMyCatalogQuery& query, const TObjectName& name) {
  enum { kType, kReturns, kParamList, kMode };
  const std::string database = name.Database.empty() ? "DATABASE()" : query.NameLiteral(name.Database);
  // The exact name is tried first, and the comparison in lower case only if that finds nothing.
  // The first row wins, and the ORDER BY makes it a procedure if there is one.
  for (const std::string& condition : {"db = " + database, "LOWER(db) = LOWER(" + database + ')'})
    for (const TCatalogRow& row :
         query.Ask("SELECT type, returns, param_list, sql_mode FROM mysql.proc WHERE (name = " +
                   query.NameLiteral(name.Name) + ") AND (" + condition + ") ORDER BY type <> 'PROCEDURE', type"))
      return {row.Text(kType) == "FUNCTION", row.Text(kParamList), row.Text(kReturns), row.Text(kMode)};
  throw Exception(Format("Routine %s does not exist", QuoteName(name)));
}

std::string WrittenName(const TParamInfo& param) {
  return QuotesNeeded(param.Name) ? QuoteName(param.Name) : param.Name;
}

// A variable has forgotten the type of the parameter that set it.
std::string OutputColumn(const TParamInfo& param) {
  // An INT UNSIGNED parameter p gives CAST(@p AS UNSIGNED) AS '@p'; a text has no cast and gives
  // @p AS '@p'.
  const TParamType* type = FindParamType(param.ParamType);
  std::string cast(type ? type->Cast : "");
  if (cast == "SIGNED" && param.Unsigned) cast = "UNSIGNED";
  // A DECIMAL without brackets adds nothing: min turns the npos of find into the length, where
  // substr would throw for npos itself.
  if (cast == "DECIMAL") cast += param.ParamType.substr(std::min(param.ParamType.find('('), param.ParamType.size()));
  // Keeps the fractions of a second for TIME and DATETIME, as in DATETIME(3). DATE does not end in
  // TIME and is left alone.
  if (cast.ends_with("TIME") && param.Size > 0) cast += Format("(%d)", param.Size);
  const std::string variable = '@' + WrittenName(param);
  return (cast.empty() ? variable : "CAST(" + variable + " AS " + cast + ')') + " AS " +
         (QuotesNeeded(param.Name) ? QuoteName('@' + param.Name) : "'@" + param.Name + '\'');
}

}  // namespace

TRoutineInfo GetRoutineInfo(TMySQLCommand& command, std::string_view text, const TRoutineOptions& options) {
  constexpr int32_t kNoSuchRoutine = 1305;
  const TObjectName name = SplitObjectName(text);
  // No question is sent in this case, and the caller gets a procedure without parameters.
  if (options.IsEmbedded && options.Server.Major < 5) return {};
  TMyCatalogQuery query(command);
  if (options.IsEmbedded || (options.Server.Major == 5 && !options.Server.IsAtLeast(5, 0, 4)))
    return ReadCatalogTable(query, name);
  // The name does not tell the kind of the routine, so it is tried as a procedure, and as a
  // function only after error 1305. Other errors go to the caller, as does the one from the second
  // attempt.
  try {
    return ShowCreate(query, name, false);
  } catch (const EMySqlException& error) {
    if (error.ErrorCode() != kNoSuchRoutine) throw;
  }
  return ShowCreate(query, name, true);
}

TParamInfos ParseRoutineParams(TSQLParser text, bool isResult, const TRoutineOptions* options) {
  TParamInfos params;
  // ReadType stops on the comma, and this step moves to the first word of the next parameter. An
  // empty text gives an empty list.
  while (text.GetNext()) {
    TParamInfo& param = params.emplace_back();
    if (isResult) {
      param.Name = "Result";
      param.Direction = pdResult;
    } else {
      ReadName(text, param);
    }
    ReadType(text, param);
    if (options) param.DataType = DataTypeOf(param, *options, text.Text());
  }
  return params;
}

TParamInfos ParseRoutineParams(const TRoutineInfo& info, const TRoutineOptions* options) {
  TParamInfos params = ParseRoutineParams(TSQLParser(info.Returns), true, options);
  for (TParamInfo& param : ParseRoutineParams(TSQLParser(info.ParamList, HasBackslashEscapes(info)), false, options))
    params.push_back(std::move(param));
  // The loop below covers the result as well as the parameters. Changing the type's name, not just
  // the data type, also makes OutputColumn cast to DATETIME.
  if (info.Mode.find("ORACLE") == info.Mode.npos) return params;
  // In that mode a DATE has a time of day.
  for (TParamInfo& param : params) {
    if (param.ParamType != "DATE") continue;
    param.ParamType = "DATETIME";
    if (options) param.DataType = dtDateTime;
  }
  return params;
}

TProcCall CreateProcCall(TMySQLCommand& command, std::string_view name, const TRoutineOptions& options,
                         bool needDescribe) {
  // Asked first, because the question runs on the same command that is given the call below.
  const TRoutineInfo info = GetRoutineInfo(command, name, options);
  TProcCall call =
      CreateProcCallByParams(name, info.IsFunction, ParseRoutineParams(info, &options), command.Options.QuoteNames);
  // The text alone would give a parameter for each marker, and none for the outputs.
  const kelvorn::TScopedValue keepsParams(command.Options.ScanParams, false);
  const kelvorn::TScopedValue findsMarkers(command.Options.DisableParamScan, false);
  // Unlike the two settings above, this one is not put back on return.
  command.Options.StoredProc = true;
  command.SetSQL(call.UserSQL);
  // Without a description the command's own parameters are not filled from the declaration here.
  if (!needDescribe) return call;

  command.Params().clear();
  // The result of a function gets a parameter too, although the text has no marker for it.
  for (const TParamInfo& declared : call.Params) {
    TNamedParam& param = command.Params().emplace_back();
    param.Name = declared.Name;
    param.ParamType = declared.Direction;
    param.SetDataType(declared.DataType);
    // A size that was not declared is negative, and is passed on as 0.
    param.SetSize(std::max(declared.Size, 0));
  }
  return call;
}

// Outputs go through user variables. For p(IN a INT, INOUT b INT, OUT c INT) the text is SET @b =
// :b; CALL p(:a, @b, @c); SELECT CAST(@b AS SIGNED) AS '@b', CAST(@c AS SIGNED) AS '@c'. A
// function f(a INT) gives SELECT f(:a).
TProcCall CreateProcCallByParams(std::string_view name, bool isFunction, TParamInfos params, bool quoteNames) {
  std::string settings, arguments, outputs;
  const auto add = [](std::string& list, const std::string& item) { list.append(list.empty() ? "" : ", ") += item; };
  // Starts at 1 for a function, to pass over its result. A caller with a list of its own has to
  // put the result first as well.
  for (size_t i = isFunction; i < params.size(); ++i) {
    const TParamInfo& param = params[i];
    const bool isOutput = param.Direction == pdOutput || param.Direction == pdInputOutput;
    add(arguments, (isOutput ? '@' : ':') + WrittenName(param));
    if (param.Direction == pdInputOutput) add(settings, '@' + WrittenName(param) + " = :" + WrittenName(param));
    if (isOutput) add(outputs, OutputColumn(param));
  }
  std::string text = settings.empty() ? "" : "SET " + settings + "; ";
  text += (isFunction ? "SELECT " : "CALL ") + NormalizeName(name, quoteNames) + '(' + arguments + ')';
  if (!outputs.empty()) text += "; SELECT " + outputs;
  return {ParseSQL(TSQLParser(text)).Text, text, std::move(params)};
}

}  // namespace rynx
