// Clients are moved through all servers of a fleet, and have had exactly the periods that they paid for.
#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "support/ports.h"

namespace {

using test::RunningPanel;

// In milliseconds. Thirty days are 2,592,000,000, more than a signed 32-bit integer holds, so such
// lengths must stay in UnixMs.
constexpr UnixMs minute = 60'000, hour = 60 * minute, day = 24 * hour;

// Each kind of renewal, with no limit, one renewal, and three of them. Each client has a twin who stays on
// the master.
class RenewalsTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    if (IsSkipped()) return;
    // The clocks read now_ at each call, so a test moves time for the panels by changing that one
    // number.
    master_ = &start([this] { return now_.load(); });
    home_ = addInbound(*master_, "home", test::FreePort());
    for (int i = 0; i < 3; ++i) {
      // Only the first node's clock can differ from the master's. The index is captured by value
      // because the clock outlives the loop.
      RunningPanel& node = start([this, i] { return now_ + (i ? 0 : ahead_.load()); });
      nodes_.push_back(&node);
      wires_.push_back(std::make_unique<test::Wire>(node.Port));
      wires_.back()->HidesClock = true;
      // The master is given the port of the wire and not that of the node, so a test can cut the
      // line while the node runs on. The lists nodes_, wires_, ids_ and far_ share one index.
      ids_.push_back(connect(*master_, request(node, wires_.back()->Port())));
      far_.push_back(addInbound(*master_, fmt::format("far{}", i), test::FreePort(), ids_.back()));
    }
    settle();
  }

  void TearDown() override {
    // The base goes first, so the wires are still there while it tears down its part.
    NodePanelsTest::TearDown();
    wires_.clear();
  }

  RunningPanel& start(const Clock& clock) {
    RunningPanel& panel = StartPanel(FreshVariables(), clock);
    // Weekly and monthly renewals depend on the calendar, so the time zone is fixed.
    EXPECT_TRUE(panel.Panel->Wings.Storage.Settings.SetString("timeLocation", "UTC"));
    return panel;
  }

  // Lets the panels come to an agreement in three rounds of 5 seconds, so each call moves now_ by
  // 15 seconds. In a round the nodes enforce their limits, then the master, which afterwards
  // probes and syncs one node after the other. Only the last round asks for the global traffic.
  void settle() {
    for (int i = 0; i < 3; ++i) {
      for (const RunningPanel* node : nodes_) node->Panel->Wings.Traffic.Charge.EnforceLimits();
      master_->Panel->Wings.Traffic.Charge.EnforceLimits();
      // Set anew in each round because now_ moves on. It is 0 while the clocks agree.
      wires_[0]->ShownTime = ahead_ ? now_ + ahead_ : 0;
      for (const std::int64_t id : ids_) {
        probe(id);
        master().Nodes.Sync.Run(Context(), id, {.GlobalTraffic = i == 2});
      }
      now_ += 5'000;
    }
  }

  // Four rules, three limits and two twins make 24 clients, such as "moves-week-3". A negative
  // expiryTime is a length that begins with the first use, here ten days. Both prefixes have five
  // letters, on which SUBSTR(email, 7) in the queries depends.
  void addTwins(std::int64_t inbound) {
    const std::pair<const char*, json::object> rules[] = {
        {"days", {{"reset", 10}, {"expiryTime", now_ + 10 * day}}},
        {"week", {{"resetWeekday", 1}, {"expiryTime", now_ + 2 * day}}},
        {"month", {{"resetDay", 1}, {"expiryTime", now_ + 20 * day}}},
        {"use", {{"reset", 10}, {"expiryTime", -10 * day}}}};
    for (const auto& [kind, rule] : rules)
      for (const int most : {0, 1, 3})
        for (const auto& [who, where] : {std::pair("stays", home_), {"moves", inbound}}) {
          json::object client = rule;
          // The quota is compared with bytes: twelve uses of 7 make 84 of 1000, so it stops nobody
          // here.
          client.insert({{"email", fmt::format("{}-{}-{}", who, kind, most)},
                         {"enable", true},
                         {"totalGB", 1000},
                         {"resetMax", most}});
          call(*master_, "/clients/add", {{"client", client}, {"inboundIds", {where}}});
          if (who == std::string("moves")) movers_.emplace_back(client.at("email"));
        }
  }

  void move(std::int64_t from, std::int64_t to) const {
    // Attached before they are detached, so that nobody is without an inbound in between.
    call(*master_, "/clients/bulkAttach", {{"emails", movers_}, {"inboundIds", {to}}});
    call(*master_, "/clients/bulkDetach", {{"emails", movers_}, {"inboundIds", {from}}});
  }

  // Everybody who is served uses 7 bytes where he is.
  void use(const RunningPanel& node) const {
    for (const auto& [panel, who] :
         {std::pair<const RunningPanel*, const char*>(master_, "stays"), {&node, "moves"}}) {
      std::vector<ClientTraffic> traffic;
      // Whoever has run out uses nothing, so a twin who is served wrongly, or not at all, also
      // shows in the traffic.
      for (const std::string& email : servedOf(*panel, who)) traffic.push_back({.Email = email, .Up = 7});
      EXPECT_TRUE(panel->Panel->Wings.Traffic.Charge.AddTraffic({}, traffic));
    }
  }

  // Served means enabled and attached to at least one inbound. An empty prefix matches everybody.
  static std::vector<std::string> servedOf(const RunningPanel& panel, const std::string& who) {
    return column(panel, fmt::format("SELECT email FROM clients WHERE enable AND email LIKE '{}%' AND id IN "
                                     "(SELECT client_id FROM client_inbounds) ORDER BY email",
                                     who));
  }

  // How often they were renewed, until when they have paid, what they have used since, and whether they are
  // served.
  std::vector<std::string> termsOf(const std::string& who) const {
    return column(*master_,
                  fmt::format("SELECT SUBSTR(email, 7) || ': ' || reset_count || ' until ' || expiry_time "
                              "|| ', ' || up || CASE WHEN enable THEN ' on' ELSE ' off' END "
                              "FROM client_traffics WHERE email LIKE '{}%' ORDER BY email",
                              who));
  }

  std::atomic<UnixMs> now_ = 1'768'046'400'000;  // Saturday, 2026-01-10 12:00
  std::atomic<UnixMs> ahead_ = 0;  // by which the clock of the first node is
  std::vector<RunningPanel*> nodes_;
  std::vector<std::unique_ptr<test::Wire>> wires_;
  std::vector<std::int64_t> ids_, far_;  // of each node, and of its inbound
  std::int64_t home_ = 0;
  json::array movers_;
};

