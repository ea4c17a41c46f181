/*
 * Merges reports in which the terms of a client, that is his switch, quota, end and renewal,
 * differ from those held here, and checks which side counts. Most tests merge a first report as
 * the base, change something here, and merge a second report. What counts depends on the dates of
 * the values, on whether a value differs from the base, and on whether a node could have made the
 * change by itself, as when it ends or renews somebody. A second merge of the same report then
 * shows whether the result is stable and whether the node is still to be corrected.
 */
#include "nodes/sync/plan_terms.h"

#include "base/text/text.h"
#include "nodes/sync/merge_fixture.h"
#include "store/nodes/reports.h"

namespace {

using test::Day;
using test::Reported;
using test::There;

// The suite has a name of its own, as the parameters at the end of its tests are given by that
// name.
class MergedTermsTest : public test::MergeTest {};

// Each term is decided by itself, so one client can end up with the quota of one side and the end
// of the other.
TEST_P(MergedTermsTest, TheLatestChangeOfEachTermCountsOnWhicheverSideItWasMade) {
  const UnixMs soon = Now + Day, later = Now + 20 * Day;
  struct Case {
    const char* Story;
    json::object Here;  // what the operator changes here
    There OnNode;  // by then
    std::string EndedBy;  // who ended him here, if anything
    std::string After;  // enabled, quota, expiry in days
    // True where the merged terms still differ from what the node has reported, so that it has to
    // be given them.
    bool PushesBack = false;
    UnixMs SeenAt = 0;  // the date of his terms as last seen there
    bool WasOff = false;  // when last seen there
  };
  // The base is a quota of 100 and an end in one day. With an end in 5 days set here 5 ms ago, and
  // a quota of 900 set there 10 ms ago, the result is "1 900 5": each side has changed one term,
  // and neither change is lost. The node lacks the new end, so this case also pushes back.
  const Case cases[] = {
      {"prolonged there", {}, {"ann", 0, 0, true, 100, later}, "", "1 100 20"},
      {"paid there after his end", {}, {"ann", 0, 0, true, 100, later}, "expiry", "1 100 20"},
      {"more quota there after it was used up", {}, {"ann", 0, 0, true, 900, soon}, "quota", "1 900 1"},
      {"shortened there", {}, {"ann", 0, 0, true, 100, Now + Day / 2}, "", "1 100 0"},
      {"switched off there", {}, {"ann", 0, 0, false, 100, soon}, "", "0 100 1"},
      {"switched off there by a push that repeats how he was ended before his reset",
       {},
       {.Email = "ann", .Enable = false, .Total = 100, .Expiry = soon, .ChangedAt = Now - 10},
       "",
       "1 100 1",
       true,
       Now - 10},
      {"put back there by a master that hasn't heard of the latest change",
       {{"updated_at", Now - 5}},
       {.Email = "ann", .Total = 100, .Expiry = later, .ChangedAt = Now - 10},
       "",
       "1 100 1",
       true,
       Now - 5},
      {"prolonged there, and something else changed here since",
       {{"comment", "pays late"}, {"updated_at", Now - 5}},
       {.Email = "ann", .Total = 100, .Expiry = later, .ChangedAt = Now - 10},
       "",
       "1 100 20",
       false,
       Now - 20},
      {"later there than here",
       {{"expiryTime", Now + 5 * Day}, {"updated_at", Now - 10}},
       {.Email = "ann", .Total = 100, .Expiry = later, .ChangedAt = Now - 5},
       "",
       "1 100 20"},
      {"later here than there",
       {{"expiryTime", Now + 5 * Day}, {"updated_at", Now - 5}},
       {.Email = "ann", .Total = 100, .Expiry = later, .ChangedAt = Now - 10},
       "",
       "1 100 5",
       true},
      {"prolonged here, and more quota there before",
       {{"expiryTime", Now + 5 * Day}, {"updated_at", Now - 5}},
       {.Email = "ann", .Total = 900, .Expiry = soon, .ChangedAt = Now - 10},
       "",
       "1 900 5",
       true},
      {"prolonged here, and switched off there before",
       {{"expiryTime", Now + 5 * Day}, {"updated_at", Now - 5}},
       {.Email = "ann", .Enable = false, .Total = 100, .Expiry = soon, .ChangedAt = Now - 10},
       "",
       "0 100 5",
       true},
      {"prolonged here, and ended there by a clock that is ahead",
       {{"expiryTime", Now + 5 * Day}, {"updated_at", Now - 5}},
       {.Email = "ann", .Enable = false, .Total = 100, .Expiry = soon, .ChangedAt = Now + 400 * Day},
       "",
       "1 100 5",
       true},
      {"more quota here, and his former one used up on a node that doesn't tell what has ended him",
       {{"totalGB", 900}, {"updated_at", Now - 10}},
       {.Email = "ann", .Up = 150, .Enable = false, .Total = 100, .Expiry = soon, .ChangedAt = Now - 5},
       "",
       "1 900 1",
       true},
      {"prolonged here, and ended by his former end on a node that doesn't tell that",
       {{"expiryTime", Now + 5 * Day}, {"updated_at", Now - 1}},
       {.Email = "ann", .Enable = false, .Total = 100, .Expiry = Now - 10, .ChangedAt = Now - 5},
       "",
       "1 100 5",
       true},
      {"more quota there, where this panel had switched him off as it was used up",
       {},
       {.Email = "ann", .Enable = false, .Total = 900, .Expiry = soon},
       "quota",
       "1 900 1",
       true,
       0,
       true},
      {"on again here and there, prolonged there, and renamed here since",
       {{"updated_at", Now - 5}},
       {.Email = "ann", .Total = 100, .Expiry = later, .ChangedAt = Now - 10},
       "",
       "1 100 20",
       false,
       Now - 20,
       true},
  };
  for (const auto& [story, here, there, endedBy, after, pushesBack, seenAt, wasOff] : cases) {
    // The state last seen on the node. Only the switch and the date vary between the cases, so
    // what a case gives for OnNode can be read as the difference from this.
    const There seen{.Email = "ann", .Enable = !wasOff, .Total = 100, .Expiry = soon, .ChangedAt = seenAt};
    EXPECT_EQ(Merge({Reported("web", 443, {seen})}), "") << story;
    // He was off when last seen and is switched on here, so a report that has him on as well
    // brings the same change from both sides.
    if (wasOff) ChangeHere("ann", {{"enable", true}});
    if (!here.empty()) ChangeHere("ann", here);
    // Being off with a reason in ended_by means that the panel has ended him and no operator has.
    // That is why a new end or a larger quota from the node can put him on again.
    if (!endedBy.empty()) {
      ChangeHere("ann", {{"enable", false}});
      ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET ended_by = ?", endedBy));
    }
    EXPECT_EQ(Merge({Reported("web", 443, {there})}), "") << story;
    EXPECT_EQ(
        Column(fmt::format("SELECT CASE WHEN clients.enable THEN 1 ELSE 0 END || ' ' || total || ' ' || "
                           "((client_traffics.expiry_time - {}) / {}) FROM clients JOIN client_traffics "
                           "ON clients.email = client_traffics.email",
                           Now, Day)),
        after)
        << story;
    // The mark is cleared and the same report merged once more, so that IsDirty speaks of what is
    // left between the two sides and not of the change itself.
    Clean();
    EXPECT_EQ(Merge({Reported("web", 443, {there})}), "") << story;
    EXPECT_EQ(IsDirty(), pushesBack) << story;
    Clean();
    // Leaves him out of the report and empties the tables, so that the next case begins with a
    // client who hasn't been seen before.
    EXPECT_EQ(Merge({Reported("other", 444, {})}), "") << story;
    for (const char* table : {"clients", "client_traffics", "node_client_traffics"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table))) << story;
  }
}

