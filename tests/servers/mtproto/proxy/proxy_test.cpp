#include "servers/mtproto/proxy/proxy.h"

#include <list>

#include <gmock/gmock.h>
#include <malloc.h>
#include <sys/resource.h>

#include "base/encoding/encoding.h"
#include "base/random.h"
#include "net/client_stream.h"
#include "net/dial.h"
#include "net/own_network_fixture.h"
#include "net/wireguard/device_fixture.h"
#include "servers/mtproto/proxy/header.h"
#include "servers/mtproto/proxy/mtproto_proxy_fixture.h"
#include "servers/mtproto/proxy/telegram_fixture.h"
#include "support/standin_mtg.h"
#include "support/temporary_folder.h"
#include "support/until.h"

namespace servers::mtproto {
namespace {

using test::DataCentres;
using test::Line;
using test::TelegramApp;

const std::string ann = test::MtgSecret('1');
const std::string ben = test::MtgSecret('2');

ClientTerms termsOf(const std::string& secret) {
  const std::string bytes = HexDecode(secret).value();
  return {.Key = bytes.substr(1, 16), .Domain = bytes.substr(17)};
}

// A site that says what it has heard.
class Parrot {
 public:
  std::uint16_t Port() const { return server_.Port(); }

 private:
  test::SmallServer server_{[](test::Peer& peer) {
    std::string bytes;
    while (!(bytes = peer.Read(1)).empty()) peer.Write(bytes);
  }};
};

Config configFor(std::uint16_t sitePort,
                 ClientList clients = {{"ann", termsOf(ann)}, {"ben", termsOf(ben)}}) {
  return {.BindTo = net::Endpoint::Parse("127.0.0.1:0").value(),
          .DomainFronting = {.Host = "127.0.0.1", .Port = sitePort},
          .Clients = std::move(clients)};
}

struct Serving {
  explicit Serving(const Config& config, const Clock& now = SystemClock)
      : Proxy(Proxy::Start(config, now).value()), Port(Proxy->Local().Port) {}

  std::unique_ptr<mtproto::Proxy> Proxy;
  const std::uint16_t Port;
};

TEST(MtprotoProxyTest, ClientsAreCountedAndCutOffAtTheirQuotaAlone) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    Config config = configFor(site.Port());
    config.Clients["ann"].Quota = 300'000;
    const Serving serving(config);
    TelegramApp first(serving.Port, ann), second(serving.Port, ann), other(serving.Port, ben);
    const std::string text = RandomBytes(100'000);
    EXPECT_EQ(first.Say(text), text);
    EXPECT_EQ(other.Say("hello"), "hello");
    const auto usage = serving.Proxy->CurrentUsage();
    EXPECT_EQ(usage.at("ann").Connections, 2);
    EXPECT_EQ(usage.at("ann").BytesIn, 100'000);
    EXPECT_EQ(usage.at("ann").BytesOut, 100'000);
    EXPECT_EQ(usage.at("ben").BytesIn, 5);

    EXPECT_NE(first.Say(text), text);
    EXPECT_EQ(second.Say("hello"), "");
    EXPECT_FALSE(TelegramApp(serving.Port, ann).IsAdmitted());
    EXPECT_EQ(other.Say("hello"), "hello");
    EXPECT_TRUE(serving.Proxy->ResetQuota("ann"));
    EXPECT_FALSE(serving.Proxy->ResetQuota("carl"));
    EXPECT_EQ(TelegramApp(serving.Port, ann).Say("hello"), "hello");
  });
}

TEST(MtprotoProxyTest, AChangeOfSecretsCutsOffOnlyThoseWhoLeave) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    const Serving serving(configFor(site.Port()));
    TelegramApp stays(serving.Port, ann), leaves(serving.Port, ben);
    EXPECT_EQ(stays.Say("hello") + leaves.Say("hello"), "hellohello");
    const std::string changed = test::MtgSecret('3');
    serving.Proxy->SetClients({{"ann", termsOf(ann)}, {"ben", termsOf(changed)}});
    EXPECT_EQ(stays.Say("hello"), "hello");
    EXPECT_EQ(leaves.Say("hello"), "");
    EXPECT_FALSE(TelegramApp(serving.Port, ben).IsAdmitted());
    EXPECT_EQ(TelegramApp(serving.Port, changed).Say("you"), "you");
    EXPECT_EQ(serving.Proxy->CurrentUsage().at("ben").BytesIn, 3) << "counted anew";
    EXPECT_EQ(serving.Proxy->CurrentUsage().at("ann").BytesIn, 10);

