#include "net/wireguard/config.h"

#include <random>

#include <gmock/gmock.h>

#include "net/wireguard/tunnel_fixture.h"

namespace {

using namespace net::wireguard;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

const std::string secret = test::TunnelKeys(1).Private;
const std::string keyLine = "private_key=" + secret + "\n";
const std::string peerLine = "public_key=" + test::TunnelKeys(2).Public + "\n";

const std::string everySetting =
    "listen_port=51820\njc=4\njmin=62\njmax=201\ns1=88\ns2=131\ns3=37\ns4=19\nh1=0\nh2=10-20\nh3=21-"
    "4294967295\n"
    "h4=9\ni1=<r 117>\ni2=<b 0x00ff><t>\ni3=<rc 1>\ni4=<rd 2>\ni5=<dz 3>\ncontent_padding_addition=14-43\n"
    "rekey_after_time=108-131\nrekey_timeout=4-7\nreject_after_time=175-236\nkeepalive_timeout=9-14\n"
    "max_handshake_attempts=19-33\nrandom_trailers=true\ndisable_cookies=true\n";

TEST(WireguardConfig, MistakesAreNamedWithoutRepeatingTheLine) {
  const std::pair<std::string, const char*> cases[] = {
      {"private_key=", "line 2: private_key: must be 64 hex digits"},
      {"private_key=" + secret.substr(1) + "g", "line 2: private_key: must be 64 hex digits"},
      {fmt::format("private_key={:064}", 0), "private_key is missing"},
      {secret, "line 2: '=' is missing"},
      {"YSBzZWNyZXQ=", "line 2: unknown setting of a device"},
      {"allowed_ip=10.0.0.0/8", "line 2: unknown setting of a device"},
      {"listen_port=65536", "line 2: listen_port: must be a number from 0 to 65535"},
      {"jc=-5", "line 2: jc: must be a number from 0 to 4294967295"},
      {"jmin=9\njmax=8", "jmin must not exceed jmax"},
      {"h1=9-5", "line 2: h1: the range must not end below its start"},
      {"h1=5-", "line 2: h1: must be a number from 0 to 4294967295"},
      {"h1=5-9\nh4=9", "h1 and h4 overlap"},
      {"h3=2", "h2 and h3 overlap"},
      {"s1=65360", "s1 must not exceed 65359"},
      {"s1=12\ns2=12\ns3=11\ns4=12\nheader_protection_key=" + secret,
       "s3 must be at least 12 with header protection"},
      {"random_trailers=on", "line 2: random_trailers: must be true or false"},
      {peerLine + "jc=1", "line 3: unknown setting of a peer"},
      {peerLine + "preshared_key=" + secret + "00", "line 3: preshared_key: must be 64 hex digits"},
      {peerLine + "allowed_ip=10.0.0.0/33", "line 3: allowed_ip: must be an IP address with a prefix length"},
      {peerLine + "endpoint=example.org:1", "line 3: endpoint: must be an IP address with a port"},
      {peerLine + "endpoint=192.0.2.1:0", "line 3: endpoint: must be an IP address with a port"},
  };
  for (const auto& [lines, error] : cases) {
    const auto config = ParseConfig(keyLine + lines);
    EXPECT_EQ(config ? "accepted" : config.error().Text, error) << lines;
  }
}

TEST(WireguardConfig, WhatTheOtherEndIgnoresIsMendedWithAWarning) {
  const struct {
    const char* lines;
    const char* settings;
    const char* warning;
  } cases[] = {
      {"jc=4294967295", "jc=128\n", "jc: 4294967295 is lowered to 128"},
      {"jmax=70000", "jmax=4096\n", "jmax: 70000 is lowered to 4096"},
      {"i1=<r -1>", "", "i1: the chain packet is skipped: a tag needs a size from 0 to 4096"},
      {"i2=<r 4096><t>", "", "i2: the chain packet is skipped: the packet has more than 4096 bytes"},
      {"i3=<b 0x>", "", "i3: the chain packet is skipped: the tag <b> needs bytes"},
      {"i4=<b abc>", "", "i4: the chain packet is skipped: odd length of hex text"},
      {"i5=<t><x>", "", "i5: the chain packet is skipped: unknown tag"},
      {"i5=<r 5", "", "i5: the chain packet is skipped: a tag lacks its '>'"},
  };
  for (const auto& [lines, settings, warning] : cases) {
    const Config config = ParseConfig(keyLine + lines).value();
    EXPECT_EQ(FormatStatus(config.Settings, {}), settings);
    EXPECT_THAT(config.Warnings, ElementsAre(warning));
  }
}

TEST(WireguardConfig, SettingsAreReadBackInTheirPlainForm) {
  const std::pair<std::string, std::string> cases[] = {
      {everySetting + "header_protection_key=" + secret, everySetting},
      {"h1= +10 - 20 \r\n\r\nh2=7-7", "h1=10-20\nh2=7\n"},
      {"rekey_after_time=0\nrekey_timeout=0-3\ni1=no tag\ns1=0", "rekey_timeout=1-3\n"},
  };
  for (const auto& [lines, expected] : cases)
    EXPECT_EQ(FormatStatus(ParseConfig(keyLine + lines).value().Settings, {}), expected);
}

TEST(WireguardConfig, TheStatusListsEachPeerOnceAndNoSecret) {
  test::Tunnel tunnel;
  const std::string sharedKey = "preshared_key=" + secret + "\n";
  const std::string idle = "public_key=" + test::TunnelKeys(3).Public + "\n";
  const std::string itself = "public_key=" + tunnel.Server.Keys.Public + "\n";
  tunnel.Client.Configure(tunnel.ServerAsPeer() + sharedKey);
  tunnel.Server.Configure(tunnel.ClientAsPeer() + sharedKey + idle + "persistent_keepalive_interval=20-30\n" +
                          itself + tunnel.ClientAsPeer() + "allowed_ip=fd00::2/128\n");
  tunnel.Time.WallOffset += 250;
  ASSERT_TRUE(tunnel.Upload());
  EXPECT_EQ(FormatStatus(tunnel.Server.Engine.CurrentSettings(), tunnel.Server.Engine.Peers()),
            "public_key=" + tunnel.Client.Keys.Public +
                "\nendpoint=192.0.2.2:40000\nlast_handshake_time_sec=1800003600\nlast_handshake_time_nsec="
                "250000000\n"
                "tx_bytes=92\nrx_bytes=292\nallowed_ip=10.0.0.2/32\nallowed_ip=fd00::2/128\n" +
                idle +
                "last_handshake_time_sec=0\nlast_handshake_time_nsec=0\ntx_bytes=0\nrx_bytes=0\n"
                "persistent_keepalive_interval=20-30\n");
}

TEST(WireguardConfig, TheCallerCanResolveEndpoints) {
  const auto resolve = [](std::string_view text) -> Result<net::Endpoint> {
    if (text != "known.test:1") return Fail("no such host");
    return net::Endpoint::Parse("[2001:db8::1]:1");
  };
  const std::string start = keyLine + peerLine + "endpoint=";
  EXPECT_EQ(ParseConfig(start + "known.test:1", resolve).value().Peers.at(0).Endpoint->Text(),
            "[2001:db8::1]:1");
  EXPECT_EQ(ParseConfig(start + "other.test:1", resolve).error().Text, "line 3: endpoint: no such host");
}

TEST(WireguardConfig, AMutatedTextIsRefusedWithoutItsSecretsOrRuns) {
  test::Tunnel tunnel;
  const std::string valid = keyLine + everySetting + "header_protection_key=" + secret + "\n" +
                            tunnel.ServerAsPeer() + "preshared_key=" + secret +
                            "\npersistent_keepalive_interval=5\n";
  const std::string insertions[] = {"\n",    "=", "-", "<",    ">",    " ",   "0",
                                    "99999", "/", ":", "\xff", {'\0'}, secret};
  std::mt19937 random(1);
  int accepted = 0;
  for (int i = 0; i < 4000; ++i) {
    std::string text = valid;
    for (int edits = 1 + random() % 2; edits > 0; --edits) {
      const std::size_t at = random() % text.size();
      text.erase(at, random() % 3);
      if (random() % 4) text.insert(at, insertions[random() % std::size(insertions)]);
    }
    auto config = ParseConfig(text);
    if (!config) {
      ASSERT_THAT(config.error().Text, Not(HasSubstr(secret.substr(20, 8))));
      continue;
    }
    ++accepted;
    test::TunnelEnd end(tunnel.Time, 1, "192.0.2.2:1");
    end.Engine.Configure(*std::move(config));
    end.Engine.RunTimers();
    ASSERT_GT(end.Engine.NextDeadline(), tunnel.Time.Now) << text;
  }
  EXPECT_GT(accepted, 100);
}

}  // namespace
