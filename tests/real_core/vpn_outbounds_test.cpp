// Outbounds at VPN providers, which are WireGuard. A second core plays the provider's server.
#include "base/secrets/wireguard_keys.h"
#include "real_core/real_core_fixture.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/small_server.h"

namespace {

class VpnOutboundsTest : public test::RealCoreTest {
 protected:
  // The server answers on this port of loopback, and sends its clients' connections there.
  json::object serverConfig() const {
    json::array peers;
    // WireGuard accepts from a peer only source addresses in its allowedIPs, so a device's key and
    // address must change together.
    for (const auto& [device, address] : {std::pair(&first_, "172.16.0.1/32"), {&second_, "172.16.0.2/32"}})
      peers.push_back({{"publicKey", device->PublicKey}, {"allowedIPs", json::array{address}}});
    const json::object inbound{
        {"listen", "127.0.0.1"},
        {"port", port_},
        {"protocol", "wireguard"},
        {"settings", {{"secretKey", server_.PrivateKey}, {"peers", std::move(peers)}}}};
    // Port 0 in the redirect keeps the requested port, so one exit serves both the download server
    // and the site below.
    const json::object exit{
        {"protocol", "freedom"},
        {"settings", test::Json(R"({"redirect": "127.0.0.1:0", "finalRules": [{"action": "allow"}]})")}};
    return {{"inbounds", json::array{inbound}}, {"outbounds", json::array{exit}}};
  }

  // As the page makes it.
  json::object warp() const {
    const json::object peer{{"publicKey", server_.PublicKey},
                            {"endpoint", fmt::format("127.0.0.1:{}", port_)},
                            {"allowedIPs", {"0.0.0.0/0", "::/0"}}};
    return {{"tag", "warp"},
            {"protocol", "wireguard"},
            {"settings",
             {{"mtu", 1280},
              {"secretKey", first_.PrivateKey},
              {"address", json::array{"172.16.0.1/32"}},
              {"peers", json::array{peer}}}}};
  }

  // The call answers with a string that itself holds JSON, hence the second parse.
  json::value configTemplate() { return test::Json(Do("/xray/").as_string()).at("xraySetting"); }

  void save(const json::value& config) { Do("/xray/update", {{"xraySetting", CompactJson(config)}}); }

  // The first matching rule wins, so the new one goes to the front, ahead of any rule that would
  // also match this user.
  static void lead(json::value& config, const std::string& email, std::string_view outbound) {
    json::array& rules = config.at("routing").at("rules").as_array();
    rules.insert(rules.begin(),
                 json::object{{"type", "field"}, {"user", json::array{email}}, {"outboundTag", outbound}});
  }

  // The outbound is appended, because the core sends unrouted traffic to the first one. The rule
  // then leads this user alone to it.
  void sendThrough(const json::object& outbound, const std::string& email) {
    json::value config = configTemplate();
    config.at("outbounds").as_array().push_back(outbound);
    lead(config, email, outbound.at("tag").as_string());
    save(config);
  }

  // The address is the documentation one, which the server's exit redirects to site_. A 204
  // therefore proves that the request went through the tunnel.
  outbounds::TestOutboundResult tried(const json::object& outbound, bool mayInterrupt = false) {
    const std::string url = fmt::format("http://192.0.2.1:{}/", site_.Port());
    return Panel().Panel->Wings.Outbounds.Tests.TestOutbound(
        {}, CompactJson(outbound), {.Mode = "real", .Url = url, .MayInterrupt = mayInterrupt});
  }

