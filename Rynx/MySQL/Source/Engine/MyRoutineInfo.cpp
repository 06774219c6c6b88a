#include "Engine/MyRoutineInfo.h"

#include "Data/NumberText.h"
#include "Engine/MyDialect.h"
#include "SQL/Lexer.h"

namespace rynx {
namespace {

constexpr int32_t kNoSuchRoutine[] = {1305};

// From the bracket at which the parser stands to the one that closes it, where it stands then.
std::string_view ReadBrackets(TSQLParser& parser) {
  const size_t start = parser.Token().EndPosition();
  parser.ToLexem({")"});
  return parser.Text().substr(start, parser.Token().Position - start);
}

// The type that begins at the parser's token: its word, its brackets, and whether it is unsigned.
std::string_view ReadType(TSQLParser& parser) {
  const size_t start = parser.Token().Position;
  if (parser.GetNext() && parser.Token().Is("(")) {
    ReadBrackets(parser);
    parser.GetNext();
  }
  if (parser.Token().Is("UNSIGNED")) parser.GetNext();
  return parser.Text().substr(start, parser.PreviousEnd() - start);
}

// The text is the author's from the bracket on; in Oracle's syntax a procedure may have none.
TRoutineInfo ParseCreation(std::string_view text, bool isFunction) {
  TRoutineInfo routine{isFunction};
  TSQLParser parser(text);
  parser.ToLexem({"PROCEDURE", "FUNCTION"});
  parser.GetNext();  // the name
  if (parser.GetNext() && parser.Token().Is("(")) {
    routine.ParamList = ReadBrackets(parser);
    parser.GetNext();
  }
  if (isFunction && parser.GetNext()) routine.Returns = ReadType(parser);
  return routine;
}

// The first servers that had routines could not show them.
TRoutineInfo ReadProcTable(TMyCatalogQuery& query, std::string_view database, std::string_view name) {
  const TCatalogRows rows =
      query.Ask("SELECT type, param_list, returns FROM mysql.proc WHERE name = " + query.Literal(name) +
                " AND LOWER(db) = " + query.Literal(kelvorn::LowerCase(database)) + " ORDER BY db <> " +
                query.Literal(database) + ", type DESC");
  if (rows.empty()) throw kelvorn::Exception(kelvorn::Format("Routine %s.%s does not exist", database, name));
  return {kelvorn::EqualsNoCase(rows[0].Text(0), "FUNCTION"), rows[0].Text(1), rows[0].Text(2)};
}

void ReadDirection(TSQLParser& parser, TParamInfo& info) {
  const bool isIn = parser.Token().Is("IN");
  if (isIn) parser.GetNext();
  const bool isOut = parser.Token().Is("OUT");
  if (!isOut && !parser.Token().Is("INOUT")) return;
  info.Direction = isOut && !isIn ? pdOutput : pdInputOutput;
  parser.GetNext();
}

// Leaves the parser at the comma behind the type, or at the end.
void ReadParamType(TSQLParser& parser, TParamInfo& info) {
  if (parser.Token().Kind != tkWord)
    throw kelvorn::Exception(kelvorn::Format("%s in %s, Name = %s", parser.Token().Text, parser.Text(), info.Name));
  info.ParamType = kelvorn::ToUpper(parser.Token().Text);
  info.Unsigned = info.ParamType == "YEAR";
  while (parser.GetNext() && !parser.Token().Is(",")) {
    info.Unsigned |= parser.Token().Is("UNSIGNED");
    if (!parser.Token().Is("(")) continue;
    const std::vector<std::string> sizes = SplitCommaList(ReadBrackets(parser));
    if (!sizes.empty()) info.Size = static_cast<int32_t>(TextToInt64(sizes[0]).value_or(-1));
    if (info.ParamType == "DECIMAL" || info.ParamType == "NUMERIC")
      info.ParamType += "(" + kelvorn::Join(sizes, ",", std::identity()) + ")";
  }
}

}  // namespace

TRoutineInfo GetRoutineInfo(TMyCatalogQuery& query, const TMySQLVersion& version, std::string_view database,
                            std::string_view name) {
  if (!version.IsAtLeast(5, 0, 4)) return ReadProcTable(query, database, name);

  const std::string fullName = (database.empty() ? "" : QuoteName(database) + ".") + QuoteName(name);
  TCatalogRows rows = query.Ask("SHOW CREATE PROCEDURE " + fullName, kNoSuchRoutine);
  const bool isFunction = rows.empty();
  if (isFunction) rows = query.Ask("SHOW CREATE FUNCTION " + fullName);
  if (rows.at(0).Text(2).empty()) throw kelvorn::Exception("The user may not see the declaration of " + fullName);
  return ParseCreation(rows[0].Text(2), isFunction);
}

std::vector<TParamInfo> ParseRoutineParams(const TRoutineInfo& routine) {
  std::vector<TParamInfo> infos;
  if (TSQLParser parser(routine.Returns); routine.IsFunction && parser.GetNext())
    ReadParamType(parser, infos.emplace_back(TParamInfo{"Result", pdResult}));

  for (TSQLParser parser(routine.ParamList); parser.GetNext();) {
    TParamInfo& info = infos.emplace_back();
    ReadDirection(parser, info);
    info.Name = UnquoteName(parser.Token().Text);
    parser.GetNext();
    ReadDirection(parser, info);  // where Oracle's syntax has it
    ReadParamType(parser, info);
  }
  return infos;
}

}  // namespace rynx
