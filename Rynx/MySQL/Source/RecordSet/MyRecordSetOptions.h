// The settings of a record set. Those that shape fields and rows count from the next open.
#pragma once

#include "Columns/MyFieldValue.h"
#include "RecordSet/MyRecordSetSmartFetch.h"

namespace rynx {

enum class TFieldOrigins : uint8_t { foNone, foField, foTableAndField, foTableAliasAndField };
using enum TFieldOrigins;
constexpr TFieldOrigins LastOf(TFieldOrigins) {
  return foTableAliasAndField;
}

struct TRecordSetOptions {
  // How OpenQuery works.
  bool UniDirectional = false;
  bool FetchAll = false;
  bool LockFetchAll = false;  // propFetchAll has no effect
  bool OpenNext = false;      // it runs nothing, and takes the next result of what was run before

  // OptimizedBigInt and NullForZeroDelphiDate are taken from the TFieldContext: they are the connection's.
  // CompressBlob is the command's.
  TTypeOptions Types = {.EnableBoolean = true, .BinaryAsString = true};
  TReadOptions Reading;
  std::string EncryptedFields;  // names with ";" or "," between them; they count once there is an encryptor
  TSmartFetchOptions SmartFetch;

  // How changes find their way back.
  TKeySettings Keys;
  bool SetFieldsReadOnly = false;
  bool InsertAllSetFields = false;  // PostRecord inserts a NULL that was set; else the column gets its default
  bool FullRefresh = false;         // with either of these a row is read again by the query itself
  bool ReadOnly = false;

  // These are only kept. The server says where columns come from, and all results share one session.
  bool ExtendedFieldsInfo = false;
  bool DefaultValues = false;
  TFieldOrigins FieldOrigins = foNone;
  bool CreateConnection = true;
};

}  // namespace rynx
