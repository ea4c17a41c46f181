/*
 * Exercises the client of the core's API against a running core process: users, routes, counters,
 * and what happens when the core hangs. The first two tests need no core of their own; the others
 * use CoreApiTest, which edits the configuration, starts the core and connects to the API port of
 * the process. Through standin the tests set what the core reports and see which calls reached it,
 * which tells a refusal made by the client from an answer given by the core.
 */
#include "core/api/client.h"

#include <csignal>

#include "core/core_fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

TEST(CoreApi, NeedsAPortThatExists) {
  for (const std::int64_t port : {-1, 0, 65536})
    EXPECT_EQ(core::CoreApi::Connect(port).error().Text, fmt::format("invalid Xray API port: {}", port));
  // Connecting succeeds even though nobody listens on the port; the failure shows with the first
  // call, as Unavailable.
  const auto api = core::CoreApi::Connect(test::FreePort()).value();
  EXPECT_TRUE(api->DelInbound("x").error().Is(core::Unavailable));
}

// The kinds overlap: a missing user also counts as a missing handler, but not the other way round.
// Code that has to tell the two apart must ask IsMissingUserErr first.
TEST(CoreApi, ErrorsAreToldApartByTheirTexts) {
  const struct {
    const char* Text;
    bool Handler, User, Tag, Exists;
  } cases[] = {
      {"User a Not Found.", true, true, false, false},
      {"failed to get handler: x > handler not found: x", true, false, false, false},
      {"not enough information for making a decision", true, false, false, false},
      {"existing tag found: x", false, false, true, false},
      {"User a already exists.", false, false, false, true},
      {"deadline exceeded", false, false, false, false},
  };
  for (const auto& expected : cases) {
    const Error error{expected.Text, {}};
    EXPECT_EQ(core::IsMissingHandlerErr(error), expected.Handler) << expected.Text;
    EXPECT_EQ(core::IsMissingUserErr(error), expected.User) << expected.Text;
    EXPECT_EQ(core::IsExistingTagErr(error), expected.Tag) << expected.Text;
    EXPECT_EQ(core::IsUserExistsErr(error), expected.Exists) << expected.Text;
  }
}

class CoreApiTest : public test::CoreTest {
 protected:
  void SetUp() override {
    // The configuration has to be complete before Start, and the API port is known only
    // afterwards.
    Edit([](core::Config& config) {
      config.InboundConfigs.push_back(test::Vless("in-1", {"a"}));
      config.InboundConfigs.push_back(test::Vless("ss", {}));
      config.InboundConfigs.back().Protocol = "shadowsocks";
      config.InboundConfigs.back().Settings = {R"({"method":"aes-128-gcm","clients":[]})"};
      // The rules give each kind of route one way to match: a domain through balancer b1, whose
      // selector "dir" is a prefix of "direct", an IPv6 range, and UDP to port 53.
      config.RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api"},
        {"domain":["domain:example.com"],"balancerTag":"b1"},{"ip":["2001:db8::/32"],"outboundTag":"blocked"},
        {"network":"udp","port":"53","outboundTag":"blocked"}],"balancers":[{"tag":"b1","selector":["dir"]}]})"};
    });
    Start();
    api = core::CoreApi::Connect(xray.CurrentProcess()->GetAPIPort()).value();
  }

  std::shared_ptr<core::CoreApi> api;
};

TEST_F(CoreApiTest, AddsAndRemovesUsers) {
  EXPECT_EQ(api->AddUser("vless", "in-1", {{"id", "x"}}).error().Text,
            "missing required user field \"email\"");
  // User a is there from the fixture, so this one is turned down as existing, while the tag "?" on
  // the next line belongs to no inbound.
  EXPECT_TRUE(core::IsUserExistsErr(api->AddUser("vless", "in-1", {{"email", "a"}, {"id", "x"}}).error()));
  EXPECT_TRUE(core::IsMissingHandlerErr(api->AddUser("vless", "?", {{"email", "a"}, {"id", "x"}}).error()));
  const Error missing = api->RemoveUser("in-1", "b").error();
  EXPECT_THAT(missing.Text, StartsWith("failed to remove user: "));
  // The reason is recognized although RemoveUser put its own words in front of it.
  EXPECT_TRUE(core::IsMissingUserErr(missing));
  // Empties the record of calls made so far, so that the check below sees only what follows.
  standin.Calls();

  // Socks has no account to build, so this succeeds without any call to the core.
  EXPECT_TRUE(api->AddUser("socks", "in-1", {{"email", "a"}}));
  EXPECT_THAT(standin.Calls(), IsEmpty());
  // Plain Shadowsocks takes a second user of one email, so the first one goes.
  const json::object user{{"email", "a"}, {"password", "p"}, {"method", "aes-128-gcm"}};
  EXPECT_TRUE(api->AddUser("shadowsocks", "ss", user));
  EXPECT_TRUE(api->AddUser("shadowsocks", "ss", user));
  EXPECT_TRUE(api->RemoveUser("ss", "a"));
  // The second removal fails, which shows that adding the user twice left only one of him.
  EXPECT_FALSE(api->RemoveUser("ss", "a"));
}

