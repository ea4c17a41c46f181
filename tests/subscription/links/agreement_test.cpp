#include "subscription/links/agreement.h"

#include <set>

#include <gmock/gmock.h>

#include "model/protocols.h"

namespace subscription {
namespace {

// An inbound with a part of its settings, stored and then changed.
struct Change {
  const char* Protocol;
  const char* Before;
  const char* After;
  std::string Void;  // joined with commas
};

std::string voidedBy(const Change& change, bool isStream) {
  const auto inbound = [&](const char* text) {
    Inbound one{.Port = 443, .Protocol = change.Protocol};
    (isStream ? one.StreamSettings : one.Settings).Text = text;
    return one;
  };
  return fmt::format("{}", fmt::join(DisagreementsAfter(inbound(change.Before), inbound(change.After)), ","));
}

TEST(AgreementTest, AChangeOfWhatAppsMustKnowVoidsTheirLinks) {
  const Change settings[] = {
      {"amneziawg", R"({"server":{"s1":5}})", R"({"server":{"s1":5,"randomTrailers":true}})", "disguise"},
      {"amneziawg", R"({"server":{"s1":5}})", R"({"server":{"s1":6}})", "disguise"},
      {"amneziawg", R"({"server":{"s1":5}})", R"({"server":{"s1":5,"jc":4,"i1":"<r 9>","mtu":1300}})", ""},
      {"amneziawg", R"({"server":{"privateKey":"a"}})", R"({"server":{"privateKey":"b"}})", "keys"},
      {"tuic", R"({"alpn":["h3"]})", R"({"alpn":["spdy/3.1","h3"]})", ""},
      {"tuic", R"({"alpn":["h3"]})", R"({"alpn":["spdy/3.1"]})", "alpn"},
      {"tuic", R"({"congestion_control":"bbr"})", R"({"congestion_control":"cubic"})", ""},
      {"mtproto", R"({"fakeTlsDomain":"a.example"})", R"({"fakeTlsDomain":"b.example"})", ""},
      {"wireguard", R"({"secretKey":"a","mtu":1420})", R"({"secretKey":"a","mtu":1280})", ""},
      {"wireguard", R"({"secretKey":"a"})", R"({"secretKey":"b"})", "keys"},
      {"shadowsocks", R"({"method":"aes-128-gcm","password":"a"})",
       R"({"method":"aes-128-gcm","password":"b"})", ""},
      {"shadowsocks", R"({"method":"2022-blake3-aes-128-gcm","password":"a"})",
       R"({"method":"2022-blake3-aes-128-gcm","password":"b"})", "keys"},
  };
  for (const Change& change : settings) EXPECT_EQ(voidedBy(change, false), change.Void) << change.After;

  const Change streams[] = {
      {"vless", R"({"network":"tcp"})", R"({"network":"raw","security":"none"})", ""},
      {"vless", R"({"network":"ws","wsSettings":{"path":"/a"}})",
       R"({"network":"ws","wsSettings":{"path":"/b"}})", "transport"},
      {"vless", R"({"network":"tcp","security":"tls"})",
       R"({"network":"tcp","security":"tls","tlsSettings":{"settings":{"fingerprint":"firefox"}}})", ""},
      {"vless", R"({"network":"tcp","security":"tls"})", R"({"network":"tcp","security":"none"})",
       "security"},
      {"vless",
       R"({"network":"tcp","security":"reality","realitySettings":{"serverNames":["a"],"shortIds":["1"]}})",
       R"({"network":"tcp","security":"reality","realitySettings":{"serverNames":["b","a"],"shortIds":["2"]}})",
       "shortIds"},
  };
  for (const Change& change : streams) EXPECT_EQ(voidedBy(change, true), change.Void) << change.After;

  const auto at = [](const char* listen, std::int64_t port) {
    return Inbound{.Listen = listen, .Port = port};
  };
  EXPECT_THAT(DisagreementsAfter(at("", 443), at("0.0.0.0", 444)), testing::ElementsAre("port"));
  EXPECT_THAT(DisagreementsAfter(at("127.0.0.1", 443), at("127.0.0.1", 444)), testing::IsEmpty());

  const std::set<std::string_view> withoutSuch{"vmess", "trojan", "hysteria", "masque"};
  for (const std::string& protocol : ProtocolsWhere([](auto& one) { return one.HasClients(); }))
    EXPECT_TRUE(withoutSuch.contains(protocol) || std::ranges::count(settings, protocol, &Change::Protocol) ||
                std::ranges::count(streams, protocol, &Change::Protocol))
        << "Must apps know any of the settings of " << protocol << "? Then keysOf compares it";
}

}  // namespace
}  // namespace subscription