  const WireguardKeypair server_ = GenerateWireguardKeypair(), first_ = GenerateWireguardKeypair(),
                         second_ = GenerateWireguardKeypair();
  const std::int64_t port_ = test::FreePort();
  const test::SmallServer site_{[](test::Peer& peer) {
    while (peer.ReadRequest()) peer.Write(test::HttpAnswer("", "204 No Content"));
  }};
};

// The download opened before the tests of the outbound has to keep flowing through them, with no
// stall of 2 seconds.
TEST_P(VpnOutboundsTest, CarryTrafficSurviveARestartAndAreTestedInUse) {
  const test::OtherCore server(serverConfig());
  const test::ClientApp ann(AddClient(AddInbound("shadowsocks"), "ann"));
  json::object outbound = warp();
  sendThrough(outbound, "ann");
  Reconcile();
  const test::SlowDownload open = ann.StartDownload();

  // This outbound equals the one in use, so it can be tested without disturbing Ann.
  EXPECT_EQ(tried(outbound).HTTPStatus, 204);
  EXPECT_TRUE(open.Fetch(1 << 20, std::chrono::seconds(2)));
  // An MTU of 1300 differs from the 1280 in use while the keys are the same. The test must then
  // ask for consent, and leave the running tunnel alone.
  outbound.at("settings").at("mtu") = 1300;
  EXPECT_EQ(tried(outbound).Needs, "consent");
  EXPECT_TRUE(open.Fetch(1 << 20, std::chrono::seconds(2)));

  Do("/server/restartXrayService");
  EXPECT_TRUE(ann.Download());

  const auto process = CoreProcess();
  // Only the new device's address and private key are given. The server already lists this second
  // device as a peer, so Ann's traffic can resume as soon as the core has the change.
  const json::value registration =
      test::Json(R"({"config": {"interface": {"addresses": {"v4": "172.16.0.2"}}}})");
  ASSERT_TRUE(Panel().Panel->Wings.Core.Template.UpdateWarpXraySetting({{"private_key", second_.PrivateKey}},
                                                                       registration));
  Reconcile();
  EXPECT_TRUE(ann.Download());
  // New keys must reach the core without a restart.
  EXPECT_EQ(CoreProcess(), process);
  // warp() still carries the first device's keys, which the saved template has just dropped.
  EXPECT_EQ(tried(warp(), true).HTTPStatus, 204);  // nobody uses the old device any more
}

// Another panel has taken this one's place, with a copy of the keys.
TEST_P(VpnOutboundsTest, StayOffOnAPanelThatGoesOnAloneUntilTheyGetNewKeys) {
  // Ann is led to the VPN and Bob has no rule, so Bob shows that the core works while Ann's way is
  // shut.
  const test::OtherCore server(serverConfig());
  const json::object inbound = AddInbound("shadowsocks");
  const test::ClientApp ann(AddClient(inbound, "ann")), bob(AddClient(inbound, "bob"));
  sendThrough(warp(), "ann");
  // The same keys under another protocol, to show that an AmneziaWG outbound is held back as well.
  // Carl has no client here; his rule merely accompanies the outbound.
  json::object amneziawg = warp();
  amneziawg["tag"] = "awg";
  amneziawg["protocol"] = "amneziawg";
  sendThrough(amneziawg, "carl");
  Reconcile();
  ASSERT_TRUE(ann.Download());
  Do("/server/stepBack");
  Do("/server/goOnAlone");

  const auto leftOut = [&] {
    std::vector<std::string> tags;
    for (const auto& outbound : Panel().Panel->Wings.Core.Xray.GetHealth().LeftOutOutbounds)
      tags.push_back(outbound.Tag);
    return tags;
  };
  const auto expectOff = [&] {
    EXPECT_THAT(leftOut(), testing::ElementsAre("warp", "awg"));
    EXPECT_TRUE(bob.Download());
    EXPECT_TRUE(ann.IsLockedOut()) << "she must not leave directly";
  };
  expectOff();
  // Saving an unrelated rule must not bring the outbounds back, since their keys are still the
  // copied ones.
  json::value config = configTemplate();
  lead(config, "dan", "direct");
  save(config);
  Reconcile();
  expectOff();

  // Only "warp" gets the second device's key and address, so it returns while "awg" stays out.
  // `config` still includes Dan's rule.
  for (json::value& outbound : config.at("outbounds").as_array())
    if (FindText(outbound, "tag") == "warp") {
      outbound.at("settings").at("secretKey") = second_.PrivateKey;
      outbound.at("settings").at("address") = json::array{"172.16.0.2/32"};
    }
  save(config);
  Reconcile();
  EXPECT_TRUE(ann.Download());
  EXPECT_THAT(leftOut(), testing::ElementsAre("awg"));
}

TEST_WITH_REAL_CORE(VpnOutboundsTest);

}  // namespace
