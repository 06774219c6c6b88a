// A statement prepared on the server.
#pragma once

#include "Protocol/MySqlApi.h"
#include "Protocol/MySqlSession.h"

namespace rynx {

class TMySqlStmt final : public TMySqlPrepared {
 public:
  TMySqlStmt(std::shared_ptr<TMySqlSession> session, std::string_view sql, TMySqlPatience patience);
  ~TMySqlStmt() override;

  std::unique_ptr<TMySqlAnswer> Execute(const TMySqlParams& params, TMySqlPatience patience) override;

 private:
  void ReadPrepared(TMySqlNet& net);

  std::shared_ptr<TMySqlSession> session_;
  // One number, in a list: handing it to the session at the end takes no memory, so it cannot fail.
  std::list<uint32_t> id_ = {0};
  std::string sentTypes_;  // which the server is sure to know
};

}  // namespace rynx
