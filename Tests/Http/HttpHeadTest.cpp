// What a request says in its head.
#include "Crypto/Hash.h"
#include "Http/HttpDigest.h"
#include "WebPeer.h"

using namespace rynx;

namespace {

// The space in the path is there on purpose: the head must show it as '+'.
const TUrl kUrl = TKvHttpParser::ParseURL("http://site/a b?c");

}  // namespace

TEST(HttpHead, HasItsFieldsInOrder) {
  TRequestProperties p;
  p.ContentType = "text/x";
  p.ContentLength = 0;
  p.Credentials = {"name", ""};
  // Brings the Connection field up to date with the keep-alive setting, as nothing else here has
  // set it.
  p.UpdateConnectionHeader();
  EXPECT_EQ(p.Head(kUrl), "GET /a+b?c HTTP/1.1\r\nHost: site\r\nConnection: keep-alive\r\n\r\n");

  p.Method = rmPUT;
  p.ProtocolVersion = {1, 0};
  p.Host = "other";
  p.Proxy = {"proxy", 3128, {"p", "q"}};
  p.CachePolicy.Level = clReload;
  p.Credentials.Password = "word";
  p.Upgrade = p.Accept = p.Expect = p.From = p.Range = p.Referer = p.UserAgent = "x";
  p.Connection = "Upgrade, keep-alive";
  // Changes only its own word in the list: "Upgrade, keep-alive" becomes "Upgrade, close".
  p.SetKeepAlive(false);
  p.SetTransferEncoding("binary");
  p.Date = p.IfModifiedSince = THttpDate();
  // The second cookie contains a semicolon and quotes, so it is written in quotes with the inner
  // ones doubled.
  p.Cookies = {"a=1", "b=\";\""};
  // A line is split at its first '=', so the value of the second A is "2=3". A line without one
  // becomes a name with an empty value, and a repeated name is kept.
  p.Headers.SetText("A=1\r\nA=2=3\nB");
  EXPECT_EQ(p.Headers.Text(), "A=1\r\nA=2=3\r\nB=\r\n");
  EXPECT_EQ(
      p.Head(kUrl),
      "PUT /a+b?c HTTP/1.0\r\nHost: other\r\nPort: 80\r\nCache-Control: no-cache\r\nPragma: no-cache\r\n"
      "Authorization: Basic bmFtZTp3b3Jk\r\nUpgrade: x\r\nConnection: Upgrade, close\r\n"
      "Date: Thu, 01 Jan 1970 00:00:00 GMT\r\nTransfer-Encoding: binary\r\nAccept: x\r\nExpect: x\r\nFrom: x\r\n"
      "If-Modified-Since: Thu, 01 Jan 1970 00:00:00 GMT\r\nRange: x\r\nReferer: x\r\n"
      "Cookie: a=1;\"b=\"\";\"\"\"\r\nContent-Type: text/x\r\nContent-Length: 0\r\n" +
          p.Headers.ToString() + "User-Agent: x\r\n\r\n");

  p.SetKeepAlive(true);
  // Only this head carries the login for the proxy. The site's own login and the other fields stay
  // out of it.
  EXPECT_EQ(p.ProxyHead(kUrl),
            "CONNECT site:80 HTTP/1.0\r\nHost: other\r\nProxy-Connection: keep-alive\r\nPort: 80\r\n"
            "Proxy-Authorization: Basic cDpx\r\nUser-Agent: x\r\n\r\n");

  p.SetSendChunked(true);
  EXPECT_EQ(p.TransferEncoding(), "chunked");
  // The length is still set to 0 but must not be sent, since a chunked body marks its own end.
  EXPECT_FALSE(Has(p.Head(kUrl), "Content-Length"));
  EXPECT_THROW(p.SetTransferEncoding("Binary"), kelvorn::ArgumentException);
}

TEST(HttpHead, LeavesReservedFieldsToTheProperties) {
  TKvWebRequestHeaderCollection headers;
  // Reserved names are found whatever their case, and the message repeats the caller's spelling.
  EXPECT_EQ(MessageOf([&] { headers.SetName("content-TYPE", "x"); }),
            "The 'content-TYPE' header must be modified using the appropriate property or method");
  TKvWebRequestHeaderCollection lenient;
  // Replaces the check with one that does nothing, so this collection can hold a reserved field.
  lenient.OnCheckNewHeader = [](auto, auto&) {};
  lenient.Add("Host", "x");
  // Fields copied from another collection must pass the check of the one that takes them, and a
  // refused one must leave nothing behind.
  EXPECT_THROW(headers.AddStrings(lenient), kelvorn::Exception);
  EXPECT_EQ(headers.Count(), 0u);
}

