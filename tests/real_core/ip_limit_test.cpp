// The IP limit, with real downloads from two addresses.
#include <netinet/in.h>
#include <poll.h>
#include <sys/fsuid.h>
#include <unistd.h>

#include "base/files/files.h"
#include "core/connections/core_sockets.h"
#include "core/program/executable.h"
#include "net/io/socket_address.h"
#include "outbounds/reality/proxy_header.h"
#include "real_core/real_core_fixture.h"
#include "support/small_server.h"

namespace {

using namespace std::chrono_literals;

// Lets one client download from two loopback addresses although he may use one, and waits until
// the older address is kept out while the newer one goes on. Neighbours without a limit download
// from the older address all the while and must not notice. Limits take effect only with a
// recording of addresses, so the tests let two of them pass before the second address appears.
// While they wait, they keep data flowing over the downloads that should last, so that these count
// as in use.
class IpLimitTest : public test::RealCoreTest {
 protected:
  // The core never lists 127.0.0.1.
  static json::object From(const char* address, json::object outbound) {
    // Sets the address from which the app connects to the inbound, which is how one machine plays
    // several visitors.
    outbound["sendThrough"] = address;
    return outbound;
  }

  // The attribution of addresses is the last step of a recording, which begins with reading the limits.
  void awaitRecording() {
    const auto attribution = [this] { return json::serialize(Do("/clients/clientIpsByGuid")); };
    const Context patience = Context().WithTimeout(30s);
    // Remembers the answer and asks again until it differs, which means that another recording has
    // been finished. If that takes over thirty seconds the test fails.
    for (const std::string before = attribution(); attribution() == before;)
      ASSERT_TRUE(patience.Sleep(100ms));
  }

