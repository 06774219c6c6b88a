// Servers that break off, lie about lengths or ask for what is not theirs.
#include <gtest/gtest.h>

#include "Connect.h"
#include "Protocol/MySqlNet.h"
#include "Support/Folder.h"
#include "Support/MessageOf.h"
#include "Support/TcpPair.h"
#include "Support/Waiting.h"

using namespace rynx;

namespace {

// A server that answers the one query "q" with these packets, and then serves on.
TScriptedServer AnswerWith(std::vector<std::string> packets) {
  return TScriptedServer({[packets = std::move(packets)](TScriptedClient& client) {
    client.Login();
    client.Expect("\x03q");
    for (const std::string& packet : packets) client.Send(packet);
    client.StaySilent();
  }});
}

const std::string kOneColumn = "\x01";
const std::string kColumn = ColumnPacket("a", 253);
const std::string kOkAndMore("\0\0\0\x0A\0\0\0", 7);  // more results follow

}  // namespace

TEST(BrokenServer, EndsTheConversation) {
  const struct {
    const char* What;
    std::vector<std::string> Packets;
    int Error;
  } cases[] = {
      {"value longer than its row",
       {kOneColumn, kColumn, EofPacket(),
        "\x05"
        "abc"},
       2027},
      {"length cut short",
       {kOneColumn, kColumn, EofPacket(),
        "\xFD"
        "ab"},
       2027},
      {"length of eight bytes", {kOneColumn, kColumn, EofPacket(), "\xFE" + std::string(9, '\xFF')}, 2027},
      {"row without its value", {kOneColumn, kColumn, EofPacket(), ""}, 2027},
      {"too few columns", {"\x02", kColumn, EofPacket()}, 2000},
      {"too many columns", {kOneColumn, kColumn, kColumn, EofPacket()}, 2000},
      {"columns without an end", {kOneColumn, kColumn, kColumn}, 2000},
      {"column cut short", {kOneColumn, kColumn.substr(0, 20), EofPacket()}, 2027},
      {"endless columns", {"\xFE" + std::string(8, '\x7F')}, 2000},
      {"OK cut short", {std::string(2, '\0')}, 2027},
      {"error cut short", {"\xFF"}, 2027},
  };
  for (const auto& c : cases) {
    const TScriptedServer server = AnswerWith(c.Packets);
    TConnection connection(OptionsFor(server));
    EXPECT_EQ(ErrorOf([&] { RowsOf(connection, "q"); }), c.Error) << c.What;
    EXPECT_FALSE(connection.Connected()) << c.What;
    EXPECT_EQ(ErrorOf([&] { connection.Ping(); }), 2006) << c.What;
  }
}

TEST(BrokenServer, HangsUpOnAStatementThatIsTooLarge) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    client.ReceiveBytes(4);
    client.Reset();
  }});
  TConnection connection(OptionsFor(server));
  const std::string message = MessageOf([&] { connection.Query(std::string(40'000'000, ' '), 0); });
  EXPECT_NE(message.find("40000000 bytes, which may be more than the server's max_allowed_packet"), message.npos)
      << message;
}

// The statement takes three frames, and the server stops counting at the second. Then it hangs up.
TEST(BrokenServer, RefusesACompressedStatementBeforeItsEnd) {
  const std::pair<std::string, int> cases[] = {
      {"\xFF\x81\x04#08S01Too large", 1153}, {"\xFF\x28\x04#42000Syntax", 1156}, {OkPacket(), 1156}};
  for (const auto& c : cases) {
    const TScriptedServer server({[&answer = c.first](TScriptedClient& client) {
      client.Login({.Capabilities = TGreeting().Capabilities | capCompress});
      for (int frame = 0; frame < 3; ++frame)
        client.ReceiveBytes(kelvorn::Load<uint32_t>(client.ReceiveBytes(7).data()) & 0xFFFFFF);
      const auto size = static_cast<char>(answer.size());
      client.SendBytes(std::string{static_cast<char>(size + 4), 0, 0, 2, 0, 0, 0, size, 0, 0, 2} + answer);
    }});
    auto options = OptionsFor(server);
    options.Compress = true;
    TConnection connection(options);
    EXPECT_EQ(ErrorOf([&] { connection.Query(std::string(1 << 24, ' '), 0); }), c.second);
  }
}

