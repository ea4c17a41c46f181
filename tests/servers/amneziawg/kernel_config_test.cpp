#include "servers/amneziawg/kernel_config.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
#include "net/wireguard/device_fixture.h"

namespace servers::amneziawg {
namespace {

using testing::HasSubstr;

std::string keyOf(int number) { return Base64Encode(*HexDecode(test::TunnelKeys(number).Public)); }

Instance oneClient() {
  Instance instance{.Id = 7, .Port = 2000};
  instance.Server.PrivateKey = Base64Encode(*HexDecode(test::TunnelKeys(1).Private));
  instance.Server.SubnetIP = "10.8.0.77";
  instance.Server.Jc = 3;
  instance.Peers = {{.Email = "ann",
                     .PublicKey = test::TunnelKeys(2).Public,
                     .AllowedIPs = {"10.8.0.2/32", "10.9.0.0/24"}}};
  return instance;
}

Result<KernelConfig> configOf(const Instance& instance) {
  return MakeKernelConfig(instance, [] { return std::string("eth7"); });
}

TEST(KernelConfigTest, IsWhatTheToolsTake) {
  Instance instance = oneClient();
  instance.Server.S4 = 60;
  instance.Server.H1 = " 5-10 ";
  instance.Server.I1 = "<b 0x01>";
  instance.Server.RekeyAfterTime = "100-120";
  instance.Server.RandomTrailers = true;
  instance.Server.HeaderProtectionKey = test::TunnelKeys(3).Public;
  instance.Peers.push_back({.Email = "lost", .PublicKey = "no key", .AllowedIPs = {"10.8.0.3/32"}});
  const auto config = configOf(instance);
  ASSERT_TRUE(config) << config.error().Text;
  EXPECT_EQ(config->File,
            "# korvo-owned-amneziawg: tolvi-awg7\n[Interface]\nPrivateKey = " + instance.Server.PrivateKey +
                "\nListenPort = 2000\nJc = 3\nJmin = 0\nJmax = 0\nS1 = 0\nS2 = 0\nS4 = 60\n"
                "H1 = 5-10\nH2 = 2\nH3 = 3\nH4 = 4\nI1 = <b 0x01>\nHeaderProtectionKey = " +
                keyOf(3) + "\nRekeyAfterTime = 100-120\nRandomTrailers = on\n\n[Peer]\n# ann\n" +
                "PublicKey = " + keyOf(2) + "\nPresharedKey = " + std::string(43, 'A') +
                "=\nAllowedIPs = 10.8.0.2/32, 10.9.0.0/24\n");
  EXPECT_EQ(config->Nat,
            "add table ip tolvi_awg7\ndelete table ip tolvi_awg7\ntable ip tolvi_awg7 {\n"
            "\tchain postrouting {\n\t\ttype nat hook postrouting priority 100; policy accept;\n"
            "\t\tip saddr 10.8.0.0/24 ip daddr 169.254.0.0/16 tcp dport != 53 drop\n"
            "\t\tip saddr 10.8.0.0/24 oifname \"eth7\" masquerade\n\t}\n}\n");
  EXPECT_THAT(config->Addresses, testing::ElementsAre("10.8.0.1/24"));
  EXPECT_EQ(config->MTU, 1360);
  EXPECT_THAT(config->Warnings, testing::ElementsAre(HasSubstr("lost")));
}

TEST(KernelConfigTest, OnlyAClientCanChangeOnARunningInterface) {
  const KernelConfig before = configOf(oneClient()).value();
  const auto stays = [&](const std::function<void(Instance&)>& change) {
    Instance instance = oneClient();
    change(instance);
    return configOf(instance).value().HasStructureOf(before);
  };
  EXPECT_TRUE(stays([](Instance& i) { i.Peers[0].Email = "anna"; }));
  EXPECT_TRUE(stays([](Instance& i) { i.Peers[0].AllowedIPs = {"10.8.0.9/32"}; }));
  EXPECT_TRUE(stays([](Instance& i) { i.Server.ExternalInterface = "eth1"; }));
  EXPECT_FALSE(stays([](Instance& i) { i.Port = 2001; }));
  EXPECT_FALSE(stays([](Instance& i) { i.Server.S4 = 5; }));
  EXPECT_FALSE(stays([](Instance& i) { i.Server.MTU = 1300; }));
  EXPECT_FALSE(stays([](Instance& i) { i.Server.SubnetCIDR = 16; }));
}

TEST(KernelConfigTest, FailsForWhatTheKernelCannotServe) {
  const auto failure = [](const std::function<void(Instance&)>& change) {
    Instance instance = oneClient();
    change(instance);
    const auto config = configOf(instance);
    return config ? "" : config.error().Text;
  };
  EXPECT_EQ(failure([](Instance& i) { i.Id = 0; }), "amneziawgkern: invalid inbound id 0");
  EXPECT_THAT(failure([](Instance& i) { i.Id = 1'000'000; }),
              HasSubstr("inbound 1000000: invalid interface name"));
  EXPECT_EQ(failure([](Instance& i) { i.Listen = " ::0 "; }), "");
  EXPECT_EQ(
      failure([](Instance& i) { i.Listen = " 127.0.0.1"; }),
      "amneziawgkern: kernel mode cannot bind to listen address \" 127.0.0.1\"; clear it or use a wildcard");
  EXPECT_EQ(failure([](Instance& i) { i.Server.PrivateKey = ""; }),
            "amneziawgkern: inbound 7 has no private key");
  EXPECT_THAT(failure([](Instance& i) { i.Peers[0].Email = "a\nPostUp = x"; }),
              HasSubstr("control characters"));
  EXPECT_THAT(failure([](Instance& i) { i.Server.ExternalInterface = "a\" x"; }),
              HasSubstr("interface name"));
  EXPECT_THAT(failure([](Instance& i) { i.Server.IPv6Enabled = true, i.Server.IPv6Subnet = "fd00::/64"; }),
              HasSubstr("kernel mode is IPv4-only, got \"fd00::1/64\""));
}

TEST(KernelConfigTest, KnowsItsOwnFile) {
  const std::string file = configOf(oneClient()).value().File;
  const std::string name = "tolvi-awg7";
  EXPECT_TRUE(IsKernelFile(file, name));
  EXPECT_EQ(PublicKeyOfKernelFile(file).value(), keyOf(1));
  EXPECT_FALSE(IsKernelFile(file, "tolvi-awg8"));
  const auto with = [&](const std::string& old, const std::string& text) {
    std::string changed = file;
    return changed.replace(changed.find(old), old.size(), text);
  };
  for (const std::string& foreign :
       {with("Jc = 3", "PostUp = rm"), with("Jc = 3", "jc = 3"), with("Jc = 3", "Jc = "),
        with("Jc = 3", "# Jc"), with("Jc = 3", "Jc = 3\r"), with("[Interface]\n", ""), file + "[Interface]\n",
        with("# korvo", "#korvo"), file + "Jc = 3\n", file + std::string(1, '\0')})
    EXPECT_FALSE(IsKernelFile(foreign, name)) << foreign;
  EXPECT_TRUE(IsKernelFile(file + "\n# a note\n", name));
}

TEST(KernelConfigTest, KnowsItsOwnInterfaces) {
  EXPECT_EQ(InboundOfKernelInterface("tolvi-awg12"), 12);
  for (const char* other :
       {"tolvi-awg", "tolvi-awg0", "tolvi-awg-1", "tolvi-awg01", "tolvi-awg1a", "awg1", "wg1"})
    EXPECT_EQ(InboundOfKernelInterface(other), std::nullopt) << other;
}

}  // namespace
}  // namespace servers::amneziawg
