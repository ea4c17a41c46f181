// Who gets to the services of the server's own machine. Apps may send any name, and whoever owns one decides
// where it leads, so it tells nothing that a rule has taken it.
#include <deque>
#include <future>

#include "net/client_stream.h"
#include "net/http_client.h"
#include "real_core/real_core_fixture.h"
#include "real_core/tuic_app.h"
#include "support/json.h"
#include "support/own_network.h"
#include "support/small_server.h"

namespace {

using namespace std::chrono_literals;

// Starts small services on the machine itself, gives the core rules and outbounds through save,
// and asks for the services through the SOCKS ports of different clients; an answer means that the
// way is open. Compared are a mixed inbound without accounts, a TUIC app and a VLESS app, since
// the same rule may open the way for some of them only. First each form of rule is tried, then a
// range of ports that also covers the core's API and a bridge. The last tests turn to connections
// that the operator set up himself: tunnels and the panel's own requests.
constexpr const char* home = "10.0.0.5";  // where a NAS would be
constexpr const char* manyPorts = "1024-65535";
// Lies within manyPorts, so a rule with that range covers it too.
constexpr std::uint16_t panelBridge = 62790;

class PrivateNetworksTest : public test::RealCoreTest {
 protected:
  json::object addMixedInbound() {
    json::object inbound = AddInbound("mixed", {}, {{"auth", "noauth"}});
    // Sniffing reads the Host header, so rules on the HTTP protocol or on example.com can match.
    // With routeOnly the name found serves the choice of a rule, and the connection still goes to
    // the address asked for.
    inbound["sniffing"] = {{"enabled", true}, {"destOverride", json::array{"http"}}, {"routeOnly", true}};
    Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), inbound);
    return inbound;
  }

  test::TuicApp tuicApp() {
    const json::object server{{"certificate", Certificate().CertificatePem},
                              {"private_key", Certificate().KeyPem}};
    const json::object inbound = AddInbound("tuic", {}, server);
    Do("/clients/add", {{"client", {{"email", "ann"}}}, {"inboundIds", json::array{inbound.at("id")}}});
    Reconcile();
    // The request gave only an email, so the id and password that the panel made are read back
    // from the stored inbound.
    const json::value client = Stored(inbound).at("settings").at("clients").at(0);
    return {inbound.at("port").as_int64(), std::string(FindText(client, "id")),
            std::string(FindText(client, "password"))};
  }

  // Saves a template whose outbounds have no rules of their own, but for "nas", which allows these ports.
  void save(json::array rules, const std::string& nasPorts) {
    json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
    // Keeps the first rule of the stored template in front and drops the others. Repeated saves
    // therefore do not pile up rules.
    rules.insert(rules.begin(), config.at_pointer("/routing/rules/0"));
    config.at("routing") = {
        {"rules", std::move(rules)},
        {"balancers", json::array{json::object{{"tag", "any"}, {"selector", json::array{"own"}}}}}};
    // The order counts: "own" stands first and is the default, and "nas" is filled in below by its
    // index. "again" sends traffic through the routing once more under another inbound tag.
    config.at("outbounds") = test::Json(R"([
        {"tag": "own", "protocol": "freedom"},
        {"tag": "again", "protocol": "loopback", "settings": {"inboundTag": "again"}},
        {"tag": "nas", "protocol": "freedom", "settings": {"finalRules": [
            {"action": "allow", "ip": ["127.0.0.1"], "port": "PORT"}, {"action": "block"}]}}])");
    // Replaces the placeholder. Beyond these ports on the loopback address, "nas" blocks
    // everything.
    config.at("outbounds").at(2).at("settings").at("finalRules").at(0).at("port") = nasPorts;
    Do("/xray/update", {{"xraySetting", CompactJson(config)}});
    Reconcile();
  }
};

void serve(test::Peer& peer) {
  while (peer.ReadRequest()) peer.Write(test::HttpAnswer("secret"));
}

