#include "core/live/notes.h"

#include "core/core_fixture.h"

namespace {

using core::LiveChanges;
using core::LiveNotes;
using core::Presence;
using testing::ElementsAre;
using testing::IsEmpty;

// A core that was started with the clients ann and bob on "in-1".
class LiveNotesTest : public testing::Test {
 protected:
  static core::Config With(std::vector<core::InboundConfig> inbounds) {
    return {.InboundConfigs = std::move(inbounds)};
  }
  static core::InboundConfig First(const std::vector<std::string>& emails) {
    return test::Vless("in-1", emails, 1);
  }
  static core::InboundConfig Second(const std::vector<std::string>& emails) {
    return test::Vless("in-2", emails, 2);
  }

  void AddUser(const std::string& email, const std::string& id = "d342d11e-d424-4583-b36e-524ab1f0afa4") {
    const std::string account = core::LiveAccount("vless", {{"email", email}, {"id", id}});
    notes.Note({"in-1", email}, {.Is = Presence::Added, .IsConfirmed = true, .Account = account});
  }
  void RemoveUser(const std::string& email) {
    notes.Note({"in-1", email}, {.Is = Presence::Removed, .IsConfirmed = true});
  }
  void AddInbound(const core::InboundConfig& inbound) {
    const auto shared = std::make_shared<const core::InboundConfig>(inbound);
    notes.Note({inbound.Tag}, {.Is = Presence::Added, .IsConfirmed = true, .Inbound = shared});
  }

  core::HotDiff PlanFor(const core::Config& next) const {
    return core::ComputeHotDiff(notes.Read().Apply(recorded, next), next).value();
  }

  // Returns what a comparison would do to bring the core to `next`.
  std::vector<std::string> StepsTo(const core::Config& next) const {
    const core::HotDiff plan = PlanFor(next);
    std::vector<std::string> steps;
    for (const std::string& tag : plan.RemovedInboundTags) steps.push_back("-" + tag);
    for (const core::Handler& inbound : plan.AddedInbounds) steps.push_back("+" + inbound.Tag);
    for (const core::UserOp& user : plan.RemovedUsers) steps.push_back("-" + user.Email);
    for (const core::UserOp& user : plan.AddedUsers) steps.push_back("+" + user.Email);
    return steps;
  }

  const core::Config recorded = With({First({"ann", "bob"})});
  LiveNotes notes;
};

TEST_F(LiveNotesTest, WhatWasDoneLiveIsNeitherDoneAgainNorForgotten) {
  AddUser("eve");
  RemoveUser("ann");
  AddInbound(Second({"joe"}));
  EXPECT_THAT(StepsTo(With({First({"bob", "eve"}), Second({"joe"})})), IsEmpty());
  EXPECT_THAT(StepsTo(recorded), ElementsAre("-in-2", "-eve", "+ann")) << "what is stored went back";

  AddUser("eve", "6dcd23f0-6bf5-4e8b-a1b1-0e1d5d4a6a3c");
  EXPECT_THAT(StepsTo(With({First({"bob", "eve"}), Second({"joe"})})), ElementsAre("-eve", "+eve"))
      << "she has another id there";
}

// A plan may have undone them, or not.
TEST_F(LiveNotesTest, AfterAPlanNotesOnUsersOnlyAddWork) {
  AddUser("eve");
  RemoveUser("ann");
  notes.Doubt(notes.Read());
  EXPECT_THAT(StepsTo(With({First({"bob", "eve"})})), ElementsAre("-ann", "+eve"));
  EXPECT_THAT(StepsTo(recorded), ElementsAre("-eve", "+ann"));
}

TEST_F(LiveNotesTest, WhatWasDoneToInboundsWhileAPlanWasMadeStaysKnown) {
  AddInbound(Second({"joe"}));
  const LiveChanges known = notes.Read();
  EXPECT_FALSE(notes.HasChanged("in-2", known));
  EXPECT_TRUE(notes.HasInbound(recorded, "in-1"));
  EXPECT_TRUE(notes.HasInbound(recorded, "in-2"));

  notes.Note({"in-1"}, {.Is = Presence::Removed, .IsConfirmed = true});
  notes.Note({"in-2"}, {.Is = Presence::Unknown});
  EXPECT_TRUE(notes.HasChanged("in-1", known));
  EXPECT_FALSE(notes.HasChanged("in-2", known)) << "the plan makes sure of it";
  notes.Doubt(known);
  notes.Settle(known);
  EXPECT_FALSE(notes.HasInbound(recorded, "in-1"));
  EXPECT_THAT(StepsTo(recorded), ElementsAre("+in-1"));
}

TEST_F(LiveNotesTest, AFailedCallTakesARestartUnlessThePlanSettlesIt) {
  const auto needsRestart = [&](const core::Config& next) {
    return notes.Read().NeedsRestart(PlanFor(next), next);
  };
  notes.Note({"in-1", "eve"}, {.Is = Presence::Unknown});
  EXPECT_FALSE(needsRestart(recorded)) << "she came and went while the core started, and is removed again";
  notes.Note({"in-1", "ann"}, {.Is = Presence::Unknown});
  EXPECT_TRUE(needsRestart(recorded)) << "she may be there or not";
  EXPECT_FALSE(needsRestart(With({First({"bob"})}))) << "she is removed, whatever has become of her";
  EXPECT_FALSE(needsRestart(With({Second({"ann"})}))) << "her inbound goes";
  notes.Settle(notes.Read());
  EXPECT_FALSE(needsRestart(recorded));
  notes.LoseTrack();
  EXPECT_TRUE(needsRestart(With({First({"bob"})})));
}

}  // namespace
