#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "api/routes/tables.h"
#include "db/record.h"
#include "model/inbounds/document.h"
#include "store/directory/rows.h"
#include "store/traffic/ips.h"
#include "support/agreement.h"
#include "support/json.h"

namespace {

using test::Written;

std::string envelope(bool success, const std::string& message) {
  return CompactJson(json::object{{"success", success}, {"msg", message}, {"obj", nullptr}});
}
std::string said(const std::string& message) { return envelope(true, message); }
std::string failed(const std::string& error) {
  return envelope(false, "Something went wrong (" + error + ")");
}
// The answer of a request about something that isn't there.
std::string missing(std::string answer) {
  answer.insert(answer.size() - 1, R"(,"missing":true)");
  return answer;
}
// `fault` names the value that is to blame.
std::string failed(const std::string& error, const std::string& fault) {
  std::string answer = failed(error);
  answer.pop_back();
  return answer + ",\"fault\":" + fault + "}";
}

// An object without a message.
std::string gave(const std::string& object) { return R"({"success":true,"msg":"","obj":)" + object + "}"; }

class ClientsApiTest : public test::ApiTest {
 protected:
  void SetUp() override {
    ApiTest::SetUp();
    if (IsSkipped()) return;
    for (const char* protocol : {"vless", "trojan"})
      ASSERT_TRUE(db::Insert(
          Database(),
          Inbound{.Enable = true, .Protocol = protocol, .Settings = {R"({"clients":[]})"}, .Tag = protocol}));
  }