    ClientTerms over = termsOf(ann);
    over.Expires = SystemClock() + 300;
    serving.Proxy->SetClients({{"ann", over}});
    EXPECT_EQ(stays.Say("hello"), "hello");
    EXPECT_TRUE(test::Until([&] { return stays.Say("hello").empty(); }))
        << "a client goes on after the end of its time";
    EXPECT_FALSE(TelegramApp(serving.Port, ann).IsAdmitted());
  });
}

// Whatever they send, the site gets it, and its answers come back.
TEST(MtprotoProxyTest, StrangersTalkToTheSite) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    const Serving serving(configFor(site.Port()));
    const std::string known = TelegramApp::HelloWith(ann);
    std::string copied = known;
    copied[11 + 30] ^= 1;  // another time
    std::vector<std::string> visits = RecordedStrangers();
    for (const std::string& bytes : {std::string("GET / HTTP/1.0\r\n\r\n"), known, copied, known + "more",
                                     TelegramApp::HelloWith(test::MtgSecret('9')),
                                     TelegramApp::HelloWith(ann + "62"), RandomBytes(20'000)})
      visits.push_back(bytes);
    Line original(serving.Port);
    original.Send(known);
    EXPECT_EQ(original.Read(3), "\x16\x03\x03") << "the first is a client";
    for (const std::string& bytes : visits) {
      Line visitor(serving.Port);
      visitor.Send(bytes);
      EXPECT_EQ(visitor.Read(bytes.size()), bytes) << HexEncode(bytes.substr(0, 50));
      visitor.Send("more");
      EXPECT_EQ(visitor.Read(4), "more");
    }
  });
}

// A censor who has recorded a hello may try it at another proxy of the panel, or when a change has begun the
// process anew. The clocks of the machine and of its clients don't matter.
TEST(MtprotoProxyTest, AHelloIsGoodOnceForAllTimes) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    const test::TemporaryFolder folder;
    Config config = configFor(site.Port());
    config.ReplaysFile = folder / "hellos";
    const UnixMs hour = 3'600'000;
    const std::string hello = TelegramApp::HelloWith(ann, SystemClock() - hour);
    const auto answerOf = [&](const Serving& serving) {
      Line visitor(serving.Port);
      visitor.Send(hello);
      return visitor.Read(3);
    };
    {
      const Serving first(config), second(config);
      EXPECT_EQ(answerOf(first), "\x16\x03\x03") << "a client";
      EXPECT_EQ(answerOf(second), hello.substr(0, 3)) << "the site";
    }
    EXPECT_EQ(answerOf(Serving(config)), hello.substr(0, 3));
    EXPECT_TRUE(TelegramApp(Serving(config).Port, ann, SystemClock() + hour).IsAdmitted());
  });
}

// Sites close silent connections after a fixed time, and scanners measure it.
TEST(MtprotoProxyTest, TheSiteSeesAHesitatingVisitorFromTheBeginning) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    test::Inbox begun;
    std::atomic<int> visits = 0;
    const test::SmallServer site([&](test::Peer& peer) {
      const int visit = ++visits;
      if (visit == 1) return;  // the proxy's own look-up
      if (visit == 2) begun.Push(peer.Read(3));
      else if (visit == 3) peer.Write("bye");
      else peer.Read(1);
    });
    const Serving serving(configFor(site.Port()));
    const std::string hello = TelegramApp::HelloWith(ann);
    Line slow(serving.Port);
    slow.Send(hello.substr(0, 3));
    EXPECT_EQ(begun.Next(), hello.substr(0, 3));
    EXPECT_EQ(slow.ReadToEnd(), "");

    Line silent(serving.Port);
    EXPECT_EQ(silent.ReadToEnd(), "bye");

    Line client(serving.Port);
    ASSERT_TRUE(test::Until([&] { return visits == 4; }));
    client.Send(TelegramApp::HelloWith(ann));
    EXPECT_EQ(client.Read(3), "\x16\x03\x03") << "it is a client after all";
  });
}