  // Leads the visitor to the port of loopback, which is told who he is.
  static void HandOn(test::Peer& visitor, std::uint16_t port) {
    // The visitor's own address goes into the header in front of his bytes. The core would
    // otherwise see just the loopback connection made here.
    sockaddr_in from{};
    socklen_t size = sizeof from;
    ::getpeername(visitor.Descriptor(), reinterpret_cast<sockaddr*>(&from), &size);
    const net::Endpoint who = net::EndpointOf(reinterpret_cast<const sockaddr&>(from));
    const auto target = net::SocketAddress::Of({net::Ip::Parse("127.0.0.1").value(), port});
    const Descriptor core(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // If the core doesn't accept, returning is enough, and the visitor gets no answer.
    if (::connect(core.Get(), &target.Any, target.Size()) != 0) return;
    const std::string header = outbounds::ProxyHeader({who, who}, 1);
    ::send(core.Get(), header.data(), header.size(), MSG_NOSIGNAL);
    pollfd ends[] = {{visitor.Descriptor(), POLLIN, 0}, {core.Get(), POLLIN, 0}};
    char buffer[16 << 10];
    // Carries bytes both ways until one side closes or fails, which then ends the other as well.
    // So if the core cuts the connection off, the visitor notices.
    while (::poll(ends, 2, -1) > 0)
      for (int i = 0; i < 2; ++i) {
        // A side that has nothing to report counts as 1, so it is neither read nor taken for
        // closed.
        const ssize_t got = ends[i].revents ? ::recv(ends[i].fd, buffer, sizeof buffer, 0) : 1;
        if (got <= 0) return;
        if (ends[i].revents) ::send(ends[1 - i].fd, buffer, static_cast<std::size_t>(got), MSG_NOSIGNAL);
      }
  }

  // Lives on until `isSo`, for half a minute at most. Meanwhile data comes over the downloads.
  static bool Until(const std::vector<const test::SlowDownload*>& downloads,
                    const std::function<bool()>& isSo) {
    const Context patience = Context().WithTimeout(30s);
    // The condition is asked first, so one that already holds costs no waiting. What the fetches
    // give back doesn't matter here; a download that must survive is checked by the caller.
    while (!isSo()) {
      for (const test::SlowDownload* download : downloads) (void)download->Fetch(1024, 1s);
      if (!patience.Sleep(100ms)) return false;
    }
    return true;
  }
};

// Over UDP only new flows tell that an address is in use, so a single download doesn't count there.
TEST_P(IpLimitTest, TheOlderAddressIsKeptOutAndNobodyElseBehindIt) {
  // Vision and Shadowsocks stand for connections over TLS and without it.
  const std::pair<const char*, json::object> kinds[] = {
      {"vless", {{"limitIp", 1}, {"flow", "xtls-rprx-vision"}}},
      {"shadowsocks", {{"limitIp", 1}}},
  };
  std::map<std::string, json::object> anns;
  // Apps and downloads last until the end of the test, so the neighbours of both protocols are
  // there while each is tried.
  std::list<test::ClientApp> neighbours;
  std::map<std::string, test::SlowDownload> bens;
  for (const auto& [protocol, fields] : kinds) {
    // The name is a plain pointer, so it has to become a view for its characters to be compared.
    const bool isVless = protocol == std::string_view("vless");
    const json::object inbound = AddInbound(protocol, isVless ? Tls() : json::object());
    anns[protocol] = AddClient(inbound, fmt::format("ann-{}", protocol), fields);
    const json::object ben = AddClient(inbound, fmt::format("ben-{}", protocol));
    bens.emplace(protocol, neighbours.emplace_back(From("127.0.0.2", ben)).StartDownload());
  }
  const auto process = CoreProcess();
  for (int run = 0; run < 2; ++run) awaitRecording();  // one after the clients have got their limits

  for (const auto& [protocol, ann] : anns) {
    SCOPED_TRACE(protocol);
    // Home connects first and from the neighbour's address, so it is the older one and the one to
    // be kept out.
    const test::ClientApp home(From("127.0.0.2", ann));
    std::optional<test::SlowDownload> atHome = home.StartDownload();
    const test::ClientApp mobile(From("127.0.0.3", ann));
    std::optional<test::SlowDownload> away = mobile.StartDownload();
    EXPECT_TRUE(Until({&*away}, [&] { return !atHome->Fetch(1024, 1s); }));
    // What it tries again and again doesn't make it the newer address.
    for (int i = 0; i < 3; ++i) {
      // Starts another download through the same app. If such attempts renewed the age of the
      // address, the one away would be cut off instead.
      atHome.emplace(home.SocksPort());
      EXPECT_TRUE(Until({&*away}, [&] { return !atHome->Fetch(1024, 1s); }));
      EXPECT_TRUE(away->IsAlive());
    }
    EXPECT_TRUE(bens.at(protocol).IsAlive());
    const std::string email = fmt::format("ann-{}", protocol);
    // Tries again from home in each round, so that there is a recent refusal to report, and then
    // asks what the panel names as the reason. It must be this one and no other.
    EXPECT_TRUE(Until({&*away}, [&] {
      atHome.emplace(home.SocksPort());
      (void)atHome->Fetch(1024, 1s);
      const auto services = Panel().Panel->Wings.Host.Hindrances.ServicesOf({email});
      return services->at(email).Hindrances == std::vector<Hindrance>{{"beyondIps"}};
    }));

    // Once the newer address is no longer in use, the older one must be let in again without
    // anybody's help. No download is left that would have to be kept going.
    away.reset();
    EXPECT_TRUE(Until({}, [&] { return home.Download(); }));
  }
  // Everything was done without the log of the limits, and below without a new core process.
  EXPECT_EQ(ReadFile(core::GetIPLimitLogPath(Panel().Environment)).value_or(""), "");
  Reconcile();
  EXPECT_EQ(CoreProcess(), process);
}

// As nginx does it, which runs as a user of its own.
TEST_P(IpLimitTest, BehindAProxyThatNamesHisAddressTheOlderOneIsKeptOutToo) {
  // Both are needed to end single sockets that belong to another user's program.
  if (::geteuid() != 0 || !core::DiagnoseSockets()) GTEST_SKIP() << "needs root, and INET_DIAG_DESTROY";
  const json::object inbound = AddInbound("vless", {{"sockopt", {{"acceptProxyProtocol", true}}}});
  // Sockets belong to the file system user of the thread that makes them, and new threads inherit
  // him. He is changed only around the start of the proxy, as the rest of the test needs root
  // again.
  const auto port = static_cast<std::uint16_t>(inbound.at("port").as_int64());
  ::setfsuid(33);
  const test::SmallServer proxy([port](test::Peer& peer) { HandOn(peer, port); });
  ::setfsuid(0);
  const auto through = [&](const char* address, json::object outbound) {
    // The app speaks to the proxy instead of the inbound, with credentials and address unchanged.
    outbound.at("settings").as_object()["port"] = proxy.Port();
    return From(address, std::move(outbound));
  };
  const json::object ann = AddClient(inbound, "ann", {{"limitIp", 1}});
  const test::ClientApp neighbour(through("127.0.0.2", AddClient(inbound, "ben")));
  const test::SlowDownload ben = neighbour.StartDownload();
  for (int run = 0; run < 2; ++run) awaitRecording();

  const test::ClientApp home(through("127.0.0.2", ann));
  const test::SlowDownload atHome = home.StartDownload();
  const test::ClientApp mobile(through("127.0.0.3", ann));
  const test::SlowDownload away = mobile.StartDownload();
  // To the core, all connections come from the proxy's side and only the header tells them apart.
  // The one from ann's older address has to end, although ben's came through the same proxy with
  // the same address.
  EXPECT_TRUE(Until({&away}, [&] { return !atHome.Fetch(1024, 1s); }));
  EXPECT_TRUE(away.IsAlive());
  EXPECT_TRUE(ben.IsAlive());
}

TEST_WITH_REAL_CORE(IpLimitTest);

}  // namespace
