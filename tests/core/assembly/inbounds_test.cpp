/*
 * Builds the draft's inbounds from database rows and checks what reaches the core and what is left
 * out. Most tests go through settingsOf, which runs AddInbounds on a single inbound and gives back
 * either its settings or the reason for its refusal, so one string comparison covers both
 * outcomes. Client rows take the place of the clients stored in the settings, after filtering by
 * state, credential and transport. The last two tests call the stream cleanup and the XDRIVE check
 * directly, since both work in place on data that is already built.
 */
#include "core/assembly/inbounds.h"

#include <gmock/gmock.h>

#include "core/assembly/inbound_config.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;
using testing::ElementsAre;
using testing::Field;
using testing::StartsWith;

// A plain TCP stream with REALITY, on which both the Vision flow and fallbacks work.
constexpr const char* reality = R"({"network": "tcp", "security": "reality"})";

// The core's settings of one inbound with these clients, or why it is left out.
std::string settingsOf(Inbound inbound, std::vector<store::CoreClient> clients,
                       const char* fallbacks = "[]") {
  // Clients and fallbacks are looked up by inbound id, so the inbound must have the same id 1 as
  // the two entries below.
  inbound.Id = 1;
  store::CoreData data;
  data.Inbounds = {std::move(inbound)};
  data.Clients[1] = std::move(clients);
  // The text must hold a JSON array, because get_array doesn't convert other kinds.
  data.Fallbacks[1] = Json(fallbacks).get_array();
  core::Draft built;
  core::AddInbounds(built, data);
  // The refusal is looked at first, because a refused inbound also leaves the list of inbounds
  // empty. Only when both lists are empty was the inbound passed over without a reason.
  if (!built.Rest.LeftOutInbounds.empty()) return built.Rest.LeftOutInbounds.at(0).Reason;
  return built.Inbounds.empty() ? "not the core's" : Written(built.Inbounds.at(0).Settings.Text);
}

TEST(InboundsTest, ClientsAreKnownByTheirProtocolsCredential) {
  // One row carries every kind of credential, so each protocol has to pick its own: vless and
  // vmess the UUID, trojan and shadowsocks the password, and masque the same password under the
  // name "pass". An http entry gets none of them.
  const std::vector<store::CoreClient> clients = {
      {.Email = "a", .UUID = "id", .Password = "pw", .Auth = "au", .Enable = true}};
  const std::pair<const char*, const char*> cases[] = {
      {"vless", R"([{"email": "a", "id": "id"}])"},
      {"vmess", R"([{"email": "a", "id": "id"}])"},
      {"trojan", R"([{"email": "a", "password": "pw"}])"},
      {"shadowsocks", R"([{"email": "a", "password": "pw"}])"},
      {"masque", R"([{"email": "a", "pass": "pw"}])"},
      {"http", R"([{"email": "a"}])"},
  };
  for (const auto& [protocol, entries] : cases)
    EXPECT_EQ(settingsOf({.Protocol = protocol}, clients),
              Written(R"({"clients": )" + std::string(entries) + "}"))
        << protocol;
  // Kept apart from the table because hysteria settings also get a version, which the shared
  // expected text has no place for.
  EXPECT_EQ(settingsOf({.Protocol = "hysteria"}, clients),
            Written(R"({"version": 2, "clients": [{"email": "a", "auth": "au"}]})"));
}

TEST(InboundsTest, OnlyClientsThatMayConnectAreListed) {
  // Each row fails for one reason: its allowance is used up, it isn't enabled, or it has no
  // password for trojan to check.
  const std::vector<store::CoreClient> clients = {
      {.Email = "used up", .Password = "p", .Enable = true, .UsedUp = true},
      {.Email = "off", .Password = "p"},
      {.Email = "no password", .Enable = true}};
  // The stored client isn't a row and must not survive. The list stays but is empty, and the
  // unrelated "x" is kept.
  EXPECT_EQ(settingsOf({.Protocol = "trojan", .Settings = {R"({"clients": [{"email": "stored"}], "x": 1})"}},
                       clients),
            Written(R"({"clients": [], "x": 1})"));
  // The settings have no list here and neither row may connect, so no "clients" key is added.
  EXPECT_EQ(settingsOf({.Protocol = "trojan", .Settings = {R"({"x": 1})"}}, {clients[0], clients[1]}),
            Written(R"({"x": 1})"));
}

// A 2022 method needs a base64 key of fixed length, and the core would refuse the whole inbound
// over one password that isn't such a key. Leaving out client "a" alone keeps "b" connected.
TEST(InboundsTest, OneWrongKeyDoesNotStopTheCore) {
  const std::vector<store::CoreClient> clients = {
      {.Email = "a", .Password = "a Trojan's password", .Enable = true},
      {.Email = "b", .Password = "MDLvPcS7Lhv6ZTFgE7GzHw==", .Enable = true}};
  const char* method = R"({"method": "2022-blake3-aes-128-gcm"})";
  EXPECT_EQ(settingsOf({.Protocol = "shadowsocks", .Settings = {method}}, clients),
            Written(R"({"method": "2022-blake3-aes-128-gcm",
                        "clients": [{"email": "b", "password": "MDLvPcS7Lhv6ZTFgE7GzHw=="}]})"));
}