// Whether the service answers. Pretends to mean another host.
bool reaches(std::int64_t socksPort, const std::string& host, std::uint16_t port,
             std::string_view question = "GET / HTTP/1.1\r\nHost: example.com\r\n\r\n") {
  // One limit of 3 seconds for dialling, writing and reading together.
  const Context patience = Context().WithTimeout(3s);
  auto stream = net::DialThroughSocks(patience, fmt::format("socks5://127.0.0.1:{}", socksPort), host, port);
  // A successful dial is not enough, as a proxy may confirm it before the target is connected.
  // Errors, a timeout and an empty answer all count as not reached.
  return stream && stream->Write(patience, question) && !stream->Read(patience, 1000).value_or("").empty();
}

// Whether the core's API answers, which speaks HTTP/2.
bool reachesApi(std::int64_t socksPort, std::uint16_t port) {
  // The 24 bytes of the HTTP/2 preface and an empty SETTINGS frame of 9 bytes. The length is given
  // because the text holds zero bytes, at the first of which it would otherwise end.
  constexpr std::string_view greeting("PRI * HTTP/2.0\r\n\r\nSM\r\n\r\n\0\0\0\4\0\0\0\0\0", 33);
  return reaches(socksPort, "127.0.0.1", port, greeting);
}

bool reachesBridge(std::int64_t socksPort) {
  // Version 5, one method, no authentication: the opening of SOCKS5. The length keeps the zero at
  // the end.
  constexpr std::string_view greeting("\5\1\0", 3);
  return reaches(socksPort, "127.0.0.1", panelBridge, greeting);
}

TEST_P(PrivateNetworksTest, OnlyWhatNamesAnAddressLeadsToIt) {
  if (!test::AddOwnAddress(home)) GTEST_SKIP() << "this takes the right to make networks";
  // Compared with >=, so the order matters: whatever is reached by all is also reached over mixed
  // and TUIC.
  enum Reached { ByNobody, OverMixedAndTuic, ByAll };
  struct Case {
    const char* Rule;
    const char* Host;
    Reached Expected;
  };
  // Each rule gets the port of its own service below. The case of "nas" must stay last, since its
  // service is found with back().
  constexpr Case cases[] = {
      {R"({"port": "1"})", "localhost", ByNobody},
      {R"({"domain": ["domain:example.com"]})", "localhost", ByNobody},
      {R"({"domain": ["full:localhost"]})", "localhost", ByNobody},
      {R"({"protocol": ["http"]})", "127.0.0.1", ByNobody},
      {R"({"ip": ["0.0.0.0/0"]})", "127.0.0.1", ByNobody},
      {R"({"domain": ["domain:example.com"], "outboundTag": "again"})", "localhost", ByNobody},
      {R"({"domain": ["domain:example.com"], "balancerTag": "any"})", "localhost", ByNobody},
      {R"({"ip": ["127.0.0.1"], "balancerTag": "any"})", "127.0.0.1", ByNobody},
      {R"({"ip": ["127.0.0.1"]})", "127.0.0.1", OverMixedAndTuic},
      {R"({"ip": ["geoip:private"], "domain": ["domain:example.com"]})", "127.0.0.1", ByNobody},
      {R"({"ip": ["geoip:private"], "domain": ["domain:example.com"]})", home, OverMixedAndTuic},
      {R"({"ip": ["ext:geoip.dat:private"]})", "127.0.0.1", ByNobody},
      {R"({"ip": ["ext:geoip.dat:private"]})", home, OverMixedAndTuic},
      {R"({"ip": ["ext:geoip.dat:private"], "balancerTag": "any"})", home, ByNobody},
      {R"({"ip": ["127.0.0.1"], "outboundTag": "nas"})", "127.0.0.1", ByAll},
  };
  const json::object mixed = addMixedInbound();
  const test::TuicApp tuic = tuicApp();
  const test::ClientApp vless(AddClient(AddInbound("vless"), "bob"));
  // A deque leaves its elements in place as it grows, so running servers need not be moved.
  std::deque<test::SmallServer> services;
  json::array rules;
  for (const Case& one : cases) {
    json::object rule = test::Json(one.Rule).as_object();
    // emplace keeps a member that is already there: the first case stays at port 1, and its
    // service is left to the default outbound. A service is started all the same, so services[i]
    // belongs to cases[i]. It listens on all addresses, as some cases ask for home.
    rule.emplace("port", services.emplace_back(serve, std::nullopt, "0.0.0.0").Port());
    if (!rule.contains("balancerTag")) rule.emplace("outboundTag", "own");
    rules.push_back(std::move(rule));
  }
  const std::uint16_t nas = services.back().Port();
  const json::array names{"full:localhost", "full:example.com"};
  // The last case's rule matches the address, this one the names: localhost as the app asks for
  // it, and example.com as sniffed from the request.
  rules.push_back(json::object{{"port", nas}, {"domain", names}, {"outboundTag", "nas"}});
  save(std::move(rules), std::to_string(nas));

  // Requests that must fail may take 3 seconds each, and there are three for each case, so they
  // all run at once.
  std::vector<std::pair<std::string, std::future<bool>>> wrong;
  const auto expect = [&](const Case& one, const char* client, std::int64_t app, std::uint16_t port,
                          bool isReached) {
    wrong.emplace_back(fmt::format("{} to {} by {}", one.Rule, one.Host, client),
                       std::async(std::launch::async,
                                  [=, host = one.Host] { return reaches(app, host, port) != isReached; }));
  };
  for (std::size_t i = 0; i < std::size(cases); ++i) {
    const Case& one = cases[i];
    const std::uint16_t port = services[i].Port();
    expect(one, "mixed", mixed.at("port").as_int64(), port, one.Expected >= OverMixedAndTuic);
    expect(one, "TUIC", tuic.SocksPort(), port, one.Expected >= OverMixedAndTuic);
    expect(one, "VLESS", vless.SocksPort(), port, one.Expected == ByAll);
  }
  // get() waits for the request, so each of them has ended before the rules and servers go.
  for (auto& [what, isWrong] : wrong) EXPECT_FALSE(isWrong.get()) << what;
  for (const std::int64_t app : {mixed.at("port").as_int64(), tuic.SocksPort(), vless.SocksPort()})
    EXPECT_TRUE(reaches(app, "localhost", nas)) << "the outbound itself allows the address";
}