// He gets 30 days from his first use while his node is away. It comes back, and goes again before it gets
// them. The next time it does, and his time has begun before this panel looks.
TEST_P(MergedTermsTest, WhoeverGetsTimeFromHisFirstUseKeepsItUntilItBeginsAndItBeginsOnce) {
  // A negative expiry is a period that starts to run at the first use, here 30 days. "given" is
  // two days ago and "past" one day ago, so what the node did at "past" came after he got the
  // period.
  const UnixMs period = -30 * Day, soon = Now + Day, past = Now - Day, given = Now - 2 * Day;
  // The first date is 0, so the values that aren't named have no date. A renewal dates the switch
  // and the end alone.
  const auto renewedAt = [](UnixMs due) { return fmt::format("0 enable={} expiryTime={}", due, due); };
  struct Case {
    const char* Story;
    There Seen;  // before he gets it
    There OnNode;
    std::string After;  // the days that he has left, or "waits"
    UnixMs GivenAt = 0;  // 0: a moment ago
  };
  // A node that goes on ending or renewing him by the old terms doesn't undo the period, even with
  // a later date. With an end at given + 5 and a renewal of one day, three renewals lead to given
  // + 5 + 3 * Day, which is no decision. An end that was set there after "given", without a
  // renewal, does count, as in the case that leaves 5 days.
  const Case cases[] = {
      {"still running",
       {.Expiry = soon, .ChangedAt = given - 5},
       {.Expiry = soon, .ChangedAt = given - 5},
       "waits"},
      {"still running, without any date", {.Expiry = soon}, {.Expiry = soon}, "waits"},
      {"ended there",
       {.Expiry = past, .ChangedAt = given - 5},
       {.Enable = false, .Expiry = past, .ChangedAt = given - 5},
       "waits"},
      {"ended there, without any date", {.Expiry = past}, {.Enable = false, .Expiry = past}, "waits"},
      {"renewed there before he got it",
       {.Expiry = past, .Reset = 10, .ChangedAt = given - 5},
       {.Expiry = past + 10 * Day, .Reset = 10, .ResetCount = 1, .ChangedAt = past},
       "waits"},
      {"renewed there after he got it",
       {.Expiry = past, .Reset = 10, .ChangedAt = given - 5},
       {.Expiry = past + 10 * Day, .Reset = 10, .ResetCount = 1, .ChangedAt = past},
       "waits",
       given},
      {"renewed there after he got it, and without a date until then",
       {.Expiry = past, .Reset = 10},
       {.Expiry = past + 10 * Day, .Reset = 10, .ResetCount = 1, .ChangedAt = past, .Dates = renewedAt(past)},
       "waits",
       given},
      {"renewed there several times after he got it",
       {.Expiry = given + 5, .Reset = 1, .ChangedAt = given - 5},
       {.Expiry = given + 5 + 3 * Day, .Reset = 1, .ResetCount = 3, .ChangedAt = given + 5 + 2 * Day},
       "waits",
       given},
      {"prolonged there before he got it",
       {.Expiry = soon, .ChangedAt = given - 5},
       {.Expiry = soon + Day, .ChangedAt = given - 1},
       "waits",
       given},
      {"prolonged there since",
       {.Expiry = soon, .ChangedAt = given - 5},
       {.Expiry = Now + 5 * Day, .ChangedAt = given + 5},
       "5",
       given},
      {"the node had got it, but its answer was lost",
       {.Expiry = soon, .ChangedAt = given - 5},
       {.Expiry = Now + 29 * Day, .ChangedAt = given},
       "29",
       given},
      {"the same, and his operator has changed something else there since",
       {.Expiry = soon, .ChangedAt = given - 5},
       {.Expiry = Now + 29 * Day, .ChangedAt = Now - 5, .Dates = fmt::format("{} tgId={}", given, Now - 5)},
       "29",
       given},
      {"the same on a node that has one date for all, also for what it does by itself",
       {.Expiry = soon, .ChangedAt = given - 5},
       {.Expiry = Now + 29 * Day, .ChangedAt = Now - Day},
       "29",
       given},
      {"begun and renewed there since the last look",
       {.Expiry = period, .Reset = 10, .ChangedAt = given},
       {.Expiry = Now + 9 * Day, .Reset = 10, .ResetCount = 1, .ChangedAt = past},
       "9",
       given},
      {"put back there by a master that hasn't heard of it",
       {.Expiry = period, .ChangedAt = given},
       {.Expiry = soon, .ChangedAt = given - 5},
       "waits",
       given},
  };
  // The cases are copied, as the email is filled in and the expected text is replaced below.
  for (auto [story, seen, there, after, givenAt] : cases) {
    SCOPED_TRACE(story);
    // Merges one inbound and gives what ann has left: "waits" while the period hasn't begun, or
    // else whole days, so that Now + 29 * Day gives "29". It also checks on each call that she is
    // enabled.
    const auto left = [&](const Inbound& inbound) {
      EXPECT_EQ(Merge({inbound}), "");
      EXPECT_EQ(Column("SELECT email FROM clients WHERE enable"), "ann");
      const UnixMs expiry = ParseInteger(Column("SELECT expiry_time FROM client_traffics")).value_or(0);
      return expiry == period ? "waits" : std::to_string((expiry - Now) / Day);
    };
    seen.Email = there.Email = "ann";
    left(Reported("web", 443, {seen}));
    // A case without a date of its own gets one of 5 ms ago, which is later than all that its node
    // reports.
    ChangeHere("ann", {{"expiryTime", period}, {"updated_at", givenAt ? givenAt : Now - 5}});
    Inbound report = Reported("web", 443, {there});
    // In these cases a client who is off on the node was switched off by his end. The report has
    // to say so, or it would look like a decision.
    if (!there.Enable) report.ClientStats[0].EndedBy = EndedByExpiry;
    // The second round has the first one's result as its local state, so a period that survives
    // once but is lost on a repetition would be noticed.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(left(report), after);
    // The second half, for those who still wait: the node has now got the period, and its first
    // use has turned it into an end 30 days from now.
    if (after == "waits") {
      after = "30";
      report.ClientStats[0].Enable = true;
      report.ClientStats[0].EndedBy.clear();
      report.ClientStats[0].ExpiryTime = Now + 30 * Day;
      // The settings come from this panel's own text, as the node would have them after a push,
      // with the negative period replaced by the end that was made of it.
      report.Settings.Text =
          Column(fmt::format("SELECT REPLACE(settings, '{}', '{}') FROM inbounds", period, Now + 30 * Day));
      EXPECT_EQ(left(report), after);
    }
    // Now both sides agree, so another merge must neither start the period again nor mark the
    // node.
    Clean();
    EXPECT_EQ(left(report), after);
    EXPECT_FALSE(IsDirty());
    EXPECT_EQ(Merge({Reported("other", 444, {})}), "");
    for (const char* table : {"clients", "client_traffics", "node_client_traffics"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table)));
  }
}

