#include "store/views/core_data.h"

#include "db/record.h"
#include "model/clients/record.h"
#include "model/clients/rows.h"
#include "model/inbounds/inbound.h"
#include "model/node.h"
#include "store/inbounds/fallbacks.h"
#include "store/schema/tables.h"
#include "support/database_fixture.h"
#include "support/json.h"

namespace {

class CoreDataTest : public test::DatabaseTest {};

TEST_P(CoreDataTest, ReadsEachClientAsItsInboundsHaveIt) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::PrepareSchema(database));
  store::Writer writer(database, SystemClock);
  const Codec codec;
  const store::Settings settings(database, writer, codec, Environment());
  const auto add = [&](const auto& record) { ASSERT_TRUE(db::Insert(database, record)); };

  add(Inbound{.Enable = true, .Protocol = "shadowsocks", .Tag = "1"});
  add(Inbound{.Enable = true, .Protocol = "trojan", .Tag = "2"});
  add(Inbound{.Enable = false, .Protocol = "trojan", .Tag = "3"});
  add(Inbound{.Enable = true, .Protocol = "trojan", .Tag = "4", .NodeID = 7});
  add(Inbound{.Enable = true, .Protocol = "tuic", .Tag = "5"});
  add(Inbound{.Enable = true, .Protocol = "mtproto", .Tag = "6"});
  add(ClientRecord{.Email = "b", .Password = "own", .Enable = true});
  add(ClientRecord{.Email = "a", .Password = "p", .Enable = false});
  for (std::int64_t inbound = 1; inbound <= 6; ++inbound)
    add(ClientInbound{.ClientId = 1, .InboundId = inbound});
  add(ClientInbound{.ClientId = 2, .InboundId = 1, .FlowOverride = "f", .PasswordOverride = "key"});
  add(ClientTraffic{.InboundId = 2, .Enable = false, .Email = "b"});
  add(Node{.Name = "on", .Enable = true, .OutboundTag = "out"});
  add(Node{.Name = "off", .Enable = false, .OutboundTag = "out"});
  add(Node{.Name = "direct", .Enable = true});

  const store::CoreData data = store::ReadCoreData(database, settings).value();
  ASSERT_EQ(data.Inbounds.size(), 4U);
  EXPECT_EQ(data.Inbounds[2].Tag, "5");
  ASSERT_EQ(data.Clients.size(), 3U) << "those of MTProto never meet the core";
  const auto& clients = data.Clients.at(1);
  ASSERT_EQ(clients.size(), 2U);
  EXPECT_EQ(std::tie(clients[0].Email, clients[0].Password, clients[0].Enable, clients[0].UsedUp),
            std::tuple("b", "own", true, true));
  EXPECT_EQ(
      std::tie(clients[1].Email, clients[1].Password, clients[1].Flow, clients[1].Enable, clients[1].UsedUp),
      std::tuple("a", "key", "f", false, false));
  ASSERT_EQ(data.Nodes.size(), 1U);
  EXPECT_EQ(data.Nodes[0].OutboundTag, "out");
  EXPECT_FALSE(data.Template.empty());
}

TEST_P(CoreDataTest, FallbacksLeadToTheirChildren) {
  db::Database database(Fresh());
  ASSERT_TRUE(store::PrepareSchema(database));
  const auto add = [&](const auto& record) { ASSERT_TRUE(db::Insert(database, record)); };
  add(Inbound{.Listen = "::0", .Port = 8443, .Tag = "any"});
  add(Inbound{.Listen = "fd00::1",
              .Port = 8444,
              .StreamSettings = {R"({"network": "WS", "wsSettings": {"acceptProxyProtocol": true}})"},
              .Tag = "proxied"});
  add(Inbound{.Listen = "@web", .Port = 8445, .Tag = "abstract"});
  add(Inbound{.Listen = "/run/web.sock,0666", .Tag = "file"});
  add(InboundFallback{.ParentId = 9, .ChildId = 2, .SortOrder = 2});
  add(InboundFallback{.ParentId = 9, .ChildId = 1, .Name = "n", .Alpn = "h2", .Path = "/p", .SortOrder = 1});
  add(InboundFallback{.ParentId = 9, .ChildId = 77, .SortOrder = 3});  // gone
  add(InboundFallback{.ParentId = 9, .ChildId = 77, .Dest = " 80 ", .SortOrder = 4});
  add(InboundFallback{.ParentId = 9, .ChildId = 2, .Xver = 2, .SortOrder = 5});
  add(InboundFallback{.ParentId = 9, .ChildId = 3, .SortOrder = 6});
  add(InboundFallback{.ParentId = 9, .ChildId = 4, .SortOrder = 7});

  const char* expected = R"([{"dest": "127.0.0.1:8443", "name": "n", "alpn": "h2", "path": "/p"},
      {"dest": "[fd00::1]:8444", "xver": 1}, {"dest": "80"}, {"dest": "[fd00::1]:8444", "xver": 2},
      {"dest": "@web"}, {"dest": "/run/web.sock"}])";
  EXPECT_EQ(test::Written(store::BuildFallbacksJSON(database, 9).value()), test::Written(expected));
  EXPECT_EQ(test::Written(store::BuildAllFallbacksJSON(database).value().at(9)), test::Written(expected));
  EXPECT_TRUE(store::BuildFallbacksJSON(database, 8)->empty());
}

TEST_ON_BOTH_ENGINES(CoreDataTest);

}  // namespace
