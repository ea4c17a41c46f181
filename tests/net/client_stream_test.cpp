#include "net/client_stream.h"

#include <gmock/gmock.h>
#include <poll.h>

#include "base/files/files.h"
#include "base/process/child_process.h"
#include "net/certificates.h"
#include "net/dial.h"
#include "support/ports.h"
#include "support/small_server.h"
#include "support/temporary_folder.h"
#include "support/trusted_certificate.h"

namespace {

using namespace std::chrono_literals;
using net::ClientStream;
using test::Peer;
using test::SmallServer;
using testing::HasSubstr;
using testing::StartsWith;

ClientStream connectTo(std::int64_t port) {
  return ClientStream(
      net::Dial({}, "127.0.0.1", static_cast<std::uint16_t>(port), net::Reach::Private).value());
}

void echo(Peer& peer) {
  for (std::string byte; !(byte = peer.Read(1)).empty();) peer.Write(byte + peer.Read(9));
}

TEST(ClientStreamTest, CarriesBytesWithAndWithoutTls) {
  const net::KeyPair certificate = net::SelfSigned({"example.org", "127.0.0.1"}).value();
  const test::TrustedCertificate trusted(certificate);
  const std::string long_(1'000'000, 'x');
  for (const bool secure : {false, true}) {
    SmallServer server(
        [&](Peer& peer) {
          peer.Write(peer.Read(long_.size()));
          peer.Write("end");
        },
        secure ? std::optional(certificate) : std::nullopt);
    ClientStream stream = connectTo(server.Port());
    if (secure) {
      const auto session = stream.StartTls({}, {.Host = "example.org", .Groups = {"X25519"}});
      ASSERT_TRUE(session) << session.error().Text;
      EXPECT_EQ(session->Version, 0x0304);
      EXPECT_EQ(session->Group, 29);
      EXPECT_EQ(session->Chain, net::ReadPemCertificates(certificate.CertificatePem).value());
    }
    EXPECT_EQ(stream.OverTls(), secure);
    ASSERT_TRUE(stream.Write({}, long_));
    std::string received;
    for (std::string more; !(more = stream.Read({}).value()).empty();) received += more;
    EXPECT_EQ(received, long_ + "end");
  }
}

TEST(ClientStreamTest, AcceptsOnlyACertificateForTheHost) {
  const net::KeyPair certificate = net::SelfSigned({"example.org", "127.0.0.1"}).value();
  const std::vector<std::string> chain = net::ReadPemCertificates(certificate.CertificatePem).value();
  SmallServer server(echo, certificate);
  const auto refusal = [&](const std::string& host) {
    const auto session = connectTo(server.Port()).StartTls({}, {.Host = host});
    const auto checked = net::VerifyChain(chain, host);
    EXPECT_EQ(session.has_value(), checked.has_value());
    return session ? "" : session.error().Text;
  };
  EXPECT_THAT(refusal("example.org"), StartsWith("tls: failed to verify certificate: self"));
  const test::TrustedCertificate trusted(certificate);
  EXPECT_EQ(refusal("example.org"), "");
  EXPECT_EQ(refusal("127.0.0.1"), "");
  EXPECT_THAT(refusal("example.com"), HasSubstr("hostname mismatch"));
  EXPECT_THAT(refusal("127.0.0.2"), HasSubstr("IP address mismatch"));
  EXPECT_TRUE(net::VerifyChain(chain));
  EXPECT_FALSE(net::VerifyChain({}));
  EXPECT_TRUE(connectTo(server.Port()).StartTls({}, {.Host = "example.com", .AnyCertificate = true}));
}

TEST(ClientStreamTest, TellsWhatTheServerHasChosen) {
  const test::TemporaryFolder folder;
  const net::KeyPair certificate = net::SelfSigned({"example.org"}).value();
  ASSERT_TRUE(WriteFile(folder / "pair.pem", certificate.CertificatePem + certificate.KeyPem));
  const struct {
    std::vector<std::string> Options;
    int Version;
    std::string Protocol;
    int Group;
  } cases[] = {
      {{"-alpn", "h2,http/1.1"}, 0x0304, "h2", 29},
      {{"-alpn", "http/1.1", "-tls1_2"}, 0x0303, "http/1.1", 29},
      {{"-groups", "P-256"}, 0x0304, "", 23},
  };
  for (const auto& [options, version, protocol, group] : cases) {
    const std::int64_t port = test::FreePort();
    Command serve{.Program = "/usr/bin/openssl",
                  .Arguments = {"s_server", "-quiet", "-accept", std::to_string(port), "-cert",
                                folder / "pair.pem", "-key", folder / "pair.pem", "-www"}};
    serve.Arguments.insert(serve.Arguments.end(), options.begin(), options.end());
    const auto process =
        ChildProcess::Start(serve, {.Line = [](auto) {}, .Ended = [](const auto&) {}}).value();
    const Context patience = Context().WithTimeout(30s);
    Result<Descriptor> socket = Fail("not tried");
    while (
        !(socket = net::Dial(patience, "127.0.0.1", static_cast<std::uint16_t>(port), net::Reach::Private)))
      ASSERT_TRUE(patience.Sleep(10ms));
    const auto session = ClientStream(*std::move(socket))
                             .StartTls(patience, {.Host = "example.org",
                                                  .Protocols = {"h2", "http/1.1"},
                                                  .Groups = {"X25519", "a group of the future", "P-256"},
                                                  .AnyCertificate = true});
    ASSERT_TRUE(session) << session.error().Text;
    EXPECT_EQ(session->Version, version);
    EXPECT_EQ(session->Protocol, protocol);
    EXPECT_EQ(session->Group, group);
  }
}

TEST(ClientStreamTest, NoSilentServerHoldsItBeyondItsContext) {
  SmallServer silent([](Peer& peer) {
    pollfd end{peer.Descriptor(), POLLRDHUP, 0};
    poll(&end, 1, -1);
  });
  const auto errorOf = [](const auto& done) { return done ? "no error" : done.error().Text; };
  const Context over = Context().WithTimeout(50ms);
  ClientStream stream = connectTo(silent.Port());
  EXPECT_EQ(errorOf(stream.Read(over)), "context deadline exceeded");
  const std::string endless(20 << 20, 'x');
  EXPECT_EQ(errorOf(stream.Write(Context().WithTimeout(50ms), endless)), "context deadline exceeded");
  EXPECT_EQ(errorOf(connectTo(silent.Port()).StartTls(Context().WithTimeout(50ms), {.Host = "a"})),
            "tls: handshake: context deadline exceeded");

  const Context caller = Context().WithCancel();
  std::thread([&] { caller.Cancel(); }).join();
  EXPECT_EQ(errorOf(connectTo(silent.Port()).Read(caller)), "context canceled");
}

TEST(ClientStreamTest, NamesWhatIsNoTls) {
  SmallServer plain([](Peer& peer) { peer.Write("220 ready\r\n"); });
  const auto session = connectTo(plain.Port()).StartTls({}, {.Host = "a"});
  ASSERT_FALSE(session);
  EXPECT_THAT(session.error().Text, StartsWith("tls: "));
}

// Plays a SOCKS5 proxy up to its answer, and then the host behind it. Notes what it was asked for.
void socks(Peer& peer, char outcome, std::string& asked) {
  const std::string methods = peer.Read(3);
  peer.Write(std::string{5, methods[2]});
  if (methods[2] == 2) {
    const std::string login = peer.Read(9);
    asked = login.substr(2, 2) + ":" + login.substr(5) + "@";
    peer.Write(std::string{1, login.ends_with("pass") ? '\0' : '\1'});
  }
  const std::string head = peer.Read(5);
  if (head.empty()) return;
  asked += peer.Read(static_cast<std::size_t>(head[4]));
  const std::string port = peer.Read(2);
  asked += fmt::format(":{}", (port[0] & 255) << 8 | (port[1] & 255));
  peer.Write(std::string{5, outcome, 0, 1, 127, 0, 0, 1, 0, 80} + "hello");
}

TEST(SocksTest, LetsTheProxyFindTheHost) {
  std::string asked;
  char outcome = 0;
  SmallServer proxy([&](Peer& peer) { socks(peer, outcome, asked); });
  const auto dial = [&](const std::string& login) {
    asked.clear();
    return net::DialThroughSocks({}, fmt::format("socks5://{}127.0.0.1:{}", login, proxy.Port()),
                                 "name.invalid", 443);
  };
  auto plain = dial("");
  ASSERT_TRUE(plain) << plain.error().Text;
  EXPECT_EQ(plain->Read({}).value(), "hello");
  EXPECT_EQ(asked, "name.invalid:443");
  EXPECT_TRUE(dial("me:pass@"));
  EXPECT_EQ(asked, "me:pass@name.invalid:443");
  EXPECT_EQ(dial("me:word@").error().Text, "socks5: the proxy refuses name or password");
  outcome = 4;
  EXPECT_EQ(dial("").error().Text, "socks5: the proxy can't reach name.invalid: reply 4");
  EXPECT_EQ(net::DialThroughSocks({}, "http://127.0.0.1:1", "a", 1).error().Text,
            "unsupported proxy scheme \"http\"");
}

}  // namespace
