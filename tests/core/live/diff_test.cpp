#include "core/live/diff.h"

#include "base/text/text.h"
#include "core/config/canonical.h"
#include "core/core_fixture.h"

namespace {

using core::Config;
using core::InboundConfig;
using testing::IsEmpty;
using testing::SizeIs;

// A plan in words, with its lists sorted; "restart" for none.
std::string planOf(const Config& running, const Config& next) {
  const auto plan = core::ComputeHotDiff(running, next);
  if (!plan) return "restart";
  std::vector<std::string> words;
  const auto users = [&](const char* word, const std::vector<core::UserOp>& operations) {
    for (const core::UserOp& user : operations)
      words.push_back(
          fmt::format("{} {}@{}{}", word, user.Email, user.Tag,
                      user.User.contains("cipher") ? " " + CompactJson(user.User.at("cipher")) : ""));
  };
  for (const std::string& tag : plan->RemovedInboundTags) words.push_back("-in " + tag);
  for (const core::Handler& inbound : plan->AddedInbounds)
    words.push_back("+in " + std::string(FindText(*ParseJson(inbound.Json.Text), "tag")));
  users("-user", plan->RemovedUsers);
  users("+user", plan->AddedUsers);
  for (const std::string& tag : plan->RemovedOutboundTags) words.push_back("-out " + tag);
  for (const core::Handler& outbound : plan->AddedOutbounds) words.push_back("+out " + outbound.Json.Text);
  if (plan->RoutingConfig) words.push_back("routing");
  EXPECT_EQ(plan->Empty(), words.empty());
  std::ranges::sort(words);
  return Join(words, ", ");
}

InboundConfig inboundOf(const std::string& protocol, const std::string& settings,
                        const std::string& stream = "") {
  return {
      .Port = 1000, .Protocol = protocol, .Settings = {settings}, .StreamSettings = {stream}, .Tag = "in"};
}

TEST(HotDiff, PlansChangesOfOneInbound) {
  const auto vless = [](const std::string& clients, const std::string& stream = "") {
    return inboundOf("vless", R"({"decryption":"none","clients":[)" + clients + "]}", stream);
  };
  const auto onPort = [](InboundConfig inbound, std::int64_t port) {
    inbound.Port = port;
    return inbound;
  };
  const std::string a = R"({"email":"a","id":"1"})";
  const std::string b = R"({"email":"b","id":"2"})";
  const std::string reality = R"({"security":"reality"})";
  const std::string tproxy = R"({"sockopt":{"tproxy":"redirect"}})";
  const InboundConfig socks = inboundOf("socks", R"({"auth":"password"})");
  const InboundConfig open = inboundOf("socks", R"({"auth":"noauth"})");
  const auto shadowsocks = [](const char* method, const std::string& clients) {
    return inboundOf("shadowsocks", fmt::format(R"({{"method":"{}","clients":[{}]}})", method, clients));
  };
  std::string crowd = a;
  for (int i = 0; i < 101; ++i) crowd += fmt::format(R"(,{{"email":"{}"}})", i);
  const std::optional<InboundConfig> none;
  const struct {
    const char* What;
    std::optional<InboundConfig> Old, New;
    const char* Plan;
  } cases[] = {
      {"one more client", vless(a), vless(a + "," + b), "+user b@in"},
      {"other order and white space", vless(a + "," + b), vless(b + ", " + a), ""},
      {"a changed client", vless(a), vless(R"({"email":"a","id":"9"})"), "+user a@in, -user a@in"},
      {"a client that left", vless(a + "," + b), vless(b), "-user a@in"},
      {"clients of one email", vless(a), vless(a + "," + a), "+in in, -in in"},
      {"a client without email", vless(a), vless(R"({"id":"1"})"), "+in in, -in in"},
      {"another port", vless(a), onPort(vless(a), 2), "+in in, -in in"},
      {"another port and a client less", vless(a), onPort(vless(""), 2), "+in in, -in in"},
      {"clients behind REALITY", vless(a, reality), vless(b, reality), "+user b@in, -user a@in"},
      {"another port behind REALITY", vless(a, reality), onPort(vless(a, reality), 2), "+in in, -in in"},
      {"REALITY that goes", vless(a, reality), none, "-in in"},
      {"REALITY that comes", none, vless(a, reality), "+in in"},
      {"a TPROXY target that comes", none, vless(a, tproxy), "+in in"},
      {"one that goes", vless(a, tproxy), none, "-in in"},
      {"a reverse client that changes", vless(R"({"email":"a","reverse":{}})"), vless(a), "+in in, -in in"},
      {"one that comes", vless(a), vless(a + R"(,{"email":"r","reverse":{}})"), "+user r@in"},
      {"SOCKS with accounts", none, socks, "+in in"},
      {"SOCKS without", none, open, "+in in"},
      {"accounts that come", open, socks, "+in in, -in in"},
      {"WireGuard", inboundOf("wireguard", R"({"peers":[]})"),
       inboundOf("wireguard", R"({"peers":[)" + a + "]}"), "+user a@in"},
      {"a client for the placeholder", vless(R"({"email":"no client"})"), vless(a), "+user a@in"},
      {"a crowd on Shadowsocks 2022", shadowsocks("2022-blake3-aes-128-gcm", a),
       shadowsocks("2022-blake3-aes-128-gcm", crowd), "+in in, -in in"},
      {"Shadowsocks", shadowsocks("2022-blake3-aes-128-gcm", ""), shadowsocks("2022-blake3-aes-128-gcm", a),
       "+user a@in \"2022-blake3-aes-128-gcm\""},
      {"its method", shadowsocks("aes-128-gcm", a), shadowsocks("aes-256-gcm", a), "+in in, -in in"},
      {"MASQUE", inboundOf("masque", R"({"clients":[]})"), inboundOf("masque", R"({"clients":[)" + a + "]}"),
       "+user a@in"},
  };
  for (const auto& expected : cases) {
    Config running;
    Config next;
    if (expected.Old) running.InboundConfigs = {*expected.Old};
    if (expected.New) next.InboundConfigs = {*expected.New};
    EXPECT_EQ(planOf(running, next), expected.Plan) << expected.What;
  }
}

TEST(HotDiff, PlansChangesOfSections) {
  const struct {
    const char* What;
    RawJson Config::*Section;
    const char* Old;
    const char* New;
    const char* Plan;
  } cases[] = {
      {"white space and order", &Config::LogConfig, R"({"a":1,"b":[]})", R"({ "b": [], "a": 1 })", ""},
      {"log level", &Config::LogConfig, R"({"a":1})", R"({"a":2})", "restart"},
      {"1 is not 1.0", &Config::LogConfig, R"({"a":1})", R"({"a":1.0})", "restart"},
      {"null is absent", &Config::DNSConfig, "", "null", ""},
      {"a new rule", &Config::RouterConfig, R"({"rules":[]})", R"({"rules":[1]})", "routing"},
      {"a new balancer", &Config::RouterConfig, R"({})", R"({"balancers":[1]})", "routing"},
      {"a new strategy", &Config::RouterConfig, R"({})", R"({"domainStrategy":"AsIs"})", "restart"},
      {"no routing", &Config::RouterConfig, R"({})", "", "restart"},
      {"the default outbound", &Config::OutboundConfigs, R"([{"tag":"a"}])", R"([{"tag":"a","x":1}])",
       "+out {\"tag\":\"a\",\"x\":1}, -out a"},
      {"the second one", &Config::OutboundConfigs, R"([{"tag":"a"},{"tag":"b"}])",
       R"([{"tag":"a"},{"tag":"b", "x":1},{"tag":"c"}])",
       "+out {\"tag\":\"b\", \"x\":1}, +out {\"tag\":\"c\"}, -out b"},
      {"one that goes", &Config::OutboundConfigs, R"([{"tag":"a"},{"tag":"b"}])", R"([{"tag":"a"}])",
       "-out b"},
      {"one without a tag", &Config::OutboundConfigs, R"([{"tag":"a"}])", R"([{"tag":"a"},{}])", "restart"},
      {"none left", &Config::OutboundConfigs, R"([{"tag":"a"}])", "[]", "restart"},
  };
  Config base = test::EmptyConfig();
  for (const auto& expected : cases) {
    Config running = base;
    Config next = base;
    (running.*expected.Section).Text = expected.Old;
    (next.*expected.Section).Text = expected.New;
    EXPECT_EQ(planOf(running, next), expected.Plan) << expected.What;
  }
}

TEST(HotDiff, AReverseClientsOutboundNeverBecomesTheDefaultOne) {
  Config running = test::EmptyConfig();
  running.InboundConfigs = {test::Vless("in", {})};
  running.InboundConfigs[0].Settings.Text = R"({"clients":[{"email":"a","reverse":{"tag":"r"}}]})";
  Config next = running;
  running.OutboundConfigs.Text = R"([{"tag":"a"},{"tag":"b"}])";
  next.OutboundConfigs.Text = R"([{"tag":"b"},{"tag":"a"}])";
  EXPECT_EQ(planOf(running, next), "restart");
}

TEST(HotDiff, OpensNoWireguardTunnelBesideTheOldOne) {
  const Config base = test::EmptyConfig();
  const auto configOf = [&](const char* tag, const char* server, int mtu) {
    const json::array peers{json::object{{"publicKey", server}}};
    const json::object settings{{"secretKey", "k"}, {"mtu", mtu}, {"peers", peers}};
    const json::array outbounds{
        json::object{{"tag", "first"}},
        json::object{{"tag", tag}, {"protocol", "wireguard"}, {"settings", settings}}};
    Config config = base;
    config.OutboundConfigs.Text = CompactJson(outbounds);
    return config;
  };
  const Config running = configOf("warp", "s", 1400);
  EXPECT_EQ(planOf(running, configOf("warp", "s", 1300)), "restart");
  EXPECT_EQ(planOf(running, configOf("renamed", "s", 1400)), "restart");
  EXPECT_THAT(planOf(running, configOf("warp", "another", 1400)), testing::EndsWith("-out warp"));
}

TEST(HotDiff, LeavesTheApiInboundAlone) {
  Config running = test::EmptyConfig();
  Config next = running;
  next.InboundConfigs.front().Port += 1;
  EXPECT_EQ(planOf(running, next), "restart");

  running.InboundConfigs = {test::Vless("mine", {})};
  running.API = next.API = {R"({"tag":"mine"})"};
  next.InboundConfigs = {test::Vless("mine", {"a"}, running.InboundConfigs.front().Port)};
  EXPECT_EQ(planOf(running, next), "restart");
}

TEST(HotDiff, OfTheClientsOfOneInbound) {
  const InboundConfig old = test::Vless("in-1", {"a"});
  const auto same = core::InboundUserOps(old, old);
  ASSERT_TRUE(same);
  EXPECT_TRUE(same->Empty());
  const auto more = core::InboundUserOps(old, test::Vless("in-1", {"b"}, old.Port));
  ASSERT_TRUE(more);
  EXPECT_THAT(more->AddedUsers, SizeIs(1));
  InboundConfig other = old;
  other.StreamSettings = {"{}"};
  EXPECT_FALSE(core::InboundUserOps(old, other));
}

TEST(CanonicalJson, ReadsTheFirstValueWithNumbersAsTheyAre) {
  const std::map<std::string, std::optional<std::string>> cases{
      {"", ""},
      {" null ", ""},
      {R"({"b": 1.50, "a": [ 1e2, 12345678901234567890123 ], "b": 2}x)",
       R"({"a":[1e2,12345678901234567890123],"b":2})"},
      {R"("é")", R"("é")"},
      {"12", "12"},
      {"[null,true,{}]", "[null,true,{}]"},
      {"{", std::nullopt},
  };
  for (const auto& [text, canonical] : cases) EXPECT_EQ(core::CanonicalJson(text), canonical) << text;
}

}  // namespace
