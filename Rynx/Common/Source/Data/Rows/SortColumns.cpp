#include "Data/Rows/SortColumns.h"

#include <optional>

#include "Base/Errors.h"
#include "SQL/Lexer.h"

namespace rynx {
namespace {

kelvorn::Exception FormatError() {
  return kelvorn::Exception("Invalid IndexFieldNames format!");
}

std::string_view ReadName(TSQLParser& parser) {
  const TSQLToken first = parser.Token();
  if (first.Is("[")) {
    if (!parser.ToLexem({"]"})) throw FormatError();
    return parser.Text().substr(first.EndPosition(), parser.Token().Position - first.EndPosition());
  }
  if (first.Kind == tkWord) return first.Text;
  if (first.Kind == tkSymbol || first.Text.size() < 3) throw FormatError();
  return first.Text.substr(1, first.Text.size() - 2);
}

template <class T>
void SetOnce(std::optional<T>& option, T value) {
  if (option) throw FormatError();
  option = value;
}

}  // namespace

std::vector<TSortColumn> ParseIndexFieldNames(std::string_view text, const TFieldDescs& fields) {
  std::vector<TSortColumn> columns;
  TSQLParser parser(text);
  while (parser.GetNext()) {
    const size_t field = FieldByName(fields, ReadName(parser));
    std::optional<bool> descending;
    std::optional<TSortType> sortType;
    const TSQLToken& token = parser.Token();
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
    columns.push_back({field, descending.value_or(false), sortType.value_or(stCaseSensitive)});
  }
  return columns;
}

}  // namespace rynx
