#include "store/views/client_lists.h"

#include <gmock/gmock.h>

#include "db/expressions.h"
#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/inbound.h"
#include "model/traffic/rows.h"
#include "store/clients_fixture.h"

namespace {

class ClientListTest : public test::ClientsTest {};

TEST_P(ClientListTest, ListsAllWithWhatIsTheirs) {
  using Ids = std::vector<std::int64_t>;
  EXPECT_TRUE(store::ListClients(Database(), Now)->empty());
  AddInbound(2, "vless", R"([{"email": "a"}, {"email": "b"}])");
  AddInbound(1, "vless", R"([{"email": "b"}])");
  EXPECT_EQ(Put(2, R"([{"email": "b"}])"), "");
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Email = "b", .Up = 5}));
  const auto clients = store::ListClients(Database(), Now).value();
  ASSERT_EQ(clients.size(), 2U);
  EXPECT_EQ(clients[0].Email, "a");
  EXPECT_EQ(clients[0].InboundIds, Ids());
  EXPECT_FALSE(clients[0].Traffic);
  EXPECT_EQ(clients[1].InboundIds, (Ids{1, 2}));
  EXPECT_EQ(clients[1].Traffic->Up, 5);
}

TEST_ON_BOTH_ENGINES(ClientListTest);

constexpr UnixMs day = 86'400'000;
constexpr std::int64_t gigabyte = 1 << 30;

class ClientPageTest : public test::StoreTest {
 protected:
  void add(ClientRecord client, std::optional<std::int64_t> used = {}) {
    if (client.SubID.empty()) client.SubID = "sub-" + client.Email;
    const auto id = db::Insert(Database(), client);
    ASSERT_TRUE(id) << id.error().Text;
    if (!used) return;
    ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.Enable = true, .Email = client.Email, .Up = *used}));
  }
  store::ClientPageResponse page(const store::ClientPageParams& params) {
    const auto page = store::ListPaged(Database(), params, Criteria);
    EXPECT_TRUE(page) << page.error().Text;
    return page.value_or(store::ClientPageResponse());
  }
  // "ann bob", as the page has them.
  std::string emails(store::ClientPageParams params) {
    std::string emails;
    const auto found = page(params);
    for (const auto& client : found.Items) emails += (emails.empty() ? "" : " ") + client.Email;
    EXPECT_EQ(found.Filtered, std::ssize(found.Items));
    return emails;
  }

  store::StateCriteria Criteria{
      .Now = Now, .ExpireDiff = 3, .TrafficDiff = 1, .Online = {"ann", "off", "ghost"}};
};

TEST_P(ClientPageTest, FindsLettersThatPeopleTakeForEachOther) {
  add({.Email = "jose"});
  add({.Email = "JOSÉ-2", .Comment = "Łódź"});
  add({.Email = "علی۱"});
  const std::pair<const char*, const char*> cases[] = {{"Jose", "jose JOSÉ-2"},
                                                       {"josé", "jose JOSÉ-2"},
                                                       {"lodz", "JOSÉ-2"},
                                                       {"علي1", "علی۱"},
                                                       {"\u200Ejose\u200F", "jose JOSÉ-2"},
                                                       {"jos-", ""},
                                                       {"[e]", ""}};
  for (const auto& [typed, found] : cases) EXPECT_EQ(emails({.Words = typed}), found) << typed;
}

TEST_P(ClientPageTest, FindsClientsByWhatIsKnownOfThem) {
  add({.Email = "ann", .UUID = "ABC-1", .TgID = 4711, .Group = "Друзья"});
  add({.Email = "bob", .Comment = "Иван-Петров* 50%", .Reset = 30});
  add({.Email = "eve", .Group = "staff", .Comment = "500"}, 5 * gigabyte);
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Protocol = "vless", .Tag = "a"}));
  ASSERT_TRUE(db::Insert(Database(), ClientInbound{.ClientId = 2, .InboundId = 1}));
  const std::pair<store::ClientPageParams, const char*> cases[] = {
      {{}, "ann bob eve"},
      {{.Search = " abc-"}, "ann"},
      {{.Search = "SUB-B"}, "bob"},
      {{.Search = "ИВАН-пЕТРОВ* 5"}, "bob"},
      {{.Search = "иван?"}, ""},
      {{.Search = "^иван"}, ""},
      {{.Search = "50%"}, "bob"},
      {{.Search = "_"}, ""},
      {{.Search = "71"}, "ann"},
      {{.Search = "0"}, "bob eve"},
      {{.Search = "staff"}, ""},
      {{.Words = "B"}, "bob"},  // all have it in their subscription ids
      {{.Words = "друз"}, "ann"},
      {{.Words = "0", .Keys = "sub-b"}, "bob"},
      {{.Keys = "71"}, "ann"},
      {{.Keys = "50"}, ""},
      {{.Protocol = "VLESS, trojan"}, "bob"},
      {{.Inbound = "1,x"}, "bob"},
      {{.Inbound = "x"}, "ann bob eve"},
      {{.UsageFrom = gigabyte}, "eve"},
      {{.UsageTo = gigabyte}, "ann bob"},
      {{.AutoRenew = "On"}, "bob"},
      {{.AutoRenew = "off"}, "ann eve"},
      {{.HasTgID = "yes"}, "ann"},
      {{.HasComment = "no"}, "ann"},
      {{.Group = "дРУЗЬЯ, STAFF"}, "ann eve"},
      {{.Group = "друзь, staf"}, ""},
      {{.Search = "b", .Group = "staff"}, "eve"},
  };
  for (const auto& [params, expected] : cases) EXPECT_EQ(emails(params), expected) << ToJson(params).Text;
}