TEST_P(RenewalsTest, WhoIsMovedThroughAllNodesHasExactlyThePeriodsThatHePaidFor) {
  addTwins(far_[0]);
  settle();
  std::size_t at = 0;
  // Twelve steps of 5 days make 60 days, on the nodes 0, 1, 2, 0 and so on. That is enough for the
  // limits to be reached: "days-3" is renewed on the days 10, 20 and 30 and ends on day 40.
  for (int step = 1; step <= 12 && !HasFailure(); ++step) {
    use(*nodes_[at]);
    settle();
    now_ += 5 * day;
    if (step % 3) settle();  // otherwise they are moved before anybody has noticed that they are due
    const std::size_t next = (at + 1) % nodes_.size();
    move(far_[at], far_[next]);
    at = next;
    settle();
    settle();
    EXPECT_THAT(termsOf("moves"), testing::ElementsAreArray(termsOf("stays"))) << "step " << step;
    EXPECT_EQ(servedOf(*nodes_[at], "moves").size(), servedOf(*master_, "stays").size()) << "step " << step;
  }
  // Twins could agree and both be wrong, so the number of renewals is also checked against the
  // limit itself.
  EXPECT_THAT(column(*master_,
                     "SELECT SUBSTR(email, 7) || ' ' || reset_count FROM client_traffics "
                     "WHERE reset_max > 0 AND email LIKE 'moves%' ORDER BY email"),
              testing::ElementsAre("days-1 1", "days-3 3", "month-1 1", "month-3 3", "use-1 1", "use-3 3",
                                   "week-1 1", "week-3 3"));
}

