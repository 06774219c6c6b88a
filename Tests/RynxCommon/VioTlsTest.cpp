// The TLS transports against a server that shows any certificate and does what a test tells it to.

#include <future>

#include "Support/Child.h"
#include "TlsPeer.h"
#include "Transport/VioTcpSSL.h"

namespace {

TPrepare Only(int version) {
  return [version](SSL* tls) {
    SSL_set_min_proto_version(tls, version);
    SSL_set_max_proto_version(tls, version);
  };
}

std::unique_ptr<TZnVioTls> Plain(const TScriptedServer& server, const TSSLOptions& ssl = Believing("ca")) {
  const TZnRoute route = RouteTo(server, ssl);
  auto vio = TODBCSSLIOHandler().CreateHandleOver(CreateLink(route), route);
  vio->Connect();
  return vio;
}

std::unique_ptr<TZnVioTls> Secure(const TScriptedServer& server, const TSSLOptions& ssl = Believing("ca")) {
  auto vio = Plain(server, ssl);
  vio->SetIsSecure(true);
  return vio;
}

}  // namespace

TEST(ServerCertificate, IsRefusedUnlessItsFaultIsForgiven) {
  enum { kNone = 0, kValidity = 1, kConstraints = 2, kInsecurity = 4, kTrust = 8, kSelfSigned = 16, kAll = 31 };
  const struct {
    const char *Shown, *Authority, *Name;
    int Flags;
    TKvErrorCode Error;
  } cases[] = {
      {"good", "ca", "", kNone, seSuccess},
      {"good", "ca", "DB.test", kNone, seSuccess},
      {"good", "good", "", kNone, seSuccess},
      {"below", "ca", "", kNone, seSuccess},
      {"public", "", "", kNone, seSuccess},

      {"good", "", "", kAll - kTrust, seCertNotTrusted},
      {"good", "", "", kTrust, seSuccess},
      {"public", "ca", "", kAll - kTrust, seCertNotTrusted},  // the system's authorities do not count beside a file
      {"own", "ca", "", kAll - kTrust - kSelfSigned, seCertNotTrusted},
      {"own", "ca", "", kSelfSigned, seSuccess},
      {"forged", "ca", "", kAll - kTrust, seCertCANotValid},
      {"forged", "ca", "", kTrust | kConstraints, seSuccess},

      {"good", "ca", "other.test", kAll - kConstraints, seInvalidSubjectName},
      {"good", "ca", "127.0.0.2", kNone, seInvalidSubjectName},
      {"good", "ca", ".test", kNone, seInvalidSubjectName},
      {"good", "ca", "other.test", kConstraints, seSuccess},
      {"good", "", "other.test", kConstraints | kTrust, seSuccess},
      {"public", "", "other.test", kAll - kTrust, seInvalidSubjectName},

      {"expired", "ca", "", kAll - kValidity, seCertNotValidityPeriod},
      {"expired", "", "", kTrust, seCertNotValidityPeriod},
      {"expired", "", "", kValidity, seCertNotTrusted},
      {"expired", "ca", "", kValidity, seSuccess},
      {"mail", "ca", "", kAll - kConstraints, seCertKeyUsageNotValid},
      {"mail", "ca", "", kConstraints, seSuccess},
      {"weak", "", "", kAll - kInsecurity - kTrust, seInsecureSignature},
      {"weak", "", "", kInsecurity, seSuccess},
      {"weak", "system", "", kNone, seSuccess},
      {"strange", "ca", "", kAll, seUnknownCriticalExtension},
  };
  for (const auto& c : cases) {
    TSSLOptions ssl = Believing(c.Authority);
    ssl.IdentityDNSName = c.Name;
    ssl.IgnoreServerCertificateValidity = c.Flags & kValidity;
    ssl.IgnoreServerCertificateConstraints = c.Flags & kConstraints;
    ssl.IgnoreServerCertificateInsecurity = c.Flags & kInsecurity;
    ssl.TrustServerCertificate = c.Flags & kTrust;
    ssl.TrustSelfSignedCertificate = c.Flags & kSelfSigned;
    EXPECT_EQ(Outcome(Serving(c.Shown), ssl), c.Error == seSuccess ? "hello" : ErrorText(c.Error))
        << c.Shown << " under '" << c.Authority << "' as '" << c.Name << "' with " << c.Flags;
  }
}