TEST(InboundsTest, VisionNeedsAStreamThatCarriesIt) {
  // The flow is stored in its client-side form ending in "-udp443", while the inbound must name
  // plain "xtls-rprx-vision". Reverse is stored as JSON text and has to arrive as an object, not
  // as a quoted string.
  const std::vector<store::CoreClient> clients = {{.Email = "a",
                                                   .UUID = "id",
                                                   .Flow = "xtls-rprx-vision-udp443",
                                                   .Reverse = R"({"tag": "r"})",
                                                   .Enable = true}};
  const char* with =
      R"({"clients": [{"email": "a", "id": "id", "flow": "xtls-rprx-vision", "reverse": {"tag": "r"}}]})";
  const char* without = R"({"clients": [{"email": "a", "id": "id", "reverse": {"tag": "r"}}]})";
  EXPECT_EQ(settingsOf({.Protocol = "vless", .StreamSettings = {reality}}, clients), Written(with));
  // Over WebSocket the flow is dropped, but the client itself and its reverse stay.
  EXPECT_EQ(settingsOf({.Protocol = "vless", .StreamSettings = {R"({"network": "ws"})"}}, clients),
            Written(without));
  // DisableFlow wins even on a stream that could carry the flow.
  EXPECT_EQ(settingsOf({.Protocol = "vless", .StreamSettings = {reality}, .DisableFlow = true}, clients),
            Written(without));
}

TEST(InboundsTest, LeavesOutClientsThatTheCoreCannotReadOrTellApart) {
  // The first id has the shape of a UUID but ends in "z", which is no hex digit. "shared" doesn't
  // look like a UUID and is accepted all the same. The disabled row doesn't claim the id, so
  // "first" gets it and "second", with the same id, is left out.
  const std::vector<store::CoreClient> clients = {
      {.Email = "typo", .UUID = "d342d11e-d424-4583-b36e-524ab1f0afaz", .Enable = true},
      {.Email = "off", .UUID = "shared", .Enable = false},
      {.Email = "first", .UUID = "shared", .Enable = true},
      {.Email = "second", .UUID = "shared", .Enable = true}};
  EXPECT_EQ(settingsOf({.Protocol = "vmess"}, clients),
            Written(R"({"clients": [{"email": "first", "id": "shared"}]})"));
  // A WireGuard key is 32 bytes, which takes 44 characters of base64, so one of four characters
  // can't be a key. The peer goes, but the inbound stays with an empty list.
  EXPECT_EQ(settingsOf({.Protocol = "wireguard"}, {{.Email = "short", .PublicKey = "YWJj", .Enable = true}}),
            Written(R"({"peers": []})"));
}

TEST(InboundsTest, TunnelPeersHaveTheKeysOfTheirInbound) {
  // The stored email " A " must match the row "a", so surrounding spaces and letter case don't
  // count.
  const Inbound inbound{.Protocol = "wireguard", .Settings = {R"({"secretKey": "s", "clients": [
      {"email": " A ", "publicKey": "aGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGg=",
       "allowedIPs": ["10.1.0.2/32"], "keepAlive": 25}]})"}};
  const std::string row = "cnJycnJycnJycnJycnJycnJycnJycnJycnJycnJycnI=";
  // For "a" the stored entry wins: its key, address and keepAlive 25 are used, and the row's
  // preshared key doesn't appear. "b" has no stored entry and falls back on its row, whose
  // comma-separated addresses become a list of two.
  const std::vector<store::CoreClient> clients = {
      {.Email = "a", .PublicKey = row, .AllowedIPs = "10.0.0.2/32", .PreSharedKey = "psk", .Enable = true},
      {.Email = "b",
       .PublicKey = row,
       .AllowedIPs = "10.0.0.3/32,fd00::3/128",
       .KeepAlive = 5,
       .Enable = true}};
  EXPECT_EQ(settingsOf(inbound, clients), Written(R"({"secretKey": "s", "peers": [
      {"email": "a", "level": 0, "publicKey": "aGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGg=",
       "allowedIPs": ["10.1.0.2/32"], "keepAlive": 25},
      {"email": "b", "level": 0, "publicKey": "cnJycnJycnJycnJycnJycnJycnJycnJycnJycnJycnI=",
       "allowedIPs": ["10.0.0.3/32", "fd00::3/128"], "keepAlive": 5}]})"));
  // Even with no clients a tunnel gets a "peers" list.
  EXPECT_EQ(settingsOf({.Protocol = "wireguard"}, {}), Written(R"({"peers": []})"));
}