TEST_P(RenewalsTest, WhoIsOnANodeWhoseClockIsAheadIsServedToHisEndAndPaysForWhatHeUses) {
  // The clients below get 30 minutes, so by the clock of this node they have ended before they are
  // added.
  ahead_ = hour;
  settle();
  for (const char* email : {"renews", "ends"})
    call(*master_, "/clients/add",
         {{"client",
           {{"email", email},
            {"enable", true},
            {"expiryTime", now_ + 30 * minute},
            {"reset", email == std::string("renews") ? 10 : 0}}},
          {"inboundIds", {far_[0]}}});
  const auto terms = [&](const RunningPanel& panel) {
    return column(
        panel,
        "SELECT email || ' ' || reset_count || ' ' || up FROM client_traffics WHERE enable ORDER BY email");
  };
  // Six calls of settle take 90 seconds, so by the master's clock nobody is due, and the traffic
  // adds up to 7, 14 and 21.
  for (int i = 1; i <= 3; ++i) {
    settle();
    EXPECT_TRUE(nodes_[0]->Panel->Wings.Traffic.Charge.AddTraffic(
        {}, {{.Email = "renews", .Up = 7}, {.Email = "ends", .Up = 7}}));
    settle();
    const auto expected =
        testing::ElementsAre(fmt::format("ends 0 {}", 7 * i), fmt::format("renews 0 {}", 7 * i));
    EXPECT_THAT(terms(*master_), expected);
    EXPECT_THAT(terms(*nodes_[0]), expected);
  }
  // Now they are due by the master's clock too. "ends" drops out of the query, which lists only
  // the enabled, and "renews" starts again at 0.
  now_ += 30 * minute;
  for (int i = 0; i < 2; ++i) settle();
  EXPECT_THAT(terms(*master_), testing::ElementsAre("renews 1 0"));
  EXPECT_THAT(terms(*nodes_[0]), testing::ElementsAre("renews 1 0"));
}

TEST_P(RenewalsTest, WhoseLastPeriodPassesWhileHisNodeIsDownPaysOnceForWhatHeHadUsed) {
  call(*master_, "/clients/add",
       {{"client",
         {{"email", "late"}, {"enable", true}, {"expiryTime", now_ + day}, {"reset", 10}, {"resetMax", 1}}},
        {"inboundIds", {far_[0]}}});
  settle();
  EXPECT_TRUE(nodes_[0]->Panel->Wings.Traffic.Charge.AddTraffic({}, {{.Email = "late", .Up = 7}}));
  settle();
  const auto terms = [&](const RunningPanel& panel) {
    return column(panel, "SELECT reset_count || ' ' || up FROM client_traffics");
  };
  EXPECT_THAT(terms(*master_), testing::ElementsAre("0 7"));

  wires_[0]->Now = test::Wire::State::CutOff;
  // The master lives through 18 days. The first period ends on day 1 and the only renewal on day
  // 11, so both are over while the node is away.
  for (int i = 0; i < 3; ++i) {
    // Lowered before now_ is raised, so that their sum, the node's clock, does not jump ahead in
    // between.
    ahead_ -= 6 * day;  // time stands still for the node
    now_ += 6 * day;
    master_->Panel->Wings.Traffic.Charge.EnforceLimits();
  }
  EXPECT_THAT(servedOf(*master_, "late"), testing::IsEmpty());
  ahead_ = 0;
  wires_[0]->Now = test::Wire::State::Sound;
  for (int i = 0; i < 2; ++i) settle();
  // One renewal on both sides, and the 7 bytes from before it are not charged to the new period
  // when the node is back.
  for (const RunningPanel* panel : {master_, nodes_[0]})
    EXPECT_THAT(terms(*panel), testing::ElementsAre("1 0"));
}