TEST(ServerCertificate, HasTheSubjectThatIsAskedFor) {
  TSSLOptions ssl = Believing("ca");
  ssl.IgnoreServerCertificateConstraints = ssl.TrustServerCertificate = true;
  ssl.ServerCertDN = "CN=good , ST=Texas,O=Example";
  EXPECT_EQ(Outcome(Serving("good"), ssl), "hello");
  for (const char* other : {"CN=Good,ST=Texas,O=Example", "CN=good,O=Example", "CN=good,ST=Texas,O=Example,"}) {
    ssl.ServerCertDN = other;
    EXPECT_EQ(Outcome(Serving("good"), ssl), ErrorText(seInvalidSubjectName)) << other;
  }

  TODBCSSLIOHandler lenient;
  lenient.Options.OnServerCertificateValidation = [](const TKvCertificate& certificate, auto chain, auto& errors) {
    EXPECT_EQ(certificate.SubjectName().GetValue("CN"), "below");
    EXPECT_EQ(chain.size(), 3u);
    EXPECT_EQ(errors, TKvCertificateStatusSet().set(csInvalidSubjectName));
    errors.reset();
  };
  EXPECT_EQ(Outcome(Serving("below"), ssl, std::move(lenient)), "hello");
}

TEST(ServerCertificate, MayBeRevokedByAListInTheStorage) {
  const std::string authority =
      "ca -cert " + Pem("ca") + " -keyfile " + Pki() / "ca.key" + " -config " +
      Pki().Write("ca.conf", AsBytes("[ca]\ndefault_ca=ca\ndefault_md=sha256\ndatabase=" + Pki().Write("index", "")));
  OpenSSL(authority + " -revoke " + Pem("middle"));
  const TBytes list = OpenSSL("crl -outform DER", OpenSSL(authority + " -gencrl -crldays 1"));
  for (const auto& [shown, outcome] : {std::pair("good", "hello"), {"below", ErrorText(seCertificateIsRevoked)}}) {
    TODBCSSLIOHandler handler;
    handler.Options.Storage = std::make_shared<TKvMemoryStorage>();
    handler.Options.Storage->CRLs().Add({"list", list});
    EXPECT_EQ(Outcome(Serving(shown), Believing("ca"), std::move(handler)), outcome);
  }
}

TEST(Tls, SpeaksEveryVersionButNotWithShortKeys) {
  for (const int version : {TLS1_VERSION, TLS1_1_VERSION, TLS1_2_VERSION, TLS1_3_VERSION})
    EXPECT_EQ(Outcome(Serving("good", {}, Only(version)), Believing("ca")), "hello") << version;

  TODBCSSLIOHandler modern;
  modern.Options.Protocols.Oldest = spTls12;
  EXPECT_TRUE(Outcome(Serving("good", {}, Only(TLS1_1_VERSION)), Believing("ca"), std::move(modern))
                  .starts_with(ErrorText(seNotAgreeOnProtocol)));

  const TIdentity tiny(Pki(), "tiny", "rsa:768");
  TSSLOptions any;
  any.TrustServerCertificate = any.IgnoreServerCertificateConstraints = true;
  EXPECT_EQ(Outcome([&](TScriptedClient& client) { client.StartTls(tiny.CertificateFile, tiny.KeyFile); }, any),
            ErrorText(seErrorPublicKeyLength));
}

TEST(Tls, NamesTheServerUnlessItIsAnAddress) {
  const TScript sayName = [](TScriptedClient& client) {
    const char* const name = SSL_get_servername(client.Tls(), TLSEXT_NAMETYPE_host_name);
    client.SendBytes(name ? name : "none");
  };
  TSSLOptions ssl = Believing("ca");
  EXPECT_EQ(Outcome(Serving("good", sayName), ssl), "none");
  ssl.IdentityDNSName = "db.test";
  EXPECT_EQ(Outcome(Serving("good", sayName), ssl), "db.test");
}

