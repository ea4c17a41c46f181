/*
 * Checks that a save can't silently overwrite somebody else's. What a page edits is shown with a
 * "state", and a save that sends an outdated one in its address is refused. The list from
 * everything() gives for each thing where it is read, where it is saved and two competing bodies;
 * two tests walk through it, one with rival saves and one with changes that must leave the state
 * alone. The last test asks for records that don't exist and expects the answer to say so. The
 * paths rely on the ids and names that SetUp creates.
 */
#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "db/record.h"
#include "model/node.h"
#include "model/outbound_subscription.h"
#include "support/json.h"

namespace {

using test::Json;

// Something that two people edit, with what each of them sends.
struct Edited {
  // Applies to reading alone, as the saves are all posted.
  const char* Method;
  std::string Shows;
  // Has to be free of a query, since the tests append "?state=" to it.
  std::string Replaces;
  // Theirs and Mine must each change something, or the comparison of the database before and after
  // would prove nothing.
  json::value Theirs;
  json::value Mine;
};

class StateTest : public test::ApiTest {
 protected:
  void SetUp() override {
    ApiTest::SetUp();
    if (IsSkipped()) return;
    const json::object inbound{
        {"port", 10'001}, {"protocol", "vless"}, {"settings", R"({"decryption":"none","clients":[]})"}};
    ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);
    Post("/clients/add", Json(R"({"client":{"email":"ann","subId":"s"},"inboundIds":[1]})"));
    Post("/hosts/add", Json(R"({"groupId":"cdn","remark":"cdn","inboundIds":[1]})"));
    // A second host gives the reorder case two orders to choose from.
    Post("/hosts/add", Json(R"({"groupId":"own","remark":"own","inboundIds":[1]})"));
    Post("/sub-balancers", Json(R"({"remark":"all","strategy":"random","inboundIds":[1]})"));
    ASSERT_TRUE(db::Insert(Database(), OutboundSubscription{.Url = "http://a.test/"}));
    ASSERT_TRUE(db::Insert(Database(), Node{.Name = "far", .Address = "b.test", .Port = 443}));
  }

  json::object read(const Edited& one) {
    // Compared as a string_view, because == on two char pointers would compare addresses and not
    // the text.
    return one.Method == std::string_view("GET") ? Get(one.Shows) : Post(one.Shows);
  }
  std::string stateOf(const Edited& one) { return std::string(read(one).at("state").as_string()); }

  // All that the pages edit.
  std::vector<Edited> everything() {
    json::object ann = Get("/clients/get/ann")["obj"].at("client").as_object();
    // Takes the record by value, so theirs and mine both start from the same original and differ
    // from it in one field each.
    const auto with = [](json::object record, const char* key, const json::value& value) {
      record[key] = value;
      return record;
    };
    const json::object inbound = Get("/inbounds/get/1?bare=1")["obj"].as_object();
    const json::object host = Get("/hosts/get/cdn")["obj"].as_object();
    const json::object balancer = Get("/sub-balancers/1")["obj"].as_object();
    const json::object node{{"name", "far"},     {"address", "b.test"}, {"port", 443},
                            {"scheme", "https"}, {"enable", false},     {"clearApiToken", true},
                            {"basePath", "/"},   {"remark", ""},        {"tlsVerifyMode", "verify"}};
    const auto link = [](const char* name) {
      return Json(
          fmt::format(R"({{"externalLinks":[{{"kind":"link","value":"trojan://a@b.test:1#{}"}}]}})", name));
    };
    const auto fallback = [](const char* path) {
      // Doubled braces stand for single ones in fmt, so "/mine" gives
      // {"fallbacks":[{"dest":"80","path":"/mine"}]}.
      return Json(fmt::format(R"({{"fallbacks":[{{"dest":"80","path":"{}"}}]}})", path));
    };
    const auto list = [](const char* remark) {
      return json::object{{"url", "http://8.8.8.8/"}, {"remark", remark}};
    };
    const auto core = [](const char* level) {
      // The setting is JSON text inside a string, not a nested object.
      return json::object{{"xraySetting", fmt::format(R"({{"log":{{"loglevel":"{}"}}}})", level)}};
    };
    return {
        {"GET", "/clients/get/ann", "/clients/update/ann", with(ann, "comment", "theirs"),
         with(ann, "totalGB", 5)},
        {"GET", "/clients/get/ann", "/clients/ann/externalLinks", link("theirs"), link("mine")},
        {"GET", "/inbounds/get/1?bare=1", "/inbounds/update/1", with(inbound, "remark", "theirs"),
         with(inbound, "total", 5)},
        {"GET", "/inbounds/1/fallbacks", "/inbounds/1/fallbacks", fallback("/theirs"), fallback("/mine")},
        {"GET", "/hosts/get/cdn", "/hosts/update/cdn", with(host, "remark", "theirs"), with(host, "port", 5)},
        {"GET", "/hosts/list", "/hosts/reorder", Json(R"({"ids":["own"]})"), Json(R"({"ids":["cdn"]})")},
        {"GET", "/sub-balancers/1", "/sub-balancers/1", with(balancer, "remark", "theirs"),
         with(balancer, "sortOrder", 5)},
        {"GET", "/nodes/get/1", "/nodes/update/1", with(node, "remark", "theirs"),
         with(node, "name", "mine")},
        {"GET", "/xray/outbound-subs/1", "/xray/outbound-subs/1", list("theirs"), list("mine")},
        {"POST", "/setting/all", "/setting/update", json::object{{"pageSize", 40}},
         json::object{{"pageSize", 50}}},
        {"POST", "/xray/", "/xray/update", core("info"), core("error")},
    };
  }
};

TEST_P(StateTest, ASaveIsRefusedOnceSomebodyElseHasSaved) {
  for (const Edited& one : everything()) {
    // Read inside the loop and not for all entries beforehand, because some share a state: ann's
    // record and her links are both shown by the same path, and saving the one would outdate the
    // other.
    const std::string seen = stateOf(one);
    // Sent without a state, and accepted: the check concerns those who name one.
    json::object answer = Post(one.Replaces, one.Theirs);
    ASSERT_EQ(answer["success"], true) << one.Replaces << answer["msg"];

    const auto before = test::Dump(Database());
    answer = Post(one.Replaces + "?state=" + seen, one.Mine);
    ASSERT_EQ(answer["success"], false) << one.Replaces;
    EXPECT_EQ(answer["fault"], Json(R"({"field":"state","rule":"changed"})")) << one.Replaces;
    EXPECT_EQ(test::Dump(Database()), before) << one.Replaces;

    // The same body goes through with a fresh state, so it was the state alone that had it
    // refused.
    answer = Post(one.Replaces + "?state=" + stateOf(one), one.Mine);
    EXPECT_EQ(answer["success"], true) << one.Replaces << answer["msg"];
    EXPECT_NE(test::Dump(Database()), before) << one.Replaces;
  }
}

TEST_P(StateTest, WhatChangesByItselfDisturbsNoSave) {
  std::vector<std::string> seen;
  // Kept in the order of the list, which is the same on the second call, so an index is enough to
  // pair them.
  for (const Edited& one : everything()) seen.push_back(stateOf(one));
  // Traffic, heartbeats and fetches move on while somebody has a page open. If they counted for
  // the state, nearly every save would be refused.
  for (const char* happens : {
           "UPDATE inbounds SET up = up + 5, last_traffic_reset_time = 5",
           "UPDATE client_traffics SET up = up + 5, last_online = 5",
           "UPDATE nodes SET last_heartbeat = 5, status = 'online', latency_ms = 5, config_dirty_at = 5",
           "UPDATE outbound_subscriptions SET last_updated = 5, last_error = 'away', last_fetched_outbounds "
           "= '[]'",
       })
    ASSERT_TRUE(Database().Execute(happens)) << happens;
  // Another client on inbound 1 must not disturb someone who is editing that inbound, either.
  Post("/clients/add", Json(R"({"client":{"email":"bob"},"inboundIds":[1]})"));
  std::size_t index = 0;
  for (const Edited& one : everything()) EXPECT_EQ(stateOf(one), seen[index++]) << one.Shows;
}

TEST_P(StateTest, SaysWhatIsNotThereAnyMore) {
  for (const char* path : {"/clients/update/eve", "/inbounds/update/9", "/hosts/update/gone",
                           "/sub-balancers/9", "/xray/outbound-subs/9", "/clients/del/eve"}) {
    // One body for all the paths. It has the fields that the different records need, so that the
    // refusal is about the missing record and not about a missing field.
    const json::object body{{"email", "eve"},      {"remark", "x"},        {"inboundIds", json::array{1}},
                            {"protocol", "vless"}, {"strategy", "random"}, {"url", "http://8.8.8.8/"}};
    const json::object answer = Post(path, body);
    EXPECT_EQ(answer.at("success"), false) << path;
    EXPECT_TRUE(answer.contains("missing")) << path << json::serialize(answer);
  }
}

TEST_ON_BOTH_ENGINES(StateTest);

}  // namespace
