#include "core/assembly/relays.h"

#include <gtest/gtest.h>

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

TEST(RelaysTest, ARelayHasTheClientsWhomItsServerLetsIn) {
  std::string kernel = tunnelSettings;
  kernel.replace(kernel.find("\"ipv6Enabled\""), 0, "\"kernelMode\": true, ");
  core::Draft draft;
  draft.Policy = Json(R"({"levels": {"0": {"statsUserOnline": true, "handshake": 4}}})");
  const store::CoreData data{.Inbounds = {tunnel(436),
                                          tunnel(2, kernel),
                                          {.Id = 3, .Protocol = "tuic", .Tag = "t"},
                                          {.Id = 4, .Protocol = "vless"},
                                          {.Id = 5, .Protocol = "mtproto"}},
                             .Clients = {{436,
                                          {{.Email = "ann", .Enable = true},
                                           {.Email = "off"},
                                           {.Email = "done", .Enable = true, .UsedUp = true}}}},
                             .TrafficRows = {{"ann", 7}}};
  ASSERT_TRUE(core::InjectRelays(draft, data, "secret"));
  ASSERT_EQ(draft.Inbounds.size(), 2U);
  const core::InboundConfig& relay = draft.Inbounds[0];
  EXPECT_EQ(relay.Listen.Text, R"("127.0.0.1")");
  EXPECT_EQ(Written(relay.StreamSettings.Text), Written(R"({"sockopt": {"tcpcongestion": "reno"}})"));
  EXPECT_EQ(std::tie(relay.Port, relay.Protocol, relay.Tag, relay.IsRelay, relay.InboundID),
            std::tuple(65101, "vless", "awg-436", true, 436));
  const json::array clients{core::RelayedClient("secret", 7, "ann")};
  EXPECT_EQ(Written(relay.Settings.Text),
            Written(json::object{{"clients", clients}, {"decryption", "none"}}));
  EXPECT_EQ(draft.Inbounds[1].Port, 64003);

  // Their servers count their traffic.
  EXPECT_EQ(clients[0].at("level"), 4294967295);
  EXPECT_EQ(Written(draft.Policy), Written(R"({"levels": {"0": {"statsUserOnline": true, "handshake": 4},
      "4294967295": {"handshake": 4, "statsUserOnline": false, "statsUserUplink": false,
      "statsUserDownlink": false}}})"));
}

TEST(RelaysTest, AMalformedPolicyMattersOnlyToRelays) {
  core::Draft draft;
  draft.Policy = Json(R"({"levels": 5})");
  EXPECT_TRUE(core::InjectRelays(draft, {}, "secret"));
  EXPECT_EQ(core::InjectRelays(draft, {.Inbounds = {tunnel(1)}}, "secret").error().Text,
            "relays: policy: levels is not an object");
}

TEST(RelaysTest, PeersLeaveFromTheirOwnIPv6) {
  core::Draft draft;
  draft.Routing = Json(R"({"rules": ["old"]})");
  draft.Outbounds = Json(R"([{"tag": "direct"}])");
  draft.Inbounds = {{.Tag = "awg-1", .IsRelay = true}, {.Tag = "awg-2", .IsRelay = true}, {.Tag = "awg-3"}};
  core::InjectOwnIPv6Egress(draft, std::array{tunnel(1), tunnel(3)});
  EXPECT_EQ(Written(draft.Outbounds), Written(R"([{"tag": "direct"},
      {"tag": "~:amneziawg-v6-1-b", "protocol": "freedom", "sendThrough": "fd00::2"}])"));
  EXPECT_EQ(Written(draft.Routing),
            Written(R"({"rules": [{"type": "field", "inboundTag": ["awg-1"], "user": ["b"],
      "ip": ["::/0"], "outboundTag": "~:amneziawg-v6-1-b"}, "old"]})"));
}

TEST(RelaysTest, AnInboundWhoseTagIsTakenIsLeftOut) {
  core::Draft draft;
  draft.API = Json(R"({"tag": "awg-1"})");
  draft.Inbounds = {{.Tag = "taken"}};
  const auto tuic = [](std::int64_t id, const char* tag) {
    return Inbound{.Id = id, .Protocol = "tuic", .Tag = tag};
  };
  const store::CoreData data{.Inbounds = {tuic(1, "api"), tuic(2, "awg-1"), tuic(3, "taken"), tunnel(1)}};
  ASSERT_TRUE(core::InjectRelays(draft, data, "secret"));
  EXPECT_EQ(draft.Rest.LeftOutInbounds.size(), 3U) << "the pages tell of it";
  EXPECT_TRUE(draft.HasInbound("awg-1")) << "only TUIC can't have the name of the API";
}

}  // namespace