TEST_P(RenewalsTest, WhoWasSwitchedOffByHandComesBackWhicheverPanelRenewsHim) {
  const std::pair<const char*, json::array> places[] = {
      {"here", {home_}}, {"there", {far_[0]}}, {"both", {home_, far_[0]}}, {"away", {far_[1]}}};
  const UnixMs due = now_ + 2 * day;
  json::array off;
  std::vector<ClientTraffic> traffic;
  for (const auto& [place, inbounds] : places)
    for (const char* what : {"ended", "ended-off", "off"}) {
      const std::string email = fmt::format("{}-{}", place, what);
      call(*master_, "/clients/add",
           {{"client",
             {{"email", email}, {"enable", true}, {"totalGB", 5}, {"expiryTime", due}, {"reset", 7}}},
            {"inboundIds", inbounds}});
      // A use of 5 reaches the quota of 5. So "ended" is stopped by his quota, "off" by hand, and
      // "ended-off" by both.
      if (email.contains("ended")) traffic.push_back({.Email = email, .Up = 5});
      if (email.ends_with("off")) off.emplace_back(email);
    }
  settle();
  for (const RunningPanel* panel : {master_, nodes_[0], nodes_[1]})
    EXPECT_TRUE(panel->Panel->Wings.Traffic.Charge.AddTraffic({}, traffic));
  settle();
  call(*master_, "/clients/bulkDisable", {{"emails", off}});
  settle();
  EXPECT_THAT(servedOf(*master_, ""), testing::IsEmpty());
  // The second node is away when its clients become due, so the renewal of "away" cannot be agreed
  // on with it at that moment.
  wires_[1]->Now = test::Wire::State::CutOff;
  now_ = due + 3'000;
  for (int i = 0; i < 2; ++i) settle();  // this panel waits a while for those that are away
  wires_[1]->Now = test::Wire::State::Sound;
  settle();
  // Four places with three clients each make 12. The first node has those of "there" and "both",
  // the second only those of "away".
  EXPECT_THAT(servedOf(*master_, ""), testing::SizeIs(12));
  EXPECT_THAT(servedOf(*nodes_[0], ""), testing::SizeIs(6));
  EXPECT_THAT(servedOf(*nodes_[1], ""), testing::SizeIs(3));
}

TEST_P(RenewalsTest, WhoeverGetsTimeFromHisFirstUseWhileHisNodeIsAwayHasAllOfIt) {
  const json::array far{far_[0]};
  // All six are on the first node. They differ in whether their old period is over, runs on or is
  // renewed meanwhile, and in whether they are on another panel too.
  const struct {
    const char* Email;
    json::array Inbounds;
    UnixMs End;
    int Reset;  // the days by which he is renewed
  } clients[] = {{"ended", far, now_ + day, 0},
                 {"runs", far, now_ + 20 * day, 0},
                 {"renews", far, now_ + 3 * day, 10},
                 {"renews-often", far, now_ + day, 1},
                 {"also-here", {home_, far_[0]}, now_ + 3 * day, 10},
                 {"also-there", {far_[1], far_[0]}, now_ + 3 * day, 10}};
  const auto form = [](const auto& client, UnixMs end) {
    return json::object{
        {"email", client.Email}, {"enable", true}, {"expiryTime", end}, {"reset", client.Reset}};
  };
  std::vector<ClientTraffic> traffic;
  for (const auto& client : clients) {
    call(*master_, "/clients/add", {{"client", form(client, client.End)}, {"inboundIds", client.Inbounds}});
    traffic.push_back({.Email = client.Email, .Up = 7});
  }
  const auto ends = [&](const RunningPanel& panel) {
    // Gives a single row only if the ends agree. The disabled are not listed, which is why
    // servedOf is counted as well.
    return column(panel, "SELECT DISTINCT expiry_time || '' FROM client_traffics WHERE enable");
  };
  settle();

  wires_[0]->Now = test::Wire::State::CutOff;
  now_ += 2 * day;
  settle();
  for (const auto& client : clients)
    call(*master_, fmt::format("/clients/update/{}", client.Email), form(client, -30 * day));
  // On day 3, the old end of three of them, the node has not yet heard of their new time.
  now_ += 4 * day;
  settle();
  wires_[0]->Now = test::Wire::State::Sound;
  settle();
  for (const RunningPanel* panel : {master_, nodes_[0]}) {
    // Still negative: nobody has used anything since the change, so the 30 days have begun on
    // neither panel.
    EXPECT_THAT(ends(*panel), testing::ElementsAre(std::to_string(-30 * day)));
    EXPECT_THAT(servedOf(*panel, ""), testing::SizeIs(std::size(clients)));
  }

  // Taken before the first use. The second round comes 15 seconds later and must not move the end.
  const std::string end = std::to_string(now_ + 30 * day);
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(nodes_[0]->Panel->Wings.Traffic.Charge.AddTraffic({}, traffic));
    settle();
    for (const RunningPanel* panel : {master_, nodes_[0]})
      EXPECT_THAT(ends(*panel), testing::ElementsAre(end));
  }
}