TEST(BrokenServer, BreaksOffInsideARow) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    client.Receive();
    for (const std::string& packet : {kOneColumn, kColumn, EofPacket(), RowPacket({"1"})}) client.Send(packet);
    client.SendBytes(
        std::string("\x04\x00\x00\x05\x03"
                    "a",
                    6));
  }});
  TConnection connection(OptionsFor(server));
  const auto answer = connection.Query("q", 0);
  EXPECT_TRUE(answer->Fetch());
  EXPECT_EQ(ErrorOf([&] { answer->Fetch(); }), 2013);
  EXPECT_FALSE(answer->Fetch());
}

TEST(BrokenServer, NumbersPacketsWrongly) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    client.Receive();
    client.NextNumber = 7;
    client.Send(OkPacket());
    client.StaySilent();
  }});
  TConnection connection(OptionsFor(server));
  try {
    connection.Ping();
    ADD_FAILURE();
  } catch (const EMySqlException& error) {
    EXPECT_EQ(error.ErrorCode(), 1156);
    EXPECT_EQ(error.Message(), "ReceiveHeader: Net packets out of order: received[7], expected[1]");
  }
}

// As MySQL does when a session has been idle for too long.
TEST(BrokenServer, HasSaidGoodbye) {
  const std::string reason = "\xFF\xBF\x0F#HY000Disconnected because of inactivity";
  for (const bool compress : {false, true}) {
    const TScriptedServer server({[&](TScriptedClient& client) {
      client.Login({.Capabilities = TGreeting().Capabilities | capCompress});
      const auto size = static_cast<char>(reason.size());
      if (compress) client.SendBytes(std::string{static_cast<char>(size + 4), 0, 0, 0, 0, 0, 0});
      client.SendBytes(std::string{size, 0, 0, 0} + reason);
      client.StaySilent();
    }});
    auto options = OptionsFor(server);
    options.Compress = compress;
    TConnection connection(options);
    try {
      connection.Query("q", 0);
      ADD_FAILURE();
    } catch (const EMySqlException& error) {
      EXPECT_EQ(error.ErrorCode(), 2013);
      EXPECT_NE(error.Message().find("because of inactivity"), std::string::npos) << error.Message();
    }
    EXPECT_FALSE(connection.Connected());
  }
}

// Whatever it still has to say must not be taken for the answer to the next statement.
TEST(BrokenServer, DoesNotAnswer) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    client.Receive();
    client.StaySilent();
  }});
  TConnection connection(OptionsFor(server));
  EXPECT_TRUE(TimesOut([&] { connection.Query("q", 1); }));
  EXPECT_EQ(ErrorOf([&] { connection.Query("other", 0); }), 2006);
}

TEST(BrokenServer, GetsNoFileThatNobodyLoads) {
  const TFolder folder;
  const std::string path = folder.Write("private", "private");
  const std::string statements[] = {
      "SELECT 1",
      "SELECT 'LOCAL INFILE \"" + path + "\"'",
      "LOAD DATA LOCAL INFILE '/other' INTO TABLE t -- LOCAL INFILE '" + path + "'",
      "LOAD DATA INFILE '" + path + "' INTO TABLE t",
  };
  for (const std::string& sql : statements) {
    const TScriptedServer server({[&path](TScriptedClient& client) {
      client.Login();
      client.Receive();
      client.Send("\xFB" + path);
      client.Expect("");
      client.Send(OkPacket());
      client.ServeUntilQuit();
    }});
    TConnection connection(OptionsFor(server));
    EXPECT_EQ(ErrorOf([&] { connection.Query(sql, 0); }), 2) << sql;
    connection.Ping();
  }
}

TEST(BrokenServer, GetsEachFileOnce) {
  const TFolder folder;
  const std::string path = folder.Write("once", "content");
  const TScriptedServer server({[&path](TScriptedClient& client) {
    client.Login();
    client.Receive();
    client.Send("\xFB" + path);
    client.Expect("content");
    client.Expect("");
    client.Send(kOkAndMore);
    client.Send("\xFB" + path);
    client.Expect("");
    client.Send("\xFB" + path);
    client.StaySilent();
  }});
  TConnection connection(OptionsFor(server));
  const auto answer = connection.Query("LOAD DATA LOCAL INFILE '" + path + "' INTO TABLE t; DO 1", 30);
  EXPECT_EQ(ErrorOf([&] { answer->NextResult(); }), 2027);
}

TEST(BrokenServer, GetsLittleMemoryBeforeTheLogin) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.SendBytes(std::string("\x01\x00\x10\x00", 4));  // a megabyte and a byte are to follow
    client.StaySilent();
  }});
  EXPECT_EQ(ErrorOf([&] { TConnection connection(OptionsFor(server)); }), 2020);
}

