#include "core/assembly/relays.h"

#include <gtest/gtest.h>

#include "core/assembly/public_twins.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;

constexpr const char* tunnelSettings = R"({
    "server": {"ipv6Enabled": true, "externalInterface": "eth0"},
    "clients": [
        {"email": "b", "enable": true, "publicKey": "k", "allowedIPs": ["10.0.0.2/32", "fd00:0::2/64"]},
        {"email": "a", "enable": false, "publicKey": "k", "allowedIPs": ["fd00::3/128"]},
        {"email": "c", "enable": true, "publicKey": "k", "allowedIPs": ["10.0.0.4/32"]},
        {"email": "", "enable": true, "publicKey": "k", "allowedIPs": ["fd00::5"]}]})";

Inbound tunnel(std::int64_t id, const std::string& settings = tunnelSettings) {
  return {.Id = id, .Protocol = "amneziawg", .Settings = {settings}, .Tag = fmt::format("awg-{}", id)};
}

TEST(RelaysTest, EveryAmneziaWGClientIsAnAccountOfTheRelay) {
  std::string kernel = tunnelSettings;
  kernel.replace(kernel.find("\"ipv6Enabled\""), 0, "\"kernelMode\": true, ");
  core::Draft draft;
  draft.Inbounds = {{.Tag = "awg-3"}};
  const Inbound inbounds[] = {
      tunnel(436),
      tunnel(2, kernel),
      tunnel(3),
      tunnel(4, R"({"server": {}, "clients": []})"),
      tunnel(5, R"({"clients": [{"email": "x"}]})"),
      tunnel(7, fmt::format(R"({{"server": {{}}, "clients": [{{"email": "{}"}}]}})", std::string(256, 'x'))),
      {.Id = 6, .Protocol = "vless"}};
  ASSERT_TRUE(core::InjectRelays(draft, core::ReadRelayedInbounds(inbounds), "secret", 9));
  ASSERT_EQ(draft.Inbounds.size(), 2U);
  const core::InboundConfig& relay = draft.Inbounds[1];
  EXPECT_EQ(relay.Listen.Text, R"("127.0.0.1")");
  EXPECT_EQ(Written(relay.StreamSettings.Text), Written(R"({"sockopt": {"tcpcongestion": "reno"}})"));
  EXPECT_EQ(std::tie(relay.Port, relay.Protocol, relay.Tag, relay.IsRelay),
            std::tuple(65101, "socks", "awg-436", true));
  EXPECT_EQ(Written(relay.Settings.Text),
            Written(R"({"auth": "password", "udp": true, "userLevel": 9, "accounts": [
      {"user": "a", "pass": "secret"}, {"user": "b", "pass": "secret"}, {"user": "c", "pass": "secret"}]})"));
}

TEST(RelaysTest, PeersLeaveFromTheirOwnIPv6) {
  core::Draft draft;
  draft.Routing = Json(R"({"rules": ["old"]})");
  draft.Outbounds = Json(R"([{"tag": "amneziawg-v6-2-b"}])");
  const auto inbounds = core::ReadRelayedInbounds(std::array{tunnel(1), tunnel(2), tunnel(3)});
  draft.Inbounds = {{.Protocol = "socks", .Tag = "awg-1"}, {.Protocol = "socks", .Tag = "awg-2"}};
  core::InjectOwnIPv6Egress(draft, inbounds);
  const json::object egress{{"tag", "amneziawg-v6-1-b"},
                            {"protocol", "freedom"},
                            {"sendThrough", "fd00::2"},
                            {"settings", core::OnlyPublicAddresses()}};
  EXPECT_EQ(Written(draft.Outbounds),
            Written(json::array{json::object{{"tag", "amneziawg-v6-2-b"}}, egress}));
  EXPECT_EQ(Written(draft.Routing),
            Written(R"({"rules": [{"type": "field", "inboundTag": ["awg-1"], "user": ["b"],
      "ip": ["::/0"], "outboundTag": "amneziawg-v6-1-b"}, "old"]})"));
}

TEST(RelaysTest, TheRelaysLevelCountsNothing) {
  json::value policy =
      Json(R"({"levels": {"0": {"statsUserOnline": true, "handshake": 4}, "4294967295": {}}})");
  EXPECT_EQ(core::AddRelayLevel(policy).value(), 4294967294);
  EXPECT_EQ(Written(policy), Written(R"({"levels": {"0": {"statsUserOnline": true, "handshake": 4},
      "4294967295": {}, "4294967294": {"handshake": 4, "statsUserOnline": false, "statsUserUplink": false,
      "statsUserDownlink": false}}})"));
  policy = Json(R"({"levels": {"first": {}}})");
  EXPECT_EQ(core::AddRelayLevel(policy).error().Text, "levels: \"first\" is no level number");
}

TEST(RelaysTest, EveryTuicClientIsAnAccountOfTheRelayUnlessItsTagIsTaken) {
  core::Draft draft;
  draft.API = Json(R"({"tag": "grpc"})");
  draft.Inbounds = {{.Tag = "taken"}};
  const std::vector<core::RelayedInbound> inbounds = {{1, "tuic", "api", {"x"}},
                                                      {2, "tuic", "grpc", {"x"}},
                                                      {3, "tuic", "taken", {"x"}},
                                                      {1001, "tuic", "t1", {"b", "a", "", "b"}},
                                                      {5, "tuic", "t2", {}}};
  ASSERT_TRUE(core::InjectRelays(draft, inbounds, "secret", 9));
  ASSERT_EQ(draft.Inbounds.size(), 3U);
  EXPECT_EQ(draft.Rest.LeftOutInbounds.size(), 3U) << "the pages tell of it";
  const core::InboundConfig& relay = draft.Inbounds[1];
  EXPECT_EQ(std::tie(relay.Port, relay.Tag, relay.IsRelay, relay.InboundID),
            std::tuple(64001, "t1", true, 1001));
  EXPECT_EQ(Written(relay.Settings.Text), Written(R"({"auth": "password", "udp": true, "userLevel": 9,
      "accounts": [{"user": "a", "pass": "secret"}, {"user": "b", "pass": "secret"}]})"));
  EXPECT_NE(Json(draft.Inbounds[2].Settings.Text).at("accounts"), json::array()) << "an open HTTP proxy";
}

TEST(RelaysTest, AnAmneziaWGInboundMayHaveTheNameOfTheApi) {
  core::Draft draft;
  draft.API = Json(R"({"tag": "awg-1"})");
  ASSERT_TRUE(core::InjectRelays(draft, core::ReadRelayedInbounds(std::array{tunnel(1)}), "secret", 9));
  EXPECT_TRUE(draft.HasInbound("awg-1"));
}

}  // namespace
