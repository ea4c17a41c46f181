#include "model/clients/service.h"

#include <gtest/gtest.h>

#include "base/text/text.h"

namespace {

constexpr UnixMs now = 1'000'000;

// "beyondIps, serverAway 1 2 (served)"
std::string told(const ServiceFacts& facts) {
  const ClientService service = ServiceOf(facts, now);
  std::vector<std::string> hindrances;
  for (const Hindrance& one : service.Hindrances) {
    std::string& text = hindrances.emplace_back(one.Reason);
    for (const std::int64_t inbound : one.Inbounds) text += fmt::format(" {}", inbound);
  }
  return Join(hindrances, ", ") + (service.IsServed ? " (served)" : "");
}

TEST(ClientServiceTest, TellsWhatKeepsAClientFromBeingServed) {
  using Places = std::vector<ServiceFacts::Place>;
  const Places well = {{1, true}, {2, true}};
  const Places away = {{1, true, Hindrance::ServerAway}, {2, true, Hindrance::ServerAway}};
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
      {{.Enable = true, .LastSubFetch = 6, .Places = {{1, true, "", 7}}}, "oldSubscription (served)"},
      {{.Enable = true, .LastSubFetch = 8, .Places = {{1, true, "", 7}}}, " (served)"},  // he has updated
      {{.Enable = true, .Places = well, .IsBeyondIPs = true, .IsBeyondDevices = true},
       "beyondIps, beyondDevices (served)"},
  };
  for (const auto& [facts, expected] : cases) EXPECT_EQ(told(facts), expected);
}

TEST(ClientServiceTest, ASharedSubscriptionIsServedAsWellAsItsBestClient) {
  const ClientService off{false, {{"off"}}}, limited{true, {{"beyondIps"}}}, well;
  EXPECT_EQ(Together({{off}, {limited}}), limited);
  EXPECT_EQ(Together({{off}, {well}, {limited}}), well);
  EXPECT_EQ(Together({{off}}), off);
  EXPECT_EQ(Together({}), well);

  const ClientService away{false, {{"serverAway"}}};
  const ClientService half{true, {{"serverAway", {1}}}};
  EXPECT_EQ(Together({{well, {1}}, {away, {2}}}), (ClientService{true, {{"serverAway", {2}}}}));
  EXPECT_EQ(Together({{half, {1, 3}}, {away, {2}}}),
            (ClientService{true, {{"serverAway", {1}}, {"serverAway", {2}}}}));
  EXPECT_EQ(Together({{away, {1}}, {away, {2}}}), away);
}

}  // namespace