// Whoever reaches the API can read everybody's keys, and who reaches the bridge for the panel's own requests
// passes for the operator.
TEST_P(PrivateNetworksTest, ARangeOfPortsLeadsToServicesButNotToTheCoresApiNorToABridge) {
  const json::object mixed = addMixedInbound();
  const test::TuicApp tuic = tuicApp();
  const test::ClientApp vless(AddClient(AddInbound("vless"), "bob"));
  const test::SmallServer service(serve);
  // Has the panel's own requests leave by "own", so that there is a bridge to look for.
  ASSERT_TRUE(Panel().Panel->Wings.Storage.Settings.SetString("panelOutbound", "own"));
  const std::int64_t api = CoreProcess()->GetAPIPort();
  const auto saveRule = [&](const char* outbound, const std::string& ports) {
    // The same ports go into the rule and into what "nas" allows, so with "nas" neither of the two
    // narrows the other.
    save({json::object{{"ip", json::array{"127.0.0.1"}}, {"port", ports}, {"outboundTag", outbound}}}, ports);
  };
  for (const char* outbound : {"own", "nas"}) {
    saveRule(outbound, manyPorts);
    // The threads are joined at the end of each round, before the next saveRule changes the rules
    // under them.
    std::deque<std::jthread> clients;
    for (const std::int64_t app : {mixed.at("port").as_int64(), tuic.SocksPort(), vless.SocksPort()})
      clients.emplace_back([=, port = service.Port(), isVless = app == vless.SocksPort()] {
        // Over "own" the rule opens the way for mixed and TUIC only; "nas" allows the address
        // itself and so serves VLESS as well.
        EXPECT_EQ(reaches(app, "127.0.0.1", port), !isVless || outbound == std::string_view("nas"));
        EXPECT_FALSE(reachesApi(app, api)) << outbound << (isVless ? " by VLESS" : "");
        EXPECT_FALSE(reachesBridge(app)) << outbound << (isVless ? " by VLESS" : "");
      });
  }
  // Also shows that both greetings do get an answer once the way is open, so the refusals above do
  // not come from a wrong greeting.
  saveRule("own", fmt::format("{},{}", api, panelBridge));
  EXPECT_TRUE(reachesApi(mixed.at("port").as_int64(), api)) << "the operator names the very port";
  EXPECT_TRUE(reachesBridge(mixed.at("port").as_int64())) << "the operator names the very port";
}

