#include "servers/amneziawg/ipv6_aliases.h"

#include <gmock/gmock.h>

#include "base/text/text.h"
#include "net/own_network_fixture.h"
#include "support/warnings.h"

namespace servers::amneziawg {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

std::string textOf(const std::set<Ipv6Alias>& aliases) {
  std::vector<std::string> texts;
  for (const auto& [address, interface] : aliases) texts.push_back(address + "@" + interface);
  return Join(texts, " ");
}

TEST(Ipv6AliasesTest, NeedIPv6AndAnInterface) {
  Instance instance;
  instance.Peers = {{.Email = "anna", .AllowedIPs = {"10.0.0.2/32", "fd00::2/128"}},
                    {.Email = "ben", .AllowedIPs = {"10.0.0.3/32", "::ffff:10.0.0.3/128"}},
                    {.Email = "", .AllowedIPs = {"fd00::4/128"}}};
  instance.Server.ExternalInterface = "eth0";
  EXPECT_THAT(Ipv6AliasesOf(instance), IsEmpty());
  instance.Server.IPv6Enabled = true;
  EXPECT_EQ(textOf(Ipv6AliasesOf(instance)), "fd00::2@eth0");
  instance.Server.IPv6ExternalInterface = "eth1";
  EXPECT_EQ(textOf(Ipv6AliasesOf(instance)), "fd00::2@eth1");
  instance.Server.ExternalInterface = instance.Server.IPv6ExternalInterface = "";
  EXPECT_THAT(Ipv6AliasesOf(instance), IsEmpty());
}

// With the host's own `ip`.
TEST(Ipv6AliasesTest, StandOnTheInterfaceWhileAnInboundWantsThem) {
  test::WithOwnNetwork([] {
    const std::string network = test::InOwnNetwork("").Arguments.at(0);
    int runs = 0;
    const auto run = [&](Command command) {
      ++runs;
      command.Arguments.insert(command.Arguments.begin(), {network, command.Program});
      command.Program = "nsenter";
      return RunCommand(Context().WithTimeout(std::chrono::seconds(30)), command);
    };
    Ipv6Aliases aliases(run);
    const auto standing = [&] {
      aliases.Wait();
      // The system chooses these for nobody else's connections.
      const std::string all =
          run({.Program = "ip", .Arguments = {"-6", "addr", "show", "deprecated"}})->Output;
      std::string found;
      for (const char* address : {"fd00::2", "fd00::3"})
        if (all.contains(address)) found += address;
      return found;
    };
    test::RunInOwnNetwork("ip -6 addr add fd00::3/128 dev lo");
    aliases.Set(1, {{"fd00::2", "lo"}, {"fd00::3", "lo"}});
    EXPECT_EQ(standing(), "fd00::2fd00::3");
    aliases.Set(2, {{"fd00::2", "lo"}, {"fd00::4", "missing"}});
    aliases.Set(1, {});
    EXPECT_EQ(standing(), "fd00::2") << "another inbound still wants it";
    aliases.Set(2, {});
    EXPECT_EQ(standing(), "");
    EXPECT_THAT(test::NewWarnings(), ElementsAre(HasSubstr("alias IPv6 address fd00::4 onto missing: ")));

    std::set<Ipv6Alias> crowd;
    for (int i = 1; i <= 300; ++i) crowd.insert({fmt::format("fd00::2:{:x}", i), "lo"});
    runs = 0;
    aliases.Set(1, crowd);
    EXPECT_EQ(standing(), "fd00::2");
    aliases.Set(1, {});
    EXPECT_EQ(standing(), "");
    EXPECT_EQ(runs, 4) << "half of them are the test's own";
  });
}

}  // namespace
}  // namespace servers::amneziawg