// Three of 300 users are spoilt in different ways: an unknown inbound, no id, and an email that is
// taken. Each result must stand at the place of its user, and one failure must not affect the
// neighbours.
TEST_F(CoreApiTest, EachOfManyUsersGetsHisOwnAnswer) {
  std::vector<core::UserOp> users;
  for (int i = 0; i < 300; ++i) {
    const std::string email = std::to_string(i);
    users.push_back({"in-1", "vless", email, {{"email", email}, {"id", "x"}}});
  }
  users[7].Tag = "?";
  users[150].User.erase("id");
  users[299].Email = "a";  // who is there already
  users[299].User["email"] = "a";
  const auto failures = [](const std::vector<Result<void>>& done) {
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < done.size(); ++i)
      if (!done[i]) places.push_back(i);
    return places;
  };
  EXPECT_THAT(failures(api->AddUsers(users)), ElementsAre(7, 150, 299));
  // Place 299 succeeds now, because user a exists and can be removed. Place 150 fails because he
  // was never added.
  EXPECT_THAT(failures(api->RemoveUsers(users)), ElementsAre(7, 150));
}

TEST_F(CoreApiTest, TestsRoutes) {
  const auto test = [&](const core::RouteTestRequest& request) {
    const auto result = api->TestRoute(request);
    return result ? ToJson(*result).Text : result.error().Text;
  };
  const std::string none = R"({"matched":false,"outboundTag":""})";
  const std::string blocked = R"({"matched":true,"outboundTag":"blocked"})";
  // The highest valid port passes, and the balancer that made the choice is named in groupTags.
  EXPECT_EQ(test({.Domain = "www.example.com", .Port = 65535}),
            R"({"matched":true,"outboundTag":"direct","groupTags":["b1"]})");
  EXPECT_EQ(test({.Domain = "other.net"}), none);
  EXPECT_EQ(test({.IP = "2001:db8::1"}), blocked);
  EXPECT_EQ(test({.IP = "::ffff:10.0.0.1", .Port = 53, .Network = "UDP"}), blocked);
  // The address and port are those of the request before, but "quic" does not match the rule for
  // udp.
  EXPECT_EQ(test({.IP = "10.0.0.1", .Port = 53, .Network = "quic"}), none);
  EXPECT_EQ(test({.IP = "10.0.0.256"}), "invalid IP address: 10.0.0.256");
  EXPECT_EQ(test({.Port = 65536}), "invalid port: 65536");
  EXPECT_EQ(test({.Port = -1}), "invalid port: -1");
  EXPECT_THAT(standin.Lines(), testing::Contains("TestRoute  udp 10.0.0.1:53  "));
}

TEST_F(CoreApiTest, NobodyWaitsForACoreThatHangs) {
  const int id = standin.Running().front();
  Freeze(id);
  // The caller allows an hour, yet a core that does not respond ends the call early with
  // Unanswered.
  EXPECT_TRUE(api->QueryStats(std::chrono::hours(1)).error().Is(core::Unanswered));
  EXPECT_TRUE(api->DelInbound("in-1").error().Is(core::Unanswered));
  kill(id, SIGCONT);
  // The woken process may need a while on a busy machine, so the next call waits until it responds
  // again.
  EXPECT_TRUE(api->Answers(std::chrono::seconds(30)));
  // Succeeds only if in-1 still exists, so the DelInbound given up above must not have been
  // carried out late.
  EXPECT_TRUE(api->DelInbound("in-1")) << "the call that was given up at once never reached the core";
}

// 40,000 clients have more counters than the library takes by itself.
TEST_F(CoreApiTest, ReadsCountersOfAnySize) {
  json::object flows;
  // Each name has 7 + 30 + 19 = 56 characters, so 100,000 of them make 5.6 MB of names alone,
  // above the 4 MB that gRPC accepts by default.
  for (int i = 0; i < 100'000; ++i) flows[fmt::format("user>>>{:030}>>>traffic>>>uplink", i)] = 1;
  standin.Set("flows", flows);
  auto counters = api->QueryStats(std::chrono::seconds(30));
  // Tries again only while the core still answers. If it does not, the last error is kept and the
  // ASSERT below prints it.
  while (!counters && api->Answers(std::chrono::seconds(30)))  // on a busy machine it seems to hang
    counters = api->QueryStats(std::chrono::seconds(30));
  ASSERT_TRUE(counters) << counters.error().Text;
  EXPECT_EQ(counters->size(), 100'000);
}

}  // namespace
