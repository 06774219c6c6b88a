// A connection to a MySQL server as the engine sees it: statements, and answers read row by row.
//
// Any thread may use a connection at any time; while one opens it, the others may only call Cancel. Its statements
// run one after the other in one server session; an answer that is still arriving when another statement comes is
// read to its end first, and its owner does not notice. Failures are thrown as EMySqlException.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "Data/Record.h"
#include "Protocol/MySqlTypes.h"
#include "Transport/Options.h"

namespace rynx {

class TMySqlParams;
class TMySqlSession;
struct TLogin;

// How long the caller of a command waits for it: until the server has been silent for Timeout seconds (0: for ever),
// or until another thread sets the mark Cancelled through TMySQLAPI::Cancel. The mark must outlive the answer.
struct TMySqlPatience {
  TMySqlPatience(int timeout, const std::atomic<bool>* cancelled = nullptr)
      : Timeout(timeout), Cancelled(cancelled) {}

  bool IsCancelled() const { return Cancelled && *Cancelled; }

  int Timeout;
  const std::atomic<bool>* Cancelled;
};

// What has become of a transaction.
struct TMySqlOutcome {
  // One that has ended in a way that we do not know was most likely rolled back.
  bool IsUndone() const { return HasEnded && !IsCommitted; }

  std::atomic<bool> HasEnded = false;
  std::atomic<bool> IsCommitted = false;  // whoever sends the COMMIT says so
};

// The answer to one command: one result after the other, each with columns and rows, or with a count of changed rows.
// It stands at the first one when it is handed out. One thread at a time.
//
// Destroying it never waits: what has not come yet is dropped by the next command, and nobody hears of an error in
// it. So an answer that is not read to its end is closed first.
class TMySqlAnswer {
 public:
  virtual ~TMySqlAnswer() = default;

  // The current result. For rows, Status and Warnings are final once the rows have ended.
  const TMySqlFieldInfos& Fields() const { return fields_; }  // empty: no rows
  uint64_t AffectedRows() const { return affectedRows_; }
  uint64_t InsertId() const { return insertId_; }
  const std::string& Info() const { return info_; }
  uint16_t Warnings() const { return warnings_; }
  uint16_t Status() const { return status_; }  // TServerStatus
  bool MoreResults() const { return (status_ & stMoreResults) != 0; }

  // Moves to the next row; false after the last one.
  virtual bool Fetch() = 0;
  // The current row: a value for each column, in place until the next Fetch or NextResult. Values have the text forms
  // of a query, also those of a prepared statement.
  std::span<const TWireValue> Row() const { return row_; }

  // Leaves what remains of the current result and moves to the next one; false when there is none.
  virtual bool NextResult() = 0;

  // Gives up all that remains. The server still sees the statements through, and an error among them is thrown.
  virtual void Close() {}
  // When it is given up and the rest is costly to read, the server is told to end a statement that changes nothing.
  // That is asked only then, in any thread, and perhaps after the answer is destroyed.
  void AllowInterruptionIf(std::function<bool()> changesNothing) { changesNothing_ = std::move(changesNothing); }

 protected:
  TMySqlFieldInfos fields_;
  std::vector<TWireValue> row_;
  uint64_t affectedRows_ = 0;
  uint64_t insertId_ = 0;
  std::string info_;
  uint16_t warnings_ = 0;
  uint16_t status_ = 0;
  std::function<bool()> changesNothing_;
};

// A statement that the server has prepared, until it is destroyed.
class TMySqlPrepared {
 public:
  virtual ~TMySqlPrepared() = default;

  size_t ParamCount() const { return paramCount_; }
  const TMySqlFieldInfos& Fields() const { return fields_; }  // of the rows it will return; empty: none

  virtual std::unique_ptr<TMySqlAnswer> Execute(const TMySqlParams& params, TMySqlPatience patience) = 0;
  // Appends a piece to the value of a parameter, counted from 0, for which the next Execute has
  // TMySqlParams::AddLongData. That Execute uses the pieces up, also when it fails.
  virtual void SendLongData(size_t paramNumber, std::string_view data, TMySqlPatience patience) = 0;

