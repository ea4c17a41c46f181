/*
 * Checks the lists of addresses kept for each client: how reports are merged into them, how old
 * addresses are dropped, and what is shown of them. Merging, pruning and clearing change the
 * stored text, which Stored() returns as it is, while Seen() returns what is left after hiding
 * cleared addresses and adding those that nodes saw. An address lasts 1800 seconds. The tests pass
 * Now to the functions, so an entry's age is exact.
 */
#include "store/traffic/ips.h"

#include "model/clients/dates.h"
#include "model/clients/record.h"
#include "model/traffic/ips.h"
#include "store/clients_fixture.h"

namespace {

class ClientIpsTest : public test::ClientsTest {
 protected:
  // Entries carry seconds, while Now is in milliseconds. A negative age gives a time in the
  // future.
  std::int64_t Age(std::int64_t seconds) { return Now / 1000 - seconds; }
  // The text has the same key order and spacing as what the store writes, because the tests
  // compare stored lists as strings.
  std::string Entry(const char* ip, std::int64_t age) {
    return fmt::format(R"({{"ip":"{}","timestamp":{}}})", ip, Age(age));
  }
  std::string List(const std::vector<std::string>& entries) { return "[" + Join(entries, ",") + "]"; }
  void Store(const std::string& email, const std::string& ips) {
    ASSERT_TRUE(db::Insert(Database(), InboundClientIps{.ClientEmail = email, .Ips = {ips}}));
  }
  std::string Stored(const std::string& email) {
    return Column("SELECT ips FROM inbound_client_ips WHERE client_email = ?", email);
  }
  std::string Seen(const std::string& email) {
    return ToJson(store::GetSeenClientIps(Database(), email, Now).value()).Text;
  }
};

// For each address the later time wins: "2" goes from 1800 to 7 seconds ago, but "3" stays at 10
// although the report says 20. "1" is a second too old and goes. A stored list that can't be read
// is replaced, and neither a report with only old addresses nor one without an email adds a row.
TEST_P(ClientIpsTest, ListsMerge) {
  Store("a", List({Entry("1", 1801), Entry("2", 1800), Entry("3", 10)}));
  Store("b", "broken");
  Store("c", "");
  std::vector<InboundClientIps> given{
      {.ClientEmail = "new", .Ips = {List({Entry("7", 5)})}},
      {.ClientEmail = "a", .Ips = {List({Entry("3", 20), Entry("2", 7), Entry("4", 5)})}},
      {.ClientEmail = "new", .Ips = {List({Entry("6", 5)})}},
      {.ClientEmail = "b", .Ips = {List({Entry("8", 5)})}},
      {.ClientEmail = "old", .Ips = {List({Entry("9", 1801)})}},
      {.ClientEmail = "", .Ips = {List({Entry("9", 1)})}}};
  ASSERT_TRUE(store::MergeInboundClientIps(Database(), given, Now));
  EXPECT_EQ(Stored("a"), List({Entry("3", 10), Entry("2", 7), Entry("4", 5)}));
  EXPECT_EQ(Stored("b"), List({Entry("8", 5)}));
  // Both reports for the same new client count. Lists are ordered by time, and these two with
  // equal times come out by address.
  EXPECT_EQ(Stored("new"), List({Entry("6", 5), Entry("7", 5)}));
  EXPECT_EQ(Column("SELECT client_email FROM inbound_client_ips ORDER BY client_email"), "a b c new");
}

TEST_P(ClientIpsTest, APanelThatReportsNonsenseFillsNoList) {
  std::vector<std::string> many{Entry("the-latest", -1'000'000), Entry(std::string(65, 'x').c_str(), 0)};
  for (int i = 1; i < 300; ++i) many.push_back(Entry(fmt::format("{}", i).c_str(), i));
  // The second round merges the same 301 entries into a list that is already full, which must not
  // grow past 200 either.
  for (int round = 0; round < 2; ++round)
    ASSERT_TRUE(store::MergeInboundClientIps(Database(), {{.ClientEmail = "a", .Ips = {List(many)}}}, Now));
  const auto kept = ListFromJson<ClientIpEntry>(Stored("a")).value();
  EXPECT_EQ(kept.size(), 200U);
  EXPECT_EQ(kept.back().IP, "the-latest");
  // A time in the future is cut to Now plus one lifetime, so the entry does grow old and can be
  // pruned.
  EXPECT_EQ(kept.back().Timestamp, Now / 1000 + store::ClientIpLifetime) << "or it would stay for good";
}

TEST_P(ClientIpsTest, AMergeThatFailsChangesNothing) {
  Store("a", List({Entry("1", 10)}));
  const std::vector<InboundClientIps> given{{.ClientEmail = "a", .Ips = {List({Entry("2", 5)})}},
                                            {.ClientEmail = "b", .Ips = {List({Entry("2", 5)})}}};
  const auto before = test::Dump(Database());
  // Each round lets a later step fail, until the merge gets through with no failure. After each
  // failed one the whole database must equal its state before, so a list already written for "a"
  // is undone when "b" fails.
  for (int step = 0;; ++step) {
    FailAt(step);
    const bool merged = store::MergeInboundClientIps(Database(), given, Now).has_value();
    // Switched off before the dump, which uses the database too.
    FailNoMore();
    if (merged) break;
    EXPECT_EQ(test::Dump(Database()), before) << step;
  }
  EXPECT_EQ(Stored("b"), List({Entry("2", 5)}));
}

TEST_P(ClientIpsTest, OldAddressesAreForgotten) {
  Store("a", List({Entry("1", 1801), Entry("2", 1800)}));
  Store("b", List({Entry("1", 1801)}));
  Store("c", "");
  Store("d", "broken");
  ASSERT_TRUE(
      db::Insert(Database(), NodeClientIp{.NodeGuid = "n", .Email = "a", .Ips = {List({Entry("1", 1801)})}}));
  ASSERT_TRUE(store::PruneStaleClientIps(Database(), Now));
  EXPECT_EQ(Stored("a"), List({Entry("2", 1800)}));
  // The rows of b and c go because nothing is left in their lists, while d stays: pruning leaves a
  // text it can't read as it is.
  EXPECT_EQ(Column("SELECT client_email FROM inbound_client_ips ORDER BY client_email"), "a d");
  EXPECT_EQ(Column("SELECT email FROM node_client_ips"), "");
}

TEST_P(ClientIpsTest, AreReadWhateverVersionWroteThem) {
  Store("plain", R"(["1.2.3.4"])");
  Store("new", List({Entry("1", 5)}));
  Store("none", "[]");
  // A bare address has no time and is shown as if seen just now. Reading doesn't rewrite the
  // stored text.
  EXPECT_EQ(Seen("plain"), List({Entry("1.2.3.4", 0)}));
  EXPECT_EQ(Stored("plain"), R"(["1.2.3.4"])");
  EXPECT_EQ(Seen("new"), Stored("new"));
  EXPECT_EQ(Seen("none"), "[]");
  EXPECT_EQ(Seen("x"), "[]");
  ASSERT_TRUE(store::ClearClientIps(Database(), "new", Now));
  EXPECT_EQ(Seen("new"), "[]");
}

TEST_P(ClientIpsTest, WhatWasClearedStaysHiddenHoweverOftenPeersReturnIt) {
  const auto merge = [&](const std::string& ips, std::int64_t clearedAgo) {
    EXPECT_TRUE(store::MergeInboundClientIps(
        Database(), {{.ClientEmail = "a", .Ips = {ips}, .ClearedAt = Age(clearedAgo)}}, Now));
  };
  // The peer sends no addresses, only the time of a clearing 100 seconds ago. The row must survive
  // the pruning although its list is empty, or the next merge would show "1" again.
  merge("null", 100);
  ASSERT_TRUE(store::PruneStaleClientIps(Database(), Now));
  merge(List({Entry("1", 100), Entry("2", 50)}), 1900);
  // "1" was seen at the moment of the clearing and is hidden, "2" came later. The older clearing,
  // 1900 seconds ago, doesn't replace the newer one.
  EXPECT_EQ(Seen("a"), List({Entry("2", 50)}));
  merge("null", -1);
  EXPECT_EQ(Seen("a"), List({Entry("2", 50)})) << "a peer whose clock is ahead hides nobody";
  ASSERT_TRUE(store::ClearClientIps(Database(), "a", Now));
  merge(List({Entry("1", 100), Entry("2", 50)}), 100);
  EXPECT_EQ(Seen("a"), "[]");
  EXPECT_EQ(Stored("a"), List({Entry("1", 100), Entry("2", 50)})) << "IP limits count them";
  // After 1801 seconds the addresses and the clearing have all run out, so the row itself can go.
  ASSERT_TRUE(store::PruneStaleClientIps(Database(), Now + 1'801'000));
  EXPECT_EQ(Column("SELECT COUNT(*) FROM inbound_client_ips"), "0");
}

// A client's own list has only the time when he connected, and so none from who has stayed for long.
TEST_P(ClientIpsTest, ThoseThatNodesSeeAreShownButNotCounted) {
  const auto node = [&](const char* guid, const std::string& ips) {
    ASSERT_TRUE(db::Insert(Database(), NodeClientIp{.NodeGuid = guid, .Email = "a", .Ips = {ips}}));
  };
  node("node", List({Entry("early", 1801), Entry("here", 60), Entry("renamed", 300), Entry("new", 5)}));
  ASSERT_TRUE(Database().Execute("INSERT INTO settings(key, value) VALUES ('panelGuid', 'own')"));
  // The node's guid equals this panel's own, and such a row is left out of what is shown.
  node("own", List({Entry("kept out", 5)}));
  EXPECT_EQ(Seen("a"), "[]") << "nobody is called so";

  ASSERT_TRUE(db::Insert(Database(), ClientRecord{.Email = "a", .CreatedAt = Now - 3'600'000}));
  Store("a", List({Entry("here", 900)}));
  // The node saw "here" 60 seconds ago, which wins over the 900 in the client's own list. "early"
  // is past the lifetime. This list is not ordered by time, unlike the merged ones.
  EXPECT_EQ(Seen("a"), List({Entry("here", 60), Entry("new", 5), Entry("renamed", 300)}));
  EXPECT_EQ(Stored("a"), List({Entry("here", 900)})) << "IP limits count them";
  ValueDates dates(Now - 3'600'000);
  // The email dates from 300 seconds ago, so what was seen under it up to that moment, "renamed"
  // included, is no longer shown. The clearing below works alike: "here" at exactly 60 seconds is
  // hidden, and only "new" is later.
  dates.Set("email", Now - 300'000);
  ASSERT_TRUE(
      Database().Execute("UPDATE clients SET updated_at = ?, dates = ?", dates.Latest(), dates.Text()));
  EXPECT_EQ(Seen("a"), List({Entry("here", 60), Entry("new", 5)})) << "it was another's name";
  ASSERT_TRUE(store::ClearClientIps(Database(), "a", Now - 60'000));
  EXPECT_EQ(Seen("a"), List({Entry("new", 5)}));
}

TEST_P(ClientIpsTest, FollowRenamedAndDeletedClients) {
  Store("a", "1");
  Store("b", "2");
  const auto rename = [&](const char* old, const char* email) {
    return Write([&](store::Write& write) { return store::UpdateClientIPs(write, old, email); });
  };
  // Renaming to the same name must keep the row. Renaming to a name that has a row replaces it, so
  // the list of a is left under b.
  EXPECT_EQ(rename("a", "a"), "");
  EXPECT_EQ(rename("a", "b"), "");
  EXPECT_EQ(Stored("b"), "1");
  EXPECT_EQ(Column("SELECT COUNT(*) FROM inbound_client_ips"), "1");
  const auto id = db::Insert(Database(), ClientTraffic{.Email = "b"}).value();
  // The row of node 4 points to the traffic row of b and brings his list; the one of node 5 has
  // client_id 0, and nothing is found for it.
  ASSERT_TRUE(Database().Execute(
      "INSERT INTO node_client_traffics(node_id, email, client_id) VALUES (4, 'b', ?), (5, 'x', 0)", id));
  EXPECT_EQ(store::GetNodeInboundClientIps(Database(), 4)->size(), 1U);
  EXPECT_EQ(store::GetNodeInboundClientIps(Database(), 5)->size(), 0U);
  EXPECT_EQ(Write([](store::Write& write) { return store::DelClientIPs(write, {"b"}); }), "");
  EXPECT_EQ(Column("SELECT COUNT(*) FROM inbound_client_ips"), "0");
}

TEST_ON_BOTH_ENGINES(ClientIpsTest);

}  // namespace
