// Stands in for the server at the other end of a session's link, and has a library do what is asked of it.
#pragma once

#include <map>

#include "Library/MySqlLibraryStmt.h"
#include "Protocol/MySqlNet.h"

namespace rynx {

class TMySqlRelay {
 public:
  // Before the connect: from then on the library reads no local file by itself.
  TMySqlRelay(TLibraryConnection& connection, TMySqlNet& net);
  TMySqlRelay(const TMySqlRelay&) = delete;

  // Receives a command and answers it. False when the session has said goodbye. When it throws, the connection cannot
  // go on.
  bool ServeCommand();

 private:
  struct TFreeResult {
    const TMySqlLibrary* Library;
    void operator()(MYSQL_RES* result) const noexcept;
  };

  void Serve(TServerCommand command, TPacketReader request);
  void Query(std::string_view sql);
  void Prepare(std::string_view sql);
  void Execute(TLibraryStmt& statement, TPacketReader request);
  TLibraryStmt& StatementOf(TPacketReader& request) { return statements_.at(request.Read<uint32_t>()); }

  void SendOk();
  size_t SendHead(MYSQL_RES* columns);
  void SendColumn(const MYSQL_FIELD& field);
  void SendColumns(size_t count);
  void SendRow(std::span<const TWireValue> row);
  void SendEnd();

  int AskForFile(const char* name) noexcept;
  int ReadFile(char* to, size_t room) noexcept;

  TLibraryConnection& connection_;
  const TMySqlLibrary& library_;
  MYSQL* const mysql_;
  TMySqlNet& net_;
  TPacketBuffer command_;
  std::string packet_;
  std::map<uint32_t, TLibraryStmt> statements_;
  uint32_t lastStatement_ = 0;
  // Freeing a result reads the rest of its rows. So after a failure it stays until the server has been cut off.
  std::unique_ptr<MYSQL_RES, TFreeResult> result_;
  TPacketBuffer filePiece_;
  size_t fileRead_ = 0;  // of that piece
};

// Tells the session of a failure.
void SendError(TMySqlNet& net, const std::exception& error);

}  // namespace rynx
