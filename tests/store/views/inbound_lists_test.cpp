#include "store/views/inbound_lists.h"

#include <gmock/gmock.h>

#include "base/secrets/sealing.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "model/node.h"
#include "store/clients_fixture.h"
#include "store/views/inbound_options.h"
#include "support/json.h"

namespace {

using test::Json;
using testing::ElementsAre;

class InboundListsTest : public test::StoreTest {
 protected:
  std::int64_t add(Inbound inbound) {
    inbound.UserId = 1;
    inbound.Tag = fmt::format("tag-{}", ++inbounds);
    return db::Insert(Database(), inbound).value();
  }

  int inbounds = 0;
};

TEST_P(InboundListsTest, ShowWhoseFallbackAnInboundIsAndShortClients) {
  const Codec plain;
  const Environment environment;
  store::Settings settings(Database(), Writer(), plain, environment);
  const store::InboundLists lists(Database(), settings);
  const std::string clients =
      R"({"clients":[{"comment":"","email":"ann","enable":true,"id":"i"}],"decryption":"none"})";
  const std::int64_t child = add({.Protocol = "vless", .Settings = {clients}});
  const std::int64_t none = add({.Protocol = "vless", .Settings = {R"({"clients": []})"}, .NodeID = 9});
  for (const std::int64_t order : {2, 1})
    ASSERT_TRUE(db::Insert(Database(),
                           InboundFallback{.ParentId = 40 + order, .ChildId = child, .SortOrder = order}));

  const std::vector<Inbound> slim = lists.GetInboundsSlim(1, Now).value();
  ASSERT_EQ(slim.size(), 2);
  EXPECT_EQ(slim[0].FallbackParent->Id, 41);
  EXPECT_EQ(slim[0].OriginNodeGuid, settings.GetPanelGuid().value());
  EXPECT_EQ(slim[1].OriginNodeGuid, "");
  EXPECT_EQ(slim[0].Settings.Text, R"({"clients":[{"email":"ann","enable":true}],"decryption":"none"})");
  EXPECT_EQ(slim[1].Settings.Text, R"({"clients": []})");
  EXPECT_EQ(lists.GetInboundDetail(none, Now)->Id, none);
  EXPECT_TRUE(lists.GetInboundDetail(99, Now).error().Is(db::NotFound));
  EXPECT_EQ(lists.GetInbounds(2)->size(), 0);
}

TEST_P(InboundListsTest, OptionsTellWhatAFormNeeds) {
  const struct {
    Inbound Stored;
    const char* Tells;  // beside what every option has
  } cases[] = {
      {{.Protocol = "hysteria", .Settings = {"{}"}}, R"({"network":"udp","listensOn":"udp"})"},
      {{.Protocol = "mixed", .Settings = {R"({"udp":true})"}},
       R"({"network":"tcp,udp","listensOn":"tcpudp"})"},
      {{.Protocol = "mixed", .Settings = {""}}, R"({"network":"tcp"})"},
      {{.Protocol = "mixed", .Settings = {"{"}}, R"({"network":"tcp"})"},
      {{.Protocol = "mixed", .Settings = {R"({"udp":true,"user":"\u0000"})"}},
       R"({"network":"tcp,udp","listensOn":"tcpudp"})"},
      {{.Protocol = "tuic",
        .Settings = {R"({"private_key":"secret","sni":"a","max_idle_time":-1,)"
                     R"("server":{"sni":"b","alpn":[],"zero_rtt_handshake":false}})"}},
       R"({"network":"tcp","listensOn":"udp",)"
       R"("tuicServer":{"certificate":"","private_key":"","congestion_control":"bbr",)"
       R"("alpn":["h3","spdy/3.1"],"udp_relay_mode":"native","zero_rtt_handshake":false,"log_level":"info",)"
       R"("max_idle_time":15,"authentication_timeout":3,"max_udp_relay_packet_size":1500,"sni":"b"}})"},
      {{.Protocol = "vless", .Settings = {"{}"}, .StreamSettings = {R"({"network":"tcp","security":"tls"})"}},
       R"({"network":"tcp","security":"tls","tlsFlowCapable":true})"},
      {{.Protocol = "vless",
        .StreamSettings = {R"({"network":"xhttp","security":"tls","tlsSettings":{"alpn":["h3"]}})"}},
       R"({"network":"xhttp","security":"tls","listensOn":"udp"})"},
      {{.Protocol = "masque", .StreamSettings = {R"({"network":"masque","security":"tls"})"}},
       R"({"network":"masque","security":"tls","listensOn":"udp"})"},
      {{.Protocol = "shadowsocks",
        .Settings = {R"({"method":"m","clients":[{}]})"},
        .ShareAddrStrategy = "custom"},
       R"({"network":"tcp","ssMethod":"m","shareAddrStrategy":"custom"})"},
      {{.Protocol = "wireguard",
        .Settings = {R"({"secretKey":"iLl5IZMGnXoSnsTcFRhR2ZrPFHZUuH2wDOvTvNlvd1Y=","mtu":1400})"}},
       R"({"network":"udp","listensOn":"udp","wgMtu":1400,)"
       R"("wgPublicKey":"3aDccdKOkAcps07i7d77lyh2xMBS32TL9PODYoSdvH4="})"},
      {{.Protocol = "amneziawg", .Settings = {R"({"server":{"privateKey":"secret","mtu":1}})"}},
       R"({"network":"udp","listensOn":"udp","awgServer":{"privateKey":"","mtu":1}})"},
  };
  for (const auto& [stored, tells] : cases) {
    add(stored);
    json::object option = Json(ToJson(store::GetInboundOptions(Database(), 1)->back()).Text).as_object();
    for (const char* common : {"id", "remark", "tag", "protocol", "port", "enable"}) option.erase(common);
    json::object expected{{"listensOn", "tcp"}, {"tlsFlowCapable", false}, {"ssMethod", ""}};
    const json::value told = Json(tells);
    for (const auto& member : told.as_object()) expected[member.key()] = member.value();
    EXPECT_EQ(option, expected) << stored.Protocol;
  }
}

TEST_ON_BOTH_ENGINES(InboundListsTest);

class ClientStatsTest : public test::ClientsTest {};

TEST_P(ClientStatsTest, EachInboundShowsTheTrafficOfItsClients) {
  const Codec plain;
  const Environment environment;
  store::Settings settings(Database(), Writer(), plain, environment);
  const store::InboundLists lists(Database(), settings);
  AddInbound(1, "vless", R"([{"email": "a", "id": "u", "subId": "s"}])");
  AddInbound(2, "vless", R"([{"email": "a", "id": "u", "subId": "s"}, {"email": "b"}])");
  AddInbound(3, "vless", "[]");
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.InboundId = 3, .Email = "a", .Up = 7}));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET user_id = 1"));

  const std::vector<Inbound> inbounds = lists.GetInbounds(1).value();
  ASSERT_EQ(inbounds.size(), 3U);
  EXPECT_TRUE(inbounds[2].ClientStats.empty()) << "he has left it";
  for (const std::size_t i : {0, 1}) {
    ASSERT_EQ(inbounds[i].ClientStats.size(), 1U);
    const ClientTraffic& row = inbounds[i].ClientStats[0];
    EXPECT_EQ(row.Up, 7);
    EXPECT_EQ(row.InboundId, inbounds[i].Id);
    EXPECT_EQ(row.UUID + row.SubId, "us");
  }
  EXPECT_EQ(lists.GetInboundsSlim(1, Now)->at(0).ClientStats.at(0).UUID, "");
  EXPECT_EQ(store::CountClientStats(Database(), 1).value(), 3) << "one for each inbound";
}

