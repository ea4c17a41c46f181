// A panel that several masters have as their node. Each leads some of its inbounds, and sends calls for one
// inbound at a time. Their clients are the same people.
#include <gmock/gmock.h>

#include "changes/changes_fixture.h"
#include "support/agreement.h"

namespace {

using changes::Sender;
using testing::IsEmpty;

// Checks which values of a master's form count when forms arrive out of order. The quota, which
// both inbounds share, goes by the form's `UpdatedAt`, while the flow belongs to the inbound the
// form was sent for.
class MastersTest : public test::ChangesTest {
 protected:
  void SetUp() override {
    ChangesTest::SetUp();
    // A skip in the base's SetUp returns from that function alone, so this one has to stop by
    // itself.
    if (IsSkipped()) return;
    const Inbound tls{.Protocol = "vless", .StreamSettings = {R"({"network":"tcp","security":"reality"})"}};
    Client ann = Named("ann");
    ann.TotalGB = 5;
    // The tests move `Now` on by 10'000 before they send, so a form of `Now - 5000` is still later
    // than this stamp.
    ann.CreatedAt = ann.UpdatedAt = Now;
    for (std::int64_t& id : ids_) id = AddInbound(tls, {ann});
  }
  void TearDown() override {
    if (!IsSkipped()) {
      EXPECT_THAT(test::Disagreements(Database()), IsEmpty());
    }
    ChangesTest::TearDown();
  }

  // Sends the form of a master that leads one inbound, as of a moment.
  Result<void> send(std::int64_t inboundId, Client form, UnixMs moment) {
    form.UpdatedAt = moment;
    return Changes().Directory.UpdateByEmail(
        "ann", {.Client = form, .InboundIds = {inboundId}, .Sender = Sender::Master});
  }

  // Returns the quota and the flow on each inbound.
  std::string state() {
    // One entry per inbound in the order of `ids_`: "7 7 with flow " is a quota of 7 on both and a
    // flow on the second alone.
    std::string text;
    for (const std::int64_t id : ids_) {
      const Client ann = StoredClient(id, "ann");
      text += fmt::format("{}{} ", ann.TotalGB, ann.Flow.empty() ? "" : " with flow");
    }
    return text;
  }

  std::array<std::int64_t, 2> ids_{};
};

TEST_P(MastersTest, ALaterFormCountsEverywhereAndAnEarlierOneForItsInboundAlone) {
  Now += 10'000;
  Client form = StoredClient(ids_[0], "ann");
  form.TotalGB = 7;
  ASSERT_TRUE(send(ids_[0], form, Now - 5000));
  EXPECT_EQ(state(), "7 7 ");

  // The other master doesn't know of that yet.
  form = Named("ann");
  form.TotalGB = 5;
  form.Flow = "xtls-rprx-vision";
  // `Now - 6000` is earlier than the `Now - 5000` already taken in, so the quota of 5 loses to 7,
  // but the flow is stored on this inbound.
  ASSERT_TRUE(send(ids_[1], form, Now - 6000));
  EXPECT_EQ(state(), "7 7 with flow ");

  form.TotalGB = 9;
  form.Flow = "";
  // Later than both forms before it, so 9 reaches both inbounds. The empty flow is for the first
  // inbound, and the second keeps its own.
  ASSERT_TRUE(send(ids_[0], form, Now - 4000));
  EXPECT_EQ(state(), "9 9 with flow ");
}

TEST_P(MastersTest, AFormThatComesTwiceChangesNothing) {
  Client form = StoredClient(ids_[0], "ann");
  form.TotalGB = 7;
  Now += 10'000;
  ASSERT_TRUE(send(ids_[0], form, Now));
  const auto before = test::Dump(Database());
  Now += 10'000;
  // The same moment as in the first call, though the clock has moved on. Comparing dumps would
  // also show a mere change of a time stamp.
  ASSERT_TRUE(send(ids_[0], form, Now - 10'000));
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_P(MastersTest, ARenameCountsWheneverItComes) {
  Now += 10'000;
  ASSERT_TRUE(Changes().Directory.SetClientQuotaByEmail("ann", 0));
  Client form = StoredClient(ids_[0], "ann");
  form.Email = "anna";
  form.TotalGB = 5;
  // The quota became 0 at `Now`, so the form's 5 from 5000 ms earlier is out of date, yet its new
  // email is taken on by both inbounds.
  ASSERT_TRUE(send(ids_[0], form, Now - 5000));
  for (const std::int64_t id : ids_) EXPECT_EQ(StoredClient(id, "anna").TotalGB, 0);
}

TEST_P(MastersTest, AClientWhoJoinsBringsOnlyLaterValues) {
  Now += 10'000;
  const auto join = [&](std::int64_t quota, UnixMs moment) {
    Client form = Named("ann");
    form.TotalGB = quota;
    form.UpdatedAt = moment;
    const std::int64_t id = AddInbound({.Protocol = "trojan"});
    return Changes()
        .Directory
        .Create({.Client = form, .InboundIds = {id}}, Sender::Master, {"email", "subId", "totalGB", "flow"})
        .has_value();
  };
  // Ann's stamp is at `Now - 10'000`, so a quota of 3 from `Now - 20'000` is dropped and the 8
  // from `Now` below wins. The inbounds that `join` adds don't appear in `state()`.
  EXPECT_TRUE(join(3, Now - 20'000));
  EXPECT_EQ(state(), "5 5 ");
  EXPECT_TRUE(join(8, Now));
  EXPECT_EQ(state(), "8 8 ");
}

TEST_P(MastersTest, WholeInboundsBringTheirClientsValuesToTheirOtherInbounds) {
  Now += 10'000;
  Inbound inbound = StoredInbound(ids_[0]);
  inbound.Port = 443;
  const auto withQuota = [](Inbound inbound, int quota, UnixMs moment) {
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([&](json::object& entry) {
      entry["totalGB"] = quota;
      entry["updated_at"] = moment;
      return true;
    });
    inbound.Settings.Text = settings.Text();
    return inbound;
  };
  ASSERT_TRUE(Changes().Inbounds.UpdateInbound(withQuota(inbound, 6, Now - 1000), Sender::Master));
  EXPECT_EQ(state(), "6 6 ");

  // The added inbounds must not repeat the tag and port of the one they are copied from.
  inbound.Tag = "";
  inbound.Port = 444;
  // The update above was stamped `Now - 1000`, so this quota of 7 from `Now - 2000` doesn't count,
  // even though it comes with a new inbound. Stamped `Now`, it does.
  ASSERT_TRUE(Changes().Inbounds.AddInbound(withQuota(inbound, 7, Now - 2000), Sender::Master));
  EXPECT_EQ(state(), "6 6 ");
  inbound.Port = 445;
  ASSERT_TRUE(Changes().Inbounds.AddInbound(withQuota(inbound, 7, Now), Sender::Master));
  EXPECT_EQ(state(), "7 7 ");
}

TEST_ON_BOTH_ENGINES(MastersTest);

}  // namespace
