// The packets that answer one command, whoever comes to read them.
#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "Protocol/MySqlApi.h"
#include "Protocol/MySqlSpool.h"

namespace rynx {

// Its owner reads them from the wire. When another command needs the wire, that one's thread reads the rest into a
// spool for the owner, or drops it if there is no owner any more.
class TAnswerStream {
 public:
  // The text of the statements tells which files the server may ask for. It must stay in place until KeepText.
  TAnswerStream(TMySqlSession& session, std::string_view text, TMySqlPatience patience)
      : session_(session), text_(text), patience_(patience) {}

  // For the owner. The next packet of the answer; an error packet ends it and is thrown.
  void Receive(TPacketBuffer& packet);
  // Keeps the text, should there be more statements in it.
  void KeepText();
  // Gives up the rest and waits until it has come; an error in it is thrown.
  void Close(std::function<bool()> changesNothing);
  // Gives up the rest and leaves it to the next command.
  void Abandon(std::function<bool()> changesNothing) noexcept;
  // The owner cannot follow the answer, so nothing on this wire can be trusted any more.
  void Reject();

  // Frees the wire for another command. When the patience of that one's caller ends first, the answer goes on.
  void Detach(const TMySqlPatience& other);
  // Keeps everybody else from the wire.
  std::timed_mutex& Wire() { return lock_; }
  bool HasEnded() const { return awaited_ == awNothing; }

 private:
  enum TAwaited : uint8_t { awNothing, awResult, awColumns, awRows };

  void ReceiveFromWire(TPacketBuffer& packet, bool isOwner);
  void ReadRest(const TMySqlPatience& other);
  void AwaitPacket(const TMySqlPatience& other, std::chrono::steady_clock::time_point since, size_t dropped = 0);
  void ReceiveAnnounced(TPacketBuffer& packet);
  void AskForAnnounced();
  bool IsRefusedRow(const EMySqlException& error) const;
  bool IsWorkDone(const TPacketBuffer& packet) const;
  bool MayInterrupt();
  void InterruptIfCostly(std::chrono::steady_clock::duration waited, size_t dropped);
  void Keep(const TPacketBuffer& packet);
  void Step(TPacketBuffer& packet);
  void SendRequestedFile(TPacketBuffer& packet);
  void EndResult(uint16_t status);
  void End();
  void Fail(TPacketBuffer& packet, uint16_t code, const std::string& message);

  TMySqlSession& session_;
  // Held by whoever reads the wire for this answer: its owner, or a thread that has another command.
  std::timed_mutex lock_;
  TAwaited awaited_ = awResult;
  bool moreResults_ = false;
  size_t results_ = 0;        // that have ended
  size_t emptyResult_ = 0;    // the number of the last one without changes that came behind an interruption
  bool isAnnounced_ = false;  // the result that is awaited
  bool isAsked_ = false;      // whether the server still has it
  bool isWorkDone_ = false;   // the result is that of a statement which was interrupted too late
  bool isDetached_ = false;   // the wire is another command's
  std::atomic<bool> isAbandoned_ = false;
  std::function<bool()> changesNothing_;  // set before isAbandoned_, and read only after it
  bool mayInterrupt_ = false;
  std::unique_ptr<TSpool> spool_;
  std::optional<EMySqlException> unreadError_;  // with which it ended while the owner was not reading
  std::string_view text_;                       // behind the last statement that got its file
  std::string keptText_;
  TMySqlPatience patience_;  // only the owner may look at its mark, which ends with the owner
  std::string fileError_;
};

}  // namespace rynx
