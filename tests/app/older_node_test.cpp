// A node whose program is older than a field costs nobody the field's value.
#include <set>

#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "app/older_panel.h"
#include "model/inbounds/document.h"
#include "model/inbounds/pushed_fields.h"
#include "support/json.h"
#include "support/ports.h"

namespace {

// The master knows the node only by the port of an OlderPanel, which takes chosen keys out of
// whatever passes. The node itself is up to date, so the tests can read there what really arrived.
class OlderNodeTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    NodePanelsTest::SetUp();
    if (IsSkipped()) return;
    // Built here and not with the fixture, because the node's port is known only after the base
    // has started it.
    older_.emplace(node_->Port);
    nodeId_ = connect(request(*node_, older_->Port()));
    inbound_ = addInbound(*master_, "far", test::FreePort(), nodeId_);
    call(*master_, "/clients/add",
         {{"client", {{"email", "ann"}, {"enable", true}, {"subId", "key"}}}, {"inboundIds", {inbound_}}});
    settle();
  }

  // Probes first, as what the node seems to know may have changed since the last time, then syncs
  // until nothing should be left to do.
  void settle() {
    probe(nodeId_);
    for (int i = 0; i < 3; ++i) sync(nodeId_);
  }

  // Saves the inbound or ann with another value for the key.
  void change(const std::string& route, json::object form, const std::string& key, const json::value& value) {
    form[key] = value;
    call(*master_, route, form);
  }

  // Gives null if ann lacks the key. None of the expected values is null, so a lost key can't pass
  // for a kept one. Each panel has a single inbound here, hence the first row.
  static json::value valueOfAnn(const test::RunningPanel& panel, const std::string& key) {
    const auto settings =
        SettingsDocument::Parse(column(panel, "SELECT settings FROM inbounds").at(0)).value();
    const json::value* value = settings.FindClient("ann")->if_contains(key);
    return value ? *value : nullptr;
  }

  json::object inboundOn(const test::RunningPanel& panel) {
    return panel.Get("/inbounds/list").at("obj").at(0).as_object();
  }

  std::optional<test::OlderPanel> older_;
  std::int64_t nodeId_ = 0;
  std::int64_t inbound_ = 0;
};

TEST_P(OlderNodeTest, KeepsWhatItDoesNotKnowAndTheNodeGetsItWithItsUpdate) {
  const json::object ofClients{{"adTag", "0123456789abcdef0123456789abcdef"},
                               {"limitIp", 3},
                               {"tgId", 7},
                               {"group", "friends"},
                               {"resetMax", 5},
                               {"resetDay", 3}};
  const json::object ofInbounds{
      {"remark", "home"},          {"subSortIndex", 4},          {"total", 1 << 30},
      {"trafficReset", "monthly"}, {"trafficResetDay", 9},       {"excludeFromSub", true},
      {"disableFlow", true},       {"shareAddr", "example.com"}, {"shareAddrStrategy", "custom"}};
  // These are never forgotten in this test. Each other pushed field needs a value in ofInbounds,
  // and the loop below fails until it has one.
  const std::set<std::string_view> alwaysKnown{"enable",   "expiryTime",     "listen",  "port",
                                               "protocol", "streamSettings", "sniffing"};
  for (const Field& field : PushedInboundFields())
    ASSERT_TRUE(ofInbounds.contains(field.Json) || alwaysKnown.contains(field.Json))
        << "A new field of inbounds? Add " << field.Json << " with a value to ofInbounds";
  json::object ann{{"email", "ann"}, {"enable", true}, {"subId", "key"}};
  for (const auto& [key, value] : ofClients) {
    // Replaces the set, so only one key is unknown at a time, and the keys of earlier rounds get
    // through again.
    older_->Forget({key});
    settle();
    change("/clients/update/ann", ann, key, value);
    // The form replaces the whole client, so it has to carry the values of the earlier rounds as
    // well.
    ann[key] = value;
    settle();
    EXPECT_EQ(valueOfAnn(*master_, key), value) << key;
    // The change itself may cost a push, so the count starts after it has settled. From then on
    // the missing key in the node's answers must not look like a difference, or the master would
    // push without end.
    older_->Pushes = 0;
    settle();
    EXPECT_EQ(older_->Pushes, 0) << key;
  }
  for (const auto& [key, value] : ofInbounds) {
    older_->Forget({key});
    settle();
    // The form is the inbound as the master lists it, so the values set in earlier rounds go
    // along.
    change(fmt::format("/inbounds/update/{}", inbound_), inboundOn(*master_), key, value);
    settle();
    EXPECT_EQ(inboundOn(*master_).at(key), value) << key;
    older_->Pushes = 0;
    settle();
    EXPECT_EQ(older_->Pushes, 0) << key;
  }
  // No node may be left with a push still due.
  EXPECT_THAT(column(*master_, "SELECT name FROM nodes WHERE config_dirty"), testing::IsEmpty());

  // From here on everything passes, and the node has to get the last missing values without
  // another change at the master.
  older_->Forget({});
  settle();
  for (test::RunningPanel* panel : {master_, node_}) {
    for (const auto& [key, value] : ofClients) EXPECT_EQ(valueOfAnn(*panel, key), value) << key;
    for (const auto& [key, value] : ofInbounds) EXPECT_EQ(inboundOn(*panel).at(key), value) << key;
  }
}

TEST_ON_BOTH_ENGINES(OlderNodeTest);

}  // namespace