// The node got him with his former quota a moment ago, and hasn't reported him since.
TEST_P(MergedTermsTest, AQuotaThatEndsSomebodyAtOnceIsNotUndoneByANodeThatHasYetToHearOfIt) {
  const There there{.Email = "ann", .ChangedAt = Now - 10};
  EXPECT_EQ(Merge({Reported("web", 443, {there})}), "");
  // Empties the settings last seen, so that for this client there is no former entry to compare
  // the report with.
  ASSERT_TRUE(Database().Execute("UPDATE node_seen_inbounds SET settings = '{}'"));
  ChangeHere("ann", {{"totalGB", 5}, {"enable", false}, {"updated_at", Now - 5}});
  // He has used 7 and the new quota is 5, so he is over it at once. The row gets the reason that
  // goes with the switch above.
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET up = 7, ended_by = 'quota'"));
  // The node still has him on and without a quota, dated 10 ms ago. The change here is 5 ms old,
  // so both the quota and the reason must stay.
  EXPECT_EQ(Merge({Reported("web", 443, {there})}), "");
  EXPECT_EQ(Column("SELECT total || ended_by FROM client_traffics"), "5quota");
}

// The push of the first inbound has brought his quota to the second one, too, whose own push was refused for
// that. Then the line fails, and both operators change something of him.
TEST_P(MergedTermsTest, WhatThePushOfOneInboundHasChangedOnAnotherIsNoDecisionOfTheNode) {
  // The same client is on two inbounds of the node, so his terms are reported twice and have to be
  // the same in both entries.
  const auto report = [](const There& there) {
    return std::vector{Reported("first", 443, {there}), Reported("second", 444, {there})};
  };
  EXPECT_EQ(Merge(report({.Email = "ann", .ChangedAt = Now - 30})), "");
  ChangeHere("ann", {{"totalGB", 100}, {"updated_at", Now - 20}});
  // A change of the second inbound that the node doesn't have, as the report below still has port
  // 444 for it.
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET port = 445 WHERE tag = 'second'"));
  // Stands for a push that went out just before the report was read and that has been overtaken.
  // DirtyAt is read from the database at this point, so it's the mark that was set by the changes
  // above.
  Pushed = {.Reconciled = nodes::Reconciled{.HasPushed = true, .IsOvertaken = true},
            .DirtyAt = store::GetNodeSyncState(Database(), Far->Node().Id)->DirtyAt};
  EXPECT_EQ(Merge(report({.Email = "ann", .Total = 100, .ChangedAt = Now - 20})), "");
  EXPECT_EQ(Column("SELECT port FROM inbounds ORDER BY id"), "443 445") << "the node has yet to get that";

  // From here on there has been no push before the merge.
  Pushed = {};
  ChangeHere("ann", {{"totalGB", 200}, {"updated_at", Now - 10}});
  // The date of the form is that of the new end, 5 ms ago, but the quota of 100 keeps its date of
  // 20 ms ago. The 200 set here 10 ms ago is later than that, so the result has the quota from
  // here and the end from there.
  EXPECT_EQ(Merge(report({.Email = "ann",
                          .Total = 100,
                          .Expiry = Now + Day,
                          .ChangedAt = Now - 5,
                          .Dates = fmt::format("{} expiryTime={}", Now - 20, Now - 5)})),
            "");
  EXPECT_EQ(Column(fmt::format("SELECT total || ' ' || (expiry_time - {}) FROM client_traffics", Now)),
            fmt::format("200 {}", Day));
}

