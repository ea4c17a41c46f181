/*
 * Checks how an inbound that somebody brings as JSON becomes one of the panel's.
 * ReadBroughtInbound parses the text, and TranslateNew renames, moves and completes members so
 * that users become clients. An inbound that already has "enable" counts as the panel's own and
 * keeps its values. What the panel couldn't represent without loss has to end in an error, not in
 * a silently changed inbound.
 */
#include "model/protocols/brought.h"

#include <gmock/gmock.h>

#include "base/json/json_members.h"
#include "support/json.h"

namespace {

using test::Json;
using test::Written;
using testing::HasSubstr;

// Runs reading and translating as one step, so the tests needn't care which of the two refuses a
// text.
Result<Inbound> translated(std::string_view text) { return TranslateNew(TRY(ReadBroughtInbound(text))); }

TEST(BroughtInboundTest, HasWhatTheCoreAssumes) {
  // The text has both kinds of comments and its port as a string. It also says "users" for
  // "clients" and gives the flow once for everybody, which must end up in each client.
  const Inbound inbound = translated(R"(
    # as somebody has it in his server's configuration
    {"port": "8443", "protocol": "vless", /* "listen": "::" */
     "settings": {"users": [{"id": "one"}, {"id": "two", "email": "two@a.org"}],
                  "flow": "xtls-rprx-vision", "decryption": "none"}})")
                              .value();
  EXPECT_TRUE(inbound.Enable);
  EXPECT_EQ(inbound.Port, 8443);
  // Stream settings that are missing are filled in with plain TCP. Both sides pass through
  // Written, so the layout of the expected text doesn't matter.
  EXPECT_EQ(Written(inbound.StreamSettings.Text), Written(R"({"network": "tcp", "security": "none"})"));
  json::value settings = Json(inbound.Settings.Text);
  // The first user came without an email and gets a made-up one. The test can't know its value, so
  // it checks that there is one and drops it before comparing the rest.
  EXPECT_FALSE(settings.at("clients").at(0).at("email").as_string().empty());
  settings.at("clients").at(0).as_object().erase("email");
  EXPECT_EQ(Written(settings), Written(R"({"decryption": "none", "clients": [
      {"id": "one", "enable": true, "flow": "xtls-rprx-vision"},
      {"id": "two", "enable": true, "flow": "xtls-rprx-vision", "email": "two@a.org"}]})"));
}

TEST(BroughtInboundTest, IsWhatTheCoreReadsInItsNames) {
  const Inbound inbound = translated(R"({"port": 1, "protocol": "VLESS",
      "streamSettings": {"network": "WS", "security": "TLS"}})")
                              .value();
  // Names that differ only in case are stored in lower case, so later comparisons with "vless" or
  // "ws" can be exact.
  EXPECT_EQ(inbound.Protocol, "vless");
  EXPECT_EQ(Written(inbound.StreamSettings.Text), Written(R"({"network": "ws", "security": "tls"})"));
}

TEST(BroughtInboundTest, WithRealityAdmitsAllAppsUnlessItSaysWhich) {
  // Returns the lowest client version after translation, or an empty text if the inbound names
  // none. The argument is pasted between the braces, so it must be one or more complete JSON
  // members.
  const auto lowest = [](std::string_view more) {
    const Inbound inbound =
        translated(fmt::format(R"({{"port": 1, "protocol": "vless", {}}})", more)).value();
    return std::string(FindText(Json(inbound.StreamSettings.Text).at("realitySettings"), "minClientVer"));
  };
  const std::string own = R"("streamSettings": {"security": "reality", "realitySettings": {}})";
  EXPECT_EQ(lowest(own), "1.8.0");
  // A version that is given stays, even above the 1.8.0 that would otherwise be filled in.
  EXPECT_EQ(lowest(R"("streamSettings": {"realitySettings": {"minClientVer": "26.3.27"}})"), "26.3.27");
  EXPECT_EQ(lowest(R"("enable": true, )" + own), "") << "the panel's own, which says it where it is meant";
}

