#include "Protocol/MySqlAnswerStream.h"

#include "Protocol/MySqlLocalFile.h"
#include "Protocol/MySqlSession.h"
#include "SQL/Lexer.h"

namespace rynx {

using std::chrono::seconds;
using std::chrono::steady_clock;

void TAnswerStream::Receive(TPacketBuffer& packet) {
  const std::lock_guard lock(lock_);
  if (isDetached_ && patience_.IsCancelled())
    WriteError(packet, kInterrupted, kInterruptedText);
  else if (!spool_ || !spool_->Read(packet))
    ReceiveFromWire(packet, true);
  if (packet.Kind() == kError) throw ServerError(packet);
}

void TAnswerStream::ReceiveFromWire(TPacketBuffer& packet, bool isOwner) {
  if (!session_.Connected()) throw EMySqlException(2013);
  if (HasEnded()) throw EMySqlException(2014);
  session_.Guard([&] {
    const bool isFirst = awaited_ == awResult;
    Step(packet);
    if (!fileError_.empty()) return Fail(packet, kFileNotRead, std::exchange(fileError_, {}));
    const bool isError = packet.Kind() == kError;
    const bool isTimeout = session_.interrupted_ && (isFirst || isError);
    if (isTimeout || (isOwner && patience_.IsCancelled() && !isError)) {
      if (isFirst) {
        if (packet.Kind() == kOk && ReadOk(packet, session_.login_.Capabilities).AffectedRows == 0)
          emptyResult_ = results_;
        isWorkDone_ = IsWorkDone(packet);
      }
      if (isError || !isWorkDone_) Fail(packet, isTimeout ? kTimeExceeded : kInterrupted, kInterruptedText);
    } else if (isError) {
      const EMySqlException error = ServerError(packet);
      if (!IsRefusedRow(error)) session_.CheckTransaction(error, isOwner);
    }
  });
}

// Whether a single INSERT or UPDATE has met a duplicate, which undoes that statement alone. With manual commit the
// first one has begun a transaction, as only the server can tell. A semicolon in a literal just costs the question.
bool TAnswerStream::IsRefusedRow(const EMySqlException& error) const {
  constexpr int32_t kDuplicateEntry = 1062;
  const bool mayBegin = !(session_.statusBefore_ & (stAutocommit | stInTransaction));
  const bool isSingle = text_.find_first_not_of("; \t\r\n", text_.find(';')) == text_.npos;
  if (error.ErrorCode() != kDuplicateEntry || mayBegin || !isSingle) return false;
  TSQLParser parser(text_);
  parser.GetNext();
  return parser.Token().Is("INSERT") || parser.Token().Is("UPDATE");
}

// What servers answer to a statement that was stopped:
//
//                                       MySQL                   MariaDB
//   a query, DO                         its end, or an error    the same
//   CALL or a block that handles it     an error                its end
//   DELETE, before it looks for rows    an error                OK, no rows
//   most others                         an error                the same
//
// Behind an answer that is no error the rest of the text runs. Any other statement that answers without an error is
// taken for done. Split at its semicolons, a block ends with the statement END.
bool TAnswerStream::IsWorkDone(const TPacketBuffer& packet) const {
  if (packet.Kind() == kOk && awaited_ == awResult) return true;  // more results follow, and the last one decides
  TSQLParser parser(text_, !(session_.status_ & stNoBackslashEscapes));
  TSQLToken verb;  // of the last statement
  size_t statements = 0;
  bool isDeleteStopped = false;  // as far as we can see
  for (bool isFirst = true; parser.GetNext(); isFirst = parser.Token().Is(";")) {
    if (!isFirst || parser.Token().Is(";")) continue;
    verb = parser.Token();
    isDeleteStopped |= ++statements <= emptyResult_ && verb.Is("DELETE");
  }
  if (verb.Is("CALL") || verb.Is("END")) return !session_.MayHaveHandledKill();
  if (packet.Kind() != kOk) return !(verb.Is("SELECT") || verb.Is("WITH") || verb.Is("("));
  return !verb.Is("DO") && !(verb.Is("DELETE") && isDeleteStopped);
}

// Receives a packet and keeps in mind how far the answer has come, so that anyone can read it to its end.
void TAnswerStream::Step(TPacketBuffer& packet) {
  if (isAnnounced_)
    ReceiveAnnounced(packet);
  else
    session_.login_.Net.Receive(packet);
  if (awaited_ == awResult && packet.Kind() == kFileRequest) SendRequestedFile(packet);

  if (packet.Kind() == kError) {
    End();
  } else if (awaited_ == awResult && packet.Kind() == kOk) {
    EndResult(ReadOk(packet, session_.login_.Capabilities).Status);
    if (!HasEnded()) session_.statusBefore_ = session_.status_;  // within a procedure only rows come
  } else if (awaited_ == awResult) {
    awaited_ = awColumns;
    session_.isSendingRows_ = true;
  } else if (IsEndOfRows(packet)) {
    const uint16_t status = ReadEnd(packet, session_.status_).Status;
    if (awaited_ == awRows) return EndResult(status);
    session_.NoteStatus(status);
    awaited_ = awRows;
    moreResults_ = status & stMoreResults;
  }
}

// The head of a result that the server has announced, or an error if it has forgotten that.
void TAnswerStream::ReceiveAnnounced(TPacketBuffer& packet) {
  AwaitPacket(0, steady_clock::now());
  session_.login_.Net.Receive(packet);
  isAnnounced_ = false;
  if (!isAsked_ || !IsEndOfRows(packet)) return;
  isAsked_ = false;
  session_.NoteStatus(ReadEnd(packet).Status);
  WriteError(packet, kInterrupted, kInterruptedText);
}

// Leaves what the server says to the file in the packet.
void TAnswerStream::SendRequestedFile(TPacketBuffer& packet) {
  TMySqlNet& net = session_.login_.Net;
  const std::string file(packet.View().substr(1));
  fileError_ = TakeLocalFile(text_, !(session_.status_ & stNoBackslashEscapes), file)
                   ? SendFile(net, file)
                   : "The server asked for a file that the statement does not load: " + file;
  net.Send({});
  net.Receive(packet);
  if (packet.Kind() != kOk && packet.Kind() != kError) throw EMySqlException(2027);
}

void TAnswerStream::EndResult(uint16_t status) {
  ++results_;
  session_.NoteStatus(status);
  isAnnounced_ = status & stMoreResults;
  if (isAnnounced_)
    awaited_ = awResult;
  else
    End();
}

void TAnswerStream::End() {
  awaited_ = awNothing;
  session_.WorkFor(nullptr);
  if (!std::exchange(isAsked_, false)) return;
  TPacketBuffer answer;
  session_.login_.Net.Vio().SetReceiveTimeout(session_.shortTimeout_);
  session_.login_.Net.Receive(answer);
  if (!IsEndOfRows(answer)) throw EMySqlException(2027);
}

// The server sees the command through; its owner gets an error of ours in place of the rest.
void TAnswerStream::Fail(TPacketBuffer& packet, uint16_t code, const std::string& message) {
  while (!HasEnded()) {
    session_.CheckInterruption();
    Step(packet);
  }
  // Also behind an OK: a procedure that handles its interruption can have begun or ended a transaction.
  const bool isError = packet.Kind() == kError;
  session_.CheckTransaction(isError ? ServerError(packet) : EMySqlException::FromServer(code, message), false);
  WriteError(packet, code, message);
}

void TAnswerStream::KeepText() {
  const std::lock_guard lock(lock_);
  const bool isLastStatement = HasEnded() || (awaited_ == awRows && !moreResults_);
  if (!isLastStatement) keptText_ = text_;
  text_ = keptText_;
}

void TAnswerStream::Detach(const TMySqlPatience& other) {
  const auto lock = WaitFor(lock_, other);
  if (!HasEnded()) ReadRest(other);
  isDetached_ = true;
}

void TAnswerStream::ReadRest(const TMySqlPatience& other) {
  TPacketBuffer packet;
  const auto start = steady_clock::now();
  for (size_t read = 0; !HasEnded() && session_.Connected(); read += packet.Size()) {
    AwaitPacket(other, start, read);
    ReceiveFromWire(packet, false);
    session_.Guard([&] { Keep(packet); });
  }
}

// Reads ahead to the end of a packet, for this wait may be over before the packet is whole. The other command has
// been waiting since then.
void TAnswerStream::AwaitPacket(const TMySqlPatience& other, steady_clock::time_point since, size_t dropped) {
  TMySqlNet& net = session_.login_.Net;
  if (net.HasPacket()) return;
  auto silentSince = steady_clock::now();
  for (auto now = silentSince;; now = steady_clock::now()) {
    if (isAbandoned_) InterruptIfCostly(now - since, dropped);
    CheckPatience(other, since);
    // Proxies may not like a command before the answer, so that without a KILL QUERY of ours there is more patience.
    if (isAnnounced_ && !isAsked_ && now - silentSince > seconds(session_.isKilled_ ? 1 : 10)) AskForAnnounced();
    if (patience_.Timeout > 0 && now - silentSince > seconds(patience_.Timeout) && !session_.interrupted_ &&
        !session_.Interrupt())
      session_.GiveUp("The server does not answer in time");
    session_.CheckInterruption();
    if (session_.Guard([&] { return net.ReadAhead(kPatienceStep.count()); })) silentSince = now;
    if (net.HasPacket() || net.Vio().Deadline().HasPassed()) return;
  }
}

// Between two statements of a text, anybody's KILL QUERY makes servers forget the results that they have announced.
// So we send a command whose answer, the end of rows, cannot be taken for a result. It comes in place of the results,
// or behind them.
void TAnswerStream::AskForAnnounced() {
  constexpr std::string_view kMultiStatementsOn("\0\0", 2);  // as they are
  // A server that will ask for a file would take the command for its content.
  if (TSQLParser(text_, !(session_.status_ & stNoBackslashEscapes)).ToLexem({"INFILE"})) return;
  isAsked_ = true;
  session_.Guard([&] { session_.login_.Net.SendBehind(scSetOption, kMultiStatementsOn); });
}

bool TAnswerStream::MayInterrupt() {
  if (changesNothing_) mayInterrupt_ = std::exchange(changesNothing_, nullptr)();
  return mayInterrupt_;
}

void TAnswerStream::InterruptIfCostly(steady_clock::duration waited, size_t dropped) {
  constexpr size_t kCheapToRead = 4 << 20;
  constexpr seconds kCheapToWait(1);
  if (awaited_ == awRows && !moreResults_ && (dropped > kCheapToRead || waited > kCheapToWait) && MayInterrupt())
    session_.Interrupt();
}

void TAnswerStream::Keep(const TPacketBuffer& packet) {
  const bool isOurDoing = isAbandoned_ && mayInterrupt_ && session_.interrupted_;
  if (packet.Kind() == kError && !isOurDoing) unreadError_ = ServerError(packet);
  if (isAbandoned_) return;
  if (!spool_) spool_ = std::make_unique<TSpool>();
  spool_->Append(packet);
}

void TAnswerStream::Close(std::function<bool()> changesNothing) {
  changesNothing_ = std::move(changesNothing);
  isAbandoned_ = true;
  Detach(0);
  // Whoever has cancelled a query knows why it has ended.
  if (patience_.IsCancelled() && MayInterrupt()) return;
  if (unreadError_) throw *unreadError_;
  if (!HasEnded() && !MayInterrupt()) throw EMySqlException(2013);
}

void TAnswerStream::Abandon(std::function<bool()> changesNothing) noexcept {
  changesNothing_ = std::move(changesNothing);
  isAbandoned_ = true;
  session_.ForgetMark(patience_.Cancelled);
}

void TAnswerStream::Reject() {
  const std::lock_guard lock(lock_);
  if (!isDetached_) session_.Break();
}

}  // namespace rynx
