#include "RecordSet/MyRecordSetUpdater.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <functional>
#include <numeric>

#include "Base/Errors.h"
#include "Columns/MyRowReader.h"
#include "Data/FieldValue.h"
#include "SQL/QueryText.h"

namespace rynx {
namespace {

using TText = std::optional<std::string>;

// A value as the server would send it for the field.
struct TAsStored {
  const TMySQLFieldDesc& Field;

  TText operator()(std::monostate) const { return std::nullopt; }
  TText operator()(TTextValue text) const { return Bytes(text.Text); }
  TText operator()(TBytesValue bytes) const { return Bytes(bytes.Bytes); }
  TText operator()(TDecimalValue decimal) const { return Write(decimal.Digits); }
  template <std::integral T>
  TText operator()(const T& number) const {
    if (Field.DBType != dbBit) return Write(number);
    std::string bits(sizeof(uint64_t), '\0');
    kelvorn::StoreBigEndian<uint64_t>(bits.data(), number);
    return bits.substr(bits.size() - std::clamp<size_t>((Field.Length + 7) / 8, 1, bits.size()));
  }
  TText operator()(double number) const {
    if (Field.DBType != dbFloat || HasFixedScale(Field)) return Write(number);
    constexpr int kDigits = 6;
    char text[32];
    return Write(
        ReadFloat({text, std::to_chars(text, std::end(text), number, std::chars_format::general, kDigits).ptr}));
  }
  TText operator()(const auto& value) const { return Write(value); }

