#include "net/http_client.h"

#include <filesystem>

#include <gmock/gmock.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/files/files.h"
#include "net/certificates.h"
#include "support/own_network.h"
#include "support/small_server.h"
#include "support/temporary_folder.h"

namespace {

using namespace std::chrono_literals;
using net::HttpClient;
using net::TlsOptions;
using test::HttpAnswer;
using test::Peer;
using test::SmallServer;
using testing::EndsWith;
using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;

std::string at(const SmallServer& server, const std::string& path = "/", const std::string& scheme = "http") {
  return fmt::format("{}://127.0.0.1:{}{}", scheme, server.Port(), path);
}

// Answers every request with itself.
void echo(Peer& peer) {
  while (const auto request = peer.ReadRequest()) peer.Write(HttpAnswer(*request));
}

std::string errorOf(const Result<net::Response>& answer) { return answer ? "no error" : answer.error().Text; }

TEST(HttpClient, SendsWhatItIsToldAndKeepsTheConnection) {
  SmallServer server(echo);
  HttpClient client;
  const auto first = client.Send({}, {.Method = "POST",
                                      .Url = at(server, "/a b?c=d#e"),
                                      .Headers = {{"X-Name", "value"}, {"X-Empty", ""}},
                                      .Body = "body",
                                      .AllowPrivate = true});
  ASSERT_TRUE(first) << errorOf(first);
  EXPECT_THAT(first->Body, StartsWith("POST /a%20b?c=d HTTP/1.1\r\n"));
  EXPECT_THAT(first->Body, HasSubstr("\r\nX-Name: value\r\nX-Empty:\r\n"));
  EXPECT_THAT(first->Body, EndsWith("\r\n\r\nbody"));
  EXPECT_THAT(first->Body, Not(HasSubstr("Expect")));
  EXPECT_TRUE(first->Connecting);
  EXPECT_FALSE(first->TlsHandshake);

  const auto second = client.Send({}, {.Url = at(server), .AllowPrivate = true});
  ASSERT_TRUE(second);
  EXPECT_FALSE(second->Connecting);
  EXPECT_EQ(server.Connections(), 1);

  // A kept connection must not lead around the guard.
  EXPECT_EQ(errorOf(client.Send({}, {.Url = at(server)})), "blocked private/internal address 127.0.0.1");
  client.CloseIdle();
  EXPECT_TRUE(client.Send({}, {.Url = at(server), .AllowPrivate = true}));
  EXPECT_EQ(server.Connections(), 2);
}

TEST(HttpClient, UploadsFilesInAForm) {
  SmallServer server(echo);
  const test::TemporaryFolder folder;
  ASSERT_TRUE(WriteFile(folder / "stored", std::string("from disk\0\r\n", 12)));
  const auto send = [&](const std::string& path) {
    return HttpClient().Send({}, {.Method = "POST",
                                  .Url = at(server),
                                  .Form = {{.Name = "chat", .Value = "5"},
                                           {.Name = "photo", .Value = "pixels", .FileName = "a \"b\".png"},
                                           {.Name = "document", .FileName = "x.db", .Path = path}},
                                  .AllowPrivate = true});
  };
  const auto answer = send(folder / "stored");
  ASSERT_TRUE(answer) << errorOf(answer);
  EXPECT_THAT(answer->Body, HasSubstr("\r\nContent-Type: multipart/form-data; boundary="));
  EXPECT_THAT(answer->Body, HasSubstr("name=\"chat\"\r\n\r\n5\r\n"));
  EXPECT_THAT(answer->Body, HasSubstr("name=\"photo\"; filename=\"a %22b%22.png\"\r\n"));
  EXPECT_THAT(answer->Body, HasSubstr("\r\n\r\npixels\r\n"));
  EXPECT_THAT(answer->Body, HasSubstr("name=\"document\"; filename=\"x.db\"\r\n"));
  EXPECT_THAT(answer->Body, HasSubstr(std::string("\r\n\r\nfrom disk\0\r\n\r\n", 18)));
  EXPECT_EQ(errorOf(send(folder / "gone")), "can't read " + (folder / "gone"));
}

TEST(HttpClient, RefusesHeadersThatHoldAnother) {
  const auto answer = HttpClient().Send({}, {.Url = "http://127.0.0.1", .Headers = {{"X", "a\r\nY: b"}}});
  EXPECT_EQ(errorOf(answer), "invalid header field \"X\"");
}

TEST(HttpClient, RefusesPrivateAddressesUnderEveryName) {
  for (const char* host :
       {"127.0.0.1", "localhost", "[::1]", "[::ffff:127.0.0.1]", "0.0.0.0", "2130706433"}) {
    const auto answer = HttpClient().Send({}, {.Url = fmt::format("http://{}:1/", host)});
    ASSERT_FALSE(answer);
    EXPECT_TRUE(answer.error().Is(net::PrivateAddress)) << host << ": " << answer.error().Text;
  }
}

TEST(HttpClient, RefusesPrivateAddressesBehindARedirectToo) {
  bool entered = false;
  std::thread([&] {
    entered = test::EnterOwnNetwork("203.0.113.5");
    if (!entered) return;
    SmallServer inner(echo);
    const auto sendInside = [&](Peer& peer) {
      peer.ReadRequest();
      peer.Write(HttpAnswer("", "302 Found", "Location: " + at(inner) + "\r\n"));
    };
    SmallServer outer(sendInside, {}, "203.0.113.5");
    const auto answer = HttpClient().Send({}, {.Url = fmt::format("http://203.0.113.5:{}/", outer.Port())});
    EXPECT_EQ(errorOf(answer), "blocked private/internal address 127.0.0.1");
    EXPECT_EQ(outer.Connections(), 1);
    EXPECT_EQ(inner.Connections(), 0);
  }).join();
  if (!entered) GTEST_SKIP() << "needs the right to make a network";
}

TEST(HttpClient, FollowsRedirectsAsBrowsersDo) {
  std::string location;
  SmallServer server([&](Peer& peer) {
    while (const auto request = peer.ReadRequest()) {
      const auto status = request->find("/3");
      if (status == request->npos) {
        peer.Write(HttpAnswer(*request));
        continue;
      }
      const std::string header = "Location: " + location + "\r\n";
      peer.Write(HttpAnswer("", request->substr(status + 1, 3) + " Moved", header));
    }
  });
  const auto post = [&](const std::string& path) {
    return HttpClient().Send({}, {.Method = "POST",
                                  .Url = at(server, path),
                                  .Headers = {{"Authorization", "secret"}, {"Content-Type", "text/plain"}},
                                  .Body = "body",
                                  .AllowPrivate = true,
                                  .Redirects = 3});
  };
  location = "/end";
  for (const char* path : {"/301", "/302", "/303"}) {
    const auto answer = post(path);
    ASSERT_TRUE(answer) << errorOf(answer);
    EXPECT_THAT(answer->Body, StartsWith("GET /end "));
    EXPECT_THAT(answer->Body, HasSubstr("secret"));
    EXPECT_THAT(answer->Body, Not(HasSubstr("text/plain")));
    EXPECT_EQ(answer->Url, at(server, "/end"));
  }
  EXPECT_THAT(post("/307")->Body, EndsWith("body"));

  location = fmt::format("http://localhost:{}/end", server.Port());
  EXPECT_TRUE(post("/308").error().Is(net::PrivateAddress)) << "the operator has named another host";
  location = "http://two.invalid/end";
  const auto elsewhere = HttpClient().Send({}, {.Url = "http://one.invalid/308",
                                                .Headers = {{"Authorization", "secret"}},
                                                .Proxy = fmt::format("http://127.0.0.1:{}", server.Port())});
  ASSERT_TRUE(elsewhere) << errorOf(elsewhere);
  EXPECT_THAT(elsewhere->Body, StartsWith("GET http://two.invalid/end "));
  EXPECT_THAT(elsewhere->Body, Not(HasSubstr("secret")));

  location = "/302";
  EXPECT_EQ(errorOf(post("/302")), "stopped after 3 redirects");
  location = "app://routing/add/x";
  EXPECT_EQ(post("/302")->GetHeader("location"), location);
  location = "";
  EXPECT_EQ(post("/302")->Status, 302);

  location = "/end";
  net::Request request{.Url = at(server, "/302"), .AllowPrivate = true, .Redirects = 0};
  EXPECT_EQ(HttpClient().Send({}, request)->Status, 302);
  request.Redirects = 10;
  request.CheckRedirect = [](const std::string& url) -> Result<void> { return Fail("not to {}", url); };
  EXPECT_EQ(errorOf(HttpClient().Send({}, request)), "not to " + at(server, "/end"));
}

// A SOCKS5 proxy that notes name, password and target.
void socks(Peer& peer, std::string& seen) {
  const auto readText = [&] { return peer.Read(static_cast<std::size_t>(peer.Read(1)[0])); };
  peer.Read(1);
  const bool password = readText().contains('\x02');
  peer.Write(password ? std::string_view("\x05\x02", 2) : std::string_view("\x05\x00", 2));
  if (password) {
    peer.Read(1);
    seen = readText();
    seen += " " + readText() + " ";
    peer.Write({"\x01\x00", 2});
  }
  const char kind = peer.Read(4)[3];
  const std::string host = kind == 3 ? readText() : net::Address{peer.Read(kind == 1 ? 4 : 16)}.Text();
  const std::string port = peer.Read(2);
  seen += host;
  peer.Write({"\x05\x00\x00\x01\x00\x00\x00\x00\x00\x00", 10});
  peer.RelayTo("127.0.0.1", static_cast<std::uint16_t>((port[0] & 0xff) << 8 | (port[1] & 0xff)));
}

TEST(HttpClient, GoesThroughProxiesWhichGetTheName) {
  const net::KeyPair certificate = net::SelfSigned({"name.invalid"}).value();
  SmallServer server(echo);
  SmallServer secure(echo, certificate);
  std::string seen;
  SmallServer proxy([&](Peer& peer) { socks(peer, seen); });

  const auto plain =
      HttpClient().Send({}, {.Url = fmt::format("http://name.invalid:{}/x", server.Port()),
                             .Proxy = fmt::format("socks5://me:p%40ss@127.0.0.1:{}", proxy.Port())});
  ASSERT_TRUE(plain) << errorOf(plain);
  EXPECT_THAT(plain->Body, StartsWith("GET /x "));
  EXPECT_EQ(seen, "me p@ss name.invalid");

  seen.clear();
  const auto encrypted =
      HttpClient().Send({}, {.Url = fmt::format("https://name.invalid:{}/y", secure.Port()),
                             .Proxy = fmt::format("SOCKS5h://127.0.0.1:{}", proxy.Port()),
                             .Address = "127.0.0.2",
                             .Tls = {.CaPem = certificate.CertificatePem}});
  ASSERT_TRUE(encrypted) << errorOf(encrypted);
  EXPECT_THAT(encrypted->Body, HasSubstr("Host: name.invalid"));
  EXPECT_EQ(seen, "127.0.0.2");

  SmallServer httpProxy(echo);
  const auto asked = HttpClient().Send(
      {}, {.Url = "http://name.invalid/z", .Proxy = fmt::format("http://127.0.0.1:{}", httpProxy.Port())});
  ASSERT_TRUE(asked) << errorOf(asked);
  EXPECT_THAT(asked->Body, StartsWith("GET http://name.invalid/z "));

  EXPECT_EQ(errorOf(HttpClient().Send({}, {.Url = "http://name.invalid", .Proxy = "ftp://127.0.0.1"})),
            "unsupported proxy scheme \"ftp\"");
  EXPECT_THAT(errorOf(HttpClient().Send({}, {.Url = "http://name.invalid", .Proxy = "http://[::1"})),
              StartsWith("parse proxy url: "));
}

TEST(HttpClient, ChecksTheServersCertificateAsToldAndShowsItsOwn) {
  const net::KeyPair certificate = net::SelfSigned({"127.0.0.1"}).value();
  const net::KeyPair other = net::SelfSigned({"other.invalid"}).value();
  const net::KeyPair own = net::IssueClientCert(net::GenerateNodeCA("authority").value(), "master").value();
  const std::string pin = net::CertificateSha256(certificate.CertificatePem).value();
  const auto talk = [](Peer& peer) {
    while (peer.ReadRequest()) peer.Write(HttpAnswer("hello " + peer.ClientName()));
  };
  SmallServer server(talk, certificate);
  SmallServer misnamed(talk, other);

  const TlsOptions pinned = {.Check = TlsOptions::Pin, .PinnedSha256 = pin};
  const struct {
    const SmallServer& Server;
    TlsOptions Tls;
    const char* Answer;
  } cases[] = {
      {server, {.CaPem = certificate.CertificatePem}, "hello "},
      {server, {}, "SSL certificate problem: self-signed certificate"},
      {server, {.CaPem = other.CertificatePem}, "SSL certificate problem: self-signed certificate"},
      {misnamed, {.CaPem = other.CertificatePem}, "no alternative certificate subject name matches"},
      {misnamed, {.Check = TlsOptions::SkipVerify}, "hello "},
      {server, pinned, "hello "},
      {misnamed, pinned, "node certificate does not match pinned SHA-256"},
      {server,
       {.CaPem = certificate.CertificatePem, .CertificatePem = own.CertificatePem, .KeyPem = own.KeyPem},
       "hello master"},
  };
  const HttpClient client;
  for (int round = 0; round < 2; ++round)  // also beside the kept connections of the others
    for (const auto& one : cases) {
      const auto answer =
          client.Send({}, {.Url = at(one.Server, "/", "https"), .AllowPrivate = true, .Tls = one.Tls});
      EXPECT_THAT(answer ? answer->Body : answer.error().Text, HasSubstr(one.Answer));
      if (answer) EXPECT_EQ(answer->TlsHandshake.has_value(), round == 0);
      else EXPECT_TRUE(answer.error().Is(net::CertificateRefused));
    }
}

TEST(HttpClient, TellsPlainHttpFromBrokenTls) {
  const auto talk = [](std::string_view greeting) {
    return [greeting](Peer& peer) {
      peer.Read(5);
      peer.Write(greeting);
      peer.Read(1 << 20);
    };
  };
  SmallServer plain(talk("HTTP/1.1 400 Bad Request\r\n\r\n"));
  SmallServer other(talk("SSH-2.0-server\r\n"));
  const auto answer = HttpClient().Send({}, {.Url = at(plain, "/", "https"), .AllowPrivate = true});
  EXPECT_EQ(errorOf(answer), "http: server gave HTTP response to HTTPS client");
  EXPECT_TRUE(answer.error().Is(net::PlainHttpAnswer));
  const auto broken = HttpClient().Send({}, {.Url = at(other, "/", "https"), .AllowPrivate = true});
  ASSERT_FALSE(broken);
  EXPECT_FALSE(broken.error().Is(net::PlainHttpAnswer));
}

TEST(HttpClient, EndsWhenItsTimeOrItsCallerDoes) {
  SmallServer silent([](Peer& peer) { peer.Read(1 << 20); });
  net::Request request{.Url = at(silent), .AllowPrivate = true, .Time = 50ms};
  auto answer = HttpClient().Send({}, request);
  EXPECT_THAT(errorOf(answer), EndsWith("context deadline exceeded"));  // maybe already while it connects
  EXPECT_TRUE(answer.error().Is(Expired));

  request.Time = 0ms;
  request.StallTime = 1s;
  answer = HttpClient().Send({}, request);
  EXPECT_THAT(errorOf(answer), StartsWith("timeout: "));
  EXPECT_TRUE(answer.error().Is(Expired));

  const Context caller = Context().WithCancel();
  SmallServer cancelling([&](Peer& peer) {
    peer.ReadRequest();
    caller.Cancel();
    peer.Read(1);
  });
  request.Url = at(cancelling);
  request.StallTime = 0s;
  EXPECT_EQ(errorOf(HttpClient().Send(caller, request)), "context canceled");
}

// Otherwise the request could arrive long after its caller has given up, and after later ones.
TEST(HttpClient, ResetsTheConnectionIfNoAnswerHasBegun) {
  struct Case {
    const char* Answer;
    bool IsReset;
  };
  for (const auto& [answer, isReset] : {Case{"", true},
                                        {"HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf", false},
                                        {"HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n", false}}) {
    const Context caller = Context().WithCancel();
    int error = 0;
    {
      SmallServer server([&](Peer& peer) {
        peer.ReadRequest();
        peer.Write(answer);
        if (isReset) caller.Cancel();
        char next = 0;
        error = recv(peer.Descriptor(), &next, 1, 0) ? errno : 0;
      });
      const auto response = HttpClient().Send(
          caller, {.Method = "POST", .Url = at(server), .AllowPrivate = true, .BodyLimit = 1});
      EXPECT_EQ(response.has_value(), std::string_view(answer).ends_with("\n"));
    }
    EXPECT_EQ(error, isReset ? ECONNRESET : 0) << answer;
  }
}

TEST(HttpClient, LimitsTheBody) {
  SmallServer server([](Peer& peer) {
    while (const auto request = peer.ReadRequest())
      if (request->contains("/sized")) peer.Write(HttpAnswer("0123456789"));
      else peer.Write("HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\na\r\n0123456789\r\n0\r\n\r\n");
  });
  for (const char* path : {"/sized", "/chunked"}) {
    net::Request request{.Url = at(server, path), .AllowPrivate = true, .BodyLimit = 10};
    EXPECT_EQ(HttpClient().Send({}, request)->Body, "0123456789");
    request.BodyLimit = 9;
    const auto answer = HttpClient().Send({}, request);
    EXPECT_EQ(errorOf(answer), "response body exceeds 9 bytes");
    EXPECT_TRUE(answer.error().Is(net::TooLarge));
    request.LongBody = net::Request::IsCut;
    EXPECT_EQ(HttpClient().Send({}, request)->Body, "012345678");
  }
}

TEST(HttpClient, PutsOnlyCompleteFilesInTheirPlace) {
  SmallServer server([](Peer& peer) {
    while (const auto request = peer.ReadRequest()) {
      if (request->contains("/missing")) peer.Write(HttpAnswer("not here", "404 Not Found"));
      else if (request->contains("/empty")) peer.Write(HttpAnswer(""));
      else if (request->contains("/whole")) peer.Write(HttpAnswer("new"));
      else return peer.Write("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf");
    }
  });
  char folder[] = "/tmp/http_client_XXXXXX";
  ASSERT_TRUE(mkdtemp(folder));
  const std::string file = std::string(folder) + "/file";
  ASSERT_TRUE(WriteFile(file, "old"));
  const auto fetch = [&](const char* path) {
    return HttpClient().Send({}, {.Url = at(server, path), .AllowPrivate = true, .File = file});
  };
  EXPECT_FALSE(fetch("/broken"));
  EXPECT_EQ(ReadFile(file).value(), "old");
  EXPECT_EQ(fetch("/missing")->Body, "not here");
  EXPECT_EQ(ReadFile(file).value(), "old");
  EXPECT_EQ(fetch("/whole")->Body, "");
  EXPECT_EQ(ReadFile(file).value(), "new");
  EXPECT_TRUE(fetch("/empty"));
  EXPECT_EQ(ReadFile(file).value(), "");
  const std::filesystem::directory_iterator left(folder);
  EXPECT_EQ(std::distance(begin(left), end(left)), 1);
  std::filesystem::remove_all(folder);
}

// Whoever gets a POST twice may do twice what it asks for.
TEST(HttpClient, RepeatsOnlyHarmlessRequestsOnAClosedConnection) {
  std::atomic<int> unanswered = 0;
  SmallServer server([&](Peer& peer) {
    if (!peer.ReadRequest()) return;
    peer.Write(HttpAnswer("first"));
    if (peer.ReadRequest()) ++unanswered;
  });
  for (const char* method : {"POST", "GET"}) {
    const HttpClient client;
    unanswered = 0;
    const net::Request request{.Method = method, .Url = at(server), .AllowPrivate = true};
    EXPECT_TRUE(client.Send({}, request));
    const auto second = client.Send({}, request);
    EXPECT_EQ(second.has_value(), std::string_view(method) == "GET");
    EXPECT_EQ(unanswered, 1);
  }
}

}  // namespace