// A scanner compares even how a connection ends that carried nothing.
TEST(MtprotoProxyTest, AVisitorWithoutAWordIsLedToTheSiteToo) {
  test::WithOwnNetwork([] {
    const test::SmallServer site(
        [](test::Peer& peer) { peer.Write(peer.Read(1).empty() ? "bye" : "hello"); });
    const Serving serving(configFor(site.Port()));
    Line visitor(serving.Port);
    visitor.EndSending();
    EXPECT_EQ(visitor.ReadToEnd(), "bye");
  });
}

TEST(MtprotoProxyTest, ABrowserSeesTheSitesCertificate) {
  test::WithOwnNetwork([] {
    const net::KeyPair keys = net::SelfSigned({"a.example"}).value();
    const test::SmallServer site([](test::Peer& peer) { peer.Write(peer.Read(5)); }, keys);
    const Serving serving(configFor(site.Port()));
    const Context context = Context().WithTimeout(std::chrono::seconds(20));
    net::ClientStream browser(net::Dial(context, "127.0.0.1", serving.Port, net::Reach::Private).value());
    const auto session = browser.StartTls(context, {.Host = "a.example", .AnyCertificate = true});
    ASSERT_TRUE(session) << session.error().Text;
    EXPECT_EQ(session->Chain, net::ReadPemCertificates(keys.CertificatePem).value());
    ASSERT_TRUE(browser.Write(context, "hello"));
    EXPECT_EQ(browser.Read(context).value(), "hello");
  });
}

// The data centre sends back what the apps have sent it, as they can read it.
TEST(MtprotoProxyTest, RecordedAppsReachTheirDataCentres) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    for (const Conversation& recorded : RecordedConversations()) {
      SCOPED_TRACE(recorded.Name);
      const Serving serving(configFor(site.Port(), {{"ann", termsOf(recorded.Secret)}}),
                            [&] { return recorded.Started; });
      Line app(serving.Port);
      const std::string hello = recorded.Events[0].Bytes;
      app.Send(hello.substr(0, hello.size() / 2));
      app.Send(hello.substr(hello.size() / 2));
      const std::string answer = TelegramApp::ReadAnswer(app);
      EXPECT_EQ(answer.substr(43, 33), recorded.Events[1].Bytes.substr(43, 33));
      const std::string records = recorded.From("client", 1);
      app.Send(records);

      RecordReader reader;
      std::string sent, received;
      ASSERT_TRUE(reader.Read(records, sent));
      Cipher cipher(ReadHeader(sent.substr(0, HeaderSize), SecretKey(recorded.Key()))->ToClient);
      RecordReader answers;
      for (std::string next; received.size() < recorded.InnerUp.size() && !(next = app.Read(1)).empty();)
        ASSERT_TRUE(answers.Read(next, received));
      cipher.Apply(received);
      EXPECT_EQ(received, recorded.InnerUp);
    }
  });
}

TEST(MtprotoProxyTest, AddressesBehindAProxyAreTheVisitors) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    Config config = configFor(site.Port());
    config.ProxyProtocolListener = config.DomainFronting.ProxyProtocol = true;
    config.MaxPendingPerIP = 1;
    const Serving serving(config);
    const std::string first = "PROXY TCP4 192.0.2.1 192.0.2.9 1000 443\r\n";
    const std::string second = std::string("\r\n\r\n\0\r\nQUIT\n\x21\x11\0\x0f", 16) +
                               std::string("\xc0\0\x02\x02\xc0\0\x02\x09\x03\xe8\x01\xbb\x04\0\0", 15);
    for (const std::string& header : {first, second, std::string("PROXY UNKNOWN\r\n")})
      EXPECT_EQ(TelegramApp(serving.Port, ann, SystemClock(), header).Say("hello"), "hello");

    Line waits(serving.Port);
    waits.Send(first + "\x16\x03\x01");
    Line refused(serving.Port), other(serving.Port), without(serving.Port);
    other.Send(second + "hello");
    const std::string told = "PROXY TCP4 192.0.2.2 192.0.2.9 1000 443\r\nhello";
    EXPECT_EQ(other.Read(told.size()), told);
    refused.Send(first + "hello");
    EXPECT_EQ(refused.Read(1), "");
    ::mallopt(M_PERTURB, 1);  // whoever uses freed memory finds nonsense there, if much is freed at a time
    std::list<Line> crowd;
    for (int i = 0; i < 50; ++i) crowd.emplace_back(serving.Port);
    for (Line& visitor : crowd) visitor.Send(first + "hello");
    for (Line& visitor : crowd) EXPECT_EQ(visitor.Read(1), "");
    without.Send("hello");
    EXPECT_EQ(without.Read(1), "");
  });
}