// A master would take him for two, and add the one who is listed but not counted.
TEST_P(ClientStatsTest, WhoIsRenamedMeanwhileIsListedAndCountedUnderOneName) {
  const Codec plain;
  const Environment environment;
  store::Settings settings(Database(), Writer(), plain, environment);
  const store::InboundLists lists(Database(), settings);
  AddInbound(1, "vless", R"([{"email": "a"}])");
  ASSERT_TRUE(db::Insert(Database(), ClientTraffic{.InboundId = 1, .Email = "a"}));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET user_id = 1"));
  std::string now = "a", next = "b";
  for (int statement = 0;; ++statement) {
    Before(statement, [&] {
      return Writer().Run([&](store::Write& write) -> Result<void> {
        TRY(write.Execute("UPDATE inbounds SET settings = REPLACE(settings, ?, ?)", Quoted(now),
                          Quoted(next)));
        for (const char* table : {"clients", "client_traffics"})
          TRY(write.Execute(fmt::format("UPDATE {} SET email = ?", table), next));
        std::swap(now, next);
        return {};
      });
    });
    const std::vector<Inbound> report = lists.GetReport(1).value();
    if (!FailNoMore()) return;
    ASSERT_EQ(report[0].ClientStats.size(), 1) << "renamed before statement " << statement;
    EXPECT_THAT(report[0].Settings.Text, testing::HasSubstr(Quoted(report[0].ClientStats[0].Email)))
        << "renamed before statement " << statement;
  }
}

TEST_ON_BOTH_ENGINES(ClientStatsTest);

}  // namespace
