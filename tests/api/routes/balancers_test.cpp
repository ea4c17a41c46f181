#include "store/inbounds/balancers.h"

#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "support/json.h"

namespace {

using test::Json;
using testing::HasSubstr;

class BalancersApiTest : public test::ApiTest {
 protected:
  void SetUp() override {
    ApiTest::SetUp();
    if (IsSkipped()) return;
    for (int id = 1; id <= 8; ++id) ASSERT_TRUE(db::Insert(Database(), Inbound{.Tag = std::to_string(id)}));
  }

  json::object send(const std::string& path, const std::string& form = "", const char* method = "POST") {
    return ParseJsonObject(
               SendAsAdmin(method, "/sub-balancers" + path, "application/x-www-form-urlencoded", form).Body)
        .value();
  }
};

TEST_P(BalancersApiTest, ABalancerIsCreatedReplacedAndDeleted) {
  json::value balancer = send("", "remark=+Any+&inboundIds=7")["obj"];
  EXPECT_EQ(balancer, (json::value{{"id", 1},
                                   {"remark", "Any"},
                                   {"strategy", "random"},
                                   {"inboundIds", json::array{7}},
                                   {"sortOrder", 1},
                                   {"enabled", true},
                                   {"createdAt", Now},
                                   {"updatedAt", Now}}));

  const UnixMs created = std::exchange(Now, Now + 5);
  balancer = send(
      "/1",
      R"(remark=a&strategy=leastLoad&inboundIds=8&inboundIds=7&enabled=F&sortOrder=3&memberWeights={"7":0.5,"9":-1})")
      ["obj"];
  EXPECT_EQ(balancer.at("inboundIds"), Json("[8,7]"));
  EXPECT_EQ(balancer.at("memberWeights"), Json(R"({"7":0.5})"));
  EXPECT_EQ(balancer.at("createdAt"), created);
  EXPECT_EQ(balancer.at("updatedAt"), Now);

  std::string longest;
  for (int i = 0; i < 256; ++i) longest += "я";
  const json::value named{{"id", 1}, {"remark", longest}, {"inboundIds", json::array{1}}};
  EXPECT_EQ(Post("/sub-balancers", named)["obj"].at("id"), 2);
  EXPECT_EQ(Get("/sub-balancers")["obj"].at(1), balancer);
  const auto offered = store::GetEnabledSubBalancers(Database()).value();
  ASSERT_EQ(offered.size(), 1);
  EXPECT_EQ(offered[0].Id, 2);

  balancer = send("/1", "remark=a&strategy=leastLoad&inboundIds=7")["obj"];
  EXPECT_EQ(balancer.at("enabled"), false);
  EXPECT_EQ(balancer.at("sortOrder"), 1);
  EXPECT_FALSE(balancer.as_object().contains("memberWeights"));

  EXPECT_EQ(send("/1", "", "DELETE"), Json(R"({"success":true,"msg":"","obj":""})"));
  EXPECT_EQ(send("/1/del")["msg"], "Failed to delete subscription balancer (sub balancer not found\n)");
  EXPECT_EQ(send("/2/del")["success"], true);
  EXPECT_EQ(Get("/sub-balancers")["obj"], json::array());
}

TEST_P(BalancersApiTest, ARefusalChangesNothing) {
  const std::string good = "remark=a&inboundIds=1";
  const std::string weighted = good + "&strategy=leastLoad&memberWeights=";
  send("", good);
  const auto before = test::Dump(Database());
  const struct {
    const char* path;
    std::string form;
    const char* message;
  } cases[] = {
      {"", "remark=+&inboundIds=1", "Failed to create subscription balancer (balancer remark is required\n)"},
      {"", "inboundIds=1&remark=" + std::string(257, 'x'), "(balancer remark too long (max 256)\n)"},
      {"", good + "&strategy=leastload", "(invalid balancer strategy: leastload\n)"},
      {"", good + "&sortOrder=x", "sortOrder"},
      {"", good + "&enabled=on", R"((invalid enabled "on": )"},
      {"", good + "&inboundIds=9", "(inbound not found: 9\n)"},
      {"/1", "remark=a&inboundIds=9", "(inbound not found: 9\n)"},
      {"", good + "&inboundIds=+2", R"((invalid inbound id " 2": )"},
      {"", good + R"(&memberWeights={"1":2})", "(balancer weights only apply to the leastLoad strategy\n)"},
      {"", weighted + R"({"a":1})", "(invalid memberWeights "},
      {"", weighted + "[1]", "(invalid memberWeights "},
      {"", weighted + R"({"1":0})", "(balancer member weights must be a positive float32 value\n)"},
      {"", weighted + R"({"1":1e-46})", "positive float32"},
      {"", weighted + R"({"1":1e39})", "positive float32"},
      {"/1", "remark=a",
       "Failed to update subscription balancer (balancer must select at least one inbound\n)"},
      {"/2", good, "Failed to update subscription balancer (record not found)"},
      {"/0", good, R"(Invalid id (invalid id "0"))"},
      {"/x/del", "", R"(Invalid id (invalid id "x"))"},
  };
  for (const auto& [path, form, message] : cases)
    EXPECT_THAT(send(path, form)["msg"].as_string().c_str(), HasSubstr(message)) << form;
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_ON_BOTH_ENGINES(BalancersApiTest);

}  // namespace
