// A statement prepared on the server.
#pragma once

#include <set>

#include "Protocol/MySqlApi.h"
#include "Protocol/MySqlSession.h"

namespace rynx {

class TMySqlStmt final : public TMySqlPrepared {
 public:
  TMySqlStmt(std::shared_ptr<TMySqlSession> session, std::string_view sql, TMySqlPatience patience);
  ~TMySqlStmt() override;

  std::unique_ptr<TMySqlAnswer> Execute(const TMySqlParams& params, TMySqlPatience patience) override;
  void SendLongData(size_t paramNumber, std::string_view data, TMySqlPatience patience) override;

 private:
  void ReadPrepared(TMySqlNet& net);
  std::string Id() const;
  void DropStalePieces(TMySqlPatience patience);

  std::shared_ptr<TMySqlSession> session_;
  const std::string text_;
  // One number, in a list: handing it to the session at the end takes no memory, so it cannot fail.
  std::list<uint32_t> id_ = {0};
  bool keepsTypes_;              // to MariaDB, what a routine gives back changes the types of its markers
  std::string sentTypes_;        // which the server is sure to know
  std::set<size_t> longData_;    // the parameters that have got pieces for the next execution
  bool hasStalePieces_ = false;  // perhaps: those of an execution that failed
};

}  // namespace rynx
