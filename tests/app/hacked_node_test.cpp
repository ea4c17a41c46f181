// Somebody has taken over a node, and has it tell whatever he likes.
#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "support/ports.h"

namespace {

using test::RunningPanel;
using testing::HasSubstr;
using testing::Not;

// The node `node_` lies here, and a second, honest one runs beside it. Each test edits the
// database of `node_` directly, lets the panels synchronise with `settle()`, and then compares
// what the main panel has with what it had before.
class HackedNodeTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    NodePanelsTest::SetUp();
    // GTEST_SKIP in the base's SetUp leaves just that function, so this one has to stop by itself;
    // `master_` can't be used then.
    if (IsSkipped()) return;
    id_ = connect();
    const RunningPanel& honest = StartPanel();
    ids_ = {id_, connect(request(honest, honest.Port))};
    far_ = addInbound(*master_, "far", test::FreePort(), id_);
    addInbound(*master_, "farther", test::FreePort(), id_);
    const std::int64_t elsewhere = addInbound(*master_, "elsewhere", test::FreePort(), ids_[1]);
    const std::int64_t local = addInbound(*master_, "local", test::FreePort());
    // The clients differ in what the hacked node may know. "accomplice" stays on its inbound, so
    // the node rightly has its keys. "left" was there once, "local" and "elsewhere" are on other
    // inbounds, and "nowhere" ends up on none.
    add("accomplice", {far_, local});
    add("left", {far_, local});
    add("local", {local});
    add("elsewhere", {elsewhere});
    add("nowhere", {local});
    call(*master_, "/clients/nowhere/detach", {{"inboundIds", {local}}});
    settle();
    call(*master_, "/clients/left/detach", {{"inboundIds", {far_}}});
    settle();
    // The keys are renewed after the node has lost the client. Before that, it would still know
    // the present keys of "left", and its word about him would count.
    call(*master_, "/clients/left/renewAccess", {});
    // Who is added with others at once has the date of their creation.
    execute(*master_, "UPDATE clients SET created_at = 7");
  }

  // ASSERT_TRUE returns from the function it stands in, so a failed statement is reported but the
  // calling test goes on.
  static void execute(const RunningPanel& panel, const std::string& sql) {
    ASSERT_TRUE(panel.Panel->Wings.Storage.Database.Execute(sql)) << sql;
  }

  void add(const std::string& email, const json::array& inbounds) const {
    call(*master_, "/clients/add",
         {{"client", {{"email", email}, {"enable", true}, {"totalGB", 1000}}}, {"inboundIds", inbounds}});
  }

  // Limits are enforced after each node's report, so that a false report of traffic has its chance
  // to switch a client off before the next node is asked.
  void settle(int runs = 4) const {
    for (int i = 0; i < runs; ++i)
      for (const std::int64_t id : ids_) {
        probe(*master_, id);
        master_->Panel->Wings.Nodes.Sync.Run(Context(), id, {.ClientIps = true, .GlobalTraffic = true});
        master_->Panel->Wings.Traffic.Charge.EnforceLimits();
      }
  }

  // All that the main panel has of those whose keys the node doesn't know.
  std::vector<std::string> victims() const {
    // Each row becomes one string, and ORDER BY fixes the order, so two calls can be compared as
    // plain text. The third query includes the accomplice as well: not even his own client may get
    // onto another inbound or lose one.
    std::vector<std::string> all;
    for (
        const char* sql :
        {"SELECT email || ' ' || sub_id || ' ' || uuid || ' ' || password || ' ' || total_gb || ' ' || "
         "expiry_time || ' ' || limit_ip || ' ' || tg_id || CASE WHEN enable THEN ' on' ELSE ' off' END FROM "
         "clients WHERE email <> 'accomplice' ORDER BY email",
         "SELECT email || ' ' || up || ' ' || down || ' ' || total || ' ' || expiry_time || CASE WHEN enable "
         "THEN ' on' ELSE ' off' END FROM client_traffics WHERE email <> 'accomplice' ORDER BY email",
         "SELECT clients.email || ' on ' || inbounds.tag FROM clients JOIN client_inbounds ON client_id = "
         "clients.id JOIN inbounds ON inbounds.id = inbound_id ORDER BY clients.email, inbounds.tag"})
      for (std::string& row : column(*master_, sql)) all.push_back(std::move(row));
    return all;
  }

  // `id_` is the hacked node and also the first of `ids_`; `ids_[1]` is the honest one. `far_` is
  // an inbound of the hacked node.
  std::int64_t id_ = 0;
  std::vector<std::int64_t> ids_;
  std::int64_t far_ = 0;
};

