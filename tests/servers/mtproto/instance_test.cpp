#include "servers/mtproto/instance.h"

#include <gmock/gmock.h>

#include "support/standin_mtg.h"

namespace servers::mtproto {
namespace {

Inbound inboundWith(const std::string& settings) {
  return {.Id = 7, .Listen = "::1", .Port = 443, .Protocol = "mtproto", .Settings = {settings}};
}

TEST(MtprotoInstanceTest, RendersWhatTheSettingsSay) {
  const std::string tag(32, 'a'), secret = test::MtgSecret('1');
  std::vector<std::string> warnings;
  const auto instance = InstanceFromInbound(
      inboundWith(
          R"({"debug": true, "PREFERIP": "prefer-ipv6", "publicIpv4": " 192.0.2.1 ", "throttleMaxConnections": 9,
      "pendingHandshakesMaxPerIp": 3, "domainFronting": {"ip": "192.0.2.2", "port": 8443, "proxyProtocol": true},
      "routeThroughXray": true, "routeXrayPort": 5000, "clients": [
      {"email": "q\"\u0007", "enable": true, "secret": ")" +
          secret + R"(", "adTag": " )" + tag + R"( ", "totalGB": 5},
      {"email": "ann", "enable": true, "secret": ")" +
          secret +
          R"(", "adTag": "abc", "expiryTime": 1735689600999},
      {"email": "ann", "enable": true, "secret": ")" +
          test::MtgSecret('2') +
          R"("},
      {"email": "absent", "secret": "s3"}, {"email": "off", "enable": false, "secret": "s4"},
      {"email": "", "enable": true, "secret": "s5"}, {"email": "bare", "enable": true}]})"),
      warnings);
  ASSERT_TRUE(instance);
  EXPECT_THAT(warnings, testing::IsEmpty());
  EXPECT_EQ(RenderConfig(*instance, {6000, "token"}), R"(bind-to = "[::1]:443"
debug = true
prefer-ip = "prefer-ipv6"
api-bind-to = "127.0.0.1:6000"
api-token = "token"
public-ipv4 = "192.0.2.1"

[domain-fronting]
host = "192.0.2.2"
port = 8443
proxy-protocol = true

[network]
proxies = ["socks5://127.0.0.1:5000"]

[throttle]
max-connections = 9

[defense.pending-handshakes]
max-per-ip = 3

[secret-ad-tags]
"q\"\u0007" = ")" + tag + R"("

[secret-limits."q\"\u0007"]
quota = "5B"

[secrets]
"ann" = ")" + secret + R"("
"q\"\u0007" = ")" + secret +
                                                          R"("
)");
}

// The proxy refuses its whole file for any of these.
TEST(MtprotoInstanceTest, AMistypedClientHarmsNoOther) {
  const std::string key(32, '1');
  json::array clients;
  for (const std::string& secret :
       {test::MtgSecret('1'), std::string("abc"), key, "ee" + key, "dd" + key + "61"})
    clients.push_back({{"email", secret}, {"enable", true}, {"secret", secret}});
  std::vector<std::string> warnings;
  const auto instance =
      InstanceFromInbound(inboundWith(CompactJson(json::object{{"clients", clients}})), warnings);
  ASSERT_TRUE(instance);
  ASSERT_EQ(instance->Secrets.size(), 1);
  EXPECT_EQ(instance->Secrets[0].Text, test::MtgSecret('1'));
  EXPECT_EQ(warnings.size(), 4);
}

TEST(MtprotoInstanceTest, FailsForSettingsThatNothingCouldRun) {
  std::vector<std::string> warnings;
  for (const char* settings :
       {"", "[]", R"({"clients": [5]})", R"({"preferIp": "ipv9"})", R"({"throttleMaxConnections": -1})",
        R"({"domainFronting": {"port": 70000}})", R"({"pendingHandshakesMaxPerIp": 99999999999})",
        R"({"publicIpv4": "1.2.3"})", R"({"publicIpv6": "1.2.3.4"})"})
    EXPECT_FALSE(InstanceFromInbound(inboundWith(settings), warnings)) << settings;
  EXPECT_TRUE(InstanceFromInbound(inboundWith("{}"), warnings));
}

}  // namespace
}  // namespace servers::mtproto