  // The column's own type decides, not the one that its values are handed out in.
  TText Write(const Variant& value) const {
    const TMyTypeInfo* const type = FindTypeInfo(Field.DBType);
    TFieldDesc column;
    column.DataType = type ? type->DataType : Field.DataType;
    column.Scale = Field.Scale;
    if (Field.DBType == dbDecimal) {
      column.DataType = dtFMTBCD;  // has room for more digits
      column.Length = Field.Length;
    }
    try {
      return PutFieldAsVariant(column, value);
    } catch (const kelvorn::EConvertError&) {
      return AsTypedValue(value).second;  // the server has taken it, by rules more lenient than ours
    }
  }
  std::string Bytes(std::string_view value) const {
    std::string bytes(value);
    if (Field.DBType == dbChar) bytes.erase(bytes.find_last_not_of(' ') + 1);
    if (Field.DBType == dbBinary && bytes.size() < Field.Length) bytes.resize(Field.Length);
    return bytes;
  }
};

// To the digits that the column has. Servers round a moment in different ways, but a number in one.
void DropFurtherDigits(TParamValue& value, const TMySQLFieldDesc& field) {
  if (auto* const number = std::get_if<double>(&value); number && HasFixedScale(field)) {
    const double unit = std::pow(10., field.DBScale), whole = std::floor(*number);
    *number = whole + std::rint((*number - whole) * unit) / unit;
  }
  // A time with a fraction comes as text.
  if (auto* const time = std::get_if<TTextValue>(&value); time && field.DBType == dbTime) {
    const size_t point = std::min(time->Text.find('.'), time->Text.size());
    time->Text = time->Text.substr(0, field.Scale ? point + 1 + field.Scale : point);
  }
  auto* const moment = std::get_if<TSQLTimeStamp>(&value);
  if (!moment || (field.DBType != dbDatetime && field.DBType != dbTimestamp)) return;
  uint32_t unit = 1'000'000'000;
  for (int digit = 0; digit < field.Scale; ++digit) unit /= 10;
  moment->Fractions -= moment->Fractions % unit;
}

// MySQL flags no DATETIME that it sets on an update, and neither server a generated column or anything that has
// passed a temporary table.
std::vector<size_t> FieldsSetOnUpdate(TMySQLCommand& command, const TGeneratorSource& source) {
  const TKeyAndDataFields& keys = source.Keys;
  const TMyTableInfo* const table = keys.GetUpdatingTableInfo();
  const bool hasKey = IsFoundByKey(source);
  const auto isMoment = [&source](size_t i) {
    const TMySQLFieldDesc& field = source.Fields[i];
    return (field.DBType == dbDatetime || field.DBType == dbTimestamp) && !field.IsCurrentTimestamp;
  };
  // MariaDB takes no generated column into a whole key.
  const bool mayBeGenerated = !hasKey || !command.GetConnection().Version().IsMariaDB;
  const auto isInQuestion = [&](size_t i) {
    return isMoment(i) || (mayBeGenerated && !source.Fields[i].IsAutoIncrement);
  };
  if (!table || std::ranges::none_of(hasKey ? keys.Keys : keys.Data, isInQuestion)) return {};
  std::vector<size_t> fields;
  std::ranges::copy_if(keys.Data, std::back_inserter(fields), isInQuestion);
  if (table->IsView) {  // of whose columns MariaDB does not tell
    std::erase_if(fields, std::not_fn(isMoment));
    return fields;
  }

  enum { kName = 0, kExtra = 5 };
  command.Execute("SHOW COLUMNS FROM " + table->GetTableNameFull(), /*quotesNames=*/true);
  while (command.HasResult() && command.Fetch()) {
    const std::string_view name = command.Row()[kName].Text(), extra = command.Row()[kExtra].Text();
    if (extra.find("on update") == extra.npos && extra.find(" GENERATED") == extra.npos)
      std::erase_if(fields, [&](size_t i) { return kelvorn::EqualsNoCase(source.Fields[i].ActualName, name); });
  }
  command.Close();
  return fields;
}

}  // namespace

bool Changes(const TMySQLFieldDesc& field, const TParamValue& value, const TWireValue& stored) {
  TParamValue kept = value;
  DropFurtherDigits(kept, field);
  const TText text = std::visit(TAsStored{field}, kept);
  return stored.IsNull() ? text.has_value() : text != stored.Text();
}

TMyUpdater::TMyUpdater(TMySQLCommand& command, TGeneratorSource source)
    : command_(command),
      batch_(command, /*isForRows=*/true),
      source_(source),
      combinesRows_(CombinesRows(TQueryClauses(source.Query))),
      showsOtherRows_(ShowsOtherRows(TQueryClauses(source.Query))),
      setOnUpdate_(FieldsSetOnUpdate(command, source)),
      firstOfColumn_(source.Fields.size()) {
  std::iota(firstOfColumn_.begin(), firstOfColumn_.end(), 0);
  for (const size_t i : source.Keys.Data)
    firstOfColumn_[i] = *std::ranges::find_if(source.Keys.Data, [&](size_t other) {
      return kelvorn::EqualsNoCase(source.Fields[other].ActualName, source.Fields[i].ActualName);
    });
}

TNewValues TMyUpdater::Settle(TRowValues old, TNewValues values) {
  settled_.assign(values.empty() ? 0 : source_.Fields.size(), std::nullopt);
  for (const size_t i : source_.Keys.Data) {
    if (i >= values.size() || !values[i]) continue;
    const TMySQLFieldDesc& field = source_.Fields[i];
    std::optional<TParamValue>& value = settled_[firstOfColumn_[i]];
    if (!value || Changes(field, *values[i], old.empty() ? TWireValue() : old[i]))
      DropFurtherDigits(value.emplace(*values[i]), field);
  }
  return settled_;
}

std::optional<int64_t> TMyUpdater::Send(_TStatementType kind, TRowValues old, TNewValues values) {
  if (kind != _stInsert && !IsRowOfTable(old)) return std::nullopt;
  const bool isRepeated = Generate(kind, old, values);
  if (generated_.Text.empty()) return std::nullopt;
  // Preparing costs a round trip, which a single row would not win back.
  batch_.Start(1, isRepeated && !generated_.Params.empty());
  batch_.Add(ParamValues(generated_, source_.Fields, old, values));
  batch_.Send();
  return command_.RowsAffected();
}

// The values of a group, or the NULLs that an outer join has filled in, would find rows that the result does not
// show. Even in a key that has no NULLs: the server finds the date 0000-00-00 by them.
bool TMyUpdater::IsRowOfTable(TRowValues row) const {
  const TKeyAndDataFields& keys = source_.Keys;
  const auto isNull = [row](size_t i) { return row[i].IsNull(); };
  if (showsOtherRows_) return false;
  if (!keys.Keys.empty()) return !(combinesRows_ || keys.Tables.IsJoin) || std::ranges::none_of(keys.Keys, isNull);
  return !combinesRows_ && !(keys.Tables.IsJoin && std::ranges::all_of(keys.Data, isNull));
}

bool TMyUpdater::Generate(_TStatementType kind, TRowValues old, TNewValues values) {
  std::string shape(1, static_cast<char>(kind));
  for (size_t i = 0; i < old.size(); ++i)
    shape += old[i].IsNull() ? 'n' : IsImpossibleDate(source_.Fields[i], old[i]) ? 'd' : 'v';
  for (const auto& value : values) shape += value ? 's' : '-';
  if (shape == shape_) return true;

  generated_ = GenerateSQL(kind, source_, old, values);
  const TSQLParser parser(generated_.Text);
  batch_.SetSQL(parser, ScanStatement(parser), /*isRewritten=*/true);
  shape_ = std::move(shape);
  return false;
}

TRecord TMyUpdater::ChangedRecord(TRowValues old, TNewValues values) const {
  const TMySQLFieldDescs& fields = source_.Fields;
  std::vector<TText> texts(fields.size());
  std::vector<TWireValue> row(old.begin(), old.end());
  row.resize(fields.size());
  for (const size_t i : source_.Keys.Data)
    if (i < values.size() && values[i]) row[i] = texts[i] = std::visit(TAsStored{fields[i]}, *values[i]);

  const std::optional<size_t> identity = source_.Keys.Identity;
  if (old.empty() && identity && command_.InsertId() != 0 && texts[*identity].value_or("0") == "0")
    row[*identity] = texts[*identity] = std::to_string(command_.InsertId());
  for (const size_t i : source_.Keys.Data) row[i] = row[firstOfColumn_[i]];
  return TRecord(row);
}

void TMyUpdater::NoteServerValues(_TStatementType kind, TItem item, TNewValues values) {
  const TKeyAndDataFields& keys = source_.Keys;
  const auto isUnknown = [&](size_t i) {
    const size_t first = firstOfColumn_[i];
    const TMySQLFieldDesc& field = source_.Fields[i];
    if (kind == _stInsert && first == keys.Identity && command_.InsertId() != 0) return false;
    if (first < values.size() && values[first])
      return !field.Nullable && std::holds_alternative<std::monostate>(*values[first]);
    return kind == _stInsert || field.IsCurrentTimestamp || std::ranges::count(setOnUpdate_, i) > 0;
  };
  if (kind != _stInsert && IsFoundByKey(source_) && std::ranges::none_of(keys.Keys, isUnknown)) return;
  for (const size_t i : keys.Data)
    if (isUnknown(i)) unknown_[item].push_back(i);
}

void TMyUpdater::Doubt(TItem item) {
  const TKeyAndDataFields& keys = source_.Keys;
  if (const auto known = unknown_.find(item); known != unknown_.end() && known->second.empty()) return;  // given up
  for (const size_t i : keys.Data) {
    if (keys.Keys.empty() ? CanBeCompared(source_.Fields[i]) : std::ranges::count(keys.Keys, i) > 0) continue;
    std::vector<size_t>& unknown = unknown_[item];
    if (std::ranges::count(unknown, i) == 0) unknown.push_back(i);
  }
}

TRecord TMyUpdater::Complete(TItem item, TRowValues row, TFieldEncryption* encryption) {
  TKeyAndDataFields search = source_.Keys;
  search.Data = unknown_.at(item);
  if (search.Data.empty()) return {};  // given up
  const auto isUnknown = [&search](size_t i) { return std::ranges::count(search.Data, i) > 0; };
  if (search.Keys.empty() || std::ranges::any_of(search.Keys, isUnknown)) {
    search.Keys = source_.Keys.Data;
    std::erase_if(search.Keys, [&](size_t i) { return !CanBeCompared(source_.Fields[i]) || isUnknown(i); });
  }
  if (search.Keys.empty()) return {};
  TGeneratedSQL refresh = GenerateSQL(_stRefresh, {source_.Fields, search}, row, {});
  const TSQLParser parser(refresh.Text += " LIMIT 2");
  TMyBatch batch(command_, /*isForRows=*/true);
  batch.SetSQL(parser, ScanStatement(parser), /*isRewritten=*/true);
  batch.Start(1, false);
  batch.Add(ParamValues(refresh, source_.Fields, row, {}));
  batch.Send();

  TRecord found;
  if (command_.HasResult() && command_.Fetch()) {
    std::vector<TWireValue> whole(row.begin(), row.end()), sent(row.size());
    for (size_t i = 0; i < search.Data.size(); ++i) sent[search.Data[i]] = command_.Row()[i];
    const TRowValues read = encryption ? encryption->DecryptRecord(sent) : sent;
    for (const size_t i : search.Data) whole[i] = read[i];
    found = TRecord(whole);
    if (command_.Fetch()) found = {};
  }
  command_.Close();
  if (found) unknown_.erase(item);
  return found;
}

}  // namespace rynx
