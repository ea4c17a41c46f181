/*
 * Posts requests with field names, query parameters and form keys that the panel's API doesn't
 * know, and compares the "ignored" list of the answer with the expected names. SetUp first adds an
 * inbound and the client ann, which later requests address as inbound 1 and by her email. Another
 * test goes the opposite way: records that the API has just shown are sent back, and none of their
 * fields may be reported. A caller with a node-sync token gets no such list at all.
 */
#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "support/json.h"

namespace {

using test::Json;
using testing::IsEmpty;

class IgnoredTest : public test::ApiTest {
 protected:
  void SetUp() override {
    ApiTest::SetUp();
    // A skip inside ApiTest::SetUp leaves just that function, so the posts have to be held back
    // here.
    if (IsSkipped()) return;
    Post("/inbounds/add", Json(R"({"port":443,"protocol":"vless","settings":{"decryption":"none"}})"));
    Post("/clients/add", Json(R"({"client":{"email":"ann","subId":"s"},"inboundIds":[1]})"));
  }

  static std::vector<std::string> ignoredIn(const json::object& answer) {
    // No list and an empty list both give an empty vector, so a caller can't tell them apart.
    const json::value* names = answer.if_contains("ignored");
    return names ? json::value_to<std::vector<std::string>>(*names) : std::vector<std::string>();
  }
};

TEST_P(IgnoredTest, AnAnswerNamesWhatIsMisspelt) {
  // Whole vectors are compared, so the order counts too: "days" is expected before "email" though
  // the body has them the other way round. Nested names carry their parent, as in "client.total",
  // but no index of the array element. A name that differs from a known one in case alone, like
  // "pagesize", isn't listed.
  const struct {
    const char* Path;
    const char* Body;
    std::vector<std::string> Ignored;
  } cases[] = {
      {"/clients/add",
       R"({"client":{"email":"b","Total":5,"expiry":6,"TOTALGB":7},"inboundIds":[1],"x":1})",
       {"client.Total", "client.expiry", "x"}},
      {"/clients/bulkCreate",
       R"([{"client":{"email":"c"},"inboundIds":[1]},{"client":{"email":"d","total":5},"inboundIds":[1]}])",
       {"client.total"}},
      {"/clients/update/ann", R"({"email":"ann","subId":"s","inboundIds":[1]})", {"inboundIds"}},
      {"/clients/bulkAdjust", R"({"email":"ann","emails":["ann"],"days":5})", {"days", "email"}},  // refused
      {"/inbounds/add",
       R"({"port":444,"protocol":"vless","settings":{"decryption":"none","own":1},"host":""})",
       {"host"}},
      {"/clients/update/ann?id=1&sate=9f&knownGroup=", R"({"email":"ann","subId":"s"})", {"sate"}},
      {"/clients/del/nobody?state=9f&keepTraffic=1", "{}", {"state"}},  // it knows none
      {"/inbounds/setEnable/1?id=1&", R"({"enable":true})", {"id"}},
      {"/setting/update", R"({"pageSize":30,"pagesize":30,"pageLength":30})", {"pageLength"}},
  };
  for (const auto& [path, body, ignored] : cases)
    EXPECT_EQ(ignoredIn(Post(path, Json(body))), ignored) << path;

  const char* form = "application/x-www-form-urlencoded";
  // Query and form end up in one list: "q" comes from the address, "expires" from the body.
  const web::Response answer =
      SendAsAdmin("POST", "/setting/apiTokens/create?q=1", form, "name=a&scope=monitor&expires=5&_csrf=x");
  EXPECT_EQ(ignoredIn(Json(answer.Body).as_object()), (std::vector<std::string>{"expires", "q"}));

  EXPECT_EQ(ignoredIn(Get("/clients/list/paged?filtre=depleted&pageSize=5&bare=1")),
            std::vector<std::string>{"filtre"});
  EXPECT_THAT(ignoredIn(Get("/inbounds/get/1?bare=1")), IsEmpty());
}

TEST_P(IgnoredTest, AMisspeltCertificateClearsNothing) {
  // "ca" doesn't pass for an empty caCert: the field counts as missing and is refused, while an
  // empty caCert sent on purpose is accepted.
  json::object refused = Post("/nodes/mtls/trustCA", {{"ca", "-----BEGIN CERTIFICATE-----"}});
  EXPECT_EQ(refused["fault"], Json(R"({"field":"caCert","rule":"required"})"));
  EXPECT_EQ(ignoredIn(refused), std::vector<std::string>{"ca"});
  EXPECT_EQ(Post("/nodes/mtls/trustCA", {{"caCert", ""}})["success"], true);
}

TEST_P(IgnoredTest, WhatAnAnswerShowsMayComeBack) {
  Post("/clients/ann/externalLinks", Json(R"({"externalLinks":[{"value":"trojan://a@b.test:1#c"}]})"));
  Post("/hosts/add", Json(R"({"groupId":"cdn","remark":"cdn","inboundIds":[1]})"));
  Post("/sub-balancers", Json(R"({"remark":"all","strategy":"random","inboundIds":[1]})"));
  Database().Execute("INSERT INTO nodes (name, address, port) VALUES ('far', 'b.test', 443)").value();
  Database().Execute("INSERT INTO outbound_subscriptions (url) VALUES ('http://8.8.8.8/')").value();
  const json::value client = Get("/clients/get/ann")["obj"];
  const json::value links{{"externalLinks", client.at("externalLinks")}};
  // With an empty list, no field of a link would be checked on the way back.
  EXPECT_EQ(links.at("externalLinks").as_array().size(), 1u);
  const std::pair<const char*, json::value> cases[] = {
      {"/clients/update/ann", client.at("client")},
      {"/clients/ann/externalLinks", links},
      {"/inbounds/update/1", Get("/inbounds/get/1")["obj"]},
      {"/inbounds/update/1", Get("/inbounds/get/1?bare=1")["obj"]},
      {"/hosts/update/cdn", Get("/hosts/get/cdn")["obj"]},
      {"/sub-balancers/1", Get("/sub-balancers/1")["obj"]},
      {"/nodes/update/1", Get("/nodes/get/1")["obj"]},
      {"/xray/outbound-subs/1", Get("/xray/outbound-subs/1")["obj"]},
      {"/setting/update", Post("/setting/all")["obj"]},
  };
  for (const auto& [path, record] : cases) {
    ASSERT_TRUE(record.is_object()) << path;
    EXPECT_THAT(ignoredIn(Post(path, record)), IsEmpty()) << path;
  }
}

TEST_P(IgnoredTest, AMasterIsNotToldWhatItKnowsBetter) {
  const std::string token = Panel().Access.ApiTokens.Create("master", "node-sync", 0)->Token;
  const web::Response answer =
      Send({.Method = "POST",
            .Target = "/panel/api/clients/add",
            .Headers = {{"Authorization", "Bearer " + token}},
            .Body = R"({"client":{"email":"b","new":1},"inboundIds":[1],"told":{}})"});
  EXPECT_EQ(Json(answer.Body).at("success"), true) << answer.Body;
  // The body held two unknown names, "new" and "told". The raw text is searched, so even an empty
  // list would fail here.
  EXPECT_FALSE(answer.Body.contains("ignored")) << answer.Body;
}

TEST_ON_BOTH_ENGINES(IgnoredTest);

}  // namespace