// The node has got a quota and an end from here. Before it reports them, the line fails. Then they are
// changed here once more, and something else there.
TEST_P(MergedTermsTest, WhatANodeHasGotFromHereIsNoDecisionOfItsOwn) {
  const UnixMs soon = Now + Day, later = Now + 5 * Day;
  // The parameter is a copy that gets the second name after "back" has been taken from it. So both
  // clients have the same terms and dates.
  const auto report = [](There there) {
    const There back = there;
    there.Email = "more";
    return std::vector{Reported("web", 443, {back, there})};
  };
  EXPECT_EQ(Merge(report({.Email = "back", .ChangedAt = Now - 30})), "");
  for (const char* email : {"back", "more"})
    ChangeHere(email, {{"totalGB", 100}, {"expiryTime", soon}, {"updated_at", Now - 20}});
  // This puts back the values that the node reported at first. By the values alone it would seem
  // that nothing was changed here and that the node had set 100 and an end. Only the dates show
  // that those came earlier, 20 ms ago against 10.
  ChangeHere("back", {{"totalGB", 0}, {"expiryTime", 0}, {"updated_at", Now - 10}});
  // The other client gets values that differ from the base as well as from what the node has, so
  // that both kinds of change are covered.
  ChangeHere("more", {{"totalGB", 200}, {"expiryTime", later}, {"updated_at", Now - 10}});
  EXPECT_EQ(Merge(report({.Email = "back",
                          .Total = 100,
                          .Expiry = soon,
                          .ChangedAt = Now - 5,
                          .Dates = fmt::format("{} tgId={}", Now - 20, Now - 5)})),
            "");
  EXPECT_EQ(Column("SELECT email || ' ' || total || ' ' || expiry_time FROM client_traffics ORDER BY email"),
            fmt::format("back 0 0 more 200 {}", later));
}

