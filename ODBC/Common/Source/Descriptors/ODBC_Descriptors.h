// Descriptors: what the application has bound, and what is known of a statement's parameters and result columns.
#pragma once

#include "Base/Bytes.h"
#include "Descriptors/ODBC_DescRecords.h"
#include "Handles/ODBC_Base.h"

namespace odbc {

class TODBCConnection;
class TODBCStatement;

enum class TODBCDescriptorType : uint8_t {
  dtCustom,  // allocated by the application, to stand in for an ARD or APD
  dtARD,
  dtAPD,
  dtIRD,
  dtIPD,
};
using enum TODBCDescriptorType;

// The descriptor handle, with the header fields. Implementation descriptors use only the last two. Records are
// numbered from 1; number 0 is the bookmark column.
class TODBCDescriptors : public TODBCObject {
 public:
  static constexpr SQLSMALLINT kHandleType = SQL_HANDLE_DESC;

  TODBCConnection& Connection() const;
  TODBCDescriptorType DescType() const { return descType_; }
  // Made with a statement and freed with it, not by the application.
  bool IsImplicit() const { return descType_ != dtCustom; }

  // Who is inside an implicit descriptor is inside its statement.
  std::unique_lock<TPresence> Enter() { return owner_.TODBCObject::Enter(); }
  // In the order that is kept where both are entered. False for two of one statement.
  bool IsEnteredBefore(const TODBCDescriptors& other) const {
    return std::pair(!IsImplicit(), &owner_) < std::pair(!other.IsImplicit(), &other.owner_);
  }

  virtual SQLUSMALLINT Count() const = 0;
  // Nothing when there is no such record.
  virtual std::optional<TIRDesc> Describe(SQLUSMALLINT number) const = 0;

  // Raised by every change of a record or of the bind type, and never the same for two descriptors: what was worked
  // out from the records holds while the number stays.
  uint64_t Version() const { return version_; }

  // 0 for column-wise arrays, else the bytes of one row's structure.
  SQLLEN BindType() const { return bindType_; }
  void SetBindType(SQLLEN bindType);

  SQLULEN ArraySize = 1;
  SQLULEN RowsetSize = 1;  // of SQLExtendedFetch
  SQLLEN* BindOffsetPtr = nullptr;
  SQLUSMALLINT* ArrayStatusPtr = nullptr;
  SQLULEN* RowsProcessedPtr = nullptr;

 protected:
  explicit TODBCDescriptors(TODBCConnection& connection);
  TODBCDescriptors(TODBCStatement& statement, TODBCDescriptorType descType);

  void Changed() { ++version_; }
  void AssignHeader(const TODBCDescriptors& source);

 private:
  const TODBCDescriptorType descType_;
  TODBCObject& owner_;  // an explicit one is its own
  SQLLEN bindType_ = 0;
  uint64_t version_;
};

// Descriptors whose records are written to.
template <class TRecord>
class TStoredDescriptors : public TODBCDescriptors {
 public:
  SQLUSMALLINT Count() const override { return static_cast<SQLUSMALLINT>(records_.size()); }
  void SetCount(SQLUSMALLINT count);
  std::optional<TIRDesc> Describe(SQLUSMALLINT number) const override;

  // nullptr when there is no such record.
  const TRecord* Record(SQLUSMALLINT number) const;
  // The record for writing to it. It is made when it is missing, and so are those before it.
  TRecord& Change(SQLUSMALLINT number);

  // Copies all but the bookmark column. Throws HY021 at the first record that contradicts itself; those before it
  // stay copied.
  void Assign(const TODBCDescriptors& source);

 protected:
  using TODBCDescriptors::TODBCDescriptors;

  std::vector<TRecord> records_;
  std::optional<TRecord> bookmark_;
};

// Whether the value of a parameter or column with this length is put later.
constexpr bool IsAtExecution(SQLLEN length) {
  return length == SQL_DATA_AT_EXEC || length <= SQL_LEN_DATA_AT_EXEC_OFFSET;
}

// Where the values of a bound buffer lie, for all rows or sets of parameters.
struct TBoundBuffer {
  // Addresses in the first row, without the offset that BindOffsetPtr adds; 0 where the application gave none.
  uintptr_t Data;
  uintptr_t Indicator;
  uintptr_t Length;
  SQLLEN DataStep;  // from row to row
  SQLLEN LengthStep;

