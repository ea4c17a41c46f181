/*
 * Checks how ServiceOf turns the facts about a client into a verdict: whether he is served, and
 * what hinders him. Both can hold at once, because some reasons affect only a part of his inbounds
 * or devices. Together then joins the verdicts of clients that share a subscription. The tables go
 * from single reasons, through the timing of outdated apps and links, to a check that each reason
 * in ReasonSpans can begin and end.
 */
#include "model/clients/service.h"

#include <gmock/gmock.h>

#include "base/text/text.h"

namespace {

constexpr UnixMs now = 1'000'000;
// Stands for something that hasn't happened, in a column that counts minutes and needs -1 and 0
// for real times.
constexpr UnixMs never = -1'000;

// "beyondIps, serverAway 1 2 (served)"
std::string told(const ServiceFacts& facts) {
  const ClientService service = ServiceOf(facts, now);
  std::vector<std::string> hindrances;
  for (const Hindrance& one : service.Hindrances) {
    std::string& text = hindrances.emplace_back(one.Reason);
    // Inbounds are listed only when the reason holds for some of them, so a bare reason concerns
    // the client as a whole.
    for (const std::int64_t inbound : one.Inbounds) text += fmt::format(" {}", inbound);
  }
  return Join(hindrances, ", ") + (service.IsServed ? " (served)" : "");
}

TEST(ClientServiceTest, TellsWhatKeepsAClientFromBeingServed) {
  using Places = std::vector<ServiceFacts::Place>;
  const Places well = {{1, true}, {2, true}};
  const Places away = {{1, true, Hindrance::ServerAway}, {2, true, Hindrance::ServerAway}};
  // A reason that stops the client altogether hides lesser ones: one whose time has ended isn't
  // told that his servers are away. An expiry equal to now has ended, and 5 used of 5 is used up.
  // EndedBy counts only while the client is disabled. An inbound that is switched off isn't
  // mentioned if another one works, and inbound numbers appear only if the enabled inbounds
  // differ. Reasons have a fixed order, so coreStopped for inbound 2 comes before leftOut for
  // inbound 1.
  const std::pair<ServiceFacts, const char*> cases[] = {
      {{.Enable = true, .Places = well}, " (served)"},
      {{.Enable = true, .ExpiryTime = now + 1, .Total = 5, .Used = 4, .Places = well}, " (served)"},
      {{.Enable = true, .ExpiryTime = -now, .Places = well},
       " (served)"},  // his time begins with the first use
      {{.Enable = true, .ExpiryTime = now, .Places = away}, "ended"},
      {{.EndedBy = "expiry", .Places = well}, "ended"},
      {{.Enable = true, .Total = 5, .Used = 5, .Places = well}, "usedUp"},
      {{.EndedBy = "quota", .Places = well}, "usedUp"},
      {{.Enable = true, .EndedBy = "quota", .Places = well}, " (served)"},  // he has just paid
      {{.Places = away}, "off"},
      {{.Enable = true}, "noServer"},
      {{.Enable = true, .HasOtherServers = true}, " (served)"},
      {{.Enable = true, .Places = {{1, false}, {2, false}}}, "inboundOff"},
      {{.Enable = true, .Places = {{1, false}, {2, true}}}, " (served)"},
      {{.Enable = true, .Places = away, .IsBeyondIPs = true}, "serverAway"},
      {{.Enable = true, .Places = away, .HasOtherServers = true}, "serverAway 1 2 (served)"},
      {{.Enable = true, .Places = {{1, true, Hindrance::LeftOut}, {2, false}}}, "leftOut"},
      {{.Enable = true, .Places = {{1, true, Hindrance::LeftOut}, {2, true}}}, "leftOut 1 (served)"},
      {{.Enable = true, .Places = {{1, true, Hindrance::LeftOut}, {2, true, Hindrance::CoreStopped}}},
       "coreStopped 2, leftOut 1"},
      {{.Enable = true, .Places = well, .IsBeyondIPs = true, .Refused = {true, true, true}},
       "beyondIps, beyondDevices, unnamedDevice, oldSubscription (served)"},
  };
  for (const auto& [facts, expected] : cases) EXPECT_EQ(told(facts), expected);
}

TEST(ClientServiceTest, OnlyWhoseAppsAreCutOffIsToldOfIt) {
  constexpr UnixMs minute = 60'000, changed = 100 * minute;
  using Place = ServiceFacts::Place;
  // Each period names the time in which what was handed out is refused today. Its end is excluded:
  // a fetch at the very minute of the change already has the new settings.
  const std::vector<ToldPeriod> before = {{0, changed}}, meanwhile = {{changed, changed + minute}};
  // The number after the hindrance is when the client got the inbound: minute 1, before the
  // change, or the change itself for one he was moved to. In takenBack only what was fetched
  // during the one minute after the change is refused.
  const std::vector<Place> edited = {{1, true, "", minute, before}},
                           takenBack = {{1, true, "", minute, meanwhile}}, moved = {{2, true, "", changed}},
                           another = {{1, true, "", minute}, moved[0]};
  const struct {
    const char* Who;
    std::vector<Place> Places;
    // A fetch decides about apps, and time online about links. A connection can outlive the change
    // for a while, so being online 4 minutes later proves nothing, but 6 minutes later shows that
    // the new link works. If another inbound still works, being online says nothing about the
    // changed one, and the notice ends with time: it is there after 23 hours and gone after 25.
    UnixMs Fetched, Online;  // minutes after the change; `never` for whoever hasn't
    const char* Expected = "";
    bool HasOtherServers = false;
  } cases[] = {
      {"an app that updated before the port changed", edited, -1, 9, "oldSubscription"},
      {"one that has updated since", edited, 0, -1},
      {"whoever has only links", edited, never, -50, "oldLink"},
      {"whoever has yet to use his link", edited, never, never, "oldLink"},
      {"a connection that outlives the change", edited, never, 4, "oldLink"},
      {"whoever connects by the new link", edited, never, 6},
      {"whoever knows the port that is used again", takenBack, -1, -1},
      {"whoever fetched before it was used again", takenBack, 0, 0, "oldSubscription"},
      {"whoever has another inbound that is as it was",
       {{1, true}, {2, true, "", 0, before}},
       -1,
       23 * 60,
       "oldSubscription 2"},
      {"and whose apps must have updated by now", {{1, true}, {2, true, "", 0, before}}, -1, 25 * 60},

      {"whoever was moved to another server", moved, -1, 4, "oldSubscription"},
      {"and has updated", moved, 1, -1},
      {"whoever was moved, and has only links", moved, never, 0, "oldLink"},
      {"and connects by the new one", moved, never, 6},
      {"whoever got one more server", another, -1, -1},
      {"and only that one is switched on", {{1, false, "", minute}, moved[0]}, -1, -1, "oldSubscription"},
      {"and the other one has changed", {edited[0], moved[0]}, -1, -1, "oldSubscription"},
      {"whoever was moved, and has servers elsewhere", moved, -1, -1, "", true},
      {"whoever was moved before he has used his link", moved, never, never, "oldLink"},
  };
  // The facts use 0 for what has never happened; other minutes are counted from the change.
  const auto at = [&](UnixMs minutes) { return minutes == never ? 0 : changed + minutes * minute; };
  // He was created at the moment of the change, so he can't have been given the old settings,
  // although his inbound has a refused period.
  EXPECT_EQ(told({.Enable = true, .CreatedAt = changed, .Places = {{1, true, "", changed, before}}}),
            " (served)")
      << "whoever came after the change";
  for (const auto& [who, places, fetched, online, expected, hasOthers] : cases)
    EXPECT_EQ(told({.Enable = true,
                    .CreatedAt = minute,
                    .LastOnline = at(online),
                    .LastSubFetch = at(fetched),
                    .Places = places,
                    .HasOtherServers = hasOthers}),
              expected + std::string(" (served)"))
        << who;
}

TEST(ClientServiceTest, EachReasonHoldsUntilWhatEndsIt) {
  const struct {
    std::string_view Reason;
    // Begin brings the reason about in a client who is served without hindrance, and End changes
    // just what should make it go away.
    std::function<void(ServiceFacts&)> Begin;
    std::function<void(ServiceFacts&)> End;
  } rows[] = {
      {"ended", [](auto& he) { he.ExpiryTime = now; }, [](auto& he) { he.ExpiryTime = now + 1; }},
      {"usedUp", [](auto& he) { he.Used = he.Total = 5; }, [](auto& he) { he.Total = 6; }},
      {"off", [](auto& he) { he.Enable = false; }, [](auto& he) { he.Enable = true; }},
      {"noServer", [](auto& he) { he.Places.clear(); },
       [](auto& he) {
         he.Places = {{2, true}};
       }},
      {"inboundOff", [](auto& he) { he.Places[0].Enable = false; },
       [](auto& he) { he.Places[0].Enable = true; }},
      {"beyondIps", [](auto& he) { he.IsBeyondIPs = true; }, [](auto& he) { he.IsBeyondIPs = false; }},
      {"coreStopped", [](auto& he) { he.Places[0].Hindrance = "coreStopped"; },
       [](auto& he) { he.Places[0].Hindrance = ""; }},
      {"serverAway", [](auto& he) { he.Places[0].Hindrance = "serverAway"; },
       [](auto& he) { he.Places[0].Hindrance = ""; }},
      {"leftOut", [](auto& he) { he.Places[0].Hindrance = "leftOut"; },
       [](auto& he) { he.Places[0].Hindrance = ""; }},
      {"oldSubscription",
       [](auto& he) {
         // The base client fetched at 6, within the refused period that ends at 7. A fetch at 8 is
         // past it.
         he.Places[0].Refused = {{0, 7}};
       },
       [](auto& he) { he.LastSubFetch = 8; }},
      {"oldLink",
       [](auto& he) {
         // Without a fetch he has only links, so the same period gives oldLink and not
         // oldSubscription.
         he.LastSubFetch = 0;
         he.Places[0].Refused = {{0, 7}};
       },
       [](auto& he) { he.LastOnline = now; }},
      {"beyondDevices", [](auto& he) { he.Refused.HasSurplus = true; }, [](auto& he) { he.Refused = {}; }},
      {"unnamedDevice", [](auto& he) { he.Refused.HasUnnamed = true; }, [](auto& he) { he.Refused = {}; }},
  };
  // The loop runs over the reasons the model knows, not over the rows, so a reason added there
  // without a row here fails the test.
  for (const ReasonSpan& span : ReasonSpans) {
    const auto row = std::ranges::find(rows, span.Reason, [](const auto& one) { return one.Reason; });
    ASSERT_NE(row, std::end(rows)) << span.Reason << " begins and ends untested";
    // Each reason gets a fresh client, so nothing is left over from the one before.
    ServiceFacts he{.Enable = true, .LastSubFetch = 6, .Places = {{1, true}}};
    row->Begin(he);
    EXPECT_THAT(told(he), testing::StartsWith(std::string(span.Reason))) << "since " << span.Since;
    row->End(he);
    // The whole text is compared, so End must not leave or cause another reason either.
    EXPECT_EQ(told(he), " (served)") << span.Reason << " ends when " << span.Until;
  }
}

TEST(ClientServiceTest, ASharedSubscriptionIsServedAsWellAsItsBestClient) {
  const ClientService off{false, {{"off"}}}, limited{true, {{"beyondIps"}}}, well;
  // A client who is served, even with a limit, outweighs one who is switched off, whose reason is
  // dropped.
  EXPECT_EQ(Together({{off}, {limited}}), limited);
  EXPECT_EQ(Together({{off}, {well}, {limited}}), well);
  EXPECT_EQ(Together({{off}}), off);
  // Without clients there is nothing to hinder, and the result is the default: served.
  EXPECT_EQ(Together({}), well);

  const ClientService away{false, {{"serverAway"}}};
  const ClientService half{true, {{"serverAway", {1}}}};
  // Each verdict comes with the inbounds of its client. Inbound 1 works and 2 doesn't, so the
  // reason, which named none, is now narrowed to 2.
  EXPECT_EQ(Together({{well, {1}}, {away, {2}}}), (ClientService{true, {{"serverAway", {2}}}}));
  // half already names inbound 1 and keeps it, so 3 isn't blamed.
  EXPECT_EQ(Together({{half, {1, 3}}, {away, {2}}}),
            (ClientService{true, {{"serverAway", {1}}, {"serverAway", {2}}}}));
  // Nobody is served and the reason is the same for both, so no inbounds are named.
  EXPECT_EQ(Together({{away, {1}}, {away, {2}}}), away);
}

}  // namespace
