// Where rules and the default route lead, also while they are replaced.
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/json/json_members.h"
#include "core/queries.h"
#include "model/panel/xray_template.h"
#include "net/http_client.h"
#include "real_core/real_core_fixture.h"
#include "support/http_server.h"
#include "support/json.h"

namespace {

// Saves routing rules, balancers and DNS settings through the API, brings them to the core with
// Reconcile, and then sends traffic to see where it ends up. The tests build their templates from
// the stored or the default one; those that replace the list of rules keep its first rule in
// front. The core takes the first rule that matches, and its first outbound when none does, so the
// order within these lists decides the outcome.
class RoutingTest : public test::RealCoreTest {
 protected:
  // Stores 60 rules with 200 domains each, and behind them one that blocks the client. The first one is
  // another each time, so that the core needs all of them anew.
  void SaveRules(const std::string& blocked) {
    // Takes only the first rule from the stored template and builds the rest anew, so rules don't
    // pile up from one save to the next.
    json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
    json::array rules{config.at_pointer("/routing/rules/0")};
    rules.push_back(json::object{{"port", std::to_string(++saves_)}, {"outboundTag", "blocked"}});
    // Makes 60 times 200, or 12000 domains, which gives the core some work to do while the client
    // keeps trying to get through.
    for (int i = 0; i < 60; ++i) {
      json::array domains;
      for (int j = 0; j < 200; ++j)
        domains.push_back(json::value(fmt::format("domain:{}.rule-{}.test", j, i)));
      rules.push_back(json::object{{"domain", domains}, {"outboundTag", "blocked"}});
    }
    // Stands last, so the client is blocked only once the whole list is in force. Without this
    // rule its traffic would take the default route.
    rules.push_back(json::object{{"user", json::array{blocked}}, {"balancerTag", "nowhere"}});
    // Selectors match the beginning of a tag, so "blocked" and "block" both pick the outbound
    // "blocked". The first save uses the former and the second the latter, which makes the
    // balancer change each time without leading elsewhere.
    const std::string selector = saves_ % 2 ? "blocked" : "block";
    const json::object nowhere{{"tag", "nowhere"}, {"selector", json::array{selector}}};
    config.at("routing") = {
        {"rules", rules}, {"balancers", json::array{nowhere}}, {"domainStrategy", "AsIs"}};
    Do("/xray/update", {{"xraySetting", CompactJson(config)}});
    Reconcile();
  }

