/*
 * Creates, changes and tries out nodes through the registry, and compares its answers with the
 * rows in the database. Each test starts from the same valid request and alters what it is about;
 * SQL sets what a node would otherwise report, such as its status or guid. No node has to answer,
 * since the addresses are from a range reserved for documentation.
 */
#include "nodes/registry.h"

#include <gmock/gmock.h>

#include "db/record.h"
#include "store/nodes/pending.h"
#include "wiring/wings.h"
#include "wiring/wiring_fixture.h"

namespace {

class RegistryTest : public test::WiringTest {
 protected:
  void SetUp() override {
    WiringTest::SetUp();
    // Skipping in the base class doesn't end this method, hence the question.
    if (!IsSkipped()) wings_.emplace(Storage(), wiring::Wings::Hooks());
  }
  void TearDown() override {
    // The wings use the storage that the base class takes down next.
    wings_.reset();
    WiringTest::TearDown();
  }

  nodes::Registry& registry() { return wings_->Nodes.Registry; }
  nodes::NodeMutationRequest request() {
    return {.Name = "far", .Address = "192.0.2.1", .Port = 2053, .ApiToken = "secret", .Enable = true};
  }
  Node stored(std::int64_t id) { return db::First<Node>(Database(), "WHERE id = ?", id).value(); }

  std::optional<wiring::Wings> wings_;
};

TEST_P(RegistryTest, NothingThatIsShownHoldsTheToken) {
  const Node node = registry().CreateFromRequest(request()).value();
  const std::string shown = ToJson(registry().GetAll().value()).Text;
  EXPECT_THAT(shown, testing::HasSubstr(R"("hasApiToken":true)"));
  EXPECT_THAT(shown, testing::Not(testing::HasSubstr("secret")));
  EXPECT_EQ(registry().CreateFromRequest(request()).error().Is(db::UniqueViolation), true);

  // A token that can't be decrypted must not make the node unreadable: it is still returned, as
  // one without a token, with the reason in LastError.
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET api_token = 'enc:v1:lost:AAAA'"));
  const Node locked = registry().GetById(node.Id).value();
  EXPECT_FALSE(locked.HasApiToken);
  EXPECT_THAT(locked.LastError, testing::StartsWith("token decrypt failed: "));
}

TEST_P(RegistryTest, AnUpdateKeepsWhatTheRequestDoesNotSay) {
  const std::int64_t id = registry().CreateFromRequest(request())->Id;
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET guid = 'g', status = 'online'"));
  // Sends the basic request without a token, changed by edit, and returns the error's text, or ""
  // on success. An empty token means that the stored one stays.
  const auto update = [&](const std::function<void(nodes::NodeMutationRequest&)>& edit) {
    nodes::NodeMutationRequest wanted = request();
    wanted.ApiToken = "";
    edit(wanted);
    const auto done = registry().UpdateFromRequest(id, wanted);
    return done ? "" : done.error().Text;
  };
  const auto before = wings_->Runtime.Router.RemoteFor(id).value();
  EXPECT_EQ(update([](auto& wanted) { wanted.Port = 1; }), "");
  EXPECT_EQ(stored(id).ApiToken, "secret");
  // A new port can lead to another panel, so the status goes from online back to unknown, while
  // the guid is kept.
  EXPECT_EQ(stored(id).Guid + stored(id).Status, "gunknown");
  EXPECT_TRUE(stored(id).ConfigDirty);
  // Whoever still holds the old remote keeps its old port; the router gives out a new remote.
  EXPECT_EQ(before->Node().Port, 2053);
  EXPECT_EQ(wings_->Runtime.Router.RemoteFor(id).value()->Node().Port, 1);

  // Puts the port back to 2053, so that the next update changes nothing but the remark. The status
  // must then stay online.
  EXPECT_EQ(update([](auto&) {}), "");
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET status = 'online'"));
  EXPECT_EQ(update([](auto& wanted) { wanted.Remark = "moved"; }), "");
  EXPECT_EQ(stored(id).Status, "online");

  EXPECT_EQ(update([](auto& wanted) {
              wanted.ClearApiToken = true;
              wanted.Enable = false;
            }),
            "");
  EXPECT_EQ(stored(id).ApiToken, "");
  // The basic request enables the node again, but no token is left to keep. The update is refused
  // as a whole, so the node stays disabled.
  EXPECT_EQ(update([](auto&) {}), "apiToken is required unless mtls is enabled\n");
  EXPECT_FALSE(stored(id).Enable);
  EXPECT_EQ(registry().UpdateFromRequest(99, request()).error().Is(db::NotFound), true);
}

TEST_P(RegistryTest, ATrialUsesTheStoredTokenUnlessItHasItsOwn) {
  const std::int64_t id = registry().CreateFromRequest(request())->Id;
  nodes::NodeMutationRequest wanted = request();
  wanted.ApiToken = "";
  wanted.Address = "192.0.2.2";
  EXPECT_EQ(registry().RuntimeNodeFromRequest(id, wanted)->ApiToken, "secret");
  // With the id 0 there is no stored node whose token could be used, so the trial needs its own.
  EXPECT_FALSE(registry().RuntimeNodeFromRequest(0, wanted));
  wanted.ApiToken = "new";
  EXPECT_EQ(registry().RuntimeNodeFromRequest(id, wanted)->ApiToken, "new");
  // A trial with another address leaves the row as it was.
  EXPECT_EQ(stored(id).Address, "192.0.2.1");
}

TEST_P(RegistryTest, AnUpdateOfPanelsReportsOnEachNode) {
  const std::int64_t offline = registry().CreateFromRequest(request())->Id;
  nodes::NodeMutationRequest other = request();
  other.Name = "off";
  other.Enable = false;
  const std::int64_t disabled = registry().CreateFromRequest(other)->Id;
  // One bad entry doesn't stop the others, and the results come in the order of the ids. An
  // unknown id has no name to show, and a node that has never answered counts as offline.
  const auto results =
      registry().UpdatePanels(Context(), {disabled, 99, offline}, runtime::Remote::Channel::OfNode);
  std::vector<std::string> lines;
  for (const auto& result : results) lines.push_back(result.Name + ": " + result.Error);
  EXPECT_THAT(lines,
              testing::ElementsAre("off: node is disabled", ": node not found", "far: node is offline"));
}

TEST_ON_BOTH_ENGINES(RegistryTest);

}  // namespace
