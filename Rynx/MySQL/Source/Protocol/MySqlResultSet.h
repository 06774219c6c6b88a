// Answers as they come in packets: the results of a query or of an execution, and their rows.
#pragma once

#include "Protocol/MySqlApi.h"
#include "Protocol/MySqlSession.h"

namespace rynx {

TMySqlFieldInfo ReadFieldInfo(std::string_view packet, uint32_t capabilities);

class TMySqlResultSet final : public TMySqlAnswer {
 public:
  // It stands before its first result.
  TMySqlResultSet(std::shared_ptr<TMySqlSession> session, std::shared_ptr<TAnswerStream> stream, bool isBinary);
  ~TMySqlResultSet() override;

  bool Fetch() override;
  bool NextResult() override;

 private:
  template <class TStep>
  auto Checked(TStep step);
  void ReadResult();
  void ReadColumns(size_t count);
  bool ReceiveRow();
  void SplitText();
  void SplitBinary();

  std::shared_ptr<TMySqlSession> session_;  // the stream needs it
  std::shared_ptr<TAnswerStream> stream_;
  TPacketBuffer packet_;  // the current row
  bool hasRows_ = false;  // there are rows to receive, or the end of them
};

}  // namespace rynx