TEST_P(HackedNodeTest, ChangesNobodyWhosePresentKeysItLacks) {
  const std::vector<std::string> before = victims();
  // `|| ''` turns the number into text, as the helper returns strings.
  const std::string own = there("SELECT id || '' FROM inbounds").front();
  const std::int64_t unseen = addInbound(*node_, "unseen", test::FreePort());
  // The node gets its own clients under the victims' names. The form gives no keys, and every
  // value in it differs from the main panel's (quota 1 instead of 1000, disabled instead of
  // enabled), so whatever the main panel took over would show in `victims()`.
  for (const char* email : {"left", "local", "elsewhere", "nowhere"}) {
    execute(*node_, fmt::format("DELETE FROM client_traffics WHERE email = '{}'", email));
    execute(*node_, fmt::format("DELETE FROM clients WHERE email = '{}'", email));
    call(*node_, "/clients/add",
         {{"client",
           {{"email", email},
            {"enable", false},
            {"totalGB", 1},
            {"limitIp", 1},
            {"tgId", 5},
            {"expiryTime", 9}}},
          {"inboundIds", {std::stoll(own), unseen}}});
  }
  // This is a real subscription id of the main panel, with which the node can claim to know the
  // client "local".
  const std::string stranger = column(*master_, "SELECT sub_id FROM clients WHERE email = 'local'").front();
  struct Lie {
    const char* Story;
    std::string Sql;
  };
  // The lies add up: nothing is undone between them, so each is told on top of the earlier ones,
  // and their order is part of the test.
  const Lie lies[] = {
      {"they have used much", "UPDATE client_traffics SET up = 1000000000000"},
      {"they were created together with one of its own",
       "UPDATE inbounds SET settings = REPLACE(settings, '\"created_at\": ', '\"created_at\": 7, \"was\": "
       "')"},
      {"it has an older database", "UPDATE node_sync_marks SET marks = '1-older'"},
      {"they have used much on an inbound that doesn't list them",
       "UPDATE client_traffics SET up = 2000000000000, inbound_id = (SELECT MAX(id) FROM inbounds)"},
      {"nobody has put them on the inbound that lists them",
       "DELETE FROM client_inbounds WHERE client_id IN (SELECT id FROM clients WHERE email <> 'accomplice')"},
      {"it has seen a later database", "UPDATE node_sync_marks SET marks = '9999999999999-later'"},
      {"they have used nothing beside their nodes", "UPDATE client_global_traffics SET beside_up = 0"},
      {"they have a stranger's subscription id",
       "UPDATE inbounds SET settings = REPLACE(settings, '\"subId\": \"', '\"subId\": \"" + stranger +
           "\", \"was\": \"')"},
      {"its own client has their names, too, in capitals",
       R"(UPDATE inbounds SET settings = REPLACE(settings, '"email": "accomplice"',
          '"email": "accomplice", "EMAIL": "local", "SUBID": ")" +
           stranger + R"("'))"},
      {"their names have blanks",
       "UPDATE inbounds SET settings = REPLACE(settings, '\"email\": \"', '\"email\": \" ')"},
      {"it has no traffic rows of them", "DELETE FROM client_traffics WHERE email <> 'accomplice'"},
  };
  for (const auto& [story, sql] : lies) {
    execute(*node_, sql);
    settle(8);  // it may say so for long
    EXPECT_EQ(Join(victims(), "\n"), Join(before, "\n")) << story;
    // `victims()` can't show a leak in the other direction. If the main panel believed that a
    // victim belongs to the node, it might send his keys there, so the node's inbounds are
    // searched for each of them.
    const std::string known = Join(there("SELECT settings FROM inbounds"), "");
    for (const std::string& secret : column(*master_, "SELECT uuid FROM clients WHERE email <> 'accomplice'"))
      EXPECT_THAT(known, Not(HasSubstr(secret))) << story;
  }
}

// In a routing rule, the core takes a user "regexp:.*" as a pattern for everybody. If the main
// panel followed the node's renaming of "accomplice" in its rules, this rule would block all
// clients.
TEST_P(HackedNodeTest, ChangesNoRuleThatIsForOthers) {
  store::Settings& settings = master().Storage.Settings;
  json::object config = ParseJsonObject(settings.GetXrayConfigTemplate().value()).value();
  // `rules` refers into `config`, so the new rule is in the text saved below. The count is taken
  // with it included.
  json::array& rules = config["routing"].at("rules").as_array();
  rules.push_back({{"type", "field"}, {"user", {"accomplice"}}, {"outboundTag", "blocked"}});
  const std::size_t count = rules.size();
  ASSERT_TRUE(settings.SetString("xrayTemplateConfig", CompactJson(config)));

  const std::int64_t api = addInbound(*node_, "its-own", test::FreePort());
  // Tables and inbound settings get the same new name, so the node's story is consistent wherever
  // the main panel looks.
  for (const char* table : {"clients", "client_traffics"})
    execute(*node_, fmt::format("UPDATE {} SET email = 'regexp:.*' WHERE email = 'accomplice'", table));
  execute(*node_, R"(UPDATE inbounds SET settings = REPLACE(settings, '"accomplice"', '"regexp:.*"'))");
  execute(*node_, fmt::format("UPDATE inbounds SET tag = 'api' WHERE id = {}", api));
  // The main panel must first see the inbound with the tag "api" and later see it gone. Without
  // this round it would never hear of the tag, and nothing could tempt it to drop rules that name
  // it.
  settle();
  execute(*node_, fmt::format("DELETE FROM inbounds WHERE id = {}", api));
  settle();
  const std::string after = settings.GetXrayConfigTemplate().value();
  EXPECT_THAT(after, Not(HasSubstr("regexp:.*")));
  // The count catches a rule that was removed, which the search for the pattern above can't.
  EXPECT_EQ(Elements(At(ParseJson(after).value(), "routing"), "rules").size(), count);
}

// A customer may have a client on the main panel and another that the node's operator has made.
TEST_P(HackedNodeTest, AnHonestOperatorNoticesNothing) {
  // The same Telegram id on both sides makes the two look like one customer. The main panel must
  // neither merge them nor write its "local" into the operator's list.
  call(*master_, "/clients/update/local", {{"email", "local"}, {"enable", true}, {"tgId", 42}});
  const std::int64_t own = std::stoll(there("SELECT id || '' FROM inbounds").front());
  const auto accounts = [&] { return there("SELECT email || ' ' || tg_id FROM clients ORDER BY email"); };
  call(*node_, "/clients/add",
       {{"client", {{"email", "his"}, {"enable", true}, {"tgId", 42}}}, {"inboundIds", {own}}});
  const std::vector<std::string> before = accounts();
  settle();
  for (const char* email : {"accomplice", "his"})  // so that the node gets them from here
    EXPECT_TRUE(master().Changes.Directory.SetClientIpLimitByEmail(email, 3));
  settle();
  EXPECT_EQ(Join(accounts(), "\n"), Join(before, "\n"));
}

// TEST_P only describes tests; they run once the suite is instantiated, here for each database
// engine.
TEST_ON_BOTH_ENGINES(HackedNodeTest);

}  // namespace