  void* DataOf(SQLULEN row, SQLLEN offset) const { return Place(Data, row * DataStep + offset); }
  void* IndicatorOf(SQLULEN row, SQLLEN offset) const { return Place(Indicator, row * LengthStep + offset); }
  void* LengthOf(SQLULEN row, SQLLEN offset) const { return Place(Length, row * LengthStep + offset); }
  // What the application says of the value: its length, SQL_NTS where it says nothing, or a mark. Only a column may
  // be ignored.
  SQLLEN SuppliedLength(SQLULEN row, SQLLEN offset, bool isColumn) const {
    const void* const indicator = IndicatorOf(row, offset);
    const SQLLEN mark = indicator ? kelvorn::Load<SQLLEN>(indicator) : 0;
    if (mark == SQL_NULL_DATA || (mark == SQL_COLUMN_IGNORE && isColumn)) return mark;
    const void* const length = LengthOf(row, offset);
    return length ? kelvorn::Load<SQLLEN>(length) : SQL_NTS;
  }

 private:
  static void* Place(uintptr_t first, uintptr_t distance) {
    return first ? reinterpret_cast<void*>(first + distance) : nullptr;
  }
};

// An ARD, an APD or an explicit descriptor. The pointers in its records are only followed while a statement executes
// or fetches: until then they may be offsets that BindOffsetPtr completes.
class TAppDescriptors : public TStoredDescriptors<TAppDesc> {
 public:
  explicit TAppDescriptors(TODBCConnection& connection) : TStoredDescriptors(connection) {}
  TAppDescriptors(TODBCStatement& statement, TODBCDescriptorType descType)
      : TStoredDescriptors(statement, descType) {}
  // Statements that use it go back to their implicit one.
  ~TAppDescriptors() override;

  // Throws HY021 and leaves the record unbound when its type is none that a buffer can have.
  void SetDataPtr(SQLUSMALLINT number, SQLPOINTER data);
  // Takes a column's buffer away. Unbound records at the end go.
  void Unbind(SQLUSMALLINT number);
  void UnbindAll();

  SQLLEN BindOffset() const { return BindOffsetPtr ? kelvorn::Load<SQLLEN>(BindOffsetPtr) : 0; }

  // Finds a buffer whose values take so many bytes each. Good as long as the version stays.
  TBoundBuffer Locate(const TAppDesc& record, SQLLEN size) const;

  // The addresses that belong to a row, counted from 0; nullptr where the application gave none.
  void* GetDataPtrByRow(const TAppDesc& record, SQLULEN row) const {
    return Locate(record, record.OctetLength()).DataOf(row, BindOffset());
  }
  void* GetIndicatorPtrByRow(const TAppDesc& record, SQLULEN row) const {
    return Locate(record, record.OctetLength()).IndicatorOf(row, BindOffset());
  }
};

class TIPDescriptors : public TStoredDescriptors<TIPDesc> {
 public:
  explicit TIPDescriptors(TODBCStatement& statement) : TStoredDescriptors(statement, dtIPD) {}
};

class TIRDescriptors : public TODBCDescriptors {
 public:
  explicit TIRDescriptors(TODBCStatement& statement);

  TODBCStatement& Statement() const { return statement_; }

  // Describes these columns from now on; nullptr for none. They stay where they are until the next call.
  void SetFields(const rynx::TMySQLFieldDescs* fields);

  SQLUSMALLINT Count() const override { return fields_ ? static_cast<SQLUSMALLINT>(fields_->size()) : 0; }
  std::optional<TIRDesc> Describe(SQLUSMALLINT number) const override;
  // nullptr when there is no such column. Worked out once for each result: some applications ask for every cell.
  const TIRDesc* Record(SQLUSMALLINT number) const;

 private:
  TODBCStatement& statement_;
  const rynx::TMySQLFieldDescs* fields_ = nullptr;
  mutable std::vector<TIRDesc> records_;
};

}  // namespace odbc
