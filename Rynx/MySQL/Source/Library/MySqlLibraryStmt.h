// A statement that a library has prepared.
#pragma once

#include "Library/MySqlLibraryConnection.h"
#include "Protocol/MySqlBinaryRow.h"

namespace rynx {

class TLibraryStmt {
 public:
  explicit TLibraryStmt(const TLibraryConnection& connection);
  TLibraryStmt(const TLibraryStmt&) = delete;
  ~TLibraryStmt();

  void Prepare(std::string_view sql);
  size_t ParamCount() const { return params_.size(); }
  // The caller frees it. Null where there are no rows.
  MYSQL_RES* Columns() const { return library_.mysql_stmt_result_metadata(handle_); }

  void AddLongData(size_t paramNumber, std::string_view data);
  void DropLongData();
  // With the nulls, types and values as TMySqlStmt sends them.
  void Execute(TPacketReader request);

  // The rows of the current result, as texts.
  void BindResult(size_t columns);
  bool Fetch();
  std::span<const TWireValue> Row() const { return row_; }
  void NextResult();

 private:
  struct TParam {
    uint8_t Type = 0;
    bool IsUnsigned = false;
    std::optional<std::string> LongData;
    uint64_t Number = 0;
    MYSQL_TIME Time = {};
    TValueText Text;
  };
  struct TColumn {
    std::string Text;
    unsigned long Length = 0;
    char IsNull = false;
  };

  MYSQL_BIND BindOf(TParam& param, TPacketReader& values) const;
  static MYSQL_BIND BindOf(TColumn& column);
  void Bind();
  void Check(bool hasFailed) const { connection_.Check(handle_, hasFailed); }

  const TLibraryConnection& connection_;
  const TMySqlLibrary& library_;
  MYSQL_STMT* const handle_;
  std::string sql_;
  bool mustPrepareAgain_ = false;
  std::vector<TParam> params_;
  std::vector<TColumn> columns_;
  std::vector<TWireValue> row_;
};

}  // namespace rynx
