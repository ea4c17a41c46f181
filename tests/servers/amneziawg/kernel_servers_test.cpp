// Kernel mode with the host's own tools, as far as this machine has them.
#include <filesystem>
#include <fstream>

#include <net/if.h>
#include <sched.h>
#include <sys/mount.h>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/text/text.h"
#include "net/own_network_fixture.h"
#include "servers/amneziawg/amneziawg_fixture.h"
#include "servers/amneziawg/kernel_tools_fixture.h"
#include "servers/amneziawg/servers.h"
#include "servers/serving.h"
#include "support/temporary_folder.h"
#include "support/until.h"
#include "support/warnings.h"

namespace servers::amneziawg {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Everything here runs in a network of its own.
struct Host {
  Host() {
    instance.Id = 1 + gettid() % 900'000;  // wireguard-go's sockets are shared by all networks
    instance.Listen = "";
    instance.Port = 2000;
    instance.Server.KernelMode = true;
    instance.Server.ExternalInterface = "out0";
    interface = KernelInterfaceName(instance.Id);
    file = folder / "amneziawg/" + interface + ".conf";
    test::RunInOwnNetwork("iptables -I FORWARD 1 -i other -m comment --comment korvo:" + interface +
                          "1 -j DROP");
    test::NewWarnings();
  }

  Servers NewServers() {
    return Servers({.RelaySecret = "secret",
                    .Environment = environment,
                    .RunOnHost = [this](const Command& command) { return tools.Run(command); }});
  }

  bool HasInterface() const { return if_nametoindex(interface.c_str()) != 0; }

  std::string Ask(const std::string& words) {
    std::vector<std::string> list = Split(words, ' ');
    const std::string program = list.front();
    list.erase(list.begin());
    return tools.Run({.Program = program, .Arguments = list})->Output;
  }

  // Returns the rules of this interface, and checks that another one's still stands.
  std::string Rules() {
    std::string own;
    const std::vector<std::string> rules = Split(Ask("iptables -w 5 -S FORWARD"), '\n');
    EXPECT_TRUE(std::ranges::any_of(rules, [](const auto& rule) { return rule.contains("-i other"); }));
    for (const std::string& rule : rules)
      if (rule.contains(interface + "\"")) own += rule + "\n";
    return own;
  }

  bool HasNat() { return Ask("nft list tables").contains(fmt::format("tolvi_awg{}", instance.Id)); }

