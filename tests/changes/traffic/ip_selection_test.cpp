/*
 * Pins down which addresses are chosen for a ban and which the allowlist covers, by calling plain
 * functions with fixed input and a fixed time in seconds.
 */
#include "changes/traffic/ip_selection.h"

#include <gmock/gmock.h>

namespace {

constexpr std::int64_t now = 10'000;

// Takes its argument by value, so sorting leaves the selection itself untouched.
std::string Names(std::vector<ClientIpEntry> entries) {
  SortClientIpEntries(entries);
  std::string names;
  for (const ClientIpEntry& entry : entries) names += (names.empty() ? "" : " ") + entry.IP;
  return names;
}

TEST(IpSelectionTest, TheOldestLiveAddressesBeyondTheLimitAreTakenOut) {
  const struct {
    const char* Case;
    std::vector<ClientIpEntry> Stored;
    std::vector<ClientIpEntry> Observed;
    std::int64_t Limit;
    const char* Answer;
  } cases[] = {
      {"long connections", {}, {{"c", 300}, {"a", 100}, {"b", 200}}, 2, "ban [a], keep 2, record [b c]"},
      {"no limit", {}, {{"a", 100}, {"b", 200}}, 0, "ban [], keep 0, record [a b]"},
      {"a tie", {}, {{"b", now}, {"a", now}}, 1, "ban [a], keep 1, record [b]"},
      {"seen lately", {{"a", now - 119}}, {{"b", now}}, 1, "ban [a], keep 1, record [b]"},
      {"no longer live", {{"a", now - 120}}, {{"b", now}}, 1, "ban [], keep 1, record [a b]"},
      {"aged out", {{"a", now - 1801}, {"b", now - 1800}}, {{"c", now}}, 1, "ban [], keep 1, record [b c]"},
      {"a node saw it later", {{"a", now}}, {{"a", 100}, {"b", 200}}, 1, "ban [b], keep 1, record [a]"},
      {"seen before the clock was set back",
       {{"a", now + 3600}},
       {{"b", now}},
       1,
       "ban [], keep 1, record [b]"},
      {"connected before the clock was set back",
       {},
       {{"a", now + 3600}, {"b", now}},
       1,
       "ban [a], keep 1, record [b]"},
      {"allowlisted",
       {},
       {{"10.0.0.1", 50}, {"a", 100}, {"b", 200}},
       1,
       "ban [a], keep 2, record [10.0.0.1 b]"},
  };
  // Entries up to 119 seconds old count towards the limit, and at 120 they are merely recorded; at
  // 1,800 they are still recorded, at 1,801 dropped. In "a node saw it later" the stored time for
  // a wins over the observed 100, so b at 200 is the older one and goes. Of equal times, the
  // address that sorts first goes.
  for (const auto& given : cases) {
    const auto selection = changes::SelectIpsToBan(given.Stored, given.Observed, given.Limit,
                                                   changes::IpLimitAllowlist("10.0.0.1"), now);
    EXPECT_EQ(fmt::format("ban [{}], keep {}, record [{}]", Names(selection.Candidates), selection.KeptLive,
                          Names(selection.Recorded)),
              given.Answer)
        << given.Case;
  }
}

TEST(IpSelectionTest, TheAllowlistTakesAddressesAndPrefixesInAllTheirForms) {
  const changes::IpLimitAllowlist allowlist(
      " 192.0.2.1 ,10.1.2.3/24,,word,::ffff:172.16.0.0/120,::ffff:192.0.2.9,2001:db8::/32,fe80::1%eth0");
  for (const char* ip : {"192.0.2.1", "::ffff:192.0.2.1", "10.1.2.200", "172.16.0.7", "192.0.2.9",
                         "2001:db8::5", "[2001:db8::5]", "fe80::1%eth0"})
    EXPECT_TRUE(allowlist.Contains(ip)) << ip;
  // An entry with a zone covers only that zone, so plain fe80::1 stays outside. Malformed input is
  // simply not contained.
  for (const char* ip : {"192.0.2.2", "10.1.3.1", "172.16.1.7", "[2001:db9::5]", "fe80::1", "word", "", "["})
    EXPECT_FALSE(allowlist.Contains(ip)) << ip;
}

}  // namespace
