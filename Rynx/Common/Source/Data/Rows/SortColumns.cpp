/*
 * Turns a text of field names and options into sort columns, one token at a time. ReadField finds
 * the field, then the loop takes options up to a separator or the end of the text. "a DESC, b CIS"
 * gives a descending with the default sort type, and b ascending without regard to case.
 */
#include "Data/Rows/SortColumns.h"

#include <optional>

#include "Base/Errors.h"
#include "Data/Expression/BoolParser.h"
#include "Data/ValueKind.h"

namespace rynx {
namespace {

kelvorn::Exception FormatError() {
  return kelvorn::Exception("Invalid IndexFieldNames format!");
}

size_t ReadField(TBoolParser& parser, const TFieldDescs& fields) {
  std::string_view name = parser.Token().Text;
  if (parser.Code() == blOpenName) {
    const auto bracketed = parser.ReadBracketedName();
    if (!bracketed.IsClosed) throw FormatError();
    name = bracketed.Name;
  } else if (const TTokenKind kind = parser.Token().Kind; kind != tkWord && kind != tkNumber) {
    // The quotes are part of the token, so a quoted name has at least three characters.
    if (kind != tkString || name.size() < 3) throw FormatError();
  }
  const bool isQuoted = name.size() > 2 && name.front() == name.back() && (name[0] == '\'' || name[0] == '"');
  // A field whose name itself has the quotes is preferred; otherwise 'id' is looked up as id.
  return FieldByName(fields, isQuoted && !FindField(fields, name) ? name.substr(1, name.size() - 2) : name);
}

// A second direction or sort type is an error, even if it repeats the first.
template <class T>
void SetOnce(std::optional<T>& option, T value) {
  if (option) throw FormatError();
  option = value;
}

}  // namespace

std::vector<TSortColumn> ParseIndexFieldNames(std::string_view text, const TFieldDescs& fields,
                                              TSortType defaultSortType) {
  std::vector<TSortColumn> columns;
  TBoolParser parser(text);
  while (parser.GetNext()) {
    const size_t field = ReadField(parser, fields);
    // Values of this kind cannot be compared.
    if (KindOf(fields[field].DataType) == vkNone) throw kelvorn::EConvertError();
    std::optional<bool> descending;
    std::optional<TSortType> sortType;
    const TSQLToken& token = parser.Token();
    // A separator at the end of the text adds no column, as the outer loop then finds no token.
    while (parser.GetNext() && !token.Is(";") && !token.Is(",")) {
      if (token.Is("DESC") || token.Is("ASC"))
        SetOnce(descending, token.Is("DESC"));
      else if (token.Is("CS"))
        SetOnce(sortType, stCaseSensitive);
      else if (token.Is("CIS"))
        SetOnce(sortType, stCaseInsensitive);
      else if (token.Is("BIN"))
        SetOnce(sortType, stBinary);
      else
        throw FormatError();
    }
    columns.push_back({field, descending.value_or(false), sortType.value_or(defaultSortType)});
  }
  return columns;
}

}  // namespace rynx