TEST(HttpHead, LetsNoTextBeginALine) {
  const std::string evil = "x\r\nEvil: 1";
  // Each change puts a line break into one place: query, host, a plain property, a cookie, and the
  // name and value of a free header.
  const std::function<void(TRequestProperties&, TUrl&)> changes[] = {
      [&](auto&, auto& url) { url.Query = evil; },      [&](auto&, auto& url) { url.NetworkLocation = evil; },
      [&](auto& p, auto&) { p.Referer = "x\n"; },       [&](auto& p, auto&) { p.Cookies = {evil}; },
      [&](auto& p, auto&) { p.Headers.Add(evil, ""); }, [&](auto& p, auto&) { p.Headers.Add("A", evil); },
  };
  for (const auto& change : changes) {
    TRequestProperties p;
    TUrl url = kUrl;
    change(p, url);
    // Setting such a text does not fail; the refusal comes when the head is written. That is why
    // the change itself stands outside the expectation.
    EXPECT_THROW(p.Head(url), HttpException);
  }
}

namespace {

// The digest as hexadecimal text, the form in which HTTP digests are nested and sent.
template <class THash>
std::string Hash(const std::string& text) {
  return kelvorn::BytesToHex(kelvorn::Digest<THash>(kelvorn::AsBytes(text)));
}

}  // namespace

TEST(HttpDigest, AnswersWithTheAlgorithmThatIsAskedFor) {
  // More is added to the challenge, User is the name as it must be sent, and End is what follows
  // the response. The quote in the name is escaped when sent, but hashed as it is. With userhash
  // the name is replaced by the hash of name and realm.
  const struct {
    std::string More;
    std::string (*Hash)(const std::string&);
    std::string User;
    std::string End;
  } cases[] = {
      {"", Hash<kelvorn::THash_MD5>, "a\\\"b", "opaque=\"\""},
      {", algorithm=md5, opaque=\"o\"", Hash<kelvorn::THash_MD5>, "a\\\"b", "opaque=\"o\", algorithm=md5"},
      {", Algorithm=SHA-512-256, userhash=TRUE", Hash<kelvorn::THash_SHA2_512_256>,
       Hash<kelvorn::THash_SHA2_512_256>("a\"b:r, s"), "opaque=\"\", algorithm=SHA-512-256, userhash=true"},
  };
  std::string lastNonce;
  for (const auto& c : cases) {
    // The realm contains a comma and the nonce ends in '=', so splitting the challenge at every
    // such sign would break it.
    const std::string answer =
        DigestAuthenticate("DIGEST realm=\"r, s\", nonce=\"n==\", qop=\"auth,auth-int\"" + c.More, {"a\"b", "word"},
                           rmPUT, "/x")
            .value();
    // Skips the eight characters of cnonce=" and takes as many as a hash of this algorithm has in
    // hexadecimal.
    const std::string nonce = answer.substr(answer.find("cnonce=") + 8, c.Hash("").size());
    // Compares with the nonce of the case before and keeps the new one, so a repeated client nonce
    // is noticed.
    EXPECT_NE(std::exchange(lastNonce, nonce), nonce);
    // Works out the response anew: the hash of name, realm and password, then the nonce, the
    // count, the client nonce and the qop, then the hash of method and path.
    const std::string response =
        c.Hash(c.Hash("a\"b:r, s:word") + ":n==:00000001:" + nonce + ":auth:" + c.Hash("PUT:/x"));
    EXPECT_EQ(answer, "Digest username=\"" + c.User + "\", realm=\"r, s\", uri=\"/x\", nonce=\"n==\", qop=auth, " +
                          "nc=00000001, cnonce=\"" + nonce + "\", response=\"" + response + "\", " + c.End);
  }
  // Challenges that must get no answer at all: another scheme, one without fields, a list that
  // puts auth-int first, and an algorithm with -sess.
  for (const char* other :
       {"Basic qop=auth", "Digest", "Digest qop=\"auth-int,auth\"", "Digest qop=auth, algorithm=MD5-sess"})
    EXPECT_FALSE(DigestAuthenticate(other, {"name", "word"}, rmGET, "/")) << other;
}
