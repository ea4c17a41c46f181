#include "store/views/client_lists.h"

#include <gmock/gmock.h>

#include "base/encoding/encoding.h"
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
    ASSERT_TRUE(db::Insert(
        Database(),
        ClientTraffic{.Enable = true, .Email = client.Email, .Up = *used, .Total = client.TotalGB}));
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

TEST_P(ClientPageTest, WhoeverIsCalledLikeWhatIsSearchedForComesFirst) {
  for (const char* email : {"joanna", "anna_2", "ANNA", "hanna", "ánna-1", "bob"}) add({.Email = email});
  ASSERT_TRUE(Database().Execute("UPDATE clients SET comment = 'of anna' WHERE email = 'bob'"));
  const std::pair<store::ClientPageParams, const char*> cases[] = {
      {{.Words = " anna", .Sort = "match"}, "ANNA ánna-1 anna_2 bob hanna joanna"},
      {{.Search = "Anna", .Sort = "match"}, "ANNA ánna-1 anna_2 bob hanna joanna"},
      {{.Words = "anna_", .Sort = "match"}, "anna_2"},
      {{.Words = "anna", .Sort = "createdAt", .Order = "descend"}, "bob ánna-1 hanna ANNA anna_2 joanna"},
  };
  for (const auto& [params, expected] : cases) EXPECT_EQ(emails(params), expected) << ToJson(params).Text;
  const auto second = page({.Page = 2, .PageSize = 2, .Words = "anna", .Sort = "match"});
  EXPECT_EQ(second.Items.at(0).Email, "anna_2");
}

TEST_P(ClientPageTest, FindsClientsByWhatIsKnownOfThem) {
  add({.Email = "ann", .UUID = "ABC-1", .TgID = 4711, .Group = "Друзья"});
  add({.Email = "bob",
       .PrivateKey = "tunnel-own",
       .PublicKey = "tunnel-known",
       .Secret = "ee99",
       .Comment = "Иван-Петров* 50%",
       .Reset = 30});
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
      {{.Keys = "EE9"}, "bob"},
      {{.Keys = "tunnel-k"}, "bob"},
      {{.Keys = "tunnel-o"}, ""},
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

TEST_P(ClientPageTest, FindsWhoseLinkItIs) {
  add({.Email = "ann",
       .SubID = "k3j5",
       .UUID = "5a3b8c1d-0e2f-4a6b-8c7d-9e0f1a2b3c4d",
       .Password = "p/as=s+",
       .Auth = "пароль",
       .Secret = "ee0123456789"});
  add({.Email = "k3j5", .SubID = "k3"});  // parts of a link are no parts of a name
  // On some inbounds he has a key of his own.
  ASSERT_TRUE(db::Insert(Database(), ClientInbound{.ClientId = 1, .PasswordOverride = "b3du"}));
  const RawJson clients{R"({"clients": [{"email": "ann", "privateKey": "qGVt+/aB="}]})"};
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Protocol = "wireguard", .Settings = clients, .Tag = "a"}));
  const std::string vmess =
      R"({"add": "a.example", "id": "5a3b8c1d-0e2f-4a6b-8c7d-9e0f1a2b3c4d", "ps": "🇩🇪"})";
  const std::string links[] = {
      "https://a.example:2096/sub/k3j5",
      "It says https://a.example/my/own/k3j5/?html=1#home",
      "clash://install-config?url=https%3A%2F%2Fa.example%2Fclash%2Fk3j5&name=home",
      "happ://add/https://a.example/json/k3j5",
      "https://t.me/some_bot?start=" + Base64Encode("k3j5", Base64::UrlUnpadded),
      "vless://5a3b8c1d-0e2f-4a6b-8c7d-9e0f1a2b3c4d@a.example:443?type=tcp#home",
      "vmess://" + Base64Encode(vmess),
      "trojan://p%2Fas%3Ds%2B@a.example:443",
      "ss://" + Base64Encode("aes-128-gcm:p/as=s+", Base64::UrlUnpadded) + "@a.example:443",
      "ss://" + Base64Encode("aes-128-gcm:p/as=s+") + "@a.example:443",
      "ss://2022-blake3-aes-128-gcm:a2V5:p%2Fas%3Ds%2B@a.example:443",
      "ss://2022-blake3-aes-256-gcm:a2V5:b3du@a.example:443",
      "tuic://5a3b8c1d-0e2f-4a6b-8c7d-9e0f1a2b3c4d:another@a.example:443",
      "hysteria2://%D0%BF%D0%B0%D1%80%D0%BE%D0%BB%D1%8C@a.example:443",
      "wireguard://qGVt%2B%2FaB%3D@a.example:51820?address=10.0.0.2%2F32",
      "vpn://" + Base64Encode("[Interface]\nPrivateKey = qGVt+/aB=\nAddress = 10.0.0.2/32\n"),
      "tg://proxy?server=a.example&port=443&secret=ee0123456789",
  };
  for (const std::string& link : links) {
    EXPECT_EQ(emails({.Words = link, .Sort = "match"}), "ann") << link;
    EXPECT_EQ(emails({.Keys = link}), "ann") << link;
  }
  for (const char* other : {"https://a.example/sub/k3j", "vmess://%00%ff", "://"})
    EXPECT_EQ(emails({.Words = other}), "") << other;
}