TEST(Tls, ReadsItsFilesInEveryForm) {
  const auto converted = [](const std::string& name, const std::string& command) {
    return Pki().Write(name, OpenSSL(command));
  };
  const std::string key = Pki() / "key";
  const TScript server = Serving("good", SayWhoCame, Curious);
  TSSLOptions ssl;
  ssl.CA = converted("ca.der", "x509 -outform DER -in " + Pem("ca"));
  EXPECT_EQ(Outcome(server, ssl), "nobody");
  ssl.Cert = converted("client.der", "x509 -outform DER -in " + Pem("client"));
  ssl.Key = converted("key.der", "pkey -outform DER -in " + key);
  EXPECT_EQ(Outcome(server, ssl), "client");

  // Nobody is asked at the terminal.
  ssl.Key = converted("locked.key", "pkey -aes128 -passout pass:secret -in " + key);
  EXPECT_TRUE(Outcome(server, ssl).starts_with("Key is broken")) << Outcome(server, ssl);

  // Key and certificate in one file: the storage, which might save them, gets the key apart.
  ssl.Key.clear();
  ssl.Cert =
      Pki().Write("both.pem", AsBytes(std::string(AsText(ReadFile(key))).append(AsText(ReadFile(Pem("client"))))));
  const auto storage = std::make_shared<TKvMemoryStorage>();
  TODBCSSLIOHandler handler;
  handler.Options.Storage = storage;
  EXPECT_EQ(Outcome(server, ssl, std::move(handler)), "client");
  EXPECT_TRUE(storage->Certificates().Find("cacert1"));
  EXPECT_EQ(storage->Certificates().Find("cert2")->Data, ToBytes(ReadFile(Pem("client"))));

  TODBCSSLIOHandler byName;
  byName.Options.Storage = storage;
  byName.Options.CACertName = "cacert1";
  byName.Options.CertName = "cert2";
  EXPECT_EQ(Outcome(server, {}, std::move(byName)), "client");
}