  test::TemporaryFolder folder;
  const Environment environment{{{"TOLVI_DB_FOLDER", folder.Path()}}};
  KernelTools tools;
  Instance instance = TwoClients();
  std::string interface;
  std::string file;
};

void onHost(const std::function<void(Host&)>& test) {
  if (!test::HasTunnels()) GTEST_SKIP() << "needs /dev/net/tun";
  test::WithOwnNetwork([&] {
    Host host;
    test(host);
  });
}

TEST(AmneziaWGInKernel, FollowsItsInbound) {
  onHost([](Host& host) {
    Servers servers = host.NewServers();
    Instance& instance = host.instance;
    const auto apply = [&] {
      host.tools.TakeChanges();
      const auto applied = Serve(servers, instance);
      EXPECT_TRUE(applied) << applied.error().Text;
      return Join(host.tools.TakeChanges(), ", ");
    };
    EXPECT_EQ(apply(), "ip link, awg setconf, ip -4, ip link, nft -f, iptables -I, iptables -I");
    EXPECT_TRUE(host.HasInterface());
    EXPECT_THAT(host.Rules(), HasSubstr("-o out0"));
    EXPECT_TRUE(host.HasNat());
    EXPECT_EQ(ReadFile("/proc/sys/net/ipv4/ip_forward").value(), "1\n");
    EXPECT_EQ(std::filesystem::status(host.file).permissions(), std::filesystem::perms(0600));
    EXPECT_EQ(Split(host.Ask("wg show " + host.interface + " peers"), '\n').size(), 3);

    EXPECT_EQ(apply(), "");
    instance.Peers.pop_back();
    EXPECT_EQ(apply(), "awg syncconf");
    EXPECT_EQ(Split(host.Ask("wg show " + host.interface + " peers"), '\n').size(), 2);
    instance.Server.ExternalInterface = "out1";
    EXPECT_EQ(apply(), "nft -f, iptables -D, iptables -D, iptables -I, iptables -I");
    EXPECT_THAT(host.Rules(), testing::Not(HasSubstr("out0")));
    instance.Server.MTU = 1300;
    EXPECT_THAT(apply(), HasSubstr("awg setconf"));

    instance.Server.KernelMode = false;
    apply();
    EXPECT_TRUE(servers.Diagnose(instance.Id, {}).Running) << "in user space, on the same port";
    instance.Server.KernelMode = true;
    apply();
    servers.StopAll();
    EXPECT_FALSE(host.HasInterface() || std::filesystem::exists(host.file));
    EXPECT_EQ(host.Rules(), "");
    EXPECT_FALSE(host.HasNat());
    EXPECT_THAT(test::NewWarnings(), IsEmpty());
  });
}

TEST(AmneziaWGInKernel, AClientLosesItsPresharedKeyWithoutAnInterruption) {
  onHost([](Host& host) {
    Servers servers = host.NewServers();
    host.instance.Peers.resize(1);
    std::vector<std::string> keys;
    for (const std::string& key : {std::string(), Base64Encode(std::string(32, 'k')), std::string()}) {
      host.instance.Peers[0].PresharedKey = key;
      ASSERT_TRUE(Serve(servers, host.instance));
      keys.push_back(Split(Trim(host.Ask("wg show " + host.interface + " preshared-keys")), '\t').at(1));
    }
    EXPECT_THAT(keys, ElementsAre("(none)", Base64Encode(std::string(32, 'k')), "(none)"));
  });
}

TEST(AmneziaWGInKernel, SurvivesAReloadOfTheFirewall) {
  onHost([](Host& host) {
    Servers servers = host.NewServers();
    ASSERT_TRUE(Serve(servers, host.instance));
    const std::string rules = host.Rules();
    const auto collect = [&] {
      host.tools.TakeChanges();
      servers.CollectClientTraffic();
      return host.tools.TakeChanges();
    };
    EXPECT_THAT(collect(), IsEmpty());
    host.Ask("nft delete table ip " + NatTable(host.instance.Id));
    EXPECT_THAT(collect(), testing::Contains("nft -f"));
    EXPECT_TRUE(host.HasNat());
    host.Ask("iptables -w 5 -F FORWARD");
    test::RunInOwnNetwork("iptables -I FORWARD 1 -i other -j DROP");
    EXPECT_THAT(collect(), testing::Contains("iptables -I"));
    EXPECT_EQ(host.Rules(), rules);
    EXPECT_THAT(collect(), IsEmpty());
  });
}

TEST(AmneziaWGInKernel, AnInterfaceThatWasNotFinishedIsMadeAnew) {
  onHost([](Host& host) {
    Servers killed = host.NewServers();
    ASSERT_TRUE(Serve(killed, host.instance));
    host.Ask("ip link set dev " + host.interface + " down");
    host.tools.TakeChanges();
    Servers next = host.NewServers();
    ASSERT_TRUE(Serve(next, host.instance));
    EXPECT_THAT(host.tools.TakeChanges(), testing::Contains("awg setconf"));
  });
}

// As in a container, whose operator has enabled it.
TEST(AmneziaWGInKernel, NeedsOnlyThatForwardingIsEnabled) {
  onHost([](Host& host) {
    std::ofstream("/proc/sys/net/ipv4/ip_forward") << "1\n";
    ASSERT_EQ(::unshare(CLONE_NEWNS), 0);
    ASSERT_EQ(::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr), 0);
    ASSERT_EQ(::mount("/proc/sys", "/proc/sys", nullptr, MS_BIND, nullptr), 0);
    ASSERT_EQ(::mount(nullptr, "/proc/sys", nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
    Servers servers = host.NewServers();
    const auto served = Serve(servers, host.instance);
    EXPECT_TRUE(served) << served.error().Text;
  });
}

TEST(AmneziaWGInKernel, NoKeyGetsIntoAnError) {
  const std::string key = Base64Encode(std::string(32, 'k'));
  const test::TemporaryFolder folder;
  for (const std::string& cited : {"PrivateKey=" + key, key}) {
    KernelInterfaces interfaces(folder.Path(), [&](const Command&) {
      return Finished{.Status = 1, .Errors = "Refused: `" + cited + "'"};
    });
    Instance instance = TwoClients();
    instance.Listen = "";
    const auto started = interfaces.Start(instance);
    ASSERT_FALSE(started);
    EXPECT_THAT(started.error().Text, testing::EndsWith("...')"));
    EXPECT_FALSE(started.error().Text.contains(key.substr(0, 8)));
  }
}

TEST(AmneziaWGInKernel, ChargesAClientForWhatItTransfers) {
  onHost([](Host& host) {
    Servers servers = host.NewServers();
    ASSERT_TRUE(Serve(servers, host.instance));
    const test::WireguardGo client({.PrivateKey = test::TunnelKeys(2).Private,
                                    .Address = "10.8.1.2/32",
                                    .PeerKey = host.instance.Server.PublicKey,
                                    .AllowedIPs = "192.0.2.0/24",
                                    .Endpoint = "127.0.0.1:2000"});
    const std::string peer = Trim(host.Ask("wg show " + client.Interface() + " peers"));
    host.Ask(fmt::format("wg set {} peer {} persistent-keepalive 1", client.Interface(), peer));
    std::vector<ClientTrafficDelta> deltas;
    const auto isCharged = [&](Servers& by) {
      return test::Until([&] { return !(deltas = by.CollectClientTraffic()).empty(); });
    };
    ASSERT_TRUE(isCharged(servers));
    EXPECT_EQ(deltas.at(0).Email, "anna");
    EXPECT_GE(deltas.at(0).Up, 148) << "a handshake";
    // The kernel counts the first packet of a handshake before that is over.
    EXPECT_TRUE(test::Until([&] {
      servers.CollectClientTraffic();
      return !servers.GetActiveClients().empty();
    }));
    EXPECT_THAT(servers.GetActiveClients(), ElementsAre("anna"));
    EXPECT_EQ(servers.GetClientIPs().at("anna").begin()->first, "127.0.0.1");

    // The next panel takes the interface over, and charges only what comes from then on.
    host.tools.TakeChanges();
    Servers next = host.NewServers();
    ServeOnly(next, std::vector{host.instance});
    EXPECT_THAT(host.tools.TakeChanges(), testing::Not(testing::Contains("ip link")));
    EXPECT_THAT(next.CollectClientTraffic(), IsEmpty());
    ASSERT_TRUE(isCharged(next));
    EXPECT_EQ(deltas.at(0).Up % 32, 0) << "keep-alives of 32 bytes, and no handshake";
    Drop(next, host.instance.Id);
    EXPECT_FALSE(host.HasInterface());
  });
}

TEST(AmneziaWGInKernel, RemovesWhatAKilledPanelHasLeft) {
  onHost([](Host& host) {
    Servers killed = host.NewServers();
    ASSERT_TRUE(Serve(killed, host.instance));
    Servers next = host.NewServers();
    ServeNone(next);
    EXPECT_FALSE(host.HasInterface() || std::filesystem::exists(host.file));
    EXPECT_EQ(host.Rules(), "");
    EXPECT_FALSE(host.HasNat());
  });
}

TEST(AmneziaWGInKernel, TouchesNoForeignInterface) {
  onHost([](Host& host) {
    host.Ask("ip link add dev " + host.interface + " type amneziawg");
    Servers servers = host.NewServers();
    const auto refusal = [&] {
      const auto ensured = Serve(servers, host.instance);
      ServeNone(servers);
      EXPECT_TRUE(host.HasInterface());
      return ensured ? "" : ensured.error().Text;
    };
    EXPECT_THAT(refusal(), HasSubstr("without an owned config"));

    // A file that looks right, but another key on the interface.
    host.instance.Server.PrivateKey = test::TunnelKeys(9).Private;
    std::filesystem::create_directories(host.folder / "amneziawg");
    const std::string own = MakeKernelConfig(host.instance, {}).value().File;
    std::ofstream(host.file) << own;
    const std::string key = host.folder / "key";
    std::ofstream(key) << ReadFile(host.file)->substr(own.find("= ") + 2, 44);
    host.Ask("wg set " + host.interface + " private-key " + key);
    host.instance.Server.PrivateKey = test::TunnelKeys(8).Private;
    std::ofstream(host.file) << MakeKernelConfig(host.instance, {}).value().File;
    EXPECT_THAT(refusal(), HasSubstr("live interface key does not match its owned config"));

    std::ofstream(host.file) << own << "PostUp = rm\n";
    EXPECT_THAT(refusal(), HasSubstr("refusing untrusted config"));
    std::filesystem::remove(host.file);
    std::filesystem::create_symlink("/dev/null", host.file);
    EXPECT_THAT(refusal(), HasSubstr("refusing non-regular config"));
  });
}

TEST(AmneziaWGInKernel, HasASubnetOfItsOwn) {
  onHost([](Host& host) {
    const std::string address = MakeKernelConfig(host.instance, {})->Addresses.at(0);
    host.Ask("ip address add " + address + " dev lo");
    Servers servers = host.NewServers();
    const auto served = Serve(servers, host.instance);
    ASSERT_FALSE(served);
    EXPECT_THAT(served.error().Text, HasSubstr("its subnet is that of lo"));
    host.Ask("ip address del " + address + " dev lo");
    EXPECT_TRUE(Serve(servers, host.instance));
    ServeNone(servers);
  });
}

TEST(AmneziaWGInKernel, AFailedStepLeavesNoInterfaceAndIsTriedAgain) {
  onHost([](Host& host) {
    Servers servers = host.NewServers();
    for (const char* step : {"ip link add", "awg setconf", "ip -4", "ip link set", "nft"}) {
      host.tools.Broken = step;
      const auto ensured = Serve(servers, host.instance);
      ASSERT_FALSE(ensured);
      EXPECT_THAT(ensured.error().Text, HasSubstr("exit status 1 (broken)"));
      EXPECT_FALSE(host.HasInterface()) << step;
    }
    host.tools.Broken = "";
    EXPECT_TRUE(Serve(servers, host.instance));
    host.tools.Broken = "nft";
    Drop(servers, host.instance.Id);
    EXPECT_TRUE(std::filesystem::exists(host.file));
    host.tools.Broken = "";
    ServeNone(servers);
    EXPECT_FALSE(std::filesystem::exists(host.file));
    EXPECT_EQ(host.Rules(), "");
    EXPECT_FALSE(host.HasNat());
  });
}

}  // namespace
}  // namespace servers::amneziawg