TEST_P(ClientPageTest, KnowsEachWayOfRenewalAndWhoHasNoneLeft) {
  add({.Email = "daily", .Reset = 1});
  add({.Email = "monthly", .ResetDay = 31});
  add({.Email = "never"});
  add({.Email = "over", .Reset = 1, .ResetMax = 2}, 0);
  add({.Email = "weekly", .ResetWeekday = 7});
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET reset_count = 2"));
  EXPECT_EQ(emails({.AutoRenew = "on"}), "daily monthly weekly");
  EXPECT_EQ(emails({.AutoRenew = "off"}), "never over");
}

// Whoever resets all members must not reset others.
TEST_P(ClientPageTest, AGroupIsFirstOfAllTheOneOfThatName) {
  add({.Email = "ann", .Group = "VIP"});
  add({.Email = "bob", .Group = "VIP, yearly"});
  add({.Email = "eve", .Group = "vip"});
  const std::pair<const char*, const char*> cases[] = {
      {"VIP", "ann"}, {" vip", "eve"}, {"VIP, yearly", "bob"}, {"Vip", "ann eve"}, {"vip,x", "ann eve"}};
  for (const auto& [group, members] : cases) EXPECT_EQ(emails({.Group = group}), members) << group;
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
  for (std::int64_t id = 1; id <= 8; ++id)
    ASSERT_TRUE(db::Insert(Database(), ClientInbound{.ClientId = id, .InboundId = id % 2 + 1}));
  add({.Email = "homeless", .ExpiryTime = Now + day});
  EXPECT_EQ(emails({.Filter = "active"}), "ann late delayed");
  EXPECT_EQ(emails({.Filter = "deactive"}), "off");
  EXPECT_EQ(emails({.Filter = "noServer"}), "homeless");
  EXPECT_EQ(emails({.Filter = "Depleted , expiring"}), "full ended soon nearly");
  EXPECT_EQ(emails({.Filter = "online"}), "ann");
  EXPECT_EQ(emails({.Filter = "strange"}), "ann off full ended soon late delayed nearly homeless");
  EXPECT_EQ(emails({.ExpiryFrom = Now + day}), "soon late homeless");
  EXPECT_EQ(ToJson(page({.Search = "nobody"}).Summary.value()).Text,
            R"({"total":9,"active":3,"onlineCount":1,"depletedCount":2,"expiringCount":2,"deactiveCount":1,)"
            R"("noServerCount":1,"online":["ann"],"depleted":["full","ended"],"expiring":["soon","nearly"],)"
            R"("deactive":["off"],"noServer":["homeless"]})");
}

TEST_P(ClientPageTest, FindsWhoWouldHaveNoServerWithoutSomeInbounds) {
  for (const char* email : {"ann", "bob", "eve", "guest", "homeless"}) add({.Email = email});
  for (const auto& [client, inbound] : {std::pair(1, 1), {2, 2}, {3, 1}, {3, 2}, {4, 1}})
    ASSERT_TRUE(db::Insert(Database(), ClientInbound{.ClientId = client, .InboundId = inbound}));
  ClientExternalLink link{.ClientId = 4, .Kind = "link", .Value = "vless://x", .ExpiryTime = Now + 1};
  ASSERT_TRUE(db::Insert(Database(), link));
  const store::ClientPageParams served{.Filter = "active"};
  const auto without = [&](const char* inbounds) {
    store::ClientPageParams params = served;
    params.OnlyInbound = inbounds;
    return emails(params);
  };
  EXPECT_EQ(without("1"), "ann");
  EXPECT_EQ(without("1,2"), "ann bob eve");
  Criteria.Now += 1;  // the other server's link has expired
  EXPECT_EQ(without("1"), "ann guest");
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Enable = true, .Tag = "on"}));
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Enable = false, .Tag = "off"}));
  EXPECT_EQ(without("1"), "ann eve guest");
}

