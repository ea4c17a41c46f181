/*
 * Plays timelines of devices against the IP limit and compares who was kept out, and when, with a
 * written expectation. KeptOut feeds each second's data to Hear, then calls Judge, then asks
 * IsKeptOut, and folds the answers into ranges of seconds. The other tests check that connections
 * left behind by a moved phone are reported once, and which spellings of addresses the allowlist
 * understands.
 */
#include "changes/traffic/whereabouts.h"

#include <gmock/gmock.h>

#include "base/text/text.h"

namespace {

using Witness = changes::Whereabouts::Witness;

// Returns an address for a name such as "home", and each other text as it is.
std::string AddressOf(const std::string& name) {
  // Only the first letter counts: "home" starts with 'h', which is 104, and so ends in .104. Names
  // in one case must therefore differ in their first letter. Digits and '[' sort before 'a', so
  // literal addresses pass through.
  return name.front() >= 'a' ? fmt::format("198.51.100.{}", static_cast<int>(name.front())) : name;
}

// Data comes from an address from one second to another, every so many seconds.
struct Stay {
  std::string Address;
  int From = 0;
  int To = 0;
  int Every = 1;
  changes::Whereabouts::Witness Witness = Witness::Core;
};

// Lives through the stays second by second. Returns who was kept out while he wanted to be served, as
// "home 11-40, office 60-70". Appends "!" if that is told.
std::string KeptOut(const std::vector<Stay>& stays, std::int64_t limit) {
  changes::Whereabouts places;
  const changes::IpLimitAllowlist allowlist("10.0.0.1");
  std::vector<std::string> ranges;
  // Maps an address to the first and last second of its current range, for as long as it is kept
  // out without a gap.
  std::map<std::string, std::pair<int, int>> open;
  const auto close = [&](const auto& one) {
    ranges.push_back(fmt::format("{} {}-{}", one.first, one.second.first, one.second.second));
  };
  int end = 0;
  bool isTold = false;
  for (const Stay& stay : stays) end = std::max(end, stay.To);
  for (int second = 0; second <= end; ++second) {
    std::vector<std::string> present;
    for (const Stay& stay : stays) {
      // Both ends belong to the stay, so a stay from 50 to 80 still sends data at 80.
      if (second < stay.From || second > stay.To) continue;
      present.push_back(stay.Address);
      // With Every at 20 a stay from 0 sends at 0, 20, 40 and so on, but it counts as present in
      // between, so ranges do not break between two attempts.
      if ((second - stay.From) % stay.Every == 0)
        places.Hear(AddressOf(stay.Address), 1'000'000 + second * 1000, stay.Witness);
    }
    // Judged after all data of the second was heard, so the order of the stays in a case does not
    // decide who is seen first within a second.
    places.Judge(limit, allowlist, 1'000'000 + second * 1000);
    // Latches: once the limit was reported as exceeded, the "!" stays even if the report ends
    // later.
    isTold |= places.IsBeyondLimit();
    // The first second of being kept out opens a range with equal ends, and each later one only
    // moves its end.
    for (const std::string& address : present)
      if (places.IsKeptOut(AddressOf(address)))
        open.try_emplace(address, second, second).first->second.second = second;
    // A range whose end was not moved in this second is over, so it is written down and dropped.
    // Being kept out again later opens a new one, as in "home 52-54, home 78-84".
    std::erase_if(open, [&](const auto& one) {
      if (one.second.second != second) close(one);
      return one.second.second != second;
    });
  }
  std::ranges::for_each(open, close);
  return Join(ranges, ", ") + (isTold ? "!" : "");
}

// The expectations pin the timing. An overlap of two seconds, 50 and 51, is forgiven, while a
// device that stays beside the newer one is kept out two seconds after both were heard: b appears
// at 10, a is out from 12. It is let in again once the newer one has been silent for more than
// four seconds: b ends at 30, a is out until 34. With a limit of 2 and three devices it is the
// earliest one that has to go.
TEST(WhereaboutsTest, OnlyASecondDeviceInUseIsKeptOut) {
  // An IPv4 and an IPv6 address together pass as one device, and so do two IPv6 addresses that
  // share their first 64 bits. Data witnessed by a node holds for longer than data seen by the
  // core: b is heard there only each 10 seconds, yet a stays out from 22 to 60 without a gap.
  const struct {
    const char* Case;
    std::vector<Stay> Stays;
    std::int64_t Limit;
    const char* KeptOut;
  } cases[] = {
      {"a phone leaves home and comes back",
       {{"home", 0, 100}, {"mobile", 101, 130}, {"home", 131, 300}},
       1,
       ""},
      {"it was away for a few seconds", {{"home", 0, 50}, {"mobile", 51, 57}, {"home", 58, 90}}, 1, ""},
      {"both networks for a moment", {{"home", 0, 51}, {"mobile", 50, 80}, {"home", 81, 99}}, 1, ""},
      {"both for seconds, there and back",
       {{"home", 0, 54}, {"mobile", 50, 80}, {"home", 78, 200}},
       1,
       "home 52-54, home 78-84"},
      {"two devices", {{"a", 0, 60}, {"b", 10, 60}}, 1, "a 12-60!"},
      {"the older one tries only now and then", {{"a", 0, 99, 20}, {"b", 10, 99}}, 1, "a 22-99"},
      {"it tries again and again", {{"a", 0, 300, 20}, {"b", 10, 300}}, 1, "a 22-300!"},
      {"the newer one is used only now and then",
       {{"a", 0, 200}, {"b", 10, 13}, {"b", 40, 43}, {"b", 70, 73}, {"b", 100, 103}, {"b", 130, 133}},
       1,
       "a 12-17, a 42-47, a 72-77, a 102-107, a 132-137!"},
      {"the newer one goes", {{"a", 0, 60}, {"b", 10, 30}}, 1, "a 12-34!"},
      {"the newer one pauses, and goes on",
       {{"a", 0, 80}, {"b", 10, 30}, {"b", 45, 80}},
       1,
       "a 12-34, a 47-80!"},
      {"three devices", {{"a", 0, 60}, {"b", 10, 60}, {"c", 20, 60}}, 2, "a 22-60!"},
      {"no limit", {{"a", 0, 60}, {"b", 10, 60}}, 0, ""},
      {"allowlisted", {{"a", 0, 60}, {"10.0.0.1", 10, 60}}, 1, ""},
      {"one phone with IPv4 and IPv6", {{"192.0.2.1", 0, 60}, {"[2001:db8::1]", 10, 60}}, 1, ""},
      {"two such phones",
       {{"192.0.2.1", 0, 60}, {"[2001:db8:1::1]", 0, 60}, {"192.0.2.2", 10, 60}, {"[2001:db8:2::1]", 10, 60}},
       1,
       "192.0.2.1 12-60, [2001:db8:1::1] 12-60!"},
      {"two at one home",
       {{"192.0.2.1", 0, 60}, {"[2001:db8:1::1]", 0, 60}, {"[2001:db8:1::2]", 10, 60}},
       1,
       ""},
      {"the other device is at a node", {{"a", 0, 60}, {"b", 20, 60, 10, Witness::Node}}, 1, "a 22-60"},
      {"the phone was at a node, and comes back",
       {{"home", 0, 60}, {"mobile", 61, 90, 10, Witness::Node}, {"home", 91, 200}},
       1,
       ""},
  };
  for (const auto& given : cases) EXPECT_EQ(KeptOut(given.Stays, given.Limit), given.KeptOut) << given.Case;
}

TEST(WhereaboutsTest, WhatAMovedPhoneLeftOpenIsEndedOnce) {
  changes::Whereabouts places;
  places.Hear("192.0.2.1", 1000, Witness::Core);
  int deserted = 0;
  // The old address is heard once and never again, while the new one sends in each of the 99
  // rounds. The sum over all rounds must be 1, so a verdict that repeated the deserted address
  // would fail here.
  for (UnixMs now = 2000; now <= 100'000; now += 1000) {
    places.Hear("192.0.2.2", now, Witness::Core);
    const auto verdict = places.Judge(1, changes::IpLimitAllowlist(), now);
    deserted += static_cast<int>(verdict.Deserted.size());
    EXPECT_TRUE(verdict.Surplus.empty());
  }
  EXPECT_EQ(deserted, 1);
}

TEST(IpAllowlistTest, TheAllowlistTakesAddressesAndPrefixesInAllTheirForms) {
  const changes::IpLimitAllowlist allowlist(
      " 192.0.2.1 ,10.1.2.3/24,,word,::ffff:172.16.0.0/120,::ffff:192.0.2.9,2001:db8::/32,fe80::1%eth0");
  for (const char* ip : {"192.0.2.1", "::ffff:192.0.2.1", "10.1.2.200", "172.16.0.7", "192.0.2.9",
                         "2001:db8::5", "[2001:db8::5]", "fe80::1%eth0"})
    EXPECT_TRUE(allowlist.Contains(ip)) << ip;
  for (const char* ip : {"192.0.2.2", "10.1.3.1", "172.16.1.7", "[2001:db9::5]", "fe80::1", "word", "", "["})
    EXPECT_FALSE(allowlist.Contains(ip)) << ip;
}

}  // namespace