  std::string post(const std::string& path, std::string_view body = "{}") {
    return CompactJson(Post("/clients/" + path, ParseJson(body).value()));
  }
  std::string get(const std::string& path) { return CompactJson(Get("/clients/" + path)); }
  void create(const char* email) {
    const json::object client{{"email", email}, {"subId", fmt::format("sub-{}", email)}};
    ASSERT_EQ(Post("/clients/add", {{"client", client}, {"inboundIds", {1, 2}}})["msg"],
              "Inbound client(s) have been added.");
  }
};

TEST_P(ClientsApiTest, AClientComesChangesAndGoes) {
  create("ann");
  EXPECT_EQ(post("add", R"({"client":{"email":"ann"},"inboundIds":[1]})"),
            failed("email already in use: ann\n", R"({"field":"email","rule":"taken","param":"ann"})"));

  json::object details = Get("/clients/get/ann")["obj"].as_object();
  EXPECT_EQ(details["client"].as_object()["enable"], true);
  EXPECT_EQ(Written(details["inboundIds"]), Written("[1, 2]"));
  EXPECT_EQ(details["usedTraffic"], 0);
  EXPECT_EQ(Written(details["tunnelAllowedIPs"]), Written("{}"));
  EXPECT_EQ(Written(Get("/clients/get/subId/sub-ann")["obj"].as_array().at(0)), Written(details));

  EXPECT_EQ(post("update/ann?inboundIds=2,x", R"({"email":"ann","comment":"here","enable":true})"),
            said("Inbound client has been updated."));
  EXPECT_EQ(post("ann/detach", R"({"inboundIds":[1]})"), said("Inbound client has been deleted."));
  EXPECT_EQ(post("ann/attach", R"({"inboundIds":[1]})"), said("Inbound client(s) have been added."));
  EXPECT_EQ(post("del/ann?keepTraffic=true"), said("Inbound client has been deleted."));
  EXPECT_EQ(post("del/ann"), missing(failed("client \"ann\" not found in any inbound or client record\n")));
  EXPECT_EQ(Written(ParseJson(get("get/ann")).value().at("fault")),
            Written(R"({"field":"email","rule":"unknown"})"));
  EXPECT_EQ(get("traffic/ann"), missing(said("")));
}

TEST_P(ClientsApiTest, APathWithANulNamesNobody) {
  create("ann");
  EXPECT_EQ(post("del/ann%00x"), failed("text must not contain a NUL character"));
  EXPECT_EQ(Get("/clients/get/ann")["success"], true);
}

TEST_P(ClientsApiTest, WhoIsNotThereIsMissing) {
  const std::string body = R"({"email":"nobody","inboundIds":[1],"externalLinks":[],"upload":1})";
  for (const auto& table : api::AllTables())
    for (const api::Route& route : table) {
      std::string path = route.Pattern;
      const std::size_t name = path.find(":email");
      if (name == path.npos) continue;
      path.replace(name, std::strlen(":email"), "nobody");
      if (path.ends_with(":id")) path.replace(path.size() - 3, 3, "1");
      const json::value answer = test::Json(SendAsAdmin(route.Method, path, "application/json", body).Body);
      // Somebody who isn't there has no addresses either.
      EXPECT_TRUE(answer.at("success") == true || answer.as_object().contains("missing")) << path << answer;
    }
  EXPECT_EQ(Get("/clients/get/subId/none")["missing"], true);
}

// The page sends back what it got, with what the operator has changed.
TEST_P(ClientsApiTest, LinksOfOthersAreShownAgain) {
  create("ann");
  EXPECT_EQ(post("ann/externalLinks", R"({"externalLinks":[{"value":"vless://1","remark":"far"}]})"),
            said("Inbound client has been updated."));
  const json::value links = Get("/clients/get/ann")["obj"].at("externalLinks");
  EXPECT_EQ(links.at(0).at("value"), "vless://1");
  EXPECT_EQ(links.at(0).at("remark"), "far");
}

TEST_P(ClientsApiTest, AMissingDeviceLimitStays) {
  post("add", R"({"client":{"email":"ann","limitHwid":3},"inboundIds":[1]})");
  post("update/ann", R"({"email":"ann","enable":true})");
  EXPECT_EQ(store::GetRecordByEmail(Database(), "ann")->LimitHwid, 3);
  post("update/ann", R"({"email":"ann","enable":true,"limitHwid":0})");
  EXPECT_EQ(store::GetRecordByEmail(Database(), "ann")->LimitHwid, 0);
}

// A shop knows only how to add clients, and does so again when an answer was lost.
TEST_P(ClientsApiTest, WhoIsAddedAgainJoinsWhatHeLacksAndKeepsTheRest) {
  ASSERT_TRUE(
      db::Insert(Database(), Inbound{.Enable = true, .Protocol = "vmess", .Settings = {"{}"}, .Tag = "3"}));
  const std::string ann =
      R"("email":"ann","subId":"sub-ann","totalGB":100,"limitIp":2,"tgId":7,"expiryTime":1893456000000)";
  const std::string other = R"(,"id":"5e0b5f2c-7d0f-4a53-8d0a-1c9b3b1f6f10")";
  const struct {
    std::string Client;
    const char* InboundIds;
    const char* Outcome;
    const char* Joined;
    std::string Stored;  // quota, address limit, Telegram id and expiry
  } calls[] = {
      {ann, "[1]", "created", "[1]", "100 2 7 1893456000000"},
      {R"("email":"ann","subId":"sub-ann")", "[1,2]", "joined", "[2]", "100 2 7 1893456000000"},
      {R"("email":"ann","subId":"sub-ann","expiryTime":1924992000000)", "[2,1]", "unchanged", "[]",
       "100 2 7 1893456000000"},
      {R"("email":"ann","subId":"sub-ann","expiryTime":1924992000000,"tgId":0)" + other, "[1,2,3]", "joined",
       "[3]", "100 2 0 1924992000000"},
  };
  for (const char* path : {"add", "bulkCreate"}) {
    const bool isBulk = path == std::string_view("bulkCreate");
    for (const auto& [client, inboundIds, outcome, joined, stored] : calls) {
      const std::string body = fmt::format(R"({{"client":{{{}}},"inboundIds":{}}})", client, inboundIds);
      const json::value answer =
          Post(fmt::format("/clients/{}", path), test::Json(isBulk ? "[" + body + "]" : body))["obj"];
      const json::value& told = isBulk ? answer.at("clients").at(0) : answer;
      EXPECT_EQ(told.at("outcome"), outcome) << path << body;
      EXPECT_EQ(CompactJson(told.at("joined")), joined);
      if (isBulk) {
        EXPECT_EQ(answer.at("created"), 1);
      }
      const ClientRecord row = store::GetRecordByEmail(Database(), "ann").value();
      EXPECT_EQ(fmt::format("{} {} {} {}", row.TotalGB, row.LimitIP, row.TgID, row.ExpiryTime), stored);
      EXPECT_THAT(test::Disagreements(Database()), testing::IsEmpty());
    }
    EXPECT_EQ(store::GetRecordByEmail(Database(), "ann")->UUID, "5e0b5f2c-7d0f-4a53-8d0a-1c9b3b1f6f10");
    post("del/ann");
  }
}

TEST_P(ClientsApiTest, AnUpdateForOneInboundCountsEverywhere) {
  create("ann");
  const std::string form = R"({"email":"ann","enable":true,"expiryTime":1893456000000,"totalGB":5,)"
                           R"("id":"5e0b5f2c-7d0f-4a53-8d0a-1c9b3b1f6f10"})";
  EXPECT_EQ(post("update/ann?inboundIds=2", form), said("Inbound client has been updated."));
  EXPECT_EQ(store::GetRecordByEmail(Database(), "ann")->ExpiryTime, 1'893'456'000'000);
  EXPECT_THAT(test::Disagreements(Database()), testing::IsEmpty());
}

TEST_P(ClientsApiTest, WhoMigratesBringsWhatHeHasUsed) {
  const auto named = [&](const char* email) {
    return fmt::format(R"({{"client":{{"email":"{}","totalGB":100}},"inboundIds":[1,2],)"
                       R"("traffic":{{"up":30,"down":40,"resetCount":2}}}})",
                       email);
  };
  post("add", named("ann"));
  post("bulkCreate", "[" + named("bob") + "]");
  for (const char* email : {"ann", "bob"}) {
    const json::value traffic = Get(fmt::format("/clients/traffic/{}", email))["obj"];
    EXPECT_EQ(traffic.at("up"), 30) << email;
    EXPECT_EQ(traffic.at("down"), 40);
    EXPECT_EQ(traffic.at("resetCount"), 2);
  }
  // He is there already, so it is no migration.
  const std::string subId = store::GetRecordByEmail(Database(), "ann")->SubID;
  post("resetTraffic/ann");
  post("add",
       fmt::format(R"({{"client":{{"email":"ann","subId":"{}"}},"inboundIds":[2],"traffic":{{"up":9}}}})",
                   subId));
  EXPECT_EQ(Get("/clients/traffic/ann")["obj"].at("up"), 0);
}

TEST_P(ClientsApiTest, AnExpiredClientWhoIsExtendedInHisFormGoesOn) {
  create("ann");
  post("update/ann", fmt::format(R"({{"email":"ann","enable":true,"expiryTime":{}}})", Now));
  Panel().Changes.Hooks.EnforceLimits();
  json::object form = Get("/clients/get/ann")["obj"].at("client").as_object();
  ASSERT_EQ(form.at("enable"), false);
  form["expiryTime"] = Now + 1;
  EXPECT_EQ(post("update/ann", CompactJson(form)), said("Inbound client has been updated."));
  EXPECT_EQ(Get("/clients/get/ann")["obj"].at("client").at("enable"), true);
  EXPECT_THAT(test::Disagreements(Database()), testing::IsEmpty());
}

TEST_P(ClientsApiTest, WhatAnAnswerShowsMayBeSentBack) {
  const Inbound tunnel{
      .Enable = true, .Protocol = "wireguard", .Settings = {R"({"clients":[]})"}, .Tag = "tunnel"};
  ASSERT_TRUE(db::Insert(Database(), tunnel));
  const json::value ann = test::Json(R"({"email":"ann","subId":"s","totalGB":5,"tgId":7,"limitHwid":2,
      "group":"g","flow":"xtls-rprx-vision","reverse":{"tag":"r"},"reset":3,"trafficReset":"daily"})");
  for (const int inboundId : {1, 2, 3}) {
    const json::array ids{inboundId};
    ASSERT_EQ(Post("/clients/add", {{"client", ann}, {"inboundIds", ids}})["success"], true) << inboundId;
    const ClientRecord before = store::GetRecordByEmail(Database(), "ann").value();
    json::value shown = Get("/clients/get/ann")["obj"].at("client");
    EXPECT_EQ(post("update/ann", CompactJson(shown)), said("Inbound client has been updated."));
    ClientRecord after = store::GetRecordByEmail(Database(), "ann").value();
    after.UpdatedAt = before.UpdatedAt;
    EXPECT_EQ(ToJson(after).Text, ToJson(before).Text);

    shown.at("totalGB") = 6;
    post("update/ann", CompactJson(shown));
    const ClientRecord changed = store::GetRecordByEmail(Database(), "ann").value();
    EXPECT_EQ(changed.TotalGB, 6);
    EXPECT_EQ(changed.UUID, shown.at("uuid").as_string());
    EXPECT_EQ(changed.AllowedIPs, shown.at("allowedIPs").as_string());

    // As somebody does who moves clients from one panel to another.
    post("del/ann");
    EXPECT_EQ(Post("/clients/add", {{"client", shown}, {"inboundIds", ids}})["success"], true);
    EXPECT_EQ(store::GetRecordByEmail(Database(), "ann")->UUID, shown.at("uuid").as_string());
    EXPECT_THAT(test::Disagreements(Database()), testing::IsEmpty());
    post("del/ann");
  }
}

TEST_P(ClientsApiTest, AnEndInSecondsIsRefused) {
  const char* refusal = "expiryTime must be in milliseconds, but 1893456000 looks like seconds";
  const char* fault = R"({"field":"expiryTime","rule":"unit"})";
  const char* bob = R"({"client":{"email":"bob","expiryTime":1893456000},"inboundIds":[1]})";
  create("ann");
  EXPECT_EQ(post("add", bob), failed(refusal, fault));
  EXPECT_EQ(Post("/clients/bulkCreate", test::Json(fmt::format("[{}]", bob)))["obj"].at("skipped").at(0).at(
                "reason"),
            refusal);
  const std::string form = R"({"email":"ann","enable":true,"expiryTime":1893456000})";
  EXPECT_EQ(post("update/ann", form), failed(refusal, fault));
  const json::object inbound{
      {"protocol", "vless"}, {"port", 8443}, {"settings", "{}"}, {"expiryTime", 1893456000}};
  for (const char* path : {"/inbounds/add", "/inbounds/update/1"})
    EXPECT_THAT(std::string(Post(path, inbound)["msg"].as_string()), testing::HasSubstr(refusal)) << path;

  const json::object link{{"value", "vless://1"}, {"expiryTime", 1893456000}};
  EXPECT_EQ(post("ann/externalLinks", CompactJson(json::object{{"externalLinks", json::array{link}}})),
            failed(refusal, fault));

  // Who has such an end already can still be changed, and other panels may send theirs.
  ASSERT_TRUE(Database().Execute("UPDATE clients SET expiry_time = 1893456000"));
  EXPECT_THAT(post("update/ann", form), testing::HasSubstr("Inbound client has been updated."));
  EXPECT_EQ(Post("/clients/import", {{"data", fmt::format("[{}]", bob)}})["obj"].at("created"), 1);
}

TEST_P(ClientsApiTest, WhoeverIsStillOffIsNamedWithTheRule) {
  constexpr std::int64_t day = 86'400'000;
  const auto off = [](const char* reason, const char* rule) {
    return fmt::format(R"("stillOff":[{{"email":"ann","reason":"{}","rule":"{}","id":1}}]}})", reason, rule);
  };
  const std::string ended = off("expired", "ended"), usedUp = off("quota used up", "usedUp"),
                    switchedOff = off("switched off", "off");
  create("ann");
  const std::string update =
      post("update/ann",
           fmt::format(R"({{"email":"ann","enable":true,"totalGB":10,"expiryTime":{}}})", Now - 40 * day));
  EXPECT_THAT(update, testing::HasSubstr("{" + ended));
  Panel().Changes.Hooks.EnforceLimits();
  EXPECT_EQ(post("bulkAdjust", R"({"emails":["ann"],"addDays":30})"), gave(R"({"adjusted":1,)" + ended));
  EXPECT_EQ(post("bulkEnable", R"({"emails":["ann"]})"), gave(R"({"changed":1,)" + ended));
  EXPECT_EQ(post("bulkResetTraffic", R"({"emails":["ann"]})"), gave(R"({"affected":1,)" + ended));
  EXPECT_EQ(post("bulkAdjust", R"({"emails":["ann"],"addDays":11})"), gave(R"({"adjusted":1})"));

  post("updateTraffic/ann", R"({"upload":5,"download":6})");
  EXPECT_EQ(post("bulkAdjust", R"({"emails":["ann"],"addBytes":1})"), gave(R"({"adjusted":1,)" + usedUp));
  EXPECT_EQ(post("bulkAdjust", R"({"emails":["ann"],"addBytes":1})"), gave(R"({"adjusted":1})"));
  post("bulkDisable", R"({"emails":["ann"]})");
  EXPECT_EQ(post("bulkAdjust", R"({"emails":["ann"],"addDays":1})"), gave(R"({"adjusted":1,)" + switchedOff));
  EXPECT_THAT(post("resetTraffic/ann"), testing::HasSubstr("{" + switchedOff));
}

TEST_P(ClientsApiTest, AnOrderOf30DaysGives30DaysOnce) {
  constexpr std::int64_t day = 86'400'000;
  create("ann");
  const auto endAfterOrder = [&](std::int64_t end, const char* order) {
    post("update/ann", fmt::format(R"({{"email":"ann","enable":true,"expiryTime":{}}})", end));
    Panel().Changes.Hooks.EnforceLimits();
    EXPECT_EQ(post("bulkAdjust", order), gave(R"({"adjusted":1})"));
    return Get("/clients/get/ann")["obj"].at("client").at("expiryTime").as_int64();
  };
  const char* order = R"({"emails":["ann"],"addDays":30,"fromNow":true})";
  EXPECT_EQ(endAfterOrder(Now - 12'345'678, order), Now + 30 * day);
  EXPECT_EQ(endAfterOrder(Now - 400 * day, order), Now + 30 * day);
  EXPECT_EQ(endAfterOrder(Now + 12'345'678, order), Now + 12'345'678 + 30 * day);
  EXPECT_EQ(endAfterOrder(-day, order), -31 * day);
}

// Each answer is compared with the API's description, see test::Undescribed.
TEST_P(ClientsApiTest, ListsOfABusyPanelAreAsDescribed) {
  create("ann");
  post("updateTraffic/ann", R"({"upload":5000000000000,"download":6000000000000})");
  post("ann/externalLinks", R"({"externalLinks":[{"value":"vless://1"}]})");
  post("groups/bulkAdd", R"({"emails":["ann"],"group":"friends"})");
  Post("/hosts/add", {{"remark", "CDN"}, {"inboundIds", {1}}, {"hosts", {"cdn.example.org"}}});
  Post("/xray/outbound-subs", {{"url", "https://example.org/list"}});
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET up = 5000000000000, total = 9000000000000"));
  ASSERT_TRUE(Database().Execute("INSERT INTO nodes(name, status) VALUES('far', 'offline')"));
  ASSERT_TRUE(Database().Execute("INSERT INTO outbound_traffics(tag, up) VALUES('direct', 5000000000000)"));
  for (const char* list : {"/clients/list",
                           "/clients/list/paged",
                           "/clients/list/paged?bare=1",
                           "/clients/get/ann",
                           "/clients/get/subId/sub-ann",
                           "/clients/traffic/ann",
                           "/clients/groups",
                           "/clients/export",
                           "/inbounds/list",
                           "/inbounds/list/slim",
                           "/inbounds/list/slim?bare=1",
                           "/inbounds/get/1",
                           "/inbounds/options",
                           "/hosts/list",
                           "/hosts/raw",
                           "/sub-balancers",
                           "/nodes/list",
                           "/setting/apiTokens",
                           "/xray/outbound-subs",
                           "/xray/getOutboundsTraffic",
                           "/server/status",
                           "/server/clientIps",
                           "/server/descendants"})
    EXPECT_EQ(Get(list)["success"], true) << list;
}

TEST_P(ClientsApiTest, AnswersSayWhenANodeMustWait) {
  ASSERT_TRUE(Database().Execute("INSERT INTO nodes(name, status) VALUES('far', 'offline')"));
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET node_id = 1 WHERE id = 2"));
  EXPECT_EQ(Written(Post("/clients/add", {{"client", {{"email", "ann"}}}, {"inboundIds", {1, 2}}})["obj"]),
            Written(R"({"outcome": "created", "joined": [1, 2], "nodePending": true})"));
  const auto waits = [&](const char* path, const char* body = "{}") {
    Now += 1000;
    const json::object answer = Post(path, ParseJson(body).value());
    EXPECT_EQ(answer.at("success"), true) << path << answer;
    return answer.contains("nodePending");
  };
  EXPECT_FALSE(waits("/clients/ann/detach", R"({"inboundIds":[1]})"));
  EXPECT_TRUE(waits("/clients/bulkDisable", R"({"emails":["ann"]})"));
  EXPECT_TRUE(waits("/clients/groups/bulkAdd", R"({"emails":["ann"],"group":"friends"})"));
  EXPECT_TRUE(waits("/clients/bulkResetTraffic", R"({"emails":["ann"]})"));
  EXPECT_TRUE(waits("/inbounds/2/resetTraffic"));
  EXPECT_TRUE(waits("/clients/del/ann"));
  EXPECT_TRUE(waits("/inbounds/setEnable/2", R"({"enable":false})"));
  EXPECT_TRUE(waits("/inbounds/bulkDel", R"({"ids":[2]})"));
  EXPECT_FALSE(waits("/inbounds/setEnable/1", R"({"enable":false})"));
}

TEST_P(ClientsApiTest, PagesAreAskedForInTheQuery) {
  create("ann");
  create("bob");
  post("groups/bulkAdd", R"({"emails":["bob"],"group":"friends"})");
  const json::object page = Get("/clients/list/paged?search=ann%20&pageSize=10&usageTo=")["obj"].as_object();
  EXPECT_EQ(page.at("filtered"), 1);
  EXPECT_EQ(page.at("total"), 2);
  EXPECT_EQ(page.at("items").at(0).at("email"), "ann");
  EXPECT_EQ(page.at("groups"), json::array{"friends"}) << "the choices of the filter";
  EXPECT_EQ(page.at("summary").at("total"), 2);
  json::object rest = page;
  rest.erase("summary");
  EXPECT_EQ(Get("/clients/list/paged?search=ann&pageSize=10&bare=1")["obj"], rest);
  EXPECT_EQ(Get("/clients/list/paged?page=x")["success"], false);
  EXPECT_EQ(Get("/clients/list")["obj"].as_array().size(), 2u);
}

TEST_P(ClientsApiTest, ManyClientsAtOnce) {
  EXPECT_EQ(
      post("bulkCreate", R"([{"client":{"email":"ann"},"inboundIds":[1]},{"client":{"email":"bob"}}])"),
      gave(
          R"({"created":1,"skipped":[{"email":"bob","reason":"at least one inbound is required",)"
          R"("fault":{"field":"inboundIds","rule":"required"}}],)"
          R"("clients":[{"email":"ann","outcome":"created","joined":[1]},)"
          R"({"email":"bob","outcome":"refused","joined":[],"reason":"at least one inbound is required"}]})"));
  EXPECT_EQ(post("bulkAttach", R"({"emails":["ann"],"inboundIds":[1,2]})"),
            gave(R"({"attached":["ann"],"skipped":["ann"],"errors":null})"));
  EXPECT_EQ(post("bulkDisable", R"({"emails":["ann"]})"), gave(R"({"changed":1})"));
  EXPECT_EQ(post("bulkEnable", R"({"emails":["ann"]})"), gave(R"({"changed":1})"));
  EXPECT_EQ(post("bulkAdjust", R"({"emails":["ann"],"addDays":3})"),
            gave(R"({"adjusted":0,"skipped":[{"email":"ann","reason":"unlimited expiry",)"
                 R"("fault":{"field":"expiryTime","rule":"unlimited"},"id":1}]})"));
  EXPECT_EQ(post("bulkAdjust", R"({"emails":["ann"]})"),
            failed("no adjustment specified\n", R"({"field":"addDays","rule":"required"})"));
  EXPECT_EQ(post("bulkDetach", R"({"emails":["ann"],"inboundIds":[1]})"),
            gave(R"({"detached":["ann"],"skipped":null,"errors":null})"));
  EXPECT_EQ(post("delDepleted"), gave(R"({"deleted":0})"));
  EXPECT_EQ(post("delOrphans"), gave(R"({"deleted":0})"));

  const std::string exported = CompactJson(Get("/clients/export")["obj"]);
  EXPECT_EQ(post("bulkDel", R"({"emails":["ann"]})"), gave(R"({"deleted":1})"));
  EXPECT_EQ(post("import", CompactJson(json::object{{"data", exported}})), gave(R"({"created":1})"));
  EXPECT_EQ(post("bulkDel", R"({"emails":[]})"), gave(R"({"deleted":0})"));
  EXPECT_EQ(Post("/clients/import", {{"data", "x"}})["success"], false);
}

TEST_P(ClientsApiTest, TrafficIsSetAndReset) {
  create("ann");
  EXPECT_EQ(post("updateTraffic/ann", R"({"upload":5,"download":6})"),
            said("Inbound client has been updated."));
  post("updateTraffic/ann", R"({"upload":7})");
  EXPECT_EQ(Get("/clients/traffic/ann")["obj"].at("up"), 7);
  EXPECT_EQ(Get("/clients/traffic/ann")["obj"].at("down"), 6);
  EXPECT_EQ(post("resetTraffic/ann"), said("Traffic has been reset."));
  EXPECT_EQ(Get("/clients/traffic/ann")["obj"].at("down"), 0);
  EXPECT_EQ(post("bulkResetTraffic", R"({"emails":["bob"]})"), gave(R"({"affected":0})"));
  EXPECT_EQ(post("resetAllTraffics"), said("Traffic for all clients has been reset."));
}

TEST_P(ClientsApiTest, GroupsAreManaged) {
  create("ann");
  EXPECT_EQ(post("groups/create", R"({"name":" vip "})"), gave(R"({"name":" vip "})"));
  EXPECT_EQ(post("groups/create", R"({"name":"vip"})"),
            failed("group already exists\n", R"({"field":"name","rule":"taken"})"));
  EXPECT_EQ(post("groups/bulkAdd", R"({"emails":["ann"],"group":"vip"})"), gave(R"({"affected":1})"));
  EXPECT_EQ(post("groups/bulkAdd", R"({"emails":["ann"],"group":" "})"),
            failed("group name is required\n", R"({"field":"group","rule":"required"})"));
  EXPECT_EQ(post("groups/rename", R"({"oldName":"vip","newName":"a/b"})"), gave(R"({"affected":1})"));
  for (const auto& [path, body] : {
           std::pair("groups/bulkAdd", R"({"emails":["ann"],"group":"vip"})"),
           {"update/ann", R"({"email":"ann","group":"vip"})"},
           {"add", R"({"client":{"email":"ben","group":"vip"},"inboundIds":[1]})"},
           {"bulkCreate", R"([{"client":{"email":"ben","group":"vip"},"inboundIds":[1]}])"},
       })
    EXPECT_THAT(post(path + std::string("?knownGroup=vip"), body), testing::HasSubstr("group not found"))
        << path;
  EXPECT_EQ(get("groups/a%2Fb/emails"), gave(R"(["ann"])"));
  EXPECT_EQ(get("groups/nobody/emails"), gave("[]"));
  EXPECT_EQ(get("groups"), gave(R"([{"name":"a/b","clientCount":1,"trafficUsed":0,"up":0,"down":0}])"));
  EXPECT_EQ(post("groups/resetTraffic", R"({"name":"a/b"})"), gave(R"({"name":"a/b"})"));
  EXPECT_EQ(post("groups/bulkRemove", R"({"emails":[]})"), gave(R"({"affected":0})"));
  EXPECT_EQ(post("groups/delete", R"({"name":"a/b"})"), gave(R"({"affected":1})"));
}

TEST_P(ClientsApiTest, HandsOutLinks) {
  create("ann");
  EXPECT_THAT(get("links/ann"), testing::HasSubstr("vless://"));
  EXPECT_EQ(get("links/nobody"), missing(envelope(false, "Obtain (record not found)")));
  EXPECT_EQ(get("subLinks/unknown"), gave("[]"));
  for (const char* id : {"0", "x", "1"})
    EXPECT_EQ(post("happLink/" + std::string(id)), failed("happ link unavailable"));
}

TEST_P(ClientsApiTest, AddressesComeWithTheTimeOfThePanelsZone) {
  create("ann");
  const RawJson ips = ToJson(std::vector<ClientIpEntry>{{"192.0.2.1", Now / 1000}});
  ASSERT_TRUE(store::MergeInboundClientIps(Database(), {{.ClientEmail = "ann", .Ips = ips}}, Now));
  for (const char* zone : {"Asia/Tehran", "America/New_York"}) {
    ASSERT_TRUE(Settings().SetString("timeLocation", zone));
    EXPECT_THAT(post("ips/ann"), testing::HasSubstr(FormatTime(Now, TimeZone::Load(zone).value())));
  }
}

TEST_P(ClientsApiTest, MastersAskWhoIsOnline) {
  create("ann");
  Panel().Core.Xray.Online().RefreshLocalOnline({"ann"}, {"vless"}, 0, 1);
  const std::string guid = Settings().GetPanelGuid().value();
  EXPECT_EQ(post("onlines"), gave(R"(["ann"])"));
  EXPECT_EQ(post("onlinesByGuid"), gave("{\"" + guid + "\":[\"ann\"]}"));
  EXPECT_EQ(post("activeInbounds"), gave("{\"" + guid + "\":[\"vless\"]}"));
  EXPECT_EQ(post("lastOnline"), gave(R"({"ann":0})"));
  EXPECT_EQ(post("clientIpsByGuid"), gave("{}"));
  EXPECT_EQ(post("ips/ann"), gave("[]"));
  EXPECT_EQ(post("hwids/ann"), gave("[]"));
  EXPECT_EQ(post("clearIps/ann"), said("The log has been cleared."));
}

TEST_ON_BOTH_ENGINES(ClientsApiTest);

}  // namespace