TEST_P(ClientPageTest, WhomNoInboundServesIsNotActive) {
  for (const char* email : {"ann", "bob", "eve", "guest"}) add({.Email = email});
  for (const auto& [client, inbound] : {std::pair(1, 1), {2, 2}, {3, 1}, {3, 2}, {4, 2}})
    ASSERT_TRUE(db::Insert(Database(), ClientInbound{.ClientId = client, .InboundId = inbound}));
  ASSERT_TRUE(
      db::Insert(Database(), ClientExternalLink{.ClientId = 4, .Kind = "link", .Value = "vless://x"}));
  const auto states = [&] { return emails({.Filter = "active"}) + " | " + emails({.Filter = "noServer"}); };
  EXPECT_EQ(states(), "ann bob eve guest | ");
  Criteria.Unserving = {2};
  EXPECT_EQ(states(), "ann eve guest | bob");
  EXPECT_EQ(page({}).Summary->Active, 3);
  EXPECT_EQ(emails({.Filter = "noServer", .OnlyInbound = "1"}), "");
  ASSERT_TRUE(db::Insert(Database(), Inbound{.Enable = false, .Tag = "off"}));
  EXPECT_EQ(states(), "guest | ann bob eve");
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

// A page beside a plain reading of all clients --------------------------------------------------------------

using Listed = store::ListedClient;

std::int64_t usedBy(const Listed& client) {
  return client.Traffic ? client.Traffic->Up + client.Traffic->Down : 0;
}

std::string stateOf(const Listed& client, UnixMs now) {
  const bool hasQuota = client.Traffic && client.TotalGB > 0;
  const std::int64_t left = hasQuota ? client.TotalGB - usedBy(client) : db::LargestCounter;
  const UnixMs end = client.ExpiryTime > 0 ? client.ExpiryTime : db::LargestCounter;
  const bool wasEnded = client.Traffic && !client.Traffic->EndedBy.empty();
  if (left <= 0 || end <= now || (!client.Enable && wasEnded)) return "depleted";
  if (!client.Enable) return "deactive";
  if (client.InboundIds.empty()) return "noServer";
  return left < gigabyte || end < now + 3 * day ? "expiring" : "active";
}

struct SortKey {
  const char* Sort;
  std::function<std::variant<std::int64_t, std::string>(const Listed&)> Of;
  bool TiesTurn = false;  // with the direction
};

const SortKey sortKeys[] = {
    {"", [](const Listed&) { return 0; }},
    {"email", [](const Listed& client) { return LowerAscii(client.Email); }},
    {"enable", [](const Listed& client) { return client.Enable; }},
    {"traffic", usedBy},
    {"remaining",
     [](const Listed& client) {
       return client.TotalGB ? client.TotalGB - usedBy(client) : db::LargestCounter;
     }},
    {"expiryTime",
     [](const Listed& client) { return client.ExpiryTime > 0 ? client.ExpiryTime : db::LargestCounter; }},
    {"inboundIds", [](const Listed& client) { return std::ssize(client.InboundIds); }},
    {"createdAt", [](const Listed& client) { return client.CreatedAt; }, true},
    {"lastOnline", [](const Listed& client) { return client.Traffic ? client.Traffic->LastOnline : 0; },
     true},
};

std::vector<std::string> emailsOf(const auto& clients) {
  std::vector<std::string> emails;
  for (const auto& client : clients) emails.push_back(client.Email);
  return emails;
}

class ManyClientsTest : public ClientPageTest {
 protected:
  // Their values repeat, so that each order has ties. Names differ only in case; some have no traffic row.
  void fill() {
    std::vector<ClientRecord> clients;
    std::vector<ClientInbound> links;
    std::vector<ClientTraffic> traffics;
    for (int i = 0; i < 900; ++i) {
      const std::string email = fmt::format("{}{}", i % 2 ? "ANN" : "ann", i / 2);
      clients.push_back({.Email = email,
                         .SubID = "sub" + email,
                         .TotalGB = std::array{0L, 5L, 2 * gigabyte}[i % 3],
                         .ExpiryTime = std::array{0L, -day, Now, Now + 2 * day, Now + 4 * day}[i / 3 % 5],
                         .Enable = i / 15 % 4 != 0,
                         .Group = i % 7 ? "" : "staff",
                         .CreatedAt = 900 - i / 10});
      if (i % 4) links.push_back({.ClientId = i + 1, .InboundId = i % 4});
      if (i / 60 % 4)
        traffics.push_back({.Email = email,
                            .Up = std::array{0L, 0L, 5L, gigabyte}[i / 60 % 4],
                            .Down = i % 2,
                            .Total = clients.back().TotalGB,
                            .EndedBy = i % 5 ? "" : "quota",
                            .LastOnline = i / 100});
    }
    ASSERT_TRUE(db::InsertAll(Database(), clients));
    ASSERT_TRUE(db::InsertAll(Database(), links));
    ASSERT_TRUE(db::InsertAll(Database(), traffics));
  }

  void compareSums(const std::vector<Listed>& all) {
    std::map<std::string, std::vector<std::string>> emails;
    for (const Listed& client : all) emails[stateOf(client, Now)].push_back(client.Email);
    const store::ClientsSummary summary = page({}).Summary.value();
    EXPECT_EQ(summary.Total, std::ssize(all));
    EXPECT_EQ(summary.Active, std::ssize(emails["active"]));
    const std::tuple<const char*, std::int64_t, std::vector<std::string>> named[] = {
        {"depleted", summary.DepletedCount, summary.Depleted},
        {"expiring", summary.ExpiringCount, summary.Expiring},
        {"deactive", summary.DeactiveCount, summary.Deactive},
        {"noServer", summary.NoServerCount, summary.NoServer}};
    for (const auto& [state, count, first] : named) {
      EXPECT_EQ(count, std::ssize(emails[state])) << state;
      emails[state].resize(std::min(emails[state].size(), 200UZ));
      EXPECT_EQ(first, emails[state]) << state;
    }
  }

  // Compares the first and the last page, whatever they are sorted by.
  void comparePages(store::ClientPageParams params, std::vector<Listed> found) {
    params.PageSize = 100;
    params.Bare = true;
    for (const auto& [sort, keyOf, tiesTurn] : sortKeys) {
      for (const char* order : {"", "descend"}) {
        const bool descends = *order;
        std::ranges::sort(found, [&](const Listed& a, const Listed& b) {
          const auto [one, other] = std::pair(keyOf(a), keyOf(b));
          if (one != other) return descends ? other < one : one < other;
          return descends && tiesTurn ? b.Id < a.Id : a.Id < b.Id;
        });
        const std::size_t last = (found.size() - 1) / 100 * 100;
        params.Sort = sort;
        params.Order = order;
        for (const std::size_t from : {0UZ, last}) {
          params.Page = from / 100 + 1;
          const auto page = this->page(params);
          const auto rest = std::span(found).subspan(from);
          EXPECT_EQ(page.Filtered, std::ssize(found)) << ToJson(params).Text;
          EXPECT_EQ(emailsOf(page.Items), emailsOf(rest.first(std::min(rest.size(), 100UZ))))
              << ToJson(params).Text;
        }
      }
    }
  }
};

TEST_P(ManyClientsTest, PagesSayWhatAPlainReadingSays) {
  fill();
  const std::pair<store::ClientPageParams, std::function<bool(const Listed&)>> searches[] = {
      {{}, [](const Listed&) { return true; }},
      {{.Search = "SUBann1"},
       [](const Listed& client) { return LowerAscii(client.Email).starts_with("ann1"); }},
      {{.Words = "nn2", .Group = "Staff"},
       [](const Listed& client) {
         return LowerAscii(client.Email).starts_with("ann2") && client.Group == "staff";
       }},
      {{.Filter = "depleted,expiring"},
       [&](const Listed& client) {
         return std::string_view("depleted,expiring").contains(stateOf(client, Now));
       }},
      {{.UsageFrom = 5}, [](const Listed& client) { return usedBy(client) >= 5; }},
  };
  for (const bool hasMaster : {false, true}) {  // who tells more of some
    if (hasMaster) {
      for (const char* email : {"ann40", "ANN40"})
        ASSERT_TRUE(db::Insert(
            Database(),
            ClientGlobalTraffic{.MasterGuid = "m", .Email = email, .Up = 3 * gigabyte, .UpdatedAt = Now}));
    }
    const auto all = store::ListClients(Database(), Now).value();
    compareSums(all);
    for (auto [params, isFound] : searches) {
      std::vector<Listed> found;
      std::ranges::copy_if(all, std::back_inserter(found), isFound);
      comparePages(params, found);
    }
  }
}

TEST_ON_BOTH_ENGINES(ClientPageTest);
TEST_ON_BOTH_ENGINES(ManyClientsTest);

}  // namespace
