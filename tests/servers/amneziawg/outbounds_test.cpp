#include "servers/amneziawg/outbounds.h"

#include <fcntl.h>
#include <sys/socket.h>

#include "net/dial.h"
#include "servers/amneziawg/amneziawg_fixture.h"
#include "servers/amneziawg/dns_message.h"
#include "servers/relay/socks_server.h"
#include "support/warnings.h"

namespace servers::amneziawg {
namespace {

using testing::HasSubstr;

const net::Ip loopback = net::Ip::Parse("127.0.0.1").Take();

// Knows one name, "echo.example", which is 192.0.2.1.
class DnsServer {
 public:
  DnsServer() : loop_(net::Loop::Start("dns").Take()) {
    const auto answer = [this](const net::Path& path, std::span<char> datagram) {
      std::string message(datagram.data(), datagram.size());
      ++Questions;
      const bool isKnown = message.contains("\4echo\7example");
      message[2] = static_cast<char>(message[2] | 0x80);
      if (isKnown) message[7] = 1;
      else message[3] = 3;
      if (isKnown) message += std::string("\xc0\x0c\0\1\0\1\0\0\0\x3c\0\4\xc0\0\2\1", 16);
      socket_->Send(path, message);
    };
    loop_->Call([&] { socket_ = net::UdpSocket::Open(*loop_, {loopback}, {answer}).Take(); });
  }
  ~DnsServer() {
    loop_->Call([this] { socket_.reset(); });
  }

  std::uint16_t Port() const { return socket_->Local().Port; }

  std::atomic<int> Questions = 0;

 private:
  const std::unique_ptr<net::Loop> loop_;
  std::unique_ptr<net::UdpSocket> socket_;
};

// The core's side of a SOCKS5 connection to the panel.
class SocksClient {
 public:
  explicit SocksClient(std::int64_t port)
      : socket_(net::Dial(Context(), "127.0.0.1", static_cast<std::uint16_t>(port), net::Reach::Private)
                    .value_or(Descriptor())) {
    fcntl(socket_.Get(), F_SETFL, 0);
  }

  // Logs in as the outbound with this tag, and returns the code of the answer to the request.
  int Ask(SocksVisit::Command command, const std::string& tag, const Address& target) const {
    std::string login{1, static_cast<char>(tag.size())};
    Write(std::string("\5\1\2", 3) + login + tag + "\x8password");
    std::string request{5, static_cast<char>(command), 0};
    AppendAddress(request, target, {.Name = 3, .IPv4 = 1, .IPv6 = 4});
    Write(request);
    const std::string answer = Read(14);
    if (answer.size() < 14) return -1;
    BoundPort = FieldReader(std::string_view(answer).substr(12)).Short();
    return answer[5];
  }

  void Write(std::string_view bytes) const { std::ignore = write(socket_.Get(), bytes.data(), bytes.size()); }

  std::string Read(std::size_t size) const {
    std::string bytes(size, '\0');
    const ssize_t got = recv(socket_.Get(), bytes.data(), size, MSG_WAITALL);
    bytes.resize(static_cast<std::size_t>(std::max<ssize_t>(got, 0)));
    return bytes;
  }

  mutable std::uint16_t BoundPort = 0;

 private:
  const Descriptor socket_;
};

// The panel is anna's device here, and the core asks it for connections through the tunnel.
class OutboundsTest : public AmneziaWGTest {
 protected:
  OutboundsTest() {
    options.Listen = net::Ip::Parse("::").Take();  // "localhost" may be an address of either family
    Start();
    outbound = {.Tag = "far away",
                .Address = {"10.8.1.2/32"},
                .PrivateKey = test::TunnelKeys(2).Private,
                .Obfuscation = instance.Server,
                .Peers = {{.PublicKey = instance.Server.PublicKey,
                           .AllowedIPs = {"0.0.0.0/0"},
                           .Endpoint = fmt::format("localhost:{}", Port())}},
                .DNS = fmt::format("192.0.2.53:{}", dns.Port())};
  }

  // What comes back through the outbound, or why nothing does.
  std::string say(const Address& target, const std::string& text, const std::string& tag = "far away") {
    const SocksClient core(outbounds.EgressPort());
    const int code = core.Ask(SocksVisit::Command::Connect, tag, target);
    if (code != 0) return fmt::format("reply code {}", code);
    core.Write(text);
    return core.Read(text.size());
  }