TEST_P(MergedTermsTest, AValueThatOnlyALaterVersionKnowsMakesNoOtherLater) {
  EXPECT_EQ(Merge({Reported("web", 443, {{.Email = "ann", .Total = 100, .ChangedAt = Now - 30}})}), "");
  ChangeHere("ann", {{"totalGB", 300}, {"updated_at", Now - 20}});
  // Ends in "totalGB=" so that a date can be added: that of the node, 25 ms ago, in the report,
  // and that of this panel, 20 ms ago, in the expected result.
  const std::string dates = fmt::format("{} shinyNew={} totalGB=", Now - 30, Now - 10);
  EXPECT_EQ(Merge({Reported("web", 443,
                            {{.Email = "ann",
                              .Total = 200,
                              .ChangedAt = Now - 10,
                              .Dates = dates + std::to_string(Now - 25)}})}),
            "");
  // The unknown name makes the whole form 10 ms old, but the quota there is 25 ms old and loses to
  // the 300 from here. The unknown name and its date are kept in the result.
  EXPECT_EQ(Column("SELECT total_gb || ' ' || dates FROM clients"), fmt::format("300 {}{}", dates, Now - 20));
}

// The end is 10 days away, but by the node's clock, 400 days ahead, it has passed. So the node has
// ended the one client and renewed the other, and neither is a decision.
TEST_P(MergedTermsTest, ANodeWhoseClockIsAheadDisablesAndRenewsClientsOnlyForItself) {
  const UnixMs soon = Now + 10 * Day, later = Now + 400 * Day;
  EXPECT_EQ(
      Merge({Reported("web", 443, {{"paid", 1, 0, true, 0, soon}, {"renews", 5, 0, true, 0, soon, 30}})}),
      "");
  // "paid" is off with an unchanged end. "renews" has 14 renewals and an end 30 days after the
  // node's present time. Both are dated by the wrong clock.
  const std::vector<Inbound> report{Reported("web", 443,
                                             {{"paid", 2, 0, false, 0, soon, 0, 0, later},
                                              {"renews", 3, 0, true, 0, later + 30 * Day, 30, 14, later}})};
  // The first merge marks the node to have its terms put right. The next two get the same report
  // and must not, or the two sides would go on correcting each other without end.
  for (const bool isPutRight : {true, false, false}) {
    EXPECT_EQ(Merge(report), "");
    EXPECT_EQ(IsDirty(), isPutRight) << "the node would do the same again";
    Clean();
  }
  EXPECT_EQ(Column("SELECT email FROM clients WHERE enable AND expiry_time = " + std::to_string(soon) +
                   " ORDER BY email"),
            "paid renews");
  // The count fell from 5 to 3, as the node starts it again with a renewal. The 3 are added as new
  // traffic, which makes 8, although the renewal itself isn't taken over.
  EXPECT_EQ(Row("renews"), "8/0");
  // After an hour the node is corrected once more. There is no Clean between the two merges, so it
  // doesn't matter which of them sets the mark.
  Now += Day / 24;
  for (int i = 0; i < 2; ++i) EXPECT_EQ(Merge(report), "");
  EXPECT_TRUE(IsDirty()) << "its clock may have been set meanwhile";
}