// The limit is for all pieces of a packet together, and for what they inflate to. A gigabyte would take too long.
TEST(BrokenServer, GetsLimitedMemoryAfterTheLogin) {
  constexpr size_t kLimit = 0xFFFFFF + 10;
  const std::string content(kLimit + 1, 'x');
  for (const bool compress : {false, true}) {
    TTcpPair pair;
    TMySqlNet client(std::move(pair.Client)), server(std::move(pair.Server));
    if (compress) client.UseCompression(), server.UseCompression();
    client.AllowLargePackets(kLimit);
    const std::jthread sender([&] {
      for (const size_t size : {kLimit, kLimit + 1}) server.Send({content.data(), size});
    });
    TPacketBuffer packet;
    client.Receive(packet);
    EXPECT_EQ(packet.Size(), kLimit);
    EXPECT_EQ(ErrorOf([&] { client.Receive(packet); }), 2020) << compress;
  }
}

TEST(BrokenServer, IsLeftWhenItIgnoresAnInterruption) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    client.Receive();
    for (const std::string& packet : {kOneColumn, kColumn, EofPacket()}) client.Send(packet);
    try {
      for (const std::string row = RowPacket({std::string(60'000, 'x')});;) client.Send(row);
    } catch (...) {
      // The client has gone.
    }
  }});
  TMySqlOptions options = OptionsFor(server);
  options.Interrupt = [](uint32_t) { return false; };
  TConnection connection(options);
  const auto answer = connection.Query("q", 0);
  connection.SetTimeout(1);
  answer->AllowInterruptionIf([] { return true; });
  EXPECT_TRUE(TimesOut([&] { answer->Close(); }));
  EXPECT_FALSE(connection.Connected());
}

// With some errors a server closes the session. They are told even where it is then asked for the transaction.
TEST(BrokenServer, HangsUpBehindAnError) {
  const TScriptedServer server({[](TScriptedClient& client) {
    client.Login();
    client.Expect("\x03q");
    client.Send(std::string("\0\0\0\1\0\0\0", 7));  // in a transaction
    client.Expect("\x03q");
    client.Send("\xFF\x81\x04#08S01Too large");
  }});
  TConnection connection(OptionsFor(server));
  connection.Query("q", 0);
  const auto transaction = connection.Transaction();
  EXPECT_EQ(ErrorOf([&] { connection.Query("q", 0); }), 1153);
  EXPECT_TRUE(transaction->IsUndone());
  EXPECT_FALSE(connection.Connected());
}

// A KILL QUERY may come when the work is done. Only some statements can answer it as if nothing had happened.
TEST(BrokenServer, AnswersAnInterruptionTooLate) {
  const std::string kMoreResults("\xFE\0\0\x0A\0", 5);
  const std::vector<std::string> ok = {OkPacket()};
  const std::vector<std::string> noRowThenOne = {kOkAndMore, std::string("\0\1\0\2\0\0\0", 7)};
  const struct {
    std::string SQL;
    std::vector<std::string> Answer;
    bool IsDone;
  } cases[] = {
      {"SET autocommit = 0; COMMIT", ok, true},
      {"CALL p()", {kOneColumn, kColumn, kMoreResults, RowPacket({"1"}), kMoreResults, OkPacket()}, true},
      {"CALL handles()", ok, false},
      {"DELETE FROM t", ok, false},
      {"DELETE FROM t; DELETE FROM u", noRowThenOne, false},
      {"SET autocommit = 1; DELETE FROM t", noRowThenOne, true},
      {"COMMIT; DO SLEEP(9)", ok, false},
      {"(SELECT SLEEP(9))", {kOneColumn, kColumn, EofPacket(), RowPacket({"1"}), EofPacket()}, false},
  };
  for (const auto& c : cases)
    for (const bool isTimeout : {false, true}) {
      std::atomic<bool> isAsked = false, isKilled = false;
      const TScriptedServer server({[&](TScriptedClient& client) {
        client.Login();
        client.Expect("\x03" + c.SQL);
        isAsked = true;
        Await([&] { return isKilled.load(); });
        for (const std::string& packet : c.Answer) client.Send(packet);
        client.ServeUntilQuit();
      }});
      auto options = OptionsFor(server);
      options.Interrupt = [&](uint32_t) {
        isKilled = true;
        return c.SQL == "CALL handles()";
      };
      TConnection connection(options);
      std::atomic<bool> mark = false;
      std::thread canceller([&] {
        if (!isTimeout && Await([&] { return isAsked.load(); })) connection.Cancel(mark);
      });
      const int error = ErrorOf([&] {
        const auto answer = connection.Query(c.SQL, {isTimeout, &mark});
        EXPECT_EQ(Rows(*answer), c.Answer.size() > 2 ? "1" : "") << c.SQL;
        EXPECT_EQ(answer->NextResult(), c.Answer.size() > 1) << c.SQL;
      });
      canceller.join();
      EXPECT_EQ(error, c.IsDone ? 0 : isTimeout ? kTimeExceeded : kInterrupted) << c.SQL;
      connection.Ping();
    }
}

