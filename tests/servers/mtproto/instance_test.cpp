#include "servers/mtproto/instance.h"

#include <gtest/gtest.h>

#include "support/standin_mtg.h"

namespace servers::mtproto {
namespace {

Inbound inboundWith(const std::string& settings) {
  return {.Id = 7, .Listen = "::1", .Port = 443, .Protocol = "mtproto", .Settings = {settings}};
}

TEST(MtprotoInstanceTest, RendersWhatTheSettingsSay) {
  const std::string tag(32, 'a');
  const auto instance = InstanceFromInbound(inboundWith(
      R"({"debug": true, "PREFERIP": "prefer-ipv6", "publicIpv4": " 192.0.2.1 ", "throttleMaxConnections": 9,
      "pendingHandshakesMaxPerIp": 3, "domainFronting": {"ip": "192.0.2.2", "port": 8443, "proxyProtocol": true},
      "routeThroughXray": true, "routeXrayPort": 5000, "clients": [
      {"email": "q\"\u0007", "enable": true, "secret": "s1", "adTag": " )" +
      tag + R"( ", "totalGB": 5},
      {"email": "ann", "enable": true, "secret": "s2", "adTag": "abc", "expiryTime": 1735689600999},
      {"email": "ann", "enable": true, "secret": "repeated"},
      {"email": "absent", "secret": "s3"}, {"email": "off", "enable": false, "secret": "s4"},
      {"email": "", "enable": true, "secret": "s5"}, {"email": "bare", "enable": true}]})"));
  ASSERT_TRUE(instance);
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

[secret-limits."ann"]
expires = "2025-01-01T00:00:00Z"

[secret-limits."q\"\u0007"]
quota = "5B"

[secrets]
"ann" = "s2"
"q\"\u0007" = "s1"
)");
}

TEST(MtprotoInstanceTest, FailsForSettingsThatNothingCouldRun) {
  for (const char* settings :
       {"", "[]", R"({"clients": [5]})", R"({"preferIp": "ipv9"})", R"({"throttleMaxConnections": -1})",
        R"({"domainFronting": {"port": 70000}})", R"({"pendingHandshakesMaxPerIp": 99999999999})"})
    EXPECT_FALSE(InstanceFromInbound(inboundWith(settings))) << settings;
  EXPECT_TRUE(InstanceFromInbound(inboundWith("{}")));
}

}  // namespace
}  // namespace servers::mtproto