// The dates are as wrong as in the test before, but no clock explains these changes: "longer" has
// a later end without any renewal, and "more" has a quota of 7 after 5. So both count.
TEST_P(MergedTermsTest, WhatAnOperatorChangesOnANodeWhoseClockIsAheadCounts) {
  const UnixMs soon = Now + 10 * Day, later = Now + 400 * Day;
  EXPECT_EQ(Merge({Reported("web", 443, {{"longer", 0, 0, true, 0, soon}, {"more", 0, 0, true, 5, soon}})}),
            "");
  EXPECT_EQ(Merge({Reported("web", 443,
                            {{"longer", 0, 0, true, 0, soon + Day, 0, 0, later},
                             {"more", 0, 0, true, 7, soon, 0, 0, later}})}),
            "");
  // The end is shown as the distance from the old one. "more70" is a quota of 7 and a distance of
  // 0.
  EXPECT_EQ(Column(fmt::format(
                "SELECT email || total || (expiry_time - {}) FROM client_traffics ORDER BY email", soon)),
            "longer0" + std::to_string(Day) + " more70");
}

// The node's midnight is a few hours after that of this panel, so it would renew twice.
TEST_P(MergedTermsTest, ARenewalByAnotherCalendarIsNoDecision) {
  // The end was an hour ago here. The node has moved it by 3 hours, to its own midnight, while
  // this panel has renewed it by the full 30 days.
  const UnixMs due = Now - Day / 24, midnightThere = due + Day / 8, ours = due + 30 * Day;
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 0, 0, true, 0, due, 30, 0, due - Day}})}), "");
  ChangeHere("ann", {{"expiryTime", ours}, {"updated_at", due}});
  Clean();
  ASSERT_TRUE(Database().Execute("UPDATE nodes SET has_other_calendar = TRUE"));
  // The node's date is 5 s after the renewal here, so by the dates alone its end would win. As its
  // calendar is another one, the end from here stays, and the node is marked to be given it.
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 0, 0, true, 0, midnightThere, 30, 1, due + 5000}})}), "");
  EXPECT_EQ(Column("SELECT expiry_time FROM client_traffics"), std::to_string(ours));
  EXPECT_TRUE(IsDirty());
}