// It takes down the mark that a cancel has just set, and may get the KILL all the same.
TEST(BrokenServer, StopsACommandThatHasJustBegun) {
  const std::string sql = "DELETE FROM t";
  std::atomic<bool> mark = false, isAsked = false;
  std::atomic<int> kills = 0;
  const TScriptedServer server({[&](TScriptedClient& client) {
    client.Login();
    client.Expect("\x03" + sql);
    isAsked = true;
    Await([&] { return kills == 2; });
    client.Send(OkPacket());
    client.ServeUntilQuit();
  }});
  auto options = OptionsFor(server);
  options.Interrupt = [&](uint32_t) {
    if (++kills == 1) mark = false;
    return true;
  };
  TConnection connection(options);
  const std::jthread canceller([&] {
    if (Await([&] { return isAsked.load(); })) connection.Cancel(mark);
  });
  EXPECT_EQ(ErrorOf([&] { connection.Query(sql, {0, &mark}); }), kInterrupted);
}

// Between two statements, a KILL QUERY makes servers forget the results that they have announced. It may be
// anybody's.
TEST(BrokenServer, ForgetsAResult) {
  for (const auto& [isForgotten, isCancelled] : {std::pair(true, true), {false, true}, {true, false}}) {
    const TScriptedServer server({[isForgotten](TScriptedClient& client) {
      client.Login();
      client.Expect("\x03q; q");
      client.Send(kOkAndMore);
      client.Expect(std::string("\x1B\0\0", 3));  // whose answer is numbered anew
      client.NextNumber = 2;
      if (!isForgotten) client.Send(OkPacket());
      client.NextNumber = 1;
      client.Send(EofPacket());
      client.ServeUntilQuit();
    }});
    auto options = OptionsFor(server);
    options.Interrupt = [](uint32_t) { return false; };
    TConnection connection(options);
    std::atomic<bool> mark = false;
    const auto answer = connection.Query("q; q", {0, &mark});
    if (isCancelled) connection.Cancel(mark);
    EXPECT_EQ(ErrorOf([&] { answer->NextResult(); }), isForgotten ? kInterrupted : 0);
    connection.Ping();
  }
}

// It would take any command for the file.
TEST(BrokenServer, IsNotAskedForAResultWhileItMayWantAFile) {
  const std::string sql = "q; LOAD DATA LOCAL INFILE 'f' INTO TABLE t";
  const TScriptedServer server({[&sql](TScriptedClient& client) {
    client.Login();
    client.Expect("\x03" + sql);
    client.Send(kOkAndMore);
    std::this_thread::sleep_for(std::chrono::seconds(3));
    client.Send(OkPacket());
    client.Expect("\x0E");
    client.Send(OkPacket());
    client.ServeUntilQuit();
  }});
  auto options = OptionsFor(server);
  options.Interrupt = [](uint32_t) { return false; };
  TConnection connection(options);
  std::atomic<bool> mark = false;
  const auto answer = connection.Query(sql, {0, &mark});
  connection.Cancel(mark);
  EXPECT_TRUE(answer->NextResult());
  connection.Ping();
}

// While a cancel still waits for the command's end, the connection may be opened anew.
TEST(BrokenServer, HangsUpDuringACancel) {
  std::atomic<bool> isAsked = false, isKilled = false;
  const TScriptedServer server({[&](TScriptedClient& client) {
                                  client.Login();
                                  client.Expect("\x03q");
                                  isAsked = true;
                                  Await([&] { return isKilled.load(); });
                                },
                                [](TScriptedClient& client) {
                                  client.Login();
                                  client.ServeUntilQuit();
                                }});
  auto options = OptionsFor(server);
  options.Interrupt = [&](uint32_t) { return isKilled = true; };
  TConnection connection(options);
  std::atomic<bool> mark = false;
  std::thread canceller([&] {
    Await([&] { return isAsked.load(); });
    connection.Cancel(mark);
  });
  EXPECT_EQ(ErrorOf([&] { connection.Query("q", {0, &mark}); }), 2013);
  EXPECT_TRUE(isKilled);
  connection.Connect(options);
  canceller.join();
  connection.Ping();
}
