/*
 * Compares the forms in which an inbound leaves the database. The form for a node keeps the stored
 * client list, the one for the local core drops clients who may not connect, and both take in
 * fallbacks where the stream allows them. The second test builds one client's account alone and
 * through a whole inbound, and expects the same result.
 */
#include "runtime/forms.h"

#include <gmock/gmock.h>

#include "core/assembly/inbound_config.h"
#include "core/config/users.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "model/traffic/client.h"
#include "support/json.h"
#include "support/store_fixture.h"

namespace {

class InboundFormsTest : public test::StoreTest {};

TEST_P(InboundFormsTest, LeaveOutWhoMayNotConnectAndBringFallbacks) {
  // Of the four entries only Ann remains locally: Bob is disabled in the settings, Cid by his
  // traffic row, and 7 is no client object.
  const std::string settings =
      R"({"clients":[{"email":"ann"},{"email":"bob","enable":false},{"email":"cid"},7],"decryption":"none"})";
  Inbound inbound{.Protocol = "vless",
                  .Settings = {settings},
                  .StreamSettings = {R"({"network":"tcp","security":"tls"})"},
                  .Tag = "web"};
  // The traffic row and the fallback refer to this id, so the inbound has to be inserted before
  // them.
  inbound.Id = db::Insert(Database(), inbound).value();
  ASSERT_TRUE(
      db::Insert(Database(), ClientTraffic{.InboundId = inbound.Id, .Enable = false, .Email = "cid"}));
  // The form for a node is compared as text, because it must be the stored string unchanged. The
  // local one is rewritten, so only its parsed value counts.
  EXPECT_EQ(runtime::BuildInboundForNodePush(Database(), inbound)->Settings.Text, settings);
  EXPECT_EQ(ParseJson(runtime::BuildInboundForLocalRuntime(Database(), inbound)->Settings.Text).value(),
            ParseJson(R"({"clients":[{"email":"ann"}],"decryption":"none"})").value());

  ASSERT_TRUE(db::Insert(Database(), InboundFallback{.ParentId = inbound.Id, .Dest = "80"}));
  const auto fallbacks = ParseJson(R"([{"dest":"80"}])").value();
  for (const auto& form : {runtime::BuildInboundForNodePush(Database(), inbound),
                           runtime::BuildInboundForLocalRuntime(Database(), inbound)})
    EXPECT_EQ(ParseJsonObject(form->Settings.Text)->at("fallbacks"), fallbacks);
  // The fallback row still exists, but over WebSocket it must not appear: the text is again the
  // stored one.
  inbound.StreamSettings.Text = R"({"network":"ws","security":"tls"})";
  EXPECT_EQ(runtime::BuildInboundForNodePush(Database(), inbound)->Settings.Text, settings);
}

// What an inbound says of a client is what a call for him alone says.
TEST_P(InboundFormsTest, AClientHasOneAccountWhicheverWayHeComes) {
  const std::string key = "aGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGhoaGg=";
  // One client serves the whole table, so he carries the credentials of several protocols at once.
  const Client ann{.ID = "d342d11e-d424-4583-b36e-524ab1f0afa4",
                   .Security = "auto",
                   .Password = "MDLvPcS7Lhv6ZTFgE7GzHw==",
                   .Flow = "xtls-rprx-vision-udp443",
                   .ReverseTag = "portal",
                   .Auth = "auth",
                   .PrivateKey = key,
                   .PublicKey = key,
                   .AllowedIPs = {"10.0.0.2/32"},
                   .PreSharedKey = key,
                   .KeepAlive = KeepAliveValue{"25"},
                   .Email = "ann",
                   .TotalGB = 5,
                   .Enable = true};
  const char* tls = R"({"network": "tcp", "security": "tls"})";
  const char* ws = R"({"network": "ws", "security": "tls"})";
  // The three vless rows share their settings and differ in transport and DisableFlow, which bear
  // on the client's flow.
  const struct {
    const char* Protocol;
    const char* Settings;
    const char* Stream;
    bool DisableFlow = false;
  } cases[] = {
      {"vless", R"({"decryption": "none"})", tls},
      {"vless", R"({"decryption": "none"})", tls, true},
      {"vless", R"({"decryption": "none"})", ws},
      {"vmess", "{}", ws},
      {"trojan", "{}", tls},
      {"shadowsocks", R"({"method": "none"})", ""},
      {"shadowsocks", R"({"method": "aes-256-gcm"})", ""},
      {"shadowsocks", R"({"method": "2022-blake3-aes-128-gcm"})", ""},
      {"hysteria", "{}", tls},
      {"wireguard", "{}", ""},
  };
  for (const auto& [protocol, text, stream, disableFlow] : cases) {
    Inbound inbound{.Protocol = protocol, .StreamSettings = {stream}, .DisableFlow = disableFlow};
    auto settings = SettingsDocument::Parse(text).value();
    // Built before the client is appended below, so the account can't have been taken from the
    // settings' own list.
    const auto alone = runtime::Accounts(inbound, settings).Of(ann);
    ASSERT_TRUE(alone) << protocol;

    settings.AppendClient(ParseJsonObject(ToJson(ann).Text).value());
    inbound.Settings.Text = settings.Text();
    const auto form = runtime::BuildInboundForLocalRuntime(Database(), inbound).value();
    const core::InboundConfig whole = core::GenXrayInboundConfig(form);
    const json::value built = test::Json(whole.Settings.Text);
    // The key of the user list depends on the protocol, so UsersKey supplies it.
    json::object listed = built.at(core::UsersKey(whole)).at(0).get_object();
    // A single account may name its cipher, where a whole inbound states the method once for its
    // users. Copying the method over evens this out; a difference in another field still fails.
    if (*alone == listed) continue;
    listed["cipher"] = FindText(built, "method");
    EXPECT_EQ(test::Written(*alone), test::Written(listed)) << protocol << stream;
  }
  // This method takes a 32-byte key and the aes-128 one in the table a 16-byte key. The password
  // accepted there must therefore yield no account here.
  const auto settings = SettingsDocument::Parse(R"({"method": "2022-blake3-aes-256-gcm"})").value();
  EXPECT_FALSE(runtime::Accounts({.Protocol = "shadowsocks"}, settings).Of(ann))
      << "the core can't take the key";
}

TEST_ON_BOTH_ENGINES(InboundFormsTest);

}  // namespace