 protected:
  TMySqlFieldInfos fields_;
  size_t paramCount_ = 0;
};

struct TMySqlOptions {
  std::string Host;  // empty: this machine; a path ("/...") is that of a Unix-domain socket
  int32_t Port = 0;  // 0: the usual one
  MYSQL_PROTOCOL_TYPE Protocol = MYSQL_PROTOCOL_DEFAULT;
  std::string User;
  std::string Password;
  std::string Database;
  std::string Charset = "utf8mb4";
  static constexpr int kUsualTimeout = 15;
  int ConnectTimeout = kUsualTimeout;  // seconds, 0 for any: for the whole login, and for small commands
  bool Compress = false;
  bool Interactive = false;
  TIPVersion IPVersion = ivIPv4;
  TProxyOptions Proxy;
  THttpOptions Http;
  TSSLOptions SSL;
  TSSHOptions SSH;
  // As in TZnRoute.
  std::shared_ptr<TSocketAddress> ReachedAddress;
  std::vector<std::string> EmbParams;  // the arguments that the embedded server starts with

  // Answers a question of the "dialog" authentication plugin; without it the answer is the password.
  std::function<std::string(const std::string& question)> OnDialogAuthPlugin;
  // Runs KillQuery for this thread over a connection of its own, and answers as that does; this one is busy until it
  // returns. For statements whose time has passed, and for large results that nobody wants to read: without it the
  // first cost the connection and the second are read to the end.
  std::function<bool(uint32_t threadId)> Interrupt;
};

// The back ends differ only in how they come by a link to the server. What is promised here holds for them all.
class TMySQLAPI {
 public:
  TMySQLAPI();
  virtual ~TMySQLAPI();

  // `setUp` runs the commands that belong to the connect, in what the login has left of its time. When it throws, the
  // connection is closed.
  void Connect(const TMySqlOptions& options, const std::function<void()>& setUp = {});
  // Answers that are still arriving break off.
  void Close();
  // False once the connection is lost, too, and in a forked child: commands then fail with 2006.
  bool Connected() const;
  // The same, but looks whether the server has closed the connection since the last command.
  bool Alive();

  // Runs a text of one or several statements.
  std::unique_ptr<TMySqlAnswer> Query(std::string_view sql, TMySqlPatience patience);
  std::unique_ptr<TMySqlPrepared> Prepare(std::string_view sql, TMySqlPatience patience);
  // Reads what is still arriving, as the next command would, and keeps it for the answer's owner.
  void FinishAnswer(TMySqlPatience patience);

  // Sets the mark of a command and ends that command, wherever it is; no other one is disturbed. It fails with
  // kInterrupted then, unless it was through already; the connection and its transaction go on. Never waits for what
  // the server is doing. Where the server cannot be told, the connection is shut down and the reason thrown.
  void Cancel(std::atomic<bool>& mark);

  // In place of the options' ConnectTimeout, for the small commands.
  void SetTimeout(int seconds);
  void SelectDatabase(std::string_view name);
  void Ping();
  // Ends the statement that another connection is running; that connection and its transaction go on. Answers whether
  // a procedure may handle that like an error of its own, as MariaDB's do, and then seem to succeed: not if it was
  // through before.
  bool KillQuery(uint32_t threadId);
  // Ends that connection itself.
  void Kill(uint32_t threadId);
  // The server's line about its uptime, threads and tables.
  std::string Statistics();

  // Facts of the login.
  uint32_t ThreadId() const;
  const std::string& ServerVersion() const;
  const std::string& HostInfo() const;
  // TServerStatus as of the last result that arrived.
  uint16_t ServerStatus() const;
  // Of the server's transaction; while there is none, of the next.
  std::shared_ptr<TMySqlOutcome> Transaction() const;
  // Takes it for ended although the server goes on with it: a part was rolled back, of which the status tells
  // nothing.
  void EndTransaction();
  // The message of an error that ended a transaction without the application being told: nobody was reading the
  // answer, or it was told only that the statement was stopped. Each one once.
  std::optional<std::string> TakeUnnoticedRollback();

  // Of the back end; they need no connection.
  virtual std::string ClientVersion() const = 0;
  virtual bool IsEmbedded() const { return false; }

 private:
  virtual TLogin LogIn(const TMySqlOptions& options) const = 0;
  const std::shared_ptr<TMySqlSession>& Session() const;

  std::shared_ptr<TMySqlSession> session_;
  std::mutex replacing_;  // the session, which another thread may be about to cancel
};

// Speaks the client/server protocol itself.
class TMySQLAPIDirect : public TMySQLAPI {
 public:
  std::string ClientVersion() const override { return "8.0.0 Direct"; }

 private:
  TLogin LogIn(const TMySqlOptions& options) const override;
};

}  // namespace rynx