TEST(InboundsTest, FallbacksReplaceTheStoredOnesWhereTheyWork) {
  const char* stored = R"({"fallbacks": ["stored"]})";
  const auto build = [&](const char* protocol, const char* stream, const char* fallbacks) {
    return settingsOf({.Protocol = protocol, .Settings = {stored}, .StreamSettings = {stream}}, {},
                      fallbacks);
  };
  EXPECT_EQ(build("trojan", reality, R"([{"dest": "80"}])"), Written(R"({"fallbacks": [{"dest": "80"}]})"));
  // An empty list of rows means that nothing was set up, and the stored fallbacks are kept.
  EXPECT_EQ(build("trojan", reality, "[]"), Written(stored));
  // Fallbacks need a raw TCP stream, so over WebSocket the rows are ignored and the stored text
  // stays as it was.
  EXPECT_EQ(build("trojan", R"({"network": "ws"})", R"([{"dest": "80"}])"), Written(stored));
}

TEST(InboundsTest, BrokenDocumentsAndForeignServersStayOut) {
  EXPECT_THAT(settingsOf({.Protocol = "vless", .Settings = {"{"}}, {}),
              StartsWith("its settings can't be read: "));
  // "[]" parses, but stream settings have to be an object, so it is refused like a syntax error.
  EXPECT_THAT(settingsOf({.Protocol = "vless", .StreamSettings = {"[]"}}, {}),
              StartsWith("its stream settings can't be read: "));
  // tuic is neither built nor reported as left out, because the core isn't what serves it.
  EXPECT_EQ(settingsOf({.Protocol = "tuic"}, {}), "not the core's");
  // Text of nothing but white space counts as absent, not as broken JSON.
  EXPECT_EQ(settingsOf({.Protocol = "vless", .Settings = {" "}, .StreamSettings = {"\n"}}, {}), "{}");
}

TEST(InboundsTest, StreamsLoseWhatTheCoreRefuses) {
  // The "settings" part goes from tlsSettings where that exists, and from realitySettings only
  // when it stands alone. With REALITY the whole finalmask is removed, with TLS just the "xmc"
  // mask. An empty "packet" is dropped, xdns domains change from texts to objects, and sessionKey
  // is renamed to sessionIDKey.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"tlsSettings": {"settings": {}, "alpn": []}, "realitySettings": {"settings": 1}, "externalProxy": []})",
       R"({"tlsSettings": {"alpn": []}, "realitySettings": {"settings": 1}})"},
      {R"({"realitySettings": {"settings": 1}})", R"({"realitySettings": {}})"},
      {R"({"security": "reality", "finalmask": {"tcp": [{"type": "a"}], "udp": []}})",
       R"({"security": "reality"})"},
      {R"({"security": "tls", "finalmask": {"tcp": [{"type": "a"}, {"type": "xmc"}]}})",
       R"({"security": "tls", "finalmask": {"tcp": [{"type": "a"}]}})"},
      {R"({"finalmask": {"udp": [{"type": "xdns", "settings": {"domains": ["a.b"]}}, {"packet": [], "rand": 1}],
           "quicParams": {"udpHop": {"ports": "1"}}}, "xhttpSettings": {"sessionKey": "k"}})",
       R"({"finalmask": {"udp": [{"type": "xdns", "settings": {"domains": [
               {"names": ["a.b"], "types": [16], "edns0": 1232}]}}, {"rand": 1}],
           "quicParams": {"udpHop": {"ports": "1"}}}, "xhttpSettings": {"sessionIDKey": "k"}})"},
  };
  for (const auto& [before, after] : cases) {
    // A copy is parsed for each case because the cleanup changes the object in place.
    json::object stream = Json(before).get_object();
    core::CleanInboundStream(stream, "in");
    EXPECT_EQ(Written(stream), Written(after)) << before;
  }
}

TEST(InboundsTest, XDriveCarriesOnlyEncryptedVless) {
  const RawJson stream{R"({"network": "xdrive"})"};
  core::Draft draft;
  // An entry from an earlier step must stay in front, so the check adds to the list and doesn't
  // replace it.
  draft.Rest.LeftOutInbounds = {{"earlier", "for another reason"}};
  // Only the first inbound meets both conditions, vless and a decryption value. "plain" lacks the
  // value, "trojan" has the wrong protocol, and the last doesn't use XDRIVE, so the check doesn't
  // concern it.
  draft.Inbounds = {
      {.Protocol = "vless", .Settings = {R"({"decryption": "x"})"}, .StreamSettings = stream, .Tag = "kept"},
      {.Protocol = "vless", .Settings = {"{}"}, .StreamSettings = stream, .Tag = "plain", .InboundID = 7},
      {.Protocol = "trojan", .StreamSettings = stream, .Tag = "trojan"},
      {.Protocol = "trojan", .Tag = "no stream"}};
  core::DropInboundsRefusedByXDrive(draft);
  EXPECT_THAT(draft.Inbounds, ElementsAre(Field(&core::InboundConfig::Tag, "kept"),
                                          Field(&core::InboundConfig::Tag, "no stream")));
  // The inbound's id 7 travels with the refusal, so the message can be traced to its row.
  EXPECT_THAT(draft.Rest.LeftOutInbounds,
              ElementsAre(Field(&core::RefusedPart::Tag, "earlier"),
                          core::RefusedPart{
                              "plain", "XDRIVE needs VLESS encryption: set the inbound's Decryption.", 7},
                          core::RefusedPart{"trojan", "XDRIVE carries only VLESS, not trojan."}));
}

}  // namespace
