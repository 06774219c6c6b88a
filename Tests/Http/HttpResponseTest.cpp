// Answers as they may arrive: in any pieces, cut short, or wrong.
#include <deque>
#include <sstream>

#include "Support/Pieces.h"
#include "Support/Repeated.h"
#include "WebPeer.h"

using namespace rynx;

namespace {

struct TLink {
  explicit TLink(std::deque<std::string> pieces) {
    auto owned = std::make_unique<TPieces>(std::move(pieces));
    Pieces = owned.get();
    Connection->InitVio({}, std::move(owned));
  }

  std::shared_ptr<TKvSecureConnection> Connection = std::make_shared<TKvSecureConnection>();
  TPieces* Pieces;
};

struct TAnswered : TLink, TKvHttpWebResponse {
  explicit TAnswered(std::deque<std::string> pieces, TKvRequestMethod method = rmGET)
      : TLink(std::move(pieces)), TKvHttpWebResponse(Connection, method) {
    RetrieveHeaders();
  }
};

const std::string kChunked = "HTTP/1.1 200 OK\r\nTransfer-Encoding: gzip, Chunked\r\nContent-Length: 1\r\n\r\n";

}  // namespace

TEST(HttpResponse, ReadsTheSameWhereverTheAnswerIsSplit) {
  const std::string answers[] = {
      "HTTP/1.1 200 OK\r\nA: 1\r\nContent-Length: 14\r\n\r\nhello\r\n0\r\nbye!and the next answer",
      "HTTP/1.1 100 Continue\r\nA: 0\r\n\r\nhttp/1.0 200\r\nA:1 \r\n\r\nhello\r\n0\r\nbye!",
      kChunked + "A;note=1\r\nhello\r\n0\r\n\r\n4 \r\nbye!\r\n0\r\nA: 1\r\n\r\nand the next answer",
  };
  for (const std::string& answer : answers) {
    for (size_t at = 1; at < answer.size(); ++at) {
      SCOPED_TRACE(answer.substr(0, at));
      const std::deque<std::string> pieces{answer.substr(0, at), "", answer.substr(at)};
      EXPECT_EQ(TAnswered(pieces).ReadAsString(), "hello\r\n0\r\nbye!");

      // A reader that gives up in the gap, and comes back.
      const TLink link(pieces);
      link.Connection->SetPatience(TDeadline(0));
      TKvHttpWebResponse response(link.Connection, rmGET);
      std::string body;
      for (size_t came = 1; came != 0;) {
        try {
          char piece[4096];
          response.RetrieveHeaders();
          body.append(piece, came = response.ReadSome(piece, sizeof piece));
        } catch (const EStillWaiting&) {
        }
      }
      EXPECT_EQ(body, "hello\r\n0\r\nbye!");
      EXPECT_EQ(response.StatusCode(), scOK);
      EXPECT_EQ(response.GetResponseHeader("a"), "1");
    }
  }
}

TEST(HttpResponse, NeverTakesACutAnswerForAWholeOne) {
  for (const std::string& answer : {Answer("200 OK", "hello"), kChunked + "2\r\nhe\r\n3\r\nllo\r\n0\r\n\r\n"})
    for (size_t at = 1; at < answer.size(); ++at)
      EXPECT_THROW(TAnswered({answer.substr(0, at)}).ReadAsBytes(), SocketException) << answer.substr(0, at);

  TAnswered reset({"HTTP/1.1 200 OK\r\n\r\nuntil the end"});
  reset.Pieces->EndsInFailure = true;
  EXPECT_EQ(MessageOf([&] { reset.ReadAsString(); }), "reset");

  TAnswered aborted({kChunked + "2\r\nhe\r\n", "3\r\nllo\r\n0\r\n\r\n"});
  EXPECT_EQ(aborted.ReadBuffer(nullptr, 100), 2u);
  aborted.Abort();
  EXPECT_THROW(aborted.ReadAsString(), SocketException);
}

TEST(HttpResponse, RefusesWhatIsNoHttp) {
  const char* const length = "Protocol error: message length is invalid";
  const char* const message = "Protocol error: message is invalid";
  const char* const tooLarge = "HTTP response is too large";
  const std::string field = "A: " + std::string(1000, 'a') + "\r\n";
  const std::pair<std::string, const char*> cases[] = {
      {"SSH-2.0-x\r\n", "Unknown protocol"},
      {"HTTP/2 200 OK\r\n\r\n", "Invalid version format"},
      {"HTTP/1.1 OK\r\n\r\n", message},
      {"HTTP/1.1\r\n\r\n", message},
      {"HTTP/1.1 200 OK\r\nContent-Length: -1\r\n\r\n", length},
      {"HTTP/1.1 200 OK\r\nContent-Length: 9223372036854775808\r\n\r\n", length},
      {"HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\nhello", length},
      {kChunked + "-1\r\nx\r\n", length},
      {kChunked + "1\r\nx\r\n7FFFFFFFFFFFFFFF\r\n", length},
      {kChunked + "zz\r\n", "'$zz' is not a valid integer value"},
      {kChunked + "1\r\nxx\r\n0\r\n\r\n", message},
      {std::string(3276801, 'H'), "Read string is too large to process"},
      {"HTTP/1.1 200 OK\r\n" + Repeated(field, 1100) + "\r\n", tooLarge},
      {Repeated("HTTP/1.1 100 Continue\r\n" + field + "\r\n", 1100) + Answer("200 OK"), tooLarge},
      {kChunked + "0\r\n" + Repeated(field, 1100) + "\r\n", tooLarge},
  };
  for (const auto& [answer, text] : cases)
    EXPECT_EQ(MessageOf([&] { TAnswered({answer}).ReadAsString(); }), text) << answer.substr(0, 100);
}

