// SQLGetDescField, SQLSetDescField, SQLGetDescRec, SQLSetDescRec, SQLCopyDesc
#include "Api/ODBC_Call.h"
#include "Base/Bytes.h"
#include "Descriptors/ODBC_DescFields.h"
#include "Handles/ODBC_Connection.h"
#include "Values/ODBC_Text.h"

using namespace odbc;
using kelvorn::Store;

namespace {

bool IsImplementation(const TODBCDescriptors& descriptors) {
  return descriptors.DescType() == dtIRD || descriptors.DescType() == dtIPD;
}

// Calls the function with the descriptors as what they are, for those whose records can be written to.
template <class TVisit>
void Visit(TODBCDescriptors& descriptors, TVisit&& visit) {
  if (descriptors.DescType() == dtIRD) throw EODBCError(ssHY016);
  if (descriptors.DescType() == dtIPD)
    visit(static_cast<TIPDescriptors&>(descriptors));
  else
    visit(static_cast<TAppDescriptors&>(descriptors));
}

// An IRD can be read once its statement has a text. A result that is not described yet is described now.
void PrepareForReading(const TODBCDescriptors& descriptors) {
  if (descriptors.DescType() != dtIRD) return;
  TODBCStatement& statement = static_cast<const TIRDescriptors&>(descriptors).Statement();
  if (statement.State() == ssInactive) throw EODBCError(ssHY007);
  statement.DescribeResult();
}

// Nothing for a number above the last record.
std::optional<TIRDesc> ReadRecord(const TODBCDescriptors& descriptors, SQLSMALLINT number) {
  if (number < 0) throw EODBCError(ss07009);
  const auto record = descriptors.Describe(static_cast<SQLUSMALLINT>(number));
  if (number == 0 && !record) throw EODBCError(ss07009);
  return record;
}

// False for what is no field of the header.
bool GetHeaderField(const TODBCDescriptors& descriptors, SQLSMALLINT field, SQLPOINTER value) {
  const bool isImplementation = IsImplementation(descriptors);
  switch (field) {
    case SQL_DESC_ALLOC_TYPE:
      Store<SQLSMALLINT>(value, descriptors.IsImplicit() ? SQL_DESC_ALLOC_AUTO : SQL_DESC_ALLOC_USER);
      return true;
    case SQL_DESC_COUNT:
      Store<SQLUSMALLINT>(value, descriptors.Count());
      return true;
    case SQL_DESC_ARRAY_SIZE:
      Store<SQLULEN>(value, isImplementation ? 0 : descriptors.ArraySize);
      return true;
    case SQL_DESC_BIND_TYPE:
      Store<SQLINTEGER>(value, static_cast<SQLINTEGER>(descriptors.BindType()));
      return true;
    case SQL_DESC_BIND_OFFSET_PTR:
      Store<SQLLEN*>(value, descriptors.BindOffsetPtr);
      return true;
    case SQL_DESC_ARRAY_STATUS_PTR:
      Store<SQLUSMALLINT*>(value, descriptors.ArrayStatusPtr);
      return true;
    case SQL_DESC_ROWS_PROCESSED_PTR:
      Store<SQLULEN*>(value, isImplementation ? descriptors.RowsProcessedPtr : nullptr);
      return true;
    default:
      return false;
  }
}

// False for what is no pointer of a record. Only buffers have pointers.
bool GetPointerField(const TODBCDescriptors& descriptors, SQLUSMALLINT number, SQLSMALLINT field, SQLPOINTER value) {
  const TAppDesc record =
      IsImplementation(descriptors) ? TAppDesc() : *static_cast<const TAppDescriptors&>(descriptors).Record(number);
  switch (field) {
    case SQL_DESC_DATA_PTR:
      Store<SQLPOINTER>(value, record.DataPtr);
      return true;
    case SQL_DESC_INDICATOR_PTR:
      Store<SQLLEN*>(value, record.IndicatorPtr);
      return true;
    case SQL_DESC_OCTET_LENGTH_PTR:
      Store<SQLLEN*>(value, record.OctetLengthPtr);
      return true;
    default:
      return false;
  }
}

TFieldReader ReaderOf(const TODBCDescriptors& descriptors) {
  return descriptors.DescType() == dtIRD ? frColumn : descriptors.DescType() == dtIPD ? frParameter : frBuffer;
}

SQLRETURN GetField(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT id, SQLPOINTER value, TTextOut text,
                   SQLINTEGER* length) {
  return Call<TODBCDescriptors>(handle, [&](TODBCDescriptors& descriptors) -> SQLRETURN {
    const TDescField* field = FindDescField(id);
    if (!value && !(field && field->Text)) throw EODBCError(ssHY009);
    PrepareForReading(descriptors);
    if (GetHeaderField(descriptors, id, value)) return SQL_SUCCESS;

    const auto record = ReadRecord(descriptors, number);
    if (!record) return SQL_NO_DATA;
    if (!field) {
      if (!GetPointerField(descriptors, static_cast<SQLUSMALLINT>(number), id, value)) throw EODBCError(ssHY091);
      return SQL_SUCCESS;
    }
    // Fields that such a record does not have leave the application's buffer as it is.
    if (!(field->Readers & ReaderOf(descriptors))) return SQL_SUCCESS;
    if (field->Text)
      descriptors.Diagnostics().Check(text.Write((*record).*field->Text, length));
    else
      std::memcpy(value, &((*record).*field->Number), field->Size);
    return descriptors.Diagnostics().ReturnCode();
  });
}

SQLRETURN GetRecord(SQLHDESC handle, SQLSMALLINT number, TTextOut name, SQLSMALLINT* nameLength, SQLSMALLINT* type,
                    SQLSMALLINT* subType, SQLLEN* length, SQLSMALLINT* precision, SQLSMALLINT* scale,
                    SQLSMALLINT* nullable) {
  return Call<TODBCDescriptors>(handle, [&](TODBCDescriptors& descriptors) -> SQLRETURN {
    PrepareForReading(descriptors);
    const auto record = ReadRecord(descriptors, number);
    if (!record) return SQL_NO_DATA;
    descriptors.Diagnostics().Check(name.Write(record->Name, nameLength));
    Answer(type, record->Type);
    Answer(subType, record->DatetimeIntervalCode);
    Answer(length, record->OctetLength);
    Answer(precision, record->Precision);
    Answer(scale, record->Scale);
    Answer(nullable, record->Nullable);
    return descriptors.Diagnostics().ReturnCode();
  });
}

template <class T>
void Set(T*& pointer, SQLPOINTER value) {
  pointer = static_cast<T*>(value);
}

// False for what is no field of the header.
bool SetHeaderField(TODBCDescriptors& descriptors, SQLSMALLINT field, SQLPOINTER value) {
  const auto number = reinterpret_cast<SQLLEN>(value);
  const auto check = [](bool applies) {
    if (!applies) throw EODBCError(ssHY091);
  };
  switch (field) {
    case SQL_DESC_ARRAY_STATUS_PTR:
      Set(descriptors.ArrayStatusPtr, value);
      return true;
    case SQL_DESC_ROWS_PROCESSED_PTR:
      check(IsImplementation(descriptors));
      Set(descriptors.RowsProcessedPtr, value);
      return true;
    case SQL_DESC_ARRAY_SIZE:
      check(!IsImplementation(descriptors));
      descriptors.ArraySize = number;
      return true;
    case SQL_DESC_BIND_OFFSET_PTR:
      check(!IsImplementation(descriptors));
      Set(descriptors.BindOffsetPtr, value);
      return true;
    case SQL_DESC_BIND_TYPE:
      check(!IsImplementation(descriptors));
      descriptors.SetBindType(static_cast<SQLINTEGER>(number));
      return true;
    case SQL_DESC_COUNT:
      if (static_cast<SQLSMALLINT>(number) < 0) throw EODBCError(ss07009);
      Visit(descriptors, [&](auto& stored) { stored.SetCount(static_cast<SQLUSMALLINT>(number)); });
      return true;
    case SQL_DESC_ALLOC_TYPE:
      throw EODBCError(ssHY091);
    default:
      return false;
  }
}

// Fields that buffers and parameters share.
template <class TRecord>
void SetTypeField(TRecord& record, SQLSMALLINT field, SQLLEN value) {
  const auto number = static_cast<SQLSMALLINT>(value);
  switch (field) {
    case SQL_DESC_CONCISE_TYPE:
      if (!record.IsValidType(number)) throw EODBCError(ssHY021);
      return record.SetConciseType(number);
    case SQL_DESC_TYPE:
      if (!IsVerboseType(number) || !record.IsValidType(number)) throw EODBCError(ssHY021);
      return record.SetType(number);
    case SQL_DESC_DATETIME_INTERVAL_CODE:
      return record.SetDatetimeIntervalCode(number);
    case SQL_DESC_DATETIME_INTERVAL_PRECISION:
      return record.SetDatetimeIntervalPrecision(static_cast<SQLINTEGER>(value));
    case SQL_DESC_LENGTH:
      return record.SetLength(value);
    case SQL_DESC_OCTET_LENGTH:
      return record.SetOctetLength(value);
    case SQL_DESC_PRECISION:
      // No number has that many digits: some applications give the size of a text that is to take it.
      return record.SetPrecision(value > UINT8_MAX ? 0 : number);
    case SQL_DESC_SCALE:
      return record.SetScale(number);
    case SQL_DESC_NUM_PREC_RADIX:
      return;
    default:
      throw EODBCError(ssHY091);
  }
}

void SetRecordField(TAppDescriptors& buffers, SQLUSMALLINT number, SQLSMALLINT field, SQLPOINTER value, TTextIn) {
  TAppDesc& record = buffers.Change(number);
  switch (field) {
    case SQL_DESC_DATA_PTR:
      return buffers.SetDataPtr(number, value);
    case SQL_DESC_INDICATOR_PTR:
      return Set(record.IndicatorPtr, value);
    case SQL_DESC_OCTET_LENGTH_PTR:
      return Set(record.OctetLengthPtr, value);
    default:
      // A buffer of another type has to be bound again.
      const TODBCDescriptor before = record;
      SetTypeField(record, field, reinterpret_cast<SQLLEN>(value));
      if (record != before) record.DataPtr = nullptr;
  }
}

void SetRecordField(TIPDescriptors& parameters, SQLUSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                    TTextIn text) {
  TIPDesc& record = parameters.Change(number);
  const auto code = static_cast<SQLSMALLINT>(reinterpret_cast<SQLLEN>(value));
  switch (field) {
    case SQL_DESC_NAME:
      record.Name = text.Read();
      return;
    case SQL_DESC_UNNAMED:
      if (code == SQL_UNNAMED) record.Name.clear();
      return;
    case SQL_DESC_PARAMETER_TYPE:
      if (code != SQL_PARAM_INPUT && code != SQL_PARAM_INPUT_OUTPUT && code != SQL_PARAM_OUTPUT)
        throw EODBCError(ssHY105);
      record.ParameterType = code;
      return;
    case SQL_DESC_DATA_PTR:
      // The pointer itself belongs to the APD. Setting it here asks whether the record makes sense.
      if (!record.IsConsistent()) throw EODBCError(ssHY021);
      return;
    default:
      SetTypeField(record, field, reinterpret_cast<SQLLEN>(value));
  }
}

// The record before the first can be written to once the bookmark column is bound.
SQLUSMALLINT CheckWritable(const TODBCDescriptors& descriptors, SQLSMALLINT number) {
  if (number <= 0) ReadRecord(descriptors, number);
  return static_cast<SQLUSMALLINT>(number);
}

SQLRETURN SetField(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value, TTextIn text) {
  return Call<TODBCDescriptors>(handle, [&](TODBCDescriptors& descriptors) {
    const bool isOutput = field == SQL_DESC_ARRAY_STATUS_PTR || field == SQL_DESC_ROWS_PROCESSED_PTR;
    if (descriptors.DescType() == dtIRD && !isOutput) throw EODBCError(ssHY016);
    if (SetHeaderField(descriptors, field, value)) return;
    Visit(descriptors,
          [&](auto& stored) { SetRecordField(stored, CheckWritable(stored, number), field, value, text); });
  });
}

}  // namespace