TEST(BroughtInboundTest, KeepsEverybodyWhomTheCoreLetsIn) {
  // A single shadowsocks user at the top level becomes a client, and the password stays at the top
  // too. In a list, the method of the user is copied to the top. Clients without "enable" get
  // true, but an explicit false survives, or a disabled user would be let in again. For socks the
  // list is called "accounts" and its entries get no "enable".
  const struct {
    const char* Protocol;
    const char* Settings;
    const char* Expected;
  } cases[] = {
      {"shadowsocks", R"({"method": "aes-128-gcm", "password": "p", "email": "a"})",
       R"({"method": "aes-128-gcm", "password": "p", "clients": [{"email": "a", "password": "p", "enable": true}]})"},
      {"shadowsocks", R"({"users": [{"method": "aes-128-gcm", "password": "p", "email": "a"}]})",
       R"({"method": "aes-128-gcm",
           "clients": [{"method": "aes-128-gcm", "password": "p", "email": "a", "enable": true}]})"},
      {"wireguard", R"({"secretKey": "s", "peers": [{"publicKey": "k", "email": "a", "level": 0}]})",
       R"({"secretKey": "s", "clients": [{"publicKey": "k", "email": "a", "level": 0, "enable": true}]})"},
      {"trojan", R"({"clients": [{"password": "p", "email": "a", "enable": false}]})",
       R"({"clients": [{"password": "p", "email": "a", "enable": false}]})"},
      {"socks", R"({"auth": "password", "users": [{"user": "u", "pass": "p"}]})",
       R"({"auth": "password", "accounts": [{"user": "u", "pass": "p"}]})"},
  };
  for (const auto& [protocol, settings, expected] : cases)
    EXPECT_EQ(Written(translated(fmt::format(R"({{"port": 1, "protocol": "{}", "settings": {}}})", protocol,
                                             settings))
                          ->Settings.Text),
              Written(expected));

  // Here the password stands in the stream settings and not with the users. It has to move into a
  // client.
  const Inbound hysteria = translated(R"({"port": 1, "protocol": "hysteria", "settings": {"version": 2},
      "streamSettings": {"network": "hysteria", "hysteriaSettings": {"auth": "p", "version": 2}}})")
                               .value();
  EXPECT_EQ(Json(hysteria.Settings.Text).at("clients").at(0).at("auth"), "p");
  // The whole stream text is searched, so "auth" left behind at any depth fails.
  EXPECT_THAT(hysteria.StreamSettings.Text, testing::Not(HasSubstr("auth"))) << "a way in for everybody";
}

TEST(BroughtInboundTest, IsRefusedForWhatCannotBeKept) {
  // Each row pairs an inbound with a piece of the error it must cause. Levels other than 0,
  // several methods in one inbound, relay entries and port ranges have no counterpart in the
  // panel, and dropping them would change who gets in or how.
  const std::pair<const char*, const char*> cases[] = {
      {R"({"inbounds": [{}]})", "whole configuration"},
      {R"({"protocol": "vless", "port": "1000-2000"})",
       "port \"1000-2000\": the panel serves an inbound on one port"},
      {R"({"protocol": "vless", "port": "env:PORT"})", "on one port"},
      {R"({"protocol": "vless"})", "needs a port"},
      {R"({"port": 1, "protocol": "shadowsocks", "settings": {"method": "2022-blake3-aes-128-gcm", "password": "k"}})",
       "one key for everybody"},
      {R"({"port": 1, "protocol": "shadowsocks", "settings": {"method": "aes-128-gcm", "password": "k", "level": 1}})",
       "level 0, not 1"},
      {R"({"port": 1, "protocol": "shadowsocks", "settings": {"method": "2022-blake3-aes-128-gcm",
           "clients": [{"email": "a", "password": "k", "address": "b.org", "port": 1}]}})",
       "relay"},
      {R"({"port": 1, "protocol": "shadowsocks",
           "settings": {"clients": [{"method": "aes-128-gcm"}, {"method": "aes-256-gcm"}]}})",
       "one method"},
      {R"({"port": 1, "protocol": "vless", "settings": {"clients": [{"email": "a", "level": 1}]}})",
       "level 0, not 1"},
      {R"({"port": 1, "protocol": "vless", "settings": {"clients": [{"email": "a", "testseed": [1]}]}})",
       "\"testseed\""},
  };
  for (const auto& [text, told] : cases) {
    const auto refused = translated(text);
    // Stops before error() is asked of a result that holds a value.
    ASSERT_FALSE(refused) << text;
    EXPECT_THAT(refused.error().Text, HasSubstr(told));
  }
}

TEST(BroughtInboundTest, InThePanelsFormKeepsItsBytes) {
  // The spaces inside the braces are there to be lost if anything parses and rewrites these texts.
  const std::string settings = R"({ "method": "2022-blake3-aes-128-gcm", "password": "k" })";
  const std::string stream = R"({ "security": "none", "network": "tcp" })";
  // In the panel's form settings and stream settings are strings that contain JSON, not objects.
  // Because of "enable", the single key of a 2022 method is accepted here, although the table
  // above refuses it.
  BroughtInbound brought = FromJson<BroughtInbound>(CompactJson(json::object{{"enable", false},
                                                                             {"protocol", "shadowsocks"},
                                                                             {"settings", settings},
                                                                             {"streamSettings", stream}}))
                               .value();
  const Inbound inbound = TranslateNew(std::move(brought)).value();
  EXPECT_FALSE(inbound.Enable);
  EXPECT_EQ(inbound.Settings.Text, settings) << "its clients are still to come";
  // Compared as raw text, without Written, since a difference in spacing would already be a
  // failure.
  EXPECT_EQ(inbound.StreamSettings.Text, stream);
}

}  // namespace