// The node has begun his time before this panel sees that it has got it.
TEST_P(RenewalsTest, TheNewTimeOfSomebodyWhoIsOnlineBeginsAtOnce) {
  const auto ann = [](UnixMs end) {
    return json::object{{"email", "ann"}, {"enable", true}, {"expiryTime", end}};
  };
  call(*master_, "/clients/add", {{"client", ann(now_ + day)}, {"inboundIds", {far_[0]}}});
  settle();
  const auto use = [&] {
    EXPECT_TRUE(nodes_[0]->Panel->Wings.Traffic.Charge.AddTraffic({}, {{.Email = "ann", .Up = 7}}));
  };
  for (const auto line : {test::Wire::State::Sound, test::Wire::State::LosesAnswers}) {
    use();
    wires_[0]->Now = line;
    // The number of the line's state is added, so the two rounds ask for lengths that differ by
    // some milliseconds.
    call(*master_, "/clients/update/ann", ann(-30 * day - static_cast<int>(line)));
    // Comes before any settle and at the same now_, so the period has to be counted from here,
    // even if the answer to the update was lost.
    use();
    wires_[0]->Now = test::Wire::State::Sound;
    const std::string end = std::to_string(now_ + 30 * day + static_cast<int>(line));
    for (int i = 0; i < 2; ++i) {
      settle();
      use();
      for (const RunningPanel* panel : {master_, nodes_[0]})
        EXPECT_THAT(column(*panel, "SELECT expiry_time || '' FROM client_traffics"),
                    testing::ElementsAre(end));
    }
  }
}

// A new master, made of a backup, has another identity.
TEST_P(RenewalsTest, WhoHasUsedUpHisQuotaGoesOnWithHisNextPeriodAlsoAfterAMove) {
  const std::string backup = backUp(*master_);
  // Only the panel is shut down. The structure around it stays, since its Authorization is still
  // needed for the restore.
  master_->Panel.reset();
  RunningPanel& spare = start([this] { return now_.load(); });
  restoreOnThePage(spare, backup, master_->Authorization);
  master_ = &spare;
  call(*master_, "/server/takeOver", {});
  settle();

  // The ends lie 1.3 seconds apart, the last one 24.7 seconds after the first. The two calls of
  // settle below take 30 seconds of this minute, so nobody is due before the loop.
  const UnixMs first = now_ + minute;
  for (int i = 0; i < 20; ++i)
    call(*master_, "/clients/add",
         {{"client",
           {{"email", fmt::format("who{}", i)},
            {"enable", true},
            {"totalGB", 1000},
            {"expiryTime", first + i * 1'300},
            {"reset", 30}}},
          {"inboundIds", i % 2 ? json::array{home_, far_[0], far_[1]} : json::array{far_[0], far_[1]}}});
  settle();
  std::vector<ClientTraffic> traffic;
  for (int i = 0; i < 20; ++i) traffic.push_back({.Email = fmt::format("who{}", i), .Up = 1500});
  EXPECT_TRUE(nodes_[0]->Panel->Wings.Traffic.Charge.AddTraffic({}, traffic));
  settle();
  EXPECT_THAT(servedOf(*master_, "who"), testing::IsEmpty());
  now_ = first - 2'000;
  // Goes from 2 seconds before the first end to a minute after it, in steps of 0.7 seconds. Limits
  // are enforced in each step, but only every third one syncs a node, the first two in turn. Each
  // of them is thus synced every 4.2 seconds, and a panel can renew somebody before the others
  // hear of it.
  for (int step = 0; now_ < first + 60'000; ++step, now_ += 700) {
    for (const RunningPanel* node : nodes_) node->Panel->Wings.Traffic.Charge.EnforceLimits();
    master_->Panel->Wings.Traffic.Charge.EnforceLimits();
    if (step % 3 == 0) sync(*master_, ids_[step / 3 % 2]);
  }
  for (int i = 0; i < 2; ++i) settle();  // a slow machine leaves one of them for the next round
  for (const RunningPanel* panel : {nodes_[0], nodes_[1], master_})
    EXPECT_THAT(servedOf(*panel, "who"), testing::SizeIs(20));
}

// It passes through the same statements on PostgreSQL, which would only take longer.
INSTANTIATE_TEST_SUITE_P(, RenewalsTest, testing::Values(test::Engine::Sqlite));

}  // namespace