// The longer end was set here 5 ms before the old one came, while the node went on renewing by a
// day. Its dates are later each time, but they only follow from the old end.
TEST_P(MergedTermsTest, HoweverOftenANodeRenewsAnEndThatWasProlongedHereItIsNoDecision) {
  const UnixMs due = Now - 3 * Day, ours = Now + 30 * Day;
  EXPECT_EQ(Merge({Reported("web", 443, {{"ann", 0, 0, true, 0, due, 1, 0, due - Day}})}), "");
  ChangeHere("ann", {{"expiryTime", ours}, {"updated_at", due - 5}});
  for (const int times : {1, 3}) {
    // The time of the last renewal: after one it is the old end itself, and after three it is two
    // days later, which puts the node's end at Now.
    const UnixMs last = due + (times - 1) * Day;
    EXPECT_EQ(
        Merge({Reported("web", 443,
                        {{.Email = "ann",
                          .Expiry = last + Day,
                          .Reset = 1,
                          .ResetCount = times,
                          .ChangedAt = last,
                          .Dates = fmt::format("{} enable={} expiryTime={}", due - Day, last, last)}})}),
        "");
    EXPECT_EQ(Column("SELECT expiry_time FROM client_traffics"), std::to_string(ours)) << times;
  }
}

// Its program counts the renewals of whoever is new there from zero.
TEST_P(MergedTermsTest, AnOlderNodeGivesNobodyMorePeriodsThanHeHasLeft) {
  const UnixMs due = Now - Day, next = due + 30 * Day;
  const auto report = [](const There& ann) {
    Inbound inbound = Reported("web", 443, {ann});
    auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    settings.ChangeClients([](json::object& entry) {
      // The limit of 3 renewals has to be in the entry and in the traffic row below, as the report
      // has both.
      entry["resetMax"] = 3;
      return true;
    });
    inbound.Settings.Text = settings.Text();
    inbound.ClientStats[0].ResetMax = 3;
    return std::vector{inbound};
  };
  // The terms were decided once before the old end and once half a day after it, so the outcome
  // must not depend on which of the two came first.
  for (const UnixMs decidedAt : {due - Day, due + Day / 2}) {
    EXPECT_EQ(Merge(report({"ann", 0, 0, true, 0, due, 30, 0, decidedAt})), "");
    ChangeHere("ann", {{"enable", false}});
    // Here he has used 3 of 3 renewals and has ended for good, which the node doesn't know.
    ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET reset_count = 3, ended_by = 'expiry'"));
    // Removes what was noted of the node's row, its id and its number of renewals, so that the
    // next report can't be measured against a former count.
    ASSERT_TRUE(Database().Execute(
        "UPDATE node_client_traffics SET row_id = NULL, reset_count = NULL, is_baseline = FALSE"));
    Clean();
    // By the node's count this is renewal 1 of 3, with an end 29 days from now. It can't have been
    // made before the old end or before the terms were decided, so it's dated by the later of the
    // two.
    const There renewed{"ann", 0, 0, true, 0, next, 30, 1, std::max(due, decidedAt)};
    // The node is marked again each time, unlike one whose clock is ahead, as each correction
    // brings it closer to its own limit.
    for (int i = 0; i < 2; ++i) {
      EXPECT_EQ(Merge(report(renewed)), "");
      EXPECT_EQ(Column("SELECT expiry_time || ended_by FROM client_traffics"),
                std::to_string(due) + "expiry");
      EXPECT_TRUE(IsDirty()) << "it must hear that he has ended, until it has no renewals left either";
      Clean();
    }
    EXPECT_EQ(Merge({Reported("other", 444, {})}), "");
    for (const char* table : {"clients", "client_traffics", "node_client_traffics"})
      ASSERT_TRUE(Database().Execute(fmt::format("DELETE FROM {}", table)));
  }
}

// Gives the suite its parameters, without which none of the tests above would run.
TEST_ON_BOTH_ENGINES(MergedTermsTest);

}  // namespace
