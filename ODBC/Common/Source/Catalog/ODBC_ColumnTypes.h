// From the type that a column or a parameter was declared with to what the catalog functions say of it.
#pragma once

#include "Catalog/ODBC_CatalogLayouts.h"

namespace odbc {

class TODBCConnection;

struct TMySQLTypeName {
  rynx::TDBType DBType = rynx::dbBlob;  // also for what the driver does not know
  std::string_view TypeName = {};       // the word alone; empty for what it does not know
  int64_t Length = 0;                   // 0: the text does not tell; -1: the longest there is
  int64_t Scale = -1;                   // -1: the text does not tell
};

// Reads "int(10) unsigned". From version 5 on the server tells most sizes by itself, and they are not looked for.
TMySQLTypeName ParseMySQLTypeName(std::string_view text, int serverMajorVersion);

// The five values from DATA_TYPE to DECIMAL_DIGITS, in a query for the COLUMNS or the PARAMETERS of
// information_schema. The column with the whole text of the type goes where DATA_TYPE is to be.
std::string TypeColumnsSQL(std::string_view wholeType, const rynx::TMySQLVersion& version);

// Works out all columns about the type, for rows that hold its text in DATA_TYPE.
void ConvertColumnRows(TCatalogRows& rows, TMetaDataKind kind, const TODBCConnection& connection,
                       int serverMajorVersion);

}  // namespace odbc