  // A server refuses two handshakes of the same device from within 17 ms as a replay, so those of a tunnel
  // and of the one that replaces it must lie further apart.
  void apply() {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    outbounds.Reconcile(Context(), {&outbound, 1});
  }

  const Environment environment;
  DnsServer dns;
  Outbounds outbounds{{"password", environment}};
  OutboundInstance outbound;
  const Address byAddress{.Ip = net::Ip::Parse("192.0.2.1").Take(), .Port = echo.Port()};
  const Address byName{.Name = "echo.example", .Port = echo.Port()};
};

TEST_F(OutboundsTest, TheCoreReachesTheFarEndByAddressAndByName) {
  apply();
  EXPECT_EQ(say(byAddress, "hello"), "hello");
  EXPECT_EQ(say(byName, "hello"), "hello");
  EXPECT_EQ(say(byName, "hello again"), "hello again");
  EXPECT_EQ(dns.Questions, 1) << "answers are kept for a while";
  EXPECT_THAT(say({.Name = "nowhere.example", .Port = 1}, "hello"), HasSubstr("reply code 4"));
  EXPECT_THAT(say({.Ip = net::Ip::Parse("2001:db8::1").Take(), .Port = 1}, "hello"),
              HasSubstr("reply code 4"));
  EXPECT_THAT(say(byAddress, "hello", "another tag"), HasSubstr("reply code 5"));
}

TEST_F(OutboundsTest, NamesAreAlsoFoundWithAddressesOfBothFamilies) {
  outbound.Address.push_back("fd00::2/128");
  apply();
  EXPECT_EQ(say(byName, "hello"), "hello");
}

TEST_F(OutboundsTest, DatagramsFindTheirWayBack) {
  apply();
  const UdpEcho udp;
  const SocksClient core(outbounds.EgressPort());
  ASSERT_EQ(core.Ask(SocksVisit::Command::Associate, outbound.Tag, {.Ip = loopback}), 0);
  test::RunningSocket socket("127.0.0.1:0");
  const auto ask = [&](const Address& target, std::string_view text) {
    socket.Send(fmt::format("127.0.0.1:{}", core.BoundPort), PackDatagram(target, text));
    const std::string reply = socket.Next();
    const auto unpacked = UnpackDatagram(reply);
    return unpacked ? std::string(unpacked->Payload) : "";
  };
  EXPECT_EQ(ask({.Ip = byAddress.Ip, .Port = udp.Port()}, "by address"), "by address");
  EXPECT_EQ(ask({.Name = "echo.example", .Port = udp.Port()}, "by name"), "by name");
}

TEST_F(OutboundsTest, ChangesApplyWithoutANewPort) {
  apply();
  const std::int64_t port = outbounds.EgressPort();
  EXPECT_EQ(say(byName, "hello"), "hello");
  outbound.Peers[0].KeepAlive = 25;
  apply();
  EXPECT_EQ(say(byAddress, "hello"), "hello");
  outbound.MTU = 1300;
  outbound.DNS = "192.0.2.53:1";
  apply();
  EXPECT_EQ(say(byAddress, "hello"), "hello");
  EXPECT_EQ(outbounds.EgressPort(), port);
  outbound.Tag = "renamed";
  apply();
  EXPECT_THAT(say(byAddress, "hello"), HasSubstr("reply code 5"));
  EXPECT_EQ(say(byAddress, "hello", "renamed"), "hello");
  outbounds.Reconcile(Context(), {});
  apply();
  EXPECT_EQ(say(byAddress, "hello", "renamed"), "hello");
}

TEST_F(OutboundsTest, OneThatFailsStopsNoOther) {
  OutboundInstance broken = outbound;
  broken.Tag = "broken";
  broken.Peers[0].Endpoint = "localhost:0";
  test::NewWarnings();
  const std::vector both{broken, outbound};
  outbounds.Reconcile(Context(), both);
  outbounds.Reconcile(Context(), both);
  EXPECT_EQ(say(byAddress, "hello"), "hello");
  const auto isFailure = [](const std::string& line) {
    return line.contains("amneziawgnet: reconcile failed for outbound \"broken\": ");
  };
  EXPECT_EQ(std::ranges::count_if(test::NewWarnings(), isFailure), 1);
}

TEST_F(OutboundsTest, NothingBeginsOnceThePanelEnds) {
  const Context context = Context().WithCancel();
  context.Cancel();
  outbounds.Reconcile(context, {&outbound, 1});
  EXPECT_THAT(say(byAddress, "hello"), testing::Not("hello"));
}

TEST(TunnelResolverTest, ItsEndIsAnAnswerToo) {
  const auto loop = net::Loop::Start("resolver").Take();
  test::Inbox answers;
  std::shared_ptr<TunnelResolver::Done> question;
  loop->Call([&] {
    const auto tunnel = Tunnel::Open(*loop, {.Addresses = {"10.8.1.2"}, .MTU = 1420}, {}).Take();
    TunnelResolver resolver(*loop, tunnel->Inside(), {*net::Ip::Parse("10.8.1.2")}, "192.0.2.53:53");
    question = resolver.Resolve("echo.example", [&](const Result<net::Ip>& address) {
      answers.Push(address ? address->Text() : address.error().Text);
    });
  });
  EXPECT_EQ(answers.Next(), "dns lookup \"echo.example\": the tunnel was changed");
}

TEST(DnsMessageTest, ReadsNothingIntoBrokenReplies) {
  EXPECT_FALSE(DnsQuery(1, std::string(64, 'a') + ".example", DnsType::A));
  EXPECT_FALSE(DnsQuery(1, "a..b", DnsType::A));
  const std::string query = DnsQuery(7, "a.example", DnsType::AAAA).value();
  EXPECT_EQ(query, std::string("\0\7\1\0\0\1\0\0\0\0\0\0\1a\7example\0\0\x1c\0\1", 27));
  EXPECT_FALSE(ReadDnsReply(query, DnsType::AAAA)) << "it is no reply";
  std::string reply = query;
  reply[2] = '\x81';
  reply[7] = 1;
  EXPECT_FALSE(ReadDnsReply(reply, DnsType::AAAA)) << "an answer is missing";
  reply += std::string("\xc0\x0c\0\1\0\1\0\0\0\x3c\0\4\1\2\3\4", 16);
  EXPECT_FALSE(ReadDnsReply(reply, DnsType::AAAA)->Address);
  EXPECT_EQ(ReadDnsReply(reply, DnsType::A)->Address->Text(), "1.2.3.4");
  EXPECT_EQ(ReadDnsReply(reply, DnsType::A)->Id, 7);
}

TEST(SocksVisitTest, ChecksTheLogin) {
  const std::string greeting("\5\2\0\2", 4), login("\1\1a\6secret", 10),
      request("\5\1\0\3\7example\1\xbb", 14);
  const auto converse = [](std::string bytes) {
    SocksVisit visit("secret");
    std::string answers;
    while (!bytes.empty()) {
      const SocksVisit::Step step = visit.Receive(bytes);
      if (step.Taken == 0) return answers + "more";
      answers += step.Answer;
      bytes.erase(0, step.Taken);
      if (const auto* wanted = visit.Wanted())
        return answers + fmt::format("{}>{}:{}", wanted->User, wanted->Target.Name, wanted->Target.Port);
      if (step.IsOver) return answers;
    }
    return answers;
  };
  const std::string accepted("\5\2\1\0", 4);
  EXPECT_EQ(converse(greeting + login + request), accepted + "a>example:443");
  EXPECT_EQ(converse(greeting + login + request.substr(0, 9)), accepted + "more");
  EXPECT_EQ(converse(std::string("\5\1\0", 3)), "\5\xff");
  EXPECT_EQ(converse(greeting + "\1\1a\5wrong"), "\5\2\1\1");
  EXPECT_EQ(converse(greeting + login + std::string("\5\2\0\1\1\2\3\4\0\1", 10)).at(5), 7)
      << "unknown command";
  EXPECT_EQ(converse(greeting + login + std::string("\5\1\0\2\1\2\3\4\0\1", 10)).at(5), 1)
      << "unknown address";
}

}  // namespace
}  // namespace servers::amneziawg