TEST(Tls, CarriesPartsOfAnySize) {
  std::string text(700'000, '\0');
  for (size_t i = 0; i < text.size(); ++i) text[i] = static_cast<char>(i % 251);
  const TScriptedServer server(
      {Serving("good", [&](TScriptedClient& client) { client.SendBytes(client.ReceiveBytes(text.size())); })});
  const auto vio = Secure(server);
  std::vector<TByteView> parts;
  TByteView rest = AsBytes(text);
  for (const size_t size : {4, 0, 16380, 16384, 1, 300'000}) {
    parts.push_back(rest.first(size));
    rest = rest.subspan(size);
  }
  parts.push_back(rest);
  EXPECT_EQ(vio->Write(parts), text.size());
  EXPECT_TRUE(Take(*vio, text.size() + 1) == text);
  EXPECT_EQ(vio->LastError(), "");
}

TEST(Tls, WaitsForWholeRecordsAndLosesNothingToATimeOut) {
  std::promise<void> halfSent, goOn;
  const TScriptedServer server({Serving("good", [&](TScriptedClient& client) {
    BIO* const wire = BIO_new(BIO_s_mem());
    SSL_set0_wbio(client.Tls(), wire);
    client.SendBytes("whole");
    char* records;
    const size_t size = BIO_get_mem_data(wire, &records);
    send(client.Socket(), records, size / 2, MSG_NOSIGNAL);
    halfSent.set_value();
    goOn.get_future().wait();
    send(client.Socket(), records + size / 2, size - size / 2, MSG_NOSIGNAL);
    send(client.Socket(), records, size, MSG_NOSIGNAL);  // as somebody in the middle might
  })});
  const auto vio = Secure(server);
  halfSent.get_future().wait();
  EXPECT_FALSE(vio->WaitForData(50));
  vio->SetReceiveTimeout(1);
  EXPECT_EQ(Take(*vio, 5), "");
  EXPECT_TRUE(vio->TimedOut());

  goOn.set_value();
  vio->SetReceiveTimeout(0);
  EXPECT_TRUE(vio->WaitForData(-1));
  EXPECT_EQ(Take(*vio, 10), "whole");
  EXPECT_FALSE(vio->TimedOut());
  const std::string error = vio->LastError();  // OpenSSL 3.5 has other words
  EXPECT_NE(std::min(error.find("bad record mac"), error.find("record layer failure")), std::string::npos) << error;
  EXPECT_FALSE(Put(*vio, "more"));
}

TEST(Tls, ResumesSessionsAndAgreesOnNewKeys) {
  for (const int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
    std::atomic<int> agreements = 0;
    const TScript script = Serving(
        "good",
        [&](TScriptedClient& client) {
          SSL_set_msg_callback_arg(client.Tls(), &agreements);
          SSL_set_msg_callback(
              client.Tls(), [](int isOurs, int, int type, const void* message, size_t, SSL*, void* count) {
                const int kind = type == SSL3_RT_HANDSHAKE && !isOurs ? *static_cast<const uint8_t*>(message) : -1;
                if (kind == SSL3_MT_CLIENT_HELLO || kind == SSL3_MT_KEY_UPDATE)
                  ++*static_cast<std::atomic<int>*>(count);
              });
          client.SendBytes(client.ReceiveBytes(4));
        },
        [version](SSL* tls) {
          Only(version)(tls);
          SSL_set_options(tls, SSL_OP_ALLOW_CLIENT_RENEGOTIATION);
        });
    const TScriptedServer server({script, script});
    auto first = Secure(server);
    EXPECT_TRUE(Put(*first, "ping"));
    EXPECT_EQ(Take(*first, 4), "ping");
    EXPECT_FALSE(first->Client()->IsResumed());
    const TKvSSLSessionInfo session = first->Client()->SessionInfo();
    first.reset();
    EXPECT_EQ(session.Protocol(), version == TLS1_2_VERSION ? spTls12 : spTls13);

    const auto second = Plain(server);
    second->AssignSession(session);
    second->SetIsSecure(true);
    EXPECT_TRUE(second->Client()->IsResumed()) << version;
    second->Renegotiate();
    EXPECT_TRUE(Put(*second, "pong"));
    EXPECT_EQ(Take(*second, 4), "pong");
    EXPECT_EQ(agreements, 1) << version;
  }
}

// A server that resumes a session shows no certificate.
TEST(Tls, ASessionIsWorthNoMoreThanTheCertificateThatItBeganWith) {
  TSSLOptions anotherName = Believing("ca");
  anotherName.IdentityDNSName = "bank.test";
  const std::pair<TSSLOptions, std::string> cases[] = {
      {Believing("ca"), "resumed"},
      {anotherName, ErrorText(seInvalidSubjectName)},
      {Believing("system"), ErrorText(seCertNotTrusted)},
  };
  for (const int version : {TLS1_2_VERSION, TLS1_3_VERSION}) {
    const auto tell = [](TScriptedClient& client) {
      try {
        client.SendBytes(SSL_session_reused(client.Tls()) ? "resumed" : "new");
      } catch (...) {  // a client that refuses may have left already
      }
    };
    const TScriptedServer server(std::vector(1 + std::size(cases), Serving("below", tell, Only(version))));
    const auto first = Secure(server);
    EXPECT_EQ(Take(*first, 3), "new");
    for (const auto& [ssl, result] : cases) {
      const auto second = Plain(server, ssl);
      second->AssignSession(first->Client()->SessionInfo());
      const std::string refusal = MessageOf([&] { second->SetIsSecure(true); });
      EXPECT_EQ(second->IsSecure() ? Take(*second, 7) : refusal, result) << version;
    }
  }
}

TEST(Tls, EitherSideCanGoBackToPlainBytes) {
  const TScript script = Serving("good", [](TScriptedClient& client) {
    client.StopTls();
    client.SendBytes("plain");
  });
  const TScriptedServer server({script, script});
  const auto ours = Secure(server);
  ours->SetIsSecure(false);
  EXPECT_EQ(Take(*ours, 5), "plain");

  const auto theirs = Secure(server);
  theirs->SetDisableCloseSocketOnShutdownAlert(true);
  EXPECT_EQ(Take(*theirs, 5), "");
  EXPECT_FALSE(theirs->IsSecure());
  EXPECT_EQ(Take(*theirs, 5), "plain");
}

TEST(Tls, StillReadsAfterItHasStoppedSending) {
  const TScriptedServer server({Serving("good", [](TScriptedClient& client) {
    EXPECT_ANY_THROW(client.ReceiveBytes(1));
    EXPECT_TRUE(SSL_get_shutdown(client.Tls()) & SSL_RECEIVED_SHUTDOWN);
    client.SendBytes("last");
  })});
  const auto vio = Secure(server);
  vio->Shutdown();
  EXPECT_EQ(Take(*vio, 4), "last");
}

TEST(Tls, OnlyTheProcessThatConnectedSaysGoodbye) {
  std::promise<bool> heardGoodbye;
  const TScriptedServer server({Serving("good", [&](TScriptedClient& client) {
    EXPECT_NO_THROW(client.SendBytes(client.ReceiveBytes(4)));
    EXPECT_ANY_THROW(client.ReceiveBytes(1));
    heardGoodbye.set_value(SSL_get_shutdown(client.Tls()) & SSL_RECEIVED_SHUTDOWN);
  })});
  const auto vio = Secure(server);
  EXPECT_TRUE(SucceedsInChild([&] { vio->Close(); }));
  EXPECT_TRUE(Put(*vio, "ping"));
  EXPECT_EQ(Take(*vio, 4), "ping");
  vio->Close();
  vio->Close();
  EXPECT_FALSE(vio->Connected());
  EXPECT_TRUE(heardGoodbye.get_future().get());
}

TEST(VioHandler, AnswersWhileItIsClosed) {
  const TScriptedServer server({Serving("good"), Serving("good")});
  TODBCSSLIOHandler handler;
  TZnVioHandler vio(handler, RouteTo(server, Believing("ca")));
  vio.SetIsSecure(true);
  EXPECT_FALSE(vio.IsSecure());
  EXPECT_FALSE(vio.WaitForData(0));
  EXPECT_FALSE(Put(vio, "x"));
  EXPECT_EQ(Take(vio, 1), "");
  for (int round = 0; round < 2; ++round) {
    vio.Connect();
    EXPECT_FALSE(vio.IsSecure());
    vio.SetIsSecure(true);
    EXPECT_EQ(Take(vio, 3), "hel");
  }
}

TEST(VioTcpSSL, VerifiesWhenItKnowsWhomToBelieve) {
  const TFolder hashed;
  hashed.Write("ca.pem", ReadFile(Pem("ca")));
  OpenSSL("rehash " + hashed / "");
  const struct {
    TZnVioTcpSSL::TFiles Files;
    const char *Cipher, *Outcome;
  } cases[] = {
      {{}, "", "good to nobody"},
      {{.Key = Pki() / "key", .Cert = Pem("client"), .CA = Pem("ca")}, "AES128-SHA", "good to client"},
      {{.CAPath = hashed / ""}, "", "good to nobody"},
      {{.CA = Pem("own")}, "", "The certificate is not trusted by the trust provider"},
      {{}, "ECDHE-ECDSA-AES128-SHA", "SSL_do_handshake = -1\r\nSSL_get_error(..., r2) = 1\r\nr2 = -1"},
      {{}, "klingon", "Invalid cipher algorithm: no cipher match"},
  };
  for (const auto& c : cases) {
    const TScriptedServer server({Serving("good", SayWhoCame, [](SSL* tls) {
      Only(TLS1_2_VERSION)(tls);
      Curious(tls);
    })});
    std::string outcome;
    const std::string failure = MessageOf([&] {
      TZnVioTcpSSL vio("127.0.0.1", server.Port(), c.Files, c.Cipher);
      vio.Connect();
      vio.SetIsSecure(true);
      outcome = vio.GetPeerCertificate().SubjectName().GetValue("CN") + " to " + Take(vio, 10);
    });
    EXPECT_EQ(outcome + failure, c.Outcome);
  }
}
