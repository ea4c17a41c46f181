/*
 * Checks how host groups turn into rows and back. BuildHostRows makes one row per address and
 * inbound, and GroupHosts folds such rows into groups, so two tests chain them to show that
 * nothing is lost on the way. AdoptedHostRows and TakeOverHostIds then cover rows for another
 * inbound and the reuse of stored ids.
 */
#include "model/inbounds/host_groups.h"

#include <boost/pfr/tuple_size.hpp>
#include <gmock/gmock.h>

#include "base/text/text.h"

namespace {

using testing::ElementsAre;

// "id inbound address port" of each row.
std::vector<std::string> described(const std::vector<Host>& rows) {
  std::vector<std::string> lines;
  for (const Host& row : rows)
    lines.push_back(fmt::format("{} {} {} {}", row.Id, row.InboundId, row.Address, row.Port));
  return lines;
}

TEST(HostGroupsTest, AnAddressMayNameItsPort) {
  // A suffix counts as a port only if it is a number in range: ":+1" gives 1, while ":99999" stays
  // part of the address and the port falls back to 80. An IPv6 address needs brackets to carry a
  // port.
  const struct {
    const char* entry;
    const char* address;
    std::int64_t port;
  } cases[] = {
      {" a.example ", "a.example", 80},
      {"", "", 80},
      {":443", "", 443},
      {"192.0.2.10:8443", "192.0.2.10", 8443},
      {"192.0.2.10:+1", "192.0.2.10", 1},
      {"192.0.2.10:0", "192.0.2.10", 0},
      {"192.0.2.10:99999", "192.0.2.10:99999", 80},
      {"192.0.2.10:-1", "192.0.2.10:-1", 80},
      {"192.0.2.10:", "192.0.2.10:", 80},
      {"192.0.2.10:abc", "192.0.2.10:abc", 80},
      {"2001:db8::1", "2001:db8::1", 80},
      {"[2001:db8::1]", "2001:db8::1", 80},
      {"[2001:db8::1]:443", "2001:db8::1", 443},
      {"10.0.0.0/24:443", "10.0.0.0/24", 443},
      {"[2001:db8::/64]:443", "2001:db8::/64", 443},
  };
  for (const auto& [entry, address, port] : cases) {
    // Port 80 is the group's own, so it shows up wherever the entry names none.
    const Host row = BuildHostRows("g", {{.Port = 80}, "", {1}, {entry}}).at(0);
    EXPECT_EQ(row.Address, address) << entry;
    EXPECT_EQ(row.Port, port) << entry;
  }
}

TEST(HostGroupsTest, TheSniLeadsThePool) {
  // Names are trimmed, and blanks and repeats dropped. A single listed name gives way to the SNI
  // (" a" with "b" leaves "a"), but two or more stay behind it.
  const struct {
    const char* sni;
    std::vector<std::string> list;
    const char* pool;
  } cases[] = {
      {"a", {" b ", "a", "b", ""}, "a b"},
      {"c", {"b", "c", "d"}, "c b d"},
      {" a", {"b"}, "a"},
      {"", {"b", "c"}, "b c"},
      {"a", {"b", "c"}, "a b c"},
      {"", {" "}, ""},
  };
  for (const auto& [sni, list, pool] : cases) {
    // Without hosts a group still yields a row per inbound, with an empty address, so at(0)
    // exists.
    const Host row = BuildHostRows("g", {{.Sni = sni, .Snis = list, .SniSharedRandom = true}, "", {1}}).at(0);
    EXPECT_EQ(Join(row.Snis, " "), pool);
    EXPECT_EQ(row.Sni, Split(pool, ' ').front());
    EXPECT_EQ(row.SniSharedRandom, row.Snis.size() > 1) << pool;
  }
}

TEST(HostGroupsTest, EverySettingIsStoredAndShown) {
  // Counted at compile time, so a setting added to the struct but not to both field lists fails
  // here.
  constexpr std::size_t settings = boost::pfr::tuple_size_v<HostSettings>;
  EXPECT_EQ(HostGroup::Fields().size(), settings + 3) << "beside it are a group's id, inbounds and hosts";
  EXPECT_EQ(Host::Fields().size(), settings + 6) << "beside it are a row's ids, address and times";
}

TEST(HostGroupsTest, EverySettingSurvivesTheWayThroughTheRows) {
  HostGroup group;
  for (const Field& field : HostGroup::Fields()) {
    const Member member = field.Of(&group);
    if (auto* text = std::get_if<std::string*>(&member)) **text = field.Json;
    if (auto* flag = std::get_if<bool*>(&member)) **flag = true;
    if (auto* number = std::get_if<std::int64_t*>(&member)) **number = 7;
    // "sni" comes first because the pool is led by Sni, which was set to its own JSON name;
    // another order would not survive the comparison below.
    if (auto* texts = std::get_if<std::vector<std::string>*>(&member)) **texts = {"sni", field.Json};
  }
  group.InboundIds = {3, 1};
  group.Hosts = {"a:7", "[2001:db8::/64]:443"};
  const auto rows = BuildHostRows(group.GroupId, group);
  EXPECT_THAT(described(rows),
              ElementsAre("0 3 a 7", "0 1 a 7", "0 3 2001:db8::/64 443", "0 1 2001:db8::/64 443"));
  // Equal only if the ports, and the brackets of the IPv6 range, are written back into the hosts.
  EXPECT_EQ(ToJson(GroupHosts(rows).at(0)).Text, ToJson(group).Text);
}

TEST(HostGroupsTest, AnAddressWithoutPortDoesNotGetItsNeighboursPort) {
  // The second row has port 0. Regrouping must keep that with b.example, since a bare entry would
  // take the group's port.
  const auto rows = BuildHostRows("g", {.InboundIds = {1}, .Hosts = {"a.example:8443", "b.example"}});
  EXPECT_THAT(described(BuildHostRows("g", GroupHosts(rows).at(0))),
              ElementsAre("0 1 a.example 8443", "0 1 b.example 0"));
}

TEST(HostGroupsTest, GroupsAreOrderedByTheirLowestPlaceThenByRemark) {
  std::vector<std::string> keys;
  // "late" leads through its lowest place, 0. Rows without a group id get a key made from their
  // row id, and "fallback_4" and "z", equal in place and remark, follow the order of their keys.
  for (const HostGroup& group : GroupHosts({{{.SortOrder = 1, .Remark = "a"}, 1, "z"},
                                            {{.SortOrder = 5}, 2, "late"},
                                            {{.SortOrder = 1, .Remark = "b"}, 3},
                                            {{.SortOrder = 1, .Remark = "a"}, 4},
                                            {{.SortOrder = 0}, 5, "late"}}))
    keys.push_back(group.GroupId);
  EXPECT_THAT(keys, ElementsAre("late", "fallback_4", "z", "fallback_3"));
}

TEST(HostGroupsTest, AMasterAdoptsOnlyTheGroupsOfTheInbound) {
  const auto rows = AdoptedHostRows({{.GroupId = "both", .InboundIds = {1, 2}, .Hosts = {"a", "b:1"}},
                                     {.GroupId = "other", .InboundIds = {1}},
                                     {{.Port = 443}, "bare", {2}}},
                                    2, 9);
  ASSERT_THAT(described(rows), ElementsAre("0 9 a 0", "0 9 b 1", "0 9  443"));
  EXPECT_EQ(rows[2].GroupId, "bare");
  // The group sets neither this nor RandomCount, so these are the values a silent group ends up
  // with.
  EXPECT_EQ(rows[2].Security, "same");
  EXPECT_EQ(rows[2].RandomCount, 1);
}

TEST(HostGroupsTest, AnUnchangedAddressKeepsItsIdBeforeChangedOnesTakeTheRest) {
  std::vector<Host> stored = BuildHostRows("g", {.InboundIds = {1, 2}, .Hosts = {"a", "b"}});
  for (std::int64_t id = 0; Host & row : stored) row.Id = ++id;
  std::vector<Host> rows = BuildHostRows("g", {.InboundIds = {1}, .Hosts = {"new", "a", "newer"}});
  // This call also fills in the ids of rows, so it comes before the next check. "a" keeps 1, "new"
  // takes 3 from the dropped "b", and "newer" stays 0 because 2 and 4, returned as left over,
  // belong to inbound 2.
  EXPECT_THAT(described(TakeOverHostIds(rows, stored)), ElementsAre("2 2 a 0", "4 2 b 0"));
  EXPECT_THAT(described(rows), ElementsAre("3 1 new 0", "1 1 a 0", "0 1 newer 0"));
}

}  // namespace
