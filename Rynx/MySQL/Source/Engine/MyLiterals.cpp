#include "Engine/MyLiterals.h"

#include <charconv>

#include "Base/Text.h"
#include "Data/Blobs/CompressedBlob.h"
#include "Engine/MyParamDesc.h"

namespace rynx {
namespace {

bool IsWord(char c) {
  return kelvorn::IsDigit(c) || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') || c == '_';
}

template <class T>
void AppendNumber(std::string& sql, T number) {
  char text[32];
  sql.append(text, std::to_chars(text, text + sizeof text, number).ptr);
}

void AppendMoment(std::string& sql, const auto& moment) {
  char text[kDateTimeText];
  sql.append(1, '\'').append(text, WriteMoment(text, moment)) += '\'';
}

// Whether any backslash is followed by something else than _ or %. These two pairs stand for themselves in every
// mode.
bool HasLoneBackslash(std::string_view bytes) {
  for (size_t at = bytes.find('\\'); at != bytes.npos; at = bytes.find('\\', at + 1))
    if (at + 1 == bytes.size() || (bytes[at + 1] != '_' && bytes[at + 1] != '%')) return true;
  return false;
}

// In character sets like GBK a backslash can be the second half of a character, and one that doubles it would escape
// what follows.
bool CanDoubleBackslashes(std::string_view bytes) {
  for (size_t at = bytes.find('\\', 1); at != bytes.npos; at = bytes.find('\\', at + 1))
    if (bytes[at - 1] & 0x80) return false;
  return true;
}

// With each apostrophe doubled, and these texts behind each backslash and each percent sign.
void AppendLiteral(std::string& sql, std::string_view introducer, std::string_view bytes,
                   std::string_view behindBackslash = {}, std::string_view behindPercent = {}) {
  sql.append(introducer) += '\'';
  size_t start = 0;
  for (size_t i = 0; i < bytes.size(); ++i) {
    const char c = bytes[i];
    if (c != '\'' && c != '\\' && c != '%') continue;
    sql.append(bytes, start, i + 1 - start).append(c == '\'' ? "'" : c == '\\' ? behindBackslash : behindPercent);
    start = i + 1;
  }
  sql.append(bytes, start) += '\'';
}

// Each backslash travels as \%1 and each percent sign as %0, and the server takes away what was added. A hexadecimal
// literal would be twice as long, and would not have the connection's collation. An empty one is NULL in some modes.
void AppendReplacing(std::string& sql, std::string_view introducer, std::string_view bytes) {
  sql += "REPLACE(REPLACE(";
  AppendLiteral(sql, introducer, bytes, "%1", "0");
  sql.append(",").append(introducer).append("'%1',LEFT(").append(introducer).append("'%',0))");
  sql.append(",").append(introducer).append("'%0',").append(introducer).append("'%')");
}

void AppendExpression(std::string& sql, std::string_view introducer, std::string_view bytes) {
  constexpr size_t kPiece = 8192;  // the time that REPLACE takes grows with the square of the length
  if (bytes.size() <= kPiece) return AppendReplacing(sql, introducer, bytes);
  for (const char* before = "CONCAT("; !bytes.empty(); before = ",") {
    std::string_view piece = bytes.substr(0, kPiece);
    if (piece.size() < bytes.size()) piece.remove_suffix(kelvorn::IncompleteTail(piece));
    bytes.remove_prefix(piece.size());
    AppendReplacing(sql += before, introducer, piece);
  }
  sql += ')';
}

// Nothing for what is no large object, or stays as it is.
std::optional<kelvorn::TBytes> Compressed(const Variant& value) {
  const auto* const blob = value.Get<std::shared_ptr<TBlob>>();
  if (!blob || !*blob) return std::nullopt;
  TCompressedBlob copy;
  copy.Assign(**blob);
  copy.SetCompressed(true);
  return copy.Compressed() ? std::optional(kelvorn::ToBytes(copy.Stored())) : std::nullopt;
}

}  // namespace

char* WriteMoment(char* to, const TSQLTimeStamp& timeStamp) {
  constexpr int kMicroseconds = 6;  // more would be rounded, perhaps up to the next day
  to = WriteTimeStamp(to, timeStamp);
  return timeStamp.Fractions < 1000 ? to : WriteFraction(to, timeStamp.Fractions, kMicroseconds);
}

bool TMyLiterals::NeedsEscapes(const TParamValue& value) {
  if (const auto* text = std::get_if<TTextValue>(&value)) return HasLoneBackslash(text->Text);
  const auto* bytes = std::get_if<TBytesValue>(&value);
  return bytes && HasLoneBackslash(bytes->Bytes);
}

void TMyLiterals::AppendString(std::string& sql, std::string_view introducer, std::string_view bytes) const {
  if (!HasLoneBackslash(bytes))
    AppendLiteral(sql, introducer, bytes);
  else if (HasEscapes && CanDoubleBackslashes(bytes))
    AppendLiteral(sql, introducer, bytes, "\\");
  else
    AppendExpression(sql, introducer, bytes);
}

void TMyLiterals::Append(std::string& sql, const TParamValue& value) const {
  struct TWriter {
    const TMyLiterals& Literals;
    std::string& SQL;

    void operator()(std::monostate) const { SQL += "NULL"; }
    void operator()(int64_t number) const { AppendNumber(SQL, number); }
    void operator()(uint64_t number) const { AppendNumber(SQL, number); }
    void operator()(double number) const {
      const size_t start = SQL.size();
      AppendNumber(SQL, number);
      if (SQL.find('e', start) == SQL.npos) SQL += "e0";  // without an exponent it would be a decimal
    }
    void operator()(TDecimalValue decimal) const { SQL += decimal.Digits; }
    void operator()(TTextValue text) const { Literals.AppendString(SQL, Literals.TextIntroducer, text.Text); }
    void operator()(TBytesValue bytes) const {
      Literals.AppendString(SQL, Literals.HasIntroducers ? "_binary" : "", bytes.Bytes);
    }
    void operator()(const TODBCDate& date) const { AppendMoment(SQL, date); }
    void operator()(const TODBCTime& time) const { AppendMoment(SQL, time); }
    void operator()(const TSQLTimeStamp& timeStamp) const { AppendMoment(SQL, timeStamp); }
  };
  std::visit(TWriter{*this, sql}, value);
}

void TMyLiterals::AppendBefore(std::string_view rest, std::string& sql, const TParamValue& value) const {
  if (!sql.empty() && IsWord(sql.back())) sql += ' ';
  Append(sql, value);
  if (!rest.empty() && IsWord(rest.front())) sql += ' ';
}

TParamValue TMyLiterals::ValueOf(TParamDesc& holder, TDataType type, const Variant& value,
                                 bool sendBlobCompressed) const {
  auto compressed = sendBlobCompressed && type == dtBlob ? Compressed(value) : std::nullopt;
  holder = TParamDesc(type);
  compressed ? holder.SetValue(*std::move(compressed)) : holder.SetValue(value);
  const TParamValue held = holder.GetValue();
  const auto* const truth = type == dtBool ? std::get_if<int64_t>(&held) : nullptr;
  if (truth && BooleanAsBit) return TDecimalValue{*truth ? "b'1'" : "b'0'"};
  return truth ? int64_t{*truth != 0} : held;
}

void TMyLiterals::AppendValueToSQL(std::string& sql, TDataType type, const Variant& value,
                                   bool sendBlobCompressed) const {
  TParamDesc holder;
  Append(sql, ValueOf(holder, type, value, sendBlobCompressed));
}

}  // namespace rynx
