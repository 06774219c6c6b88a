/*
 * Sends the change of one row to its table and works out how the row looks afterwards. Send
 * generates a statement, or keeps the last one if the change has the same shape, and runs it as a
 * batch of one. ChangedRecord then lays the new values over the old ones, each written by
 * TAsStored as the server would send it. It must be called before the command runs anything else,
 * because it takes the generated key from there.
 */
#include "Engine/MyRecordSetUpdater.h"

#include <algorithm>
#include <charconv>

#include "Base/Errors.h"
#include "Data/FieldValue.h"
#include "Engine/MyRowReader.h"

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
    // The server sends a BIT as big-endian bytes, as many as its length needs: 5 in a BIT(10)
    // becomes the two bytes 00 05.
    return bits.substr(bits.size() - std::clamp<size_t>((Field.Length + 7) / 8, 1, bits.size()));
  }
  TText operator()(double number) const {
    if (Field.DBType != dbFloat) return Write(number);
    // The server shows a FLOAT with six significant digits, so 1234567 is held as 1.23457e+06
    // before ReadFloat takes it.
    constexpr int kDigits = 6;
    char text[32];
    return Write(
        ReadFloat({text, std::to_chars(text, std::end(text), number, std::chars_format::general, kDigits).ptr}));
  }
  TText operator()(const auto& value) const { return Write(value); }

  // The column's own type decides, not the one that its values are handed out in.
  TText Write(const Variant& value) const {
    const TDBTypeInfo* const type = FindTypeInfo(Field.DBType);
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
    // CHAR loses its trailing spaces when read. For a text of spaces alone npos + 1 is 0, and all
    // of it goes.
    if (Field.DBType == dbChar) bytes.erase(bytes.find_last_not_of(' ') + 1);
    // BINARY is filled up with zero bytes: two bytes in a BINARY(4) become four.
    if (Field.DBType == dbBinary && bytes.size() < Field.Length) bytes.resize(Field.Length);
    return bytes;
  }
};

}  // namespace

std::optional<int64_t> TMyUpdater::Send(_TStatementType kind, TRowValues old, TNewValues values) {
  const bool isRepeated = Generate(kind, old, values);
  if (generated_.Text.empty()) return std::nullopt;
  // Preparing costs a round trip, which a single row would not win back.
  batch_.Start(1, isRepeated && !generated_.Params.empty());
  batch_.Add(ParamValues(generated_, source_.Fields, old, values));
  batch_.Send();
  return command_.RowsAffected();
}

bool TMyUpdater::Generate(_TStatementType kind, TRowValues old, TNewValues values) {
  std::string shape(1, static_cast<char>(kind));
  // NULL needs another condition than a value. Old values (5, NULL) with a new second one give
  // "vn-s" behind the kind; a new NULL counts as set.
  for (const TWireValue& value : old) shape += value.IsNull() ? 'n' : 'v';
  for (const auto& value : values) shape += value ? 's' : '-';
  if (shape == shape_) return true;

  generated_ = GenerateSQL(kind, source_, old, values);
  const TSQLParser parser(generated_.Text);
  batch_.SetSQL(parser, ScanStatement(parser));
  shape_ = std::move(shape);
  return false;
}

TRecord TMyUpdater::ChangedRecord(TRowValues old, TNewValues values) const {
  const TMySQLFieldDescs& fields = source_.Fields;
  // Owns the characters that the row's values point to, so it must last until the record is built.
  std::vector<TText> texts(fields.size());
  std::vector<TWireValue> row(old.begin(), old.end());
  row.resize(fields.size());
  for (const size_t i : source_.Keys.Data)
    if (i < values.size() && values[i]) row[i] = texts[i] = std::visit(TAsStored{fields[i]}, *values[i]);

  const std::optional<size_t> identity = source_.Keys.Identity;
  // A key that was left out, NULL or 0 is one that the server generates: with InsertId 42 the row
  // gets "42". A key given as 5 stays.
  if (old.empty() && identity && command_.InsertId() != 0 && texts[*identity].value_or("0") == "0")
    row[*identity] = texts[*identity] = std::to_string(command_.InsertId());
  return TRecord(row);
}

}  // namespace rynx