TEST(MtprotoProxyTest, ServesNoMoreThanItMay) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    Config config = configFor(site.Port());
    config.MaxConnections = 1;
    const Serving serving(config);
    {
      TelegramApp first(serving.Port, ann);
      EXPECT_EQ(first.Say("hello"), "hello");
      EXPECT_EQ(TelegramApp(serving.Port, ben).Say("hello"), "");
      EXPECT_EQ(first.Say("hello"), "hello");
    }
    EXPECT_TRUE(test::Until([&] { return TelegramApp(serving.Port, ben).Say("hello") == "hello"; }))
        << "the first has left, but its place isn't free";
  });
}

// The others would soon have no descriptor to be had.
TEST(MtprotoProxyTest, SilentVisitorsLeaveRoomForClients) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    const rlimit few{.rlim_cur = 256, .rlim_max = limit.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    const Serving serving(configFor(site.Port()));
    setrlimit(RLIMIT_NOFILE, &limit);
    TelegramApp client(serving.Port, ann);
    std::list<Line> silent;
    for (int i = 0; i < 100; ++i) silent.emplace_back(serving.Port);
    EXPECT_EQ(silent.front().Read(1), "");
    EXPECT_EQ(TelegramApp(serving.Port, ben).Say("hello"), "hello");
    EXPECT_EQ(client.Say("hello"), "hello");
  });
}

TEST(MtprotoProxyTest, TheWayToTelegramLeadsThroughTheUpstreamAlone) {
  test::WithOwnNetwork([] {
    const Parrot site;
    test::Inbox asked;
    test::SmallServer upstream([&](test::Peer& peer) {
      peer.Read(3);
      peer.Write({"\x05\0", 2});
      asked.Push(peer.Read(10));
      peer.Write({"\x05\0\0\x01\0\0\0\0\0\0", 10});
      DataCentres::Echo(peer);
    });
    Config config = configFor(site.Port());
    config.Upstream = net::Endpoint::Parse(fmt::format("127.0.0.1:{}", upstream.Port())).value();
    const Serving serving(config);
    EXPECT_EQ(TelegramApp(serving.Port, ann).Say("hello"), "hello");
    EXPECT_EQ(asked.Next(), std::string("\x05\x01\0\x01\x95\x9a\xa7\x33\x01\xbb", 10));

    const DataCentres telegram;
    config.Upstream = net::Endpoint::Parse("127.0.0.1:1").value();
    EXPECT_EQ(TelegramApp(Serving(config).Port, ann).Say("hello"), "");
  });
}

TEST(MtprotoProxyTest, ASiteThatLeadsBackToTheProxyIsNotCalledWithoutEnd) {
  test::WithOwnNetwork([] {
    Config config = configFor(0);
    const std::uint16_t port = test::SmallServer([](test::Peer&) {}).Port();
    config.BindTo.Port = config.DomainFronting.Port = port;
    const Serving serving(config);
    Line visitor(serving.Port);
    visitor.Send("GET / HTTP/1.0\r\n\r\n");
    EXPECT_EQ(visitor.Read(1), "");
  });
}

TEST(MtprotoProxyTest, EachOfThousandsOfClientsIsFound) {
  test::WithOwnNetwork([] {
    const DataCentres telegram;
    const Parrot site;
    ClientList clients;
    for (int i = 0; i < 10'000; ++i)
      clients[std::to_string(i)] = {.Key = fmt::format("{:016}", i), .Domain = "a.example"};
    clients["ann"] = termsOf(ann);
    const Serving serving(configFor(site.Port(), clients));
    for (const char* name : {"0", "5000", "9999"}) {
      const std::string secret = "ee" + HexEncode(clients[name].Key + "a.example");
      EXPECT_EQ(TelegramApp(serving.Port, secret).Say("hello"), "hello");
      EXPECT_EQ(serving.Proxy->CurrentUsage().at(name).BytesIn, 5);
    }
    EXPECT_EQ(TelegramApp(serving.Port, ann).Say("hello"), "hello");
    EXPECT_FALSE(TelegramApp(serving.Port, ben).IsAdmitted());
  });
}

}  // namespace
}  // namespace servers::mtproto
