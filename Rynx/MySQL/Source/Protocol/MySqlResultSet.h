// Answers as they come in packets: the results of a query or of an execution, and their rows.
#pragma once

#include "Protocol/MySqlApi.h"
#include "Protocol/MySqlBinaryRow.h"
#include "Protocol/MySqlSession.h"

namespace rynx {

// That many descriptions of columns or parameters, and the packet that ends them. `receive` fills the packet.
TMySqlFieldInfos ReadFieldInfos(size_t count, uint32_t capabilities, const TPacketBuffer& packet,
                                const std::function<void()>& receive);

class TMySqlResultSet final : public TMySqlAnswer {
 public:
  // Sends a query, or the execution of a statement with this text, and stands at its first result.
  static std::unique_ptr<TMySqlAnswer> Open(std::shared_ptr<TMySqlSession> session, TServerCommand command,
                                            std::string_view body, TMySqlPatience patience, std::string_view text,
                                            std::string_view head = {});
  ~TMySqlResultSet() override;

  bool Fetch() override;
  bool NextResult() override;
  void Close() override;

 private:
  TMySqlResultSet(std::shared_ptr<TMySqlSession> session, bool isBinary)
      : session_(std::move(session)), isBinary_(isBinary) {}

  bool HasMore() const { return hasRows_ || MoreResults(); }
  template <class TStep>
  auto Checked(TStep step);
  void ReadResult();
  void ReadColumns(size_t count);
  bool ReceiveRow();
  void SplitText();
  void SplitBinary();

  std::shared_ptr<TMySqlSession> session_;  // the stream needs it
  std::shared_ptr<TAnswerStream> stream_;
  bool isBinary_;
  TPacketBuffer packet_;           // the current row
  std::vector<TValueText> texts_;  // of its values, where they come in binary
  bool hasRows_ = false;           // there are rows to receive, or the end of them
};

}  // namespace rynx