SQLRETURN SQL_API SQLGetDescFieldW(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                                   SQLINTEGER capacity, SQLINTEGER* length) {
  return GetField(handle, number, field, value, {static_cast<SQLWCHAR*>(value), capacity, luBytes}, length);
}
SQLRETURN SQL_API SQLGetDescField(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                                  SQLINTEGER capacity, SQLINTEGER* length) {
  return GetField(handle, number, field, value, {static_cast<SQLCHAR*>(value), capacity, luBytes}, length);
}

SQLRETURN SQL_API SQLSetDescFieldW(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                                   SQLINTEGER length) {
  return SetField(handle, number, field, value, {static_cast<const SQLWCHAR*>(value), length, luBytes});
}
SQLRETURN SQL_API SQLSetDescField(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT field, SQLPOINTER value,
                                  SQLINTEGER length) {
  return SetField(handle, number, field, value, {static_cast<const SQLCHAR*>(value), length, luBytes});
}

SQLRETURN SQL_API SQLGetDescRecW(SQLHDESC handle, SQLSMALLINT number, SQLWCHAR* name, SQLSMALLINT capacity,
                                 SQLSMALLINT* nameLength, SQLSMALLINT* type, SQLSMALLINT* subType, SQLLEN* length,
                                 SQLSMALLINT* precision, SQLSMALLINT* scale, SQLSMALLINT* nullable) {
  return GetRecord(handle, number, {name, capacity}, nameLength, type, subType, length, precision, scale, nullable);
}
SQLRETURN SQL_API SQLGetDescRec(SQLHDESC handle, SQLSMALLINT number, SQLCHAR* name, SQLSMALLINT capacity,
                                SQLSMALLINT* nameLength, SQLSMALLINT* type, SQLSMALLINT* subType, SQLLEN* length,
                                SQLSMALLINT* precision, SQLSMALLINT* scale, SQLSMALLINT* nullable) {
  return GetRecord(handle, number, {name, capacity}, nameLength, type, subType, length, precision, scale, nullable);
}

