#include "servers/amneziawg/servers.h"

#include "base/files/files.h"
#include "model/protocols.h"
#include "net/own_network_fixture.h"
#include "net/wireguard/wireguard_go_fixture.h"
#include "servers/amneziawg/amneziawg_fixture.h"
#include "servers/amneziawg/device_text.h"
#include "servers/serving.h"
#include "support/until.h"
#include "support/warnings.h"

namespace servers::amneziawg {
namespace {

using testing::HasSubstr;
using testing::UnorderedElementsAre;

std::uint16_t freeUdpPort() { return test::RunningSocket("127.0.0.1:0").Local().Port; }

class AmneziaWGServersTest : public testing::Test {
 protected:
  AmneziaWGServersTest() {
    instance.Port = freeUdpPort();
    test::NewWarnings();
  }

  // Whether the server that runs now knows a client from before the change.
  bool survives(const std::function<void()>& change) {
    Visitor anna(instance, 2, static_cast<std::uint16_t>(instance.Port));
    anna.Connect(1);
    anna.AwaitServer();
    const auto handshake = [&] {
      const Diagnostics diagnostics = servers.Diagnose(instance.Id, instance.Peers);
      return diagnostics.Clients.empty() ? 0 : diagnostics.Clients[0].LastHandshake;
    };
    const UnixMs before = handshake();
    EXPECT_GT(before, 0);
    change();
    return handshake() == before;
  }

