#include "servers/mtproto/proxy/config.h"

#include <gmock/gmock.h>

#include "servers/mtproto/instance.h"
#include "support/standin_mtg.h"

namespace servers::mtproto {
namespace {

using testing::HasSubstr;

constexpr const char* least =
    "bind-to = \"[::1]:443\"\napi-bind-to = \"127.0.0.1:6000\"\napi-token = \"t\"\n";

TEST(MtprotoConfigTest, ReadsAllThatThePanelWrites) {
  Instance instance{.Listen = "::1", .Port = 443};
  instance.Server = {.Debug = true,
                     .ProxyProtocolListener = true,
                     .PreferIP = "only-ipv6",
                     .DomainFronting = {.IP = "192.0.2.2", .Port = 8443, .ProxyProtocol = true},
                     .ThrottleMaxConnections = 9,
                     .PendingHandshakesMaxPerIP = 3,
                     .PublicIPv4 = "192.0.2.1",
                     .RouteThroughXray = true,
                     .RouteXrayPort = 5000};
  instance.Secrets = {{.Email = "ann.a]\"\\\x07\xc3\xa4=#", .Text = test::MtgSecret('1'), .Quota = 5},
                      {.Email = "ben", .Text = test::MtgSecret('2'), .AdTag = std::string(32, 'a')},
                      {.Email = "carl", .Text = test::MtgSecret('3')}};
  // The panel itself tells no time.
  const auto config = ReadConfig(RenderConfig(instance, {6000, "token"}) +
                                 "[secret-limits.\"carl\"]\nexpires = \"2025-01-01T00:00:00Z\"\n");
  ASSERT_TRUE(config) << config.error().Text;
  EXPECT_EQ(config->BindTo.Text(), "[::1]:443");
  EXPECT_EQ(config->ApiBindTo.Text(), "127.0.0.1:6000");
  EXPECT_EQ(config->ApiToken, "token");
  EXPECT_TRUE(config->Debug && config->ProxyProtocolListener && config->DomainFronting.ProxyProtocol);
  EXPECT_EQ(config->Addresses, AddressChoice::OnlyIPv6);
  EXPECT_EQ(config->DomainFronting.Host, "192.0.2.2");
  EXPECT_EQ(config->DomainFronting.Port, 8443);
  EXPECT_EQ(config->Upstream->Text(), "127.0.0.1:5000");
  EXPECT_EQ(config->MaxConnections, 9);
  EXPECT_EQ(config->MaxPendingPerIP, 3);
  const auto terms = [](char key, bool hasAdTag, std::int64_t quota, UnixMs expires) {
    return ClientTerms{std::string(16, key), "a.example", hasAdTag, quota, expires};
  };
  const ClientList expected{{"ann.a]\"\\\x07\xc3\xa4=#", terms('\x11', false, 5, 0)},
                            {"ben", terms('\x22', true, 0, 0)},
                            {"carl", terms('\x33', false, 0, 1'735'689'600'000)}};
  EXPECT_EQ(config->Clients, expected);
}

TEST(MtprotoConfigTest, NamesTheLineThatItDoesNotUnderstand) {
  for (const char* line : {"bind = \"x\"",
                           "debug = 1",
                           "debug",
                           "debug = true # why",
                           "= 5",
                           "a b = 5",
                           "[secrets",
                           "\"a = 5",
                           "prefer-ip = \"ipv4\"",
                           "bind-to = \"0.0.0.0:1\"",
                           "api-bind-to = \"127.0.0.1\"",
                           "[x]\na = 5",
                           "[throttle]\nmax-connections = 0",
                           "[throttle]\nmax-connections = 1.5",
                           "[domain-fronting]\nport = 65536",
                           "[network]\nproxies = []",
                           "[network]\nproxies = [\"http://[::1]:1\"]",
                           "[secrets]\nann = \"ee11\"",
                           "[secrets]\nann = \"dd11111111111111111111111111111111\"",
                           "[secret-limits.ann]\nquota = \"5\"",
                           "[secret-limits.ann]\nquota = \"0B\"",
                           "[secret-limits.ann]\nexpires = \"2027-01-01\"",
                           "[secret-limits.ann]\nspeed = \"5\"",
                           "[secret-ad-tags]\nann = \"\""}) {
    const auto config = ReadConfig(least + std::string(line) + "\n");
    ASSERT_FALSE(config) << line;
    const int number = std::string_view(line).contains('\n') ? 5 : 4;
    EXPECT_THAT(config.error().Text, HasSubstr(fmt::format("line {}: ", number))) << line;
  }
  EXPECT_TRUE(ReadConfig(least + std::string("# a comment\n\n[secrets]\n")));
  EXPECT_THAT(ReadConfig("debug = true").error().Text, HasSubstr("bind-to"));
  const std::string limits = "[secret-limits.\"ann\"]\nquota = \"5B\"\n";
  EXPECT_THAT(ReadConfig(least + limits).error().Text, HasSubstr("\"ann\" has no secret"));
}

}  // namespace
}  // namespace servers::mtproto
