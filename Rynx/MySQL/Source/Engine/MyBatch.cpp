#include "Engine/MyBatch.h"

#include <algorithm>
#include <utility>

#include "Base/Arithmetic.h"

namespace rynx {
namespace {

constexpr size_t kMostMarkers = 65535;  // that a prepared statement can have
constexpr size_t kMostBytes = 1 << 19;  // 1 MB was once the most that a server took
constexpr size_t kMostKept = 4 * kMostBytes;

size_t SizeOf(std::span<const TParamValue> values) {
  constexpr size_t kFixed = 16;
  size_t size = 0;
  for (const TParamValue& value : values) {
    size += kFixed;
    if (const auto* text = std::get_if<TTextValue>(&value)) size += text->Text.size();
    if (const auto* bytes = std::get_if<TBytesValue>(&value)) size += bytes->Bytes.size();
  }
  return size;
}

struct TWireWriter {
  TMySqlParams& Params;
  bool IsForMySQL;

  void operator()(std::monostate) const { Params.AddNull(); }
  void operator()(int64_t number) const { Params.AddInteger(number); }
  void operator()(uint64_t number) const { Params.AddInteger(number); }
  void operator()(double number) const { Params.AddDouble(number); }
  void operator()(TDecimalValue decimal) const { Params.AddDecimal(decimal.Digits); }
  void operator()(TTextValue text) const { Params.AddText(text.Text); }
  void operator()(TBytesValue bytes) const { Params.AddBytes(bytes.Bytes); }
  void operator()(const TODBCDate& date) const { IsValidDate(date) ? Params.AddDate(date) : AddAsText(date); }
  void operator()(const TODBCTime& time) const { IsServerTime(time) ? Params.AddTime(time) : AddAsText(time); }
  // MySQL stores a binary one without its fraction in a text column.
  void operator()(const TSQLTimeStamp& timeStamp) const {
    IsValidTimeStamp(timeStamp) && !IsForMySQL ? Params.AddTimeStamp(timeStamp) : AddAsText(timeStamp);
  }
  // In binary form, what does not exist would be stored as zeros.
  void AddAsText(const auto& moment) const {
    char text[kDateTimeText];
    Params.AddText({text, WriteMoment(text, moment)});
  }
};

bool IsNumber(char type) {
  const auto number = static_cast<TMySqlFieldType>(type);
  return number == mtLongLong || number == mtDouble || number == mtNewDecimal;
}

// Whether no marker's type has changed since it had a value. Notes those that are new. Where all values go straight
// into columns, one kind of number is as good as another.
bool KeepTypes(std::string& known, std::string_view types, bool areStored) {
  constexpr char kNull = static_cast<char>(mtNull);
  known.resize(types.size(), kNull);
  for (size_t i = 0; i < types.size(); i += 2) {
    if (types[i] == kNull) continue;
    const bool isAlike = areStored && IsNumber(known[i]) && IsNumber(types[i]);
    if (known[i] != kNull && !isAlike && known.compare(i, 2, types, i, 2) != 0) return false;
    known.replace(i, 2, types, i, 2);
  }
  return true;
}

}  // namespace

void TMyBatch::SetSQL(TSQLParser parser, const TStatementText& scanned, bool isRewritten) {
  prepared_.reset();
  parser_ = parser;
  isOneStatement_ = !scanned.HasSeveralStatements;
  isRewritten_ = isRewritten;
  isDelete_ = scanned.Type == qtDelete;
  shape_ = TShape::Single;
  head_ = tail_ = {};
  part_ = parser.Text();
  const std::string_view statement = part_.substr(0, scanned.End);
  if (const auto row = FindValuesRow(parser, scanned)) {
    shape_ = TShape::Rows;
    head_ = statement.substr(0, row->data() - statement.data());
    part_ = *row;
    tail_ = statement.substr(head_.size() + part_.size());
  } else if ((scanned.Type == qtUpdate || scanned.Type == qtDelete) && !scanned.Markers.empty() &&
             !scanned.HasSeveralStatements && !scanned.HasReturning) {
    shape_ = TShape::Statements;
    part_ = statement;
  }
  markers_.clear();
  for (const size_t marker : scanned.Markers) markers_.push_back(marker - head_.size());
}

void TMyBatch::Start(size_t sets, bool prepare) {
  count_ = 0;
  hasEscapes_.reset();
  chunk_ = ChunkOf(sets);
  // A prepared statement's values cannot name their character set.
  if (isForRows_ && !command_.GetConnection().RowLiterals().TextIntroducer.empty()) prepare = false;
  if (isRewritten_ && MayHideBackquote(parser_.Text())) prepare = false;  // nor can its names be checked
  const auto transaction = prepare ? command_.GetConnection().Transaction() : nullptr;
  try {
    if (prepare && command_.GetConnection().IsServer41() && (shape_ != TShape::Statements || sets == 1))
      Prepare(std::min(sets, chunk_));
    else
      prepared_.reset();
  } catch (const EMySqlException& e) {
    // The server may refuse to prepare what it can run. If it cannot, it will say so again.
    if (!FailedAlone(e, *transaction)) throw;
  }
  if (isRewritten_ || (!prepared_ && !markers_.empty())) CheckReading();
}

// Where the server sees the quotes end elsewhere than we do, a value would be written into the middle of a text, and
// its own quotes would turn it inside out; or what was rewritten has been part of a text. The first of several
// statements can change the mode for the others.
void TMyBatch::CheckReading() {
  if (ReadsAlikeInEveryMode(parser_)) return;
  if (isOneStatement_ && ReadsAlike(parser_, command_.AskEscapeRules())) return;
  throw kelvorn::Exception(
      std::string(isRewritten_ ? "The escape clauses" : "The parameters") +
      " of this statement cannot be found safely: it has a backslash before a quote, whose meaning "
      "depends on sql_mode, or a comment for the server that ends within a quote. Double the quote, or close it");
}

bool TMyBatch::HasOnlyMarkers() const {
  return shape_ == TShape::Rows && part_.find_first_not_of("(?, \r\n\t)") == part_.npos;
}

size_t TMyBatch::MostPrepared() const {
  if (shape_ != TShape::Rows) return 1;
  return std::max<size_t>(1, std::min(kMostMarkers / markers_.size(), kMostBytes / part_.size()));
}

// One prepared text serves chunks of equal size; a short last one needs another.
size_t TMyBatch::ChunkOf(size_t sets) const {
  constexpr size_t kMostExtraChunks = 5;  // as a factor
  if (sets <= 1) return 1;
  const size_t most = MostPrepared();
  if (sets <= most || !std::in_range<int32_t>(sets)) return most;
  const size_t equal = kelvorn::SmallPrimeDivisorUpTo(static_cast<int32_t>(sets), static_cast<int32_t>(most));
  return equal > 1 && equal >= most / kMostExtraChunks ? equal : most;
}

void TMyBatch::Prepare(size_t sets) {
  const uint32_t session = command_.GetConnection().SessionNumber();
  if (prepared_ && preparedSets_ == sets && preparedSession_ == session) return;
  prepared_.reset();
  text_ = head_;
  for (size_t i = 0; i < sets; ++i) text_.append(i > 0 ? Separator() : "").append(part_);
  prepared_ = command_.Prepare(text_ += tail_);
  types_.clear();
  preparedSets_ = sets;
  preparedSession_ = session;
}

bool TMyBatch::HasRoomFor(std::span<const TParamValue> values) const {
  if (count_ == 0) return true;
  if (shape_ == TShape::Single) return false;
  if (shape_ == TShape::Statements && !command_.GetConnection().IsServer41()) return false;
  if (prepared_ && count_ >= chunk_) return false;
  // For each statement in a text, the server takes memory for all behind it.
  const size_t most = shape_ == TShape::Statements ? kMostBytes / 8 : kMostBytes;
  return Size() + part_.size() + SizeOf(values) <= most;
}

void TMyBatch::Add(std::span<const TParamValue> values) {
  if (prepared_) {
    if (count_ == 0) params_.Clear();
    const TWireWriter writer{params_, IsForMySQL()};
    for (const TParamValue& value : values) std::visit(writer, value);
  } else if (markers_.empty()) {
    text_.clear();
  } else {
    if (count_ == 0)
      text_ = head_;
    else
      text_.replace(text_.size() - tail_.size(), tail_.size(), Separator());
    AppendText(values);
    text_ += tail_;
  }
  ++count_;
}

void TMyBatch::Add(std::string text) {
  text_ = std::move(text);
  ++count_;
}

TMyLiterals TMyBatch::LiteralsFor(std::span<const TParamValue> values) {
  if (!hasEscapes_ && isOneStatement_ && std::ranges::any_of(values, TMyLiterals::NeedsEscapes))
    hasEscapes_ = MayRefuseExpressions(parser_, TakesMany()) && command_.AskEscapeRules().InApostrophes;
  TMyLiterals literals = isForRows_ ? command_.GetConnection().RowLiterals() : command_.Literals();
  literals.HasEscapes = hasEscapes_.value_or(false);
  return literals;
}

void TMyBatch::AppendText(std::span<const TParamValue> values) {
  const TMyLiterals literals = LiteralsFor(values);
  size_t start = 0;
  for (size_t i = 0; i < markers_.size(); ++i) {
    text_.append(part_, start, markers_[i] - start);
    start = markers_[i] + 1;
    literals.AppendBefore(part_.substr(start), text_, values[i]);
  }
  text_.append(part_, start);
}

void TMyBatch::Send() {
  const size_t sets = std::exchange(count_, 0);
  if (prepared_) {
    Prepare(sets);
    // MySQL goes on reading a marker's values as what they were at first: behind a number, '007' is 7.
    if (IsForMySQL() && types_ != params_.Types() && !KeepTypes(types_, params_.Types(), HasOnlyMarkers())) {
      prepared_.reset();
      Prepare(sets);
      types_ = params_.Types();
    }
    if (IsForMySQL()) preparedSets_ = 0;  // after a failure it may also read them otherwise: then it is prepared anew
    command_.Execute(*prepared_, params_);
    preparedSets_ = sets;
  } else {
    command_.Execute(Text(), /*quotesNames=*/isRewritten_);
  }
  // Statements are kept for long, often only to be there. Assigning an empty string would not free what this one has.
  if (text_.capacity() > kMostKept) std::exchange(text_, {});
  if (params_.Values().capacity() > kMostKept) std::exchange(params_, {});
}

size_t TMyBatch::CountDone() const {
  if (shape_ != TShape::Statements) return 0;
  return IsUncertain() ? command_.ResultsWithChanges() : command_.ResultsDone();
}

// MariaDB passes over a DELETE that was stopped, as if there were no such rows.
bool TMyBatch::IsUncertain() const {
  return isDelete_ && command_.WasInterrupted() && command_.ResultsWithChanges() < command_.ResultsDone();
}

}  // namespace rynx