TEST(HttpResponse, TellsWhatItsHeadSays) {
  TAnswered response({Answer("404 Not Found", "",
                             "Set-Cookie: a=1; Path=/\r\nset-cookie: b=2\r\nServer: peer\r\nContent-Type: text/x\r\n"
                             "Last-Modified: Thu, 01 Jan 1970 00:01:00 GMT\r\nRetry-After: Fri, 31 Dec 1999\r\n")});
  EXPECT_EQ(response.StatusCode(), scNotFound);
  EXPECT_EQ(response.StatusDescription(), "Not Found");
  EXPECT_EQ(response.ProtocolVersion().ToString(), "1.1");
  EXPECT_EQ(response.Cookies(), (std::vector<std::string>{"a=1", "Path=/"}));
  EXPECT_EQ(response.Headers().Count(), 7u);
  EXPECT_EQ(response.Server() + response.ContentType() + response.ContentEncoding(), "peertext/x");
  EXPECT_EQ(response.LastModified().time_since_epoch().count(), 60);
  EXPECT_EQ(response.RetryAfter(), 0);
  EXPECT_EQ(MessageOf([&] { response.GetResponseHeader("Age"); }), "\"Age\" header field is not found");
  EXPECT_EQ(TAnswered({Answer("299 Other")}).StatusCode(), scUnknown);
}

TEST(HttpResponse, HasNoBodyWhereHttpHasNone) {
  TAnswered head({"HTTP/1.1 200 OK\r\nContent-Length: 5\r\n\r\n"}, rmHEAD);
  EXPECT_EQ(head.ContentLength(), 5);
  EXPECT_EQ(head.ReadAsString(), "");
  EXPECT_EQ(TAnswered({"HTTP/1.1 204 No Content\r\n\r\nnext"}).ReadAsString(), "");
  EXPECT_EQ(TAnswered({"HTTP/1.1 101 Switching\r\nContent-Length: 0\r\n\r\nnew"}).ReadAsString(), "new");
}

TEST(HttpResponse, AReadStopsAtAChunksEndOrAGapWithoutLength) {
  TAnswered chunked({kChunked + "3\r\na", "", "bc\r\n1\r\nd\r\n0\r\n\r\n"});
  EXPECT_EQ(chunked.ReadBuffer(nullptr, 100), 3u);
  EXPECT_TRUE(chunked.WaitForData(0));
  std::ostringstream rest;
  EXPECT_EQ(chunked.ReadToStream(rest), 1);
  EXPECT_EQ(rest.str(), "d");
  EXPECT_EQ(chunked.ContentLength(), 4);
  EXPECT_FALSE(chunked.WaitForData(0));

  TAnswered endless({"HTTP/1.1 200 OK\r\n\r\nab", "c", "", "d"});
  std::string progress;
  endless.OnProgress = [&](int64_t total, int64_t current, bool& cancel) {
    progress += kelvorn::Format("%d of %d, ", current, total);
    cancel = current == 4;
  };
  EXPECT_EQ(endless.ReadBuffer(nullptr, 100), 3u);
  EXPECT_EQ(MessageOf([&] { endless.ReadAsString(); }), "Data reading canceled");
  EXPECT_EQ(progress, "3 of -1, 4 of -1, ");
}

TEST(WebHandler, GathersSmallWrites) {
  const std::pair<std::vector<size_t>, std::vector<size_t>> cases[] = {{{10, 20}, {30}},
                                                                       {{10000, 10000}, {16384, 3616}},
                                                                       {{20000, 1}, {20000, 1}},
                                                                       {{1, 40000, 1}, {16384, 23617, 1}}};
  for (const auto& [written, sent] : cases) {
    const TLink link({});
    link.Connection->BeginWriteBuffering();
    for (const size_t size : written) link.Connection->Write(kelvorn::TBytes(size));
    link.Connection->EndWriteBuffering();
    EXPECT_EQ(link.Pieces->Writes, sent);
  }
}

TEST(WebHandler, ReadsTheConnectionOnceForEachCall) {
  const TLink link({"a\nb\rc\r\nd", "", "e", "fg", "hij", std::string(5000, 'k')});
  TZnWebHandler& handler = *link.Connection;
  EXPECT_EQ(handler.ReadLine(), "a\nb\rc");
  EXPECT_EQ(handler.CheckForDataOnSource(2, 0), 1u);
  EXPECT_EQ(handler.CheckForDataOnSource(2, -1), 1u);
  EXPECT_EQ(handler.CheckForDataOnSource(3, 0), 2u);
  std::ostringstream stream;
  EXPECT_EQ(handler.Read(stream, 100), 4u);
  EXPECT_EQ(stream.str(), "defg");

  char bytes[4096];
  EXPECT_EQ(handler.Read(bytes, 1), 1u);
  EXPECT_EQ(handler.Read(bytes, sizeof bytes), sizeof bytes);
  EXPECT_EQ(std::string_view(bytes, 3), "ijk");
  EXPECT_EQ(handler.Buffered(), 0u) << "large reads go around the buffer";
  stream.setstate(std::ios::badbit);
  EXPECT_EQ(MessageOf([&] { handler.Read(stream, 1); }), "Stream write error");
}

TEST(Version, IsTwoToFourNumbers) {
  EXPECT_TRUE(TKvVersion::Parse("1.2").IsEqual({1, 2, -1, -1}));
  EXPECT_EQ(TKvVersion::Parse("1..2.134217727").ToString(), "1.0.2.134217727");
  EXPECT_EQ((TKvVersion{1, 2, -1, 5}).ToString(), "1.2.5");
  for (const char* text : {"", "1", "1.2.3.4.5", "1.x", "1.134217728"})
    EXPECT_THROW(TKvVersion::Parse(text), kelvorn::EConvertError) << text;
}
