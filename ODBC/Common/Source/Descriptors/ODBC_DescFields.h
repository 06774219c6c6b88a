// The fields of descriptor records that an application can ask for by number.
#pragma once

#include "Descriptors/ODBC_DescRecords.h"

namespace odbc {

// Who answers for a field.
enum TFieldReader : uint8_t {
  frBuffer = 1,        // records of application descriptors
  frParameter = 2,     // records of the IPD
  frColumn = 4,        // records of the IRD
  frColAttribute = 8,  // SQLColAttribute
};

struct TDescField {
  constexpr TDescField(SQLSMALLINT id, int readers, int size, SQLLEN TIRDesc::*number)
      : Id(id), Readers(static_cast<uint8_t>(readers)), Size(static_cast<uint8_t>(size)), Number(number) {}
  constexpr TDescField(SQLSMALLINT id, int readers, std::string_view TIRDesc::*text)
      : Id(id), Readers(static_cast<uint8_t>(readers)), Text(text) {}

  SQLSMALLINT Id;
  uint8_t Readers;
  uint8_t Size = 0;                   // bytes that SQLGetDescField writes for a number
  SQLLEN TIRDesc::*Number = nullptr;  // one of these two
  std::string_view TIRDesc::*Text = nullptr;
};

// nullptr for what is no field of a record, and for pointers.
const TDescField* FindDescField(SQLSMALLINT id);

}  // namespace odbc