 private:
  int saves_ = 0;
};

// A thread keeps trying to connect as ann while rules, the balancer, the client's name and a
// bridge change. Not one try may succeed, bob has to get through at the end, and the core has to
// be the same process throughout.
TEST_P(RoutingTest, WhoeverIsBlockedNeverGetsThroughWhileRulesChange) {
  SaveRules("ann");
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann"));
  const test::ClientApp bob(AddClient(inbound, "bob"));
  ASSERT_TRUE(ann.IsLockedOut());
  ASSERT_TRUE(bob.Download());
  const auto core = CoreProcess();

  std::atomic<int> tries = 0;
  std::atomic<int> successes = 0;
  // Declared after the counters and the client that it uses, so it is stopped and joined before
  // they are destroyed.
  const std::jthread restless([&](const std::stop_token& stop) {
    for (; !stop.stop_requested(); ++tries) successes += !ann.IsLockedOut();
  });
  const auto expectNoWayThrough = [&](const char* during) {
    // Waits for two more tries to end. If five were counted, the sixth may have begun before the
    // change, but the seventh began after this call. Both counters then go back to zero for the
    // next phase.
    for (const int before = tries; tries < before + 2;) std::this_thread::yield();
    EXPECT_EQ(successes.exchange(0), 0) << "during " << during << ", of " << tries.exchange(0) << " tries";
  };
  expectNoWayThrough("nothing");
  SaveRules("ann");
  expectNoWayThrough("a change of rules and a balancer");
  // The rule was saved with the name "ann". If it still named only that, it would no longer match
  // the renamed client, whose traffic would then take the default route.
  Do("/clients/update/ann", {{"email", "anna"}, {"enable", true}});
  Reconcile();
  expectNoWayThrough("a change of the name");
  Panel().Panel->Wings.Core.Bridges.With("direct", [](const std::string& proxy) {
    // Takes the port from behind the last colon, so an address that ends in ":1080" gives 1080.
    EXPECT_TRUE(test::SlowDownload(std::stoll(proxy.substr(proxy.rfind(':') + 1))).IsAlive());
  });
  expectNoWayThrough("a test of an outbound");
  EXPECT_TRUE(bob.Download());
  EXPECT_EQ(CoreProcess(), core);
}

// A web server on loopback stands for a service of the machine. The default route and balancers
// mustn't lead to it, even though their outbounds could connect there; a rule that names the
// address may.
TEST_P(RoutingTest, OnlyARuleLeadsToTheMachinesOwnServices) {
  const json::object inbound = AddInbound("mixed", {}, {{"auth", "noauth"}});
  test::HttpServer neighbour;
  neighbour.Serve("/", "secret");
  // True only if the neighbour's own words came back. An error, another answer or three seconds of
  // silence count as not reached.
  const auto reach = [&] {
    const net::HttpClient http;
    const auto answer =
        http.Send({}, {.Url = neighbour.Url("/"),
                       .Proxy = fmt::format("socks5://127.0.0.1:{}", inbound.at("port").as_int64()),
                       .AllowPrivate = true,
                       .Time = std::chrono::seconds(3)});
    return answer && answer->Body == "secret";
  };
  // Replaces the outbounds, the balancers and all rules but the first, so each call starts afresh.
  // "own" comes first among the outbounds and is thereby the default route.
  const auto save = [&](const json::array& rules, const json::object& strategy = {{"type", "random"}}) {
    json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
    // The core can't select "proxy" without "proxy-own".
    config.at("outbounds") = test::Json(R"([
        {"tag": "own", "protocol": "freedom"}, {"tag": "proxy-own", "protocol": "freedom"},
        {"tag": "proxy", "protocol": "socks", "settings": {"address": "127.0.0.1", "port": 9}},
        {"tag": "again", "protocol": "loopback", "settings": {"inboundTag": "again"}}])");
    json::array all{config.at_pointer("/routing/rules/0")};
    all.insert(all.end(), rules.begin(), rules.end());
    config.at("routing").at("rules") = all;
    // The selector "own" doesn't take in "proxy-own", since only the beginning of a tag counts.
    // "proxy" takes in both "proxy" and "proxy-own".
    config.at("routing").as_object()["balancers"] =
        json::array{json::object{{"tag", "any"}, {"selector", json::array{"own"}}, {"strategy", strategy}},
                    json::object{{"tag", "proxies"}, {"selector", json::array{"proxy"}}}};
    config.as_object()["observatory"] = {{"subjectSelector", json::array{"own"}},
                                         {"probeUrl", "http://site.test/"}};
    Do("/xray/update", {{"xraySetting", CompactJson(config)}});
    Reconcile();
  };
  save({});
  EXPECT_FALSE(reach());
  save({json::object{{"ip", json::array{"127.0.0.1"}}, {"outboundTag", "own"}}});
  EXPECT_TRUE(reach());

  // Matches by network only, so it covers the neighbour without naming its address.
  const json::object byBalancer{{"network", "tcp,udp"}, {"balancerTag", "any"}};
  for (const char* strategy : {"random", "leastPing"}) {  // the latter waits for an observation without end
    save({byBalancer}, {{"type", strategy}});
    EXPECT_FALSE(reach()) << strategy;
  }