  const PrivateFolder folder = PrivateFolder::Create().Take();
  const Environment environment{{{"TOLVI_DB_FOLDER", folder.Path()}}};
  Servers servers{{"secret", environment}};
  Instance instance = TwoClients();
};

TEST_F(AmneziaWGServersTest, OnlyAStructuralChangeTakesANewServer) {
  const auto apply = [&] { EXPECT_TRUE(Serve(servers, instance)); };
  apply();
  EXPECT_TRUE(survives(apply));
  instance.Server.Jc = 1;
  EXPECT_TRUE(survives([&] { instance.Peers.pop_back(), apply(); }));
  EXPECT_FALSE(survives([&] { instance.Server.MTU = 1300, apply(); }));
  EXPECT_FALSE(survives([&] { instance.Server.SubnetCIDR = 16, apply(); }));
  EXPECT_FALSE(survives([&] { instance.Listen = "", apply(); }));
  EXPECT_TRUE(survives([&] { instance.Listen = "[::0]", apply(); }));
}

// Returns the settings that change nothing in the answer, whatever their value is.
std::set<std::string> unheeded(const Instance& instance,
                               const std::function<std::string(const Instance&)>& answer) {
  std::set<std::string> keys;
  const auto isHeeded = [&](const Field& field, auto recordOf, const std::string& text) {
    Instance other = instance;
    const Member member = field.Of(recordOf(other));
    if (const auto* number = std::get_if<std::int64_t*>(&member)) **number += 1;
    else if (const auto* flag = std::get_if<bool*>(&member)) **flag = !**flag;
    else *std::get<std::string*>(member) = text;
    return answer(other) != answer(instance);
  };
  const auto find = [&](std::span<const Field> fields, auto recordOf) {
    for (const Field& field : fields)
      if (std::ranges::none_of(
              std::initializer_list<std::string>{"7-9", "<b 0x01>", "eth1", "10.77.0.0", "fd77::/64"},
              [&](const std::string& text) { return isHeeded(field, recordOf, text); }))
        keys.insert(field.Json);
  };
  find(AmneziaWGServer::Fields(), [](Instance& i) { return &i.Server; });
  find(Obfuscation31::Fields(), [](Instance& i) { return static_cast<Obfuscation31*>(&i.Server); });
  return keys;
}

TEST(AmneziaWGSettingsTest, EveryOneReachesTheServerOrItsClientsAlone) {
  Instance instance = TwoClients();
  instance.Listen = "";
  instance.Server.IPv6Subnet = "fd00::/64";
  const auto inKernel = [](const Instance& i) {
    const auto config = MakeKernelConfig(i, [] { return std::string("eth0"); });
    if (!config) return config.error().Text;
    return fmt::format("{} {} {} {}", config->File, fmt::join(config->Addresses, " "), config->MTU,
                       config->Nat);
  };
  EXPECT_THAT(unheeded(instance, inKernel),
              UnorderedElementsAre("publicKey", "primaryDns", "secondaryDns", "kernelMode",
                                   // refused with IPv6
                                   "ipv6Subnet", "ipv6ExternalInterface"));

  instance.Server.IPv6Enabled = true;
  instance.Peers[0].AllowedIPs.push_back("fd00::2/128");
  const auto inUserSpace = [](const Instance& i) {
    std::string text =
        StructureOf(i) + DeviceLines(i.Server.PrivateKey, i.Port, i.Server).value_or("refused");
    for (const Ipv6Alias& alias : Ipv6AliasesOf(i)) text += alias.Interface;
    return text;
  };
  EXPECT_THAT(unheeded(instance, inUserSpace),
              UnorderedElementsAre("publicKey", "primaryDns", "secondaryDns", "kernelMode",
                                   "routeThroughXray"));  // without the kernel, it always is
}

// Their apps would go on with the sessions of the former server for minutes here.
TEST_F(AmneziaWGServersTest, ANewServerGreetsTheClientsOfTheFormer) {
  static_cast<Obfuscation31&>(instance.Server) = {.RekeyTimeout = "300"};
  ASSERT_TRUE(Serve(servers, instance));
  Visitor anna(instance, 2, static_cast<std::uint16_t>(instance.Port));
  anna.Connect(1);
  const auto handshake = [&](const Servers& now) {
    return now.Diagnose(instance.Id, instance.Peers).Clients.at(0).LastHandshake;
  };
  const auto awaitHandshake = [&](const Servers& now) {
    EXPECT_TRUE(test::Until([&] { return handshake(now) != 0; }));
    std::this_thread::sleep_for(20ms);  // an app passes over a greeting that comes sooner after another
  };
  awaitHandshake(servers);

  instance.Server.MTU = 1300;
  ASSERT_TRUE(Serve(servers, instance));
  awaitHandshake(servers);

  servers.End();
  Servers ofNextPanel({"secret", environment});
  ASSERT_TRUE(Serve(ofNextPanel, instance));
  awaitHandshake(ofNextPanel);
  (void)ofNextPanel.CollectClientTraffic();
  const std::string file = folder.Path() + "/amneziawg-clients.json", left = ReadFile(file).Take();
  ofNextPanel.End();
  WriteFile(file, left).Take();

  Servers afterKill({"secret", environment});
  ASSERT_TRUE(Serve(afterKill, instance));
  awaitHandshake(afterKill);
}

TEST_F(AmneziaWGServersTest, StopsWhatIsNotWanted) {
  const std::vector wanted{instance};
  for (const std::function<void()>& stop : std::initializer_list<std::function<void()>>{
           [&] { ServeNone(servers); }, [&] { Drop(servers, 1); }, [&] { servers.StopAll(); }}) {
    ServeOnly(servers, wanted);
    EXPECT_TRUE(servers.HasRunning());
    stop();
    EXPECT_FALSE(servers.HasRunning());
    EXPECT_FALSE(servers.Diagnose(1, instance.Peers).Running);
  }
}

TEST_F(AmneziaWGServersTest, OneFailureIsLoggedOnceAndStopsNoOther) {
  const test::RunningSocket taken(fmt::format("127.0.0.1:{}", instance.Port));
  Instance other = instance;
  other.Id = 2;
  other.Port = freeUdpPort();
  const std::vector wanted{instance, other};
  ServeOnly(servers, wanted);
  ServeOnly(servers, wanted);
  EXPECT_TRUE(servers.Diagnose(2, {}).Running);
  EXPECT_FALSE(servers.Diagnose(1, {}).Running);
  const auto isFailure = [](const std::string& line) {
    return line.contains("amneziawgnet: reconcile failed for inbound 1: amneziawgnet: bring up inbound 1: ");
  };
  EXPECT_EQ(std::ranges::count_if(test::NewWarnings(), isFailure), 1);
}

TEST_F(AmneziaWGServersTest, AnAddressOfAnotherHostBecomesAllAddresses) {
  instance.Listen = "192.0.2.77";
  ASSERT_TRUE(Serve(servers, instance));
  EXPECT_THAT(
      test::NewWarnings(),
      testing::ElementsAre(HasSubstr(
          "amneziawgnet: listen \"192.0.2.77\" is not usable on this host; using dual-stack wildcard")));
  EXPECT_TRUE(survives([] {}));
}

// With plain parameters any WireGuard client can connect. This one shares no code with us.
TEST(AmneziaWGForeignClient, ExchangesEveryByteAlsoAcrossRekeyings) {
  if (!test::HasTunnels()) GTEST_SKIP() << "needs /dev/net/tun";
  test::WithOwnNetwork([] {
    const RelayCore core(65101);
    test::SmallServer echo(Echo);
    Instance instance = TwoClients();
    instance.Listen = "";
    instance.Port = 2000;
    static_cast<Obfuscation31&>(instance.Server) = {
        .RekeyAfterTime = "1", .RekeyTimeout = "1", .RejectAfterTime = "3"};
    instance.Peers[0].PresharedKey = test::TunnelKeys(9).Private;
    instance.Peers[0].ForwardedPorts = "3000";
    const PrivateFolder folder = PrivateFolder::Create().Take();
    const Environment environment{{{"TOLVI_DB_FOLDER", folder.Path()}}};
    Servers servers({"secret", environment});
    ASSERT_TRUE(Serve(servers, instance));

    const test::WireguardGo client({.PrivateKey = test::TunnelKeys(2).Private,
                                    .Address = "10.8.1.2/24",
                                    .PeerKey = instance.Server.PublicKey,
                                    .PresharedKey = instance.Peers[0].PresharedKey,
                                    .AllowedIPs = "0.0.0.0/0",
                                    .Endpoint = "127.0.0.1:2000"});
    test::RunInOwnNetwork("ip route add 192.0.2.0/24 dev " + client.Interface());

    // The client doesn't know these times and goes on with keys that the server has dropped. So the server
    // must always have something to send, or it wouldn't ask for new ones.
    test::RunningSocket outsider("127.0.0.1:0");
    const std::jthread knocking([&](const std::stop_token& end) {
      for (; !end.stop_requested(); std::this_thread::sleep_for(std::chrono::milliseconds(50)))
        outsider.Send("127.0.0.1:3000", "hello");
    });

    App app({net::Ip::Parse("192.0.2.1").Take(), echo.Port()});
    std::string noise(1'000'000, '\0');
    for (std::size_t i = 0; i < noise.size(); ++i) noise[i] = static_cast<char>(i * i >> 7);
    std::set<UnixMs> handshakes;
    EXPECT_TRUE(test::Until([&] {
      EXPECT_TRUE(app.Say(noise) == noise);
      handshakes.insert(servers.Diagnose(1, instance.Peers).Clients.at(0).LastHandshake);
      return handshakes.size() == 4;
    })) << "the keys stay the same";
  });
}

}  // namespace
}  // namespace servers::amneziawg
