/*
 * Keeps the records that an application binds and those that describe a statement's parameters and
 * result columns. Stored records are read through Record and written through Change, which raises
 * the version so that anything worked out earlier can be recognised as outdated. Assign copies
 * between descriptors, directly for the same kind of record and through TIRDesc otherwise. The
 * records of result columns are not written to but built from the column metadata when first asked
 * for, and kept until SetFields.
 */
#include "Descriptors/ODBC_Descriptors.h"

#include "Handles/ODBC_Connection.h"

namespace odbc {
namespace {

// The upper half numbers the descriptor, the lower half its changes.
uint64_t FirstVersion() {
  static std::atomic<uint32_t> descriptors = 0;
  // The third descriptor starts at 3 << 32. The cast comes first because a 32-bit number can't be
  // shifted by 32.
  return static_cast<uint64_t>(++descriptors) << 32;
}

}  // namespace

TODBCDescriptors::TODBCDescriptors(TODBCConnection& connection)
    : TODBCObject(kHandleType, &connection), descType_(dtCustom), owner_(*this), version_(FirstVersion()) {}

TODBCDescriptors::TODBCDescriptors(TODBCStatement& statement, TODBCDescriptorType descType)
    : TODBCObject(kHandleType, &statement.Connection()),
      descType_(descType),
      owner_(statement),
      version_(FirstVersion()) {}

TODBCConnection& TODBCDescriptors::Connection() const {
  // Holds because both constructors pass a connection as the parent, even when a statement is the
  // owner.
  return static_cast<TODBCConnection&>(*Parent());
}

void TODBCDescriptors::SetBindType(SQLLEN bindType) {
  bindType_ = bindType;
  Changed();
}

// Copies the pointers, not what they point to, so both descriptors then use the same memory of the
// application.
void TODBCDescriptors::AssignHeader(const TODBCDescriptors& source) {
  SetBindType(source.BindType());
  ArraySize = source.ArraySize;
  RowsetSize = source.RowsetSize;
  BindOffsetPtr = source.BindOffsetPtr;
  ArrayStatusPtr = source.ArrayStatusPtr;
  RowsProcessedPtr = source.RowsProcessedPtr;
}

template <class TRecord>
void TStoredDescriptors<TRecord>::SetCount(SQLUSMALLINT count) {
  records_.resize(count);
  Changed();
}

template <class TRecord>
std::optional<TIRDesc> TStoredDescriptors<TRecord>::Describe(SQLUSMALLINT number) const {
  const TRecord* record = Record(number);
  if (!record) return std::nullopt;
  // The qualifier is needed: the member of the same name hides the free functions.
  return odbc::Describe(*record);
}

template <class TRecord>
const TRecord* TStoredDescriptors<TRecord>::Record(SQLUSMALLINT number) const {
  if (number == 0) return bookmark_ ? &*bookmark_ : nullptr;
  return number <= records_.size() ? &records_[number - 1] : nullptr;
}

template <class TRecord>
TRecord& TStoredDescriptors<TRecord>::Change(SQLUSMALLINT number) {
  // The version rises before the caller writes, so the write should follow at once. The reference
  // is good only until the number of records changes.
  Changed();
  if (number > records_.size()) records_.resize(number);
  if (number > 0) return records_[number - 1];
  if (DescType() != dtARD) throw EODBCError(ssHY000, "TODBCMySQLDescriptors: Internal error");
  return bookmark_ ? *bookmark_ : bookmark_.emplace();
}

namespace {

void AssignType(TODBCDescriptor& record, const TIRDesc& source) {
  // The type resets everything and a new code resets the fraction, so the order matters: for a
  // timestamp with precision 3, the code brings 6 and SetPrecision then puts 3. The other way
  // round, 6 would remain.
  record.SetType(static_cast<SQLSMALLINT>(source.Type));
  record.SetDatetimeIntervalCode(static_cast<SQLSMALLINT>(source.DatetimeIntervalCode));
  record.SetDatetimeIntervalPrecision(static_cast<SQLINTEGER>(source.DatetimeIntervalPrecision));
  record.SetLength(source.Length);
  record.SetPrecision(static_cast<SQLSMALLINT>(source.Precision));
  record.SetScale(static_cast<SQLSMALLINT>(source.Scale));
}

}  // namespace

template <class TRecord>
void TStoredDescriptors<TRecord>::Assign(const TODBCDescriptors& source) {
  // Otherwise SetCount(0) would empty the source before it is read.
  if (&source == this) return;
  AssignHeader(source);
  SetCount(0);
  const auto* sameKind = dynamic_cast<const TStoredDescriptors*>(&source);
  const bool forParameters = DescType() == dtAPD || DescType() == dtIPD;
  for (int index = 0; index < source.Count(); ++index) {
    const auto number = static_cast<SQLUSMALLINT>(index + 1);
    TRecord record;
    if (sameKind) {
      // Takes the whole record, including the buffer pointers of a TAppDesc; the other branch
      // takes only the type and, for a TIPDesc, the name.
      record = *sameKind->Record(number);
    } else {
      const TIRDesc description = source.Describe(number).value();
      AssignType(record, description);
      if constexpr (std::is_same_v<TRecord, TIPDesc>) record.Name = description.Name;
    }
    if (forParameters && !record.IsConsistent()) throw EODBCError(ssHY021);
    records_.push_back(std::move(record));
  }
}

// The member templates are defined in this source, so other sources can link only to these two
// instances.
template class TStoredDescriptors<TAppDesc>;
template class TStoredDescriptors<TIPDesc>;

TAppDescriptors::~TAppDescriptors() {
  // An implicit descriptor goes with its statement; only an explicit one can be in use by others.
  if (IsImplicit()) return;
  Connection().Statements.ForEach([&](TODBCStatement& statement) { statement.StopUsing(*this); });
}

void TAppDescriptors::SetDataPtr(SQLUSMALLINT number, SQLPOINTER data) {
  TAppDesc& record = Change(number);
  // Cleared before the check, so that the record is unbound when it throws. A null pointer skips
  // the check except in an APD.
  record.DataPtr = nullptr;
  if ((data || DescType() == dtAPD) && !record.IsConsistent()) throw EODBCError(ssHY021);
  record.DataPtr = data;
}

void TAppDescriptors::Unbind(SQLUSMALLINT number) {
  Changed();
  if (number == 0) bookmark_.reset();
  if (number == 0 || number > records_.size()) return;
  records_[number - 1].DataPtr = nullptr;
  // Only removing the last record can shorten the list. If 2 and 3 are unbound already, unbinding
  // 4 leaves just record 1.
  if (number < records_.size()) return;
  while (!records_.empty() && !records_.back().DataPtr) records_.pop_back();
}

void TAppDescriptors::UnbindAll() {
  bookmark_.reset();
  SetCount(0);
}

TBoundBuffer TAppDescriptors::Locate(const TAppDesc& record, SQLLEN size) const {
  const auto address = [](const void* pointer) { return reinterpret_cast<uintptr_t>(pointer); };
  // With a bind type, values and lengths both step by the row's structure. Without one they are
  // separate arrays: for 4-byte values row 3 lies 12 bytes on, its length 3 * sizeof(SQLLEN).
  const auto step = [this](SQLLEN valueSize) { return BindType() != 0 ? BindType() : valueSize; };
  return {address(record.DataPtr), address(record.IndicatorPtr), address(record.OctetLengthPtr), step(size),
          step(sizeof(SQLLEN))};
}

TIRDescriptors::TIRDescriptors(TODBCStatement& statement)
    : TODBCDescriptors(statement, dtIRD), statement_(statement) {}

void TIRDescriptors::SetFields(const rynx::TMySQLFieldDescs* fields) {
  fields_ = fields;
  // The records hold views into the texts of the old fields, so they must go even if the new
  // fields lie at the same address.
  records_.clear();
  Changed();
}

std::optional<TIRDesc> TIRDescriptors::Describe(SQLUSMALLINT number) const {
  const TIRDesc* record = Record(number);
  if (!record) return std::nullopt;
  return *record;
}

const TIRDesc* TIRDescriptors::Record(SQLUSMALLINT number) const {
  if (number > Count()) return nullptr;
  if (number == 0 && statement_.UseBookmarks == ubOff) return nullptr;
  // Empty means not worked out yet. The bookmark takes place 0 even while bookmarks are off, so a
  // column's number is its index: three columns make four records.
  if (records_.empty()) {
    records_.push_back(DescribeBookmark());
    if (fields_)
      for (const auto& field : *fields_) records_.push_back(odbc::Describe(field, Connection()));
  }
  return &records_[number];
}

}  // namespace odbc