SQLRETURN SQL_API SQLSetDescRec(SQLHDESC handle, SQLSMALLINT number, SQLSMALLINT type, SQLSMALLINT subType,
                                SQLLEN length, SQLSMALLINT precision, SQLSMALLINT scale, SQLPOINTER data,
                                SQLLEN* octetLength, SQLLEN* indicator) {
  return Call<TODBCDescriptors>(handle, [&](TODBCDescriptors& descriptors) {
    Visit(descriptors, [&]<class TStored>(TStored& stored) {
      const SQLUSMALLINT index = CheckWritable(stored, number);
      auto& record = stored.Change(index);
      record.SetType(type);
      record.SetDatetimeIntervalCode(subType);
      record.SetOctetLength(length);
      record.SetPrecision(precision);
      record.SetScale(scale);
      SetRecordField(stored, index, SQL_DESC_DATA_PTR, data, {static_cast<const SQLCHAR*>(nullptr), 0});
      if constexpr (std::is_same_v<TStored, TAppDescriptors>) {
        record.IndicatorPtr = indicator;
        record.OctetLengthPtr = octetLength;
      }
    });
  });
}

SQLRETURN SQL_API SQLCopyDesc(SQLHDESC sourceHandle, SQLHDESC targetHandle) {
  auto* const source = TODBCObject::Find<TODBCDescriptors>(sourceHandle);
  const auto* const target = TODBCObject::Find<TODBCDescriptors>(targetHandle);
  if (!source || !target) return SQL_INVALID_HANDLE;
  const bool isSourceFirst = source->IsEnteredBefore(*target), isTargetFirst = target->IsEnteredBefore(*source);
  std::unique_lock<TPresence> inside;
  // Found again: it may have been freed while this thread waited for the target.
  const auto enterSource = [&] {
    return TODBCObject::Find<TODBCDescriptors>(sourceHandle) && (inside = source->Enter());
  };
  if (isSourceFirst && !enterSource()) return SQL_INVALID_HANDLE;
  return Call<TODBCDescriptors>(targetHandle, [&](TODBCDescriptors& descriptors) -> SQLRETURN {
    if (isTargetFirst && !enterSource()) return SQL_INVALID_HANDLE;
    Visit(descriptors, [&](auto& stored) {
      PrepareForReading(*source);
      stored.Assign(*source);
    });
    return SQL_SUCCESS;
  });
}