TEST_P(PrivateNetworksTest, TheOperatorsOwnConnectionsReachItBesideClientsWhoMayNot) {
  const test::SmallServer service(serve);
  // No rule beyond the template's first one, and "nas" opens port 1 only, so nothing here leads to
  // the service by a rule.
  save({}, "1");
  // Its port is not used. It is there so that the core also serves clients who choose their
  // targets themselves.
  addMixedInbound();
  const json::object tunnel =
      AddInbound("tunnel", {}, {{"rewriteAddress", "127.0.0.1"}, {"rewritePort", service.Port()}});
  Reconcile();
  const auto expectPage = [](std::int64_t port, const std::string& proxy) {
    const std::string url = fmt::format("http://127.0.0.1:{}/", port);
    const auto answer =
        net::HttpClient().Send({}, {.Url = url, .Proxy = proxy, .AllowPrivate = true, .Time = 3s});
    ASSERT_TRUE(answer) << answer.error().Text;
    EXPECT_EQ(answer->Body, "secret");
  };
  expectPage(tunnel.at("port").as_int64(), "");
  // The page is asked for within the callback, to which the proxy's address is handed.
  Panel().Panel->Wings.Core.Bridges.With("own", [&](auto& proxy) { expectPage(service.Port(), proxy); });
}

TEST_P(PrivateNetworksTest, APortIsForwardedThroughABalancerWhileAnInboundWithAccountsComesAndGoes) {
  if (!test::AddOwnAddress(home)) GTEST_SKIP() << "this takes the right to make networks";
  const test::SmallServer nas(serve, std::nullopt, home);
  // Sends all TCP to the balancer, which has "own" as its only choice. The rule names no address.
  save({json::object{{"network", "tcp"}, {"balancerTag", "any"}}}, "1");
  const json::object tunnel =
      AddInbound("tunnel", {}, {{"rewriteAddress", home}, {"rewritePort", nas.Port()}});
  const auto isForwarded = [&] {
    Panel().Panel->Wings.Core.Xray.PayDebts(core::XrayService::Pay::All);
    const std::string url = fmt::format("http://127.0.0.1:{}/", tunnel.at("port").as_int64());
    // Any HTTP answer counts; the body is not looked at.
    return net::HttpClient().Send({}, {.Url = url, .AllowPrivate = true, .Time = 3s}).has_value();
  };
  EXPECT_TRUE(isForwarded());
  const auto outbounds = [&] { return CoreProcess()->GetConfig()->OutboundConfigs.Text; };
  const std::string before = outbounds();
  const json::object mixed = addMixedInbound();
  EXPECT_TRUE(isForwarded());
  // The same target by the same rule: the tunnel's fixed one is reached, the one that a client of
  // the mixed inbound names is not.
  EXPECT_FALSE(reaches(mixed.at("port").as_int64(), home, nas.Port()));
  EXPECT_NE(outbounds(), before);
  Do(fmt::format("/inbounds/del/{}", mixed.at("id").as_int64()));
  EXPECT_TRUE(isForwarded());
  // Compared as text, so deleting the inbound has to bring back exactly the outbounds from before
  // it.
  EXPECT_EQ(outbounds(), before);
}

TEST_WITH_REAL_CORE(PrivateNetworksTest);

}  // namespace