  // "again" sends traffic back into routing under the inbound tag "again", where the first rule
  // passes it to the balancer "any" and so to "own". This detour mustn't reach the neighbour
  // either.
  save({json::object{{"inboundTag", json::array{"again"}}, {"balancerTag", "any"}},
        json::object{{"network", "tcp,udp"}, {"balancerTag", "proxies"}}});
  // Also forces the balancer to outbounds that its selector doesn't cover. Do demands that the
  // call succeeds, so it is the routing that has to keep the neighbour out of reach.
  for (const char* target : {"proxy", "proxy-own", "own", "again", ""}) {
    Do("/xray/balancerOverride", {{"tag", "proxies"}, {"target", target}});
    EXPECT_FALSE(reach()) << "forced to: " << target;
  }
}

// The core's API and metrics are outbounds, too, and whoever gets there can read everybody's keys.
TEST_P(RoutingTest, BalancersChooseOnlyAmongTheOperatorsOutbounds) {
  json::value config = test::Json(Panel().Panel->Wings.Core.Template.GetXraySetting().value());
  json::array& outbounds = config.at("outbounds").as_array();
  // The tags are this short because selectors match beginnings: "a" would also fit a tag such as
  // "api", and "m" one such as "metrics".
  for (const char* tag : {"a", "m"}) outbounds.push_back({{"tag", tag}, {"protocol", "freedom"}});
  config.at("routing").as_object()["balancers"] =
      test::Json(R"([{"tag": "some", "selector": ["a", "m"]}, {"tag": "all", "selector": [""]}])");
  json::array& rules = config.at("routing").at("rules").as_array();
  for (const char* tag : {"some", "all"}) rules.push_back({{"network", "tcp"}, {"balancerTag", tag}});
  AddInbound("mixed", {}, {{"auth", "noauth"}});  // makes copies of the outbounds
  Do("/xray/update", {{"xraySetting", CompactJson(config)}});
  Reconcile();
  // The answers are read in the order in which the balancers are named here, first "some" and then
  // "all".
  const auto status = core::GetBalancersStatus(Panel().Panel->Wings.Core.Xray.Latest(), {"some", "all"});
  ASSERT_TRUE(status) << status.error().Text;
  EXPECT_THAT(status->at(0).Selected, testing::UnorderedElementsAre("a", "m"));
  EXPECT_THAT(status->at(1).Selected, testing::UnorderedElementsAre("a", "m", "direct", "blocked"));
}

// Plays the DNS server with a bare UDP socket on loopback that never answers. It is enough that
// the core's question arrives in its buffer.
TEST_P(RoutingTest, TheCoreAsksADnsServerOnItsOwnMachine) {
  const Descriptor server(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* where = reinterpret_cast<sockaddr*>(&address);
  ASSERT_EQ(::bind(server.Get(), where, size) + ::getsockname(server.Get(), where, &size), 0);

  json::value config = GetDefaultXrayConfig().value();
  // Makes this outbound look up names with the core's own DNS settings. Otherwise the system's
  // resolver would be asked, and nothing would arrive here.
  config.at_pointer("/outbounds/0/settings").as_object()["domainStrategy"] = "UseIP";
  const json::object resolver{{"address", "127.0.0.1"}, {"port", ntohs(address.sin_port)}};
  config.as_object()["dns"] = {{"servers", json::array{resolver}}};
  Do("/xray/update", {{"xraySetting", CompactJson(config)}});
  Reconcile();
  Panel().Panel->Wings.Core.Bridges.With("direct", [](const std::string& proxy) {
    const net::HttpClient http;
    // The request can't succeed, as its name is never resolved. It only has to make the core ask,
    // so its result is dropped.
    std::ignore =
        http.Send({}, {.Url = "http://site.test/", .Proxy = proxy, .Time = std::chrono::seconds(3)});
  });
  char question[512];
  // Doesn't wait: with nothing received it returns -1, which becomes a length of 0, and the check
  // fails on an empty string. A DNS question holds each label behind its length and has no dots,
  // so "site" is looked for and not "site.test".
  const auto length = ::recv(server.Get(), question, sizeof question, MSG_DONTWAIT);
  EXPECT_THAT(std::string(question, std::max<ssize_t>(length, 0)), testing::HasSubstr("site"));
}

TEST_WITH_REAL_CORE(RoutingTest);

}  // namespace
