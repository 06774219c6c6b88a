// Results that the driver makes itself. They are read as those of the server are.
#include "Handles/ODBC_Connection.h"

namespace odbc {
namespace {

class TCatalogAnswer : public rynx::TMySqlAnswer {
 public:
  explicit TCatalogAnswer(std::vector<TCatalogRow> rows) : rows_(std::move(rows)) {}

  bool Fetch() override {
    if (next_ == rows_.size()) return false;
    row_.clear();
    for (const std::optional<std::string>& value : rows_[next_++])
      row_.push_back(value ? rynx::TWireValue{value->data(), value->size()} : rynx::TWireValue{});
    return true;
  }
  bool NextResult() override { return false; }

 private:
  std::vector<TCatalogRow> rows_;
  size_t next_ = 0;
};

rynx::TMySQLFieldDesc Describe(const TCatalogColumn& column) {
  rynx::TMySQLFieldDesc field;
  field.Name = field.ActualName = column.Name;
  field.DataType = column.DataType;
  field.DBType = column.DataType == rynx::dtAStr    ? rynx::dbVarchar
                 : column.DataType == rynx::dtInt16 ? rynx::dbSmallint
                                                    : rynx::dbInteger;
  field.Length = column.Length;
  field.ReadOnly = true;
  return field;
}

}  // namespace

void TODBCStatement::OpenRows(std::span<const TCatalogColumn> columns, std::vector<TCatalogRow> rows) {
  Close();
  sql_.clear();
  text_ = {};
  execution_.SetSQL(rynx::TSQLParser(sql_), text_);
  fields_.clear();
  for (const TCatalogColumn& column : columns) fields_.push_back(Describe(column));
  ird_.SetFields(&fields_);
  command_.Open(std::make_unique<TCatalogAnswer>(std::move(rows)));
  RowCount = -1;
  state_ = ssFetching;
}

}  // namespace odbc