TEST_P(ClientPageTest, EveryClientHasOneState) {
  add({.Email = "ann"});
  add({.Email = "off", .Enable = false});
  add({.Email = "full", .TotalGB = 5}, 5);
  add({.Email = "ended", .ExpiryTime = Now, .Enable = false});
  add({.Email = "soon", .ExpiryTime = Now + 2 * day});
  add({.Email = "late", .ExpiryTime = Now + 4 * day});
  add({.Email = "delayed", .ExpiryTime = -day});
  add({.Email = "nearly", .TotalGB = 2 * gigabyte}, gigabyte + 1);
  EXPECT_EQ(emails({.Filter = "active"}), "ann late delayed");
  EXPECT_EQ(emails({.Filter = "deactive"}), "off");
  EXPECT_EQ(emails({.Filter = "Depleted , expiring"}), "full ended soon nearly");
  EXPECT_EQ(emails({.Filter = "online"}), "ann");
  EXPECT_EQ(emails({.Filter = "strange"}), "ann off full ended soon late delayed nearly");
  EXPECT_EQ(emails({.ExpiryFrom = Now + day}), "soon late");
  EXPECT_EQ(
      ToJson(page({.Search = "nobody"}).Summary).Text,
      R"({"total":8,"active":3,"onlineCount":1,"depletedCount":2,"expiringCount":2,"deactiveCount":1,)"
      R"("online":["ann"],"depleted":["full","ended"],"expiring":["soon","nearly"],"deactive":["off"]})");
}

TEST_P(ClientPageTest, WhatAMasterToldCountsWhereItIsMore) {
  add({.Email = "ann", .TotalGB = 100}, 10);
  add({.Email = "bob", .TotalGB = 100}, 50);
  ASSERT_TRUE(db::Insert(
      Database(), ClientGlobalTraffic{.MasterGuid = "m", .Email = "ann", .Up = 100, .UpdatedAt = Now}));
  ASSERT_TRUE(db::Insert(
      Database(),
      ClientGlobalTraffic{.MasterGuid = "m", .Email = "bob", .Up = 100, .UpdatedAt = Now - 2 * day}));
  EXPECT_EQ(emails({.Filter = "depleted"}), "ann");
  EXPECT_EQ(emails({.Sort = "traffic", .Order = "descend"}), "ann bob");
  EXPECT_EQ(page({}).Items.at(0).Traffic->Up, 100);
}

TEST_P(ClientPageTest, TheLargestCountersAreCountedToo) {
  add({.Email = "ann", .TotalGB = 100}, db::LargestCounter);
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET down = up"));
  EXPECT_EQ(emails({.Filter = "depleted", .UsageFrom = gigabyte}), "ann");
}

TEST_P(ClientPageTest, SortsWithTiesInTheOrderOfCreation) {
  add({.Email = "bob", .ExpiryTime = 5, .CreatedAt = 1}, 7);
  add({.Email = "Ann", .TotalGB = 9, .CreatedAt = 2}, 7);
  add({.Email = "cid", .ExpiryTime = 3, .CreatedAt = 2});
  const std::pair<store::ClientPageParams, const char*> cases[] = {
      {{.Sort = "email"}, "Ann bob cid"},
      {{.Sort = "email", .Order = "descend"}, "cid bob Ann"},
      {{.Sort = "traffic"}, "cid bob Ann"},
      {{.Sort = "traffic", .Order = "descend"}, "bob Ann cid"},
      {{.Sort = "remaining"}, "Ann bob cid"},
      {{.Sort = "expiryTime"}, "cid bob Ann"},
      {{.Sort = "createdAt", .Order = "descend"}, "cid Ann bob"},
      {{.Sort = "inboundIds", .Order = "descend"}, "bob Ann cid"},
      {{.Sort = "Email", .Order = "descend"}, "bob Ann cid"},
  };
  for (const auto& [params, expected] : cases) EXPECT_EQ(emails(params), expected) << ToJson(params).Text;
}

TEST_P(ClientPageTest, PagesHaveTheirSizeAndPlace) {
  for (int i = 0; i < 30; ++i) add({.Email = fmt::format("c{:02}", i), .Group = i ? "" : "b"});
  ASSERT_TRUE(db::Insert(Database(), ClientGroup{.Name = "A"}));
  const auto second = page({.Page = 2});
  EXPECT_EQ(second.Items.size(), 5u);
  EXPECT_EQ(second.Items.at(0).Email, "c25");
  EXPECT_EQ(second.PageSize, 25);
  EXPECT_THAT(second.Groups, testing::ElementsAre("A", "b"));
  const auto third = page({.Page = 3});
  EXPECT_EQ(third.Page, 3);
  EXPECT_EQ(third.Filtered, 30);
  EXPECT_TRUE(third.Items.empty());
  EXPECT_EQ(page({.Page = -3, .PageSize = 500}).PageSize, 200);
  EXPECT_EQ(page({.Page = std::numeric_limits<std::int64_t>::max()}).Items.size(), 0u);
}

TEST_ON_BOTH_ENGINES(ClientPageTest);

}  // namespace
