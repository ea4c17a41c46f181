/*
 * Checks the /hosts/ routes, where a group of hosts is stored as one row for each pair of address
 * and inbound. Requests go in through Post or add, and the outcome is read back through the routes
 * or straight from the tables with rows and tombstones. Rows that an update or a deletion removes
 * leave a tombstone behind. The tests of refusals and of failing statements compare dumps of the
 * database to show that nothing was half done.
 */
#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "db/record.h"
#include "model/inbounds/inbound.h"
#include "support/json.h"

namespace {

using test::Json;
using testing::ElementsAre;
using testing::HasSubstr;

class HostsApiTest : public test::ApiTest {
 protected:
  // A skip in the base class returns only from its own SetUp, so this one must stop by itself
  // before it touches the database. The two inbounds get the ids 1 and 2, which the tests use as
  // literals.
  void SetUp() override {
    ApiTest::SetUp();
    if (IsSkipped()) return;
    for (const char* tag : {"one", "two"}) ASSERT_TRUE(db::Insert(Database(), Inbound{.Tag = tag}));
  }

  // The group id doubles as the remark. Without hosts a group still gets a row for its inbound.
  json::object add(const std::string& groupId, json::array inboundIds = {1}, json::array hosts = {}) {
    return Post("/hosts/add",
                {{"groupId", groupId}, {"remark", groupId}, {"inboundIds", inboundIds}, {"hosts", hosts}});
  }

  std::vector<std::string> lines(const std::string& query) {
    return Database().Query<std::string>(query).value();
  }
  std::vector<std::string> rows() {
    return lines("SELECT id || ' ' || inbound_id || ' ' || address FROM hosts ORDER BY id");
  }
  std::vector<std::string> tombstones() {
    return lines("SELECT host_id || ' ' || inbound_id FROM host_tombstones ORDER BY host_id");
  }
  // Joins one member of all listed elements into a text such as ["b","a","c"], so that a single
  // comparison covers order, number and values.
  std::string column(const std::string& path, const char* key) {
    json::array values;
    json::object answer = Get(path);
    for (const json::value& element : answer["obj"].as_array()) values.push_back(element.at(key));
    return CompactJson(values);
  }
};

TEST_P(HostsApiTest, AGroupIsCreatedReadChangedAndDeleted) {
  EXPECT_EQ(Get("/hosts/list")["obj"], json::array());
  // Two hosts on two inbounds make four rows, so the last one has id 4. No group id is sent, and
  // one of 16 characters is made up.
  json::object answer =
      Post("/hosts/bulk/add", Json(R"({"remark":"CDN","inboundIds":[1,2],"hosts":["a","b:8443"],
                                                         "tags":["z","","a"]})"));
  EXPECT_EQ(answer["msg"], "Host added successfully");
  EXPECT_EQ(answer["obj"].at(3).at("id"), 4);
  const std::string id(answer["obj"].at(0).at("groupId").as_string());
  EXPECT_EQ(id.size(), 16);
  EXPECT_EQ(Get("/hosts/get/" + id)["obj"].at("hosts"), Json(R"(["a","b:8443"])"));
  EXPECT_EQ(column("/hosts/byInbound/2", "inboundIds"), "[[1,2]]");
  // Tags come back sorted and without the empty one.
  EXPECT_EQ(Get("/hosts/tags")["obj"], Json(R"(["a","z"])"));

  // Keeps the old time and moves the clock on by 5, so that the time of creation and the time of
  // change can be told apart.
  const UnixMs created = std::exchange(Now, Now + 5);
  // The id in the path wins over the "x" in the body.
  answer = Post("/hosts/update/" + id,
                Json(R"({"groupId":"x","remark":"CDN","inboundIds":[1],"hosts":["c","a","d"]})"));
  EXPECT_EQ(answer["obj"].at(0).at("createdAt"), created);
  EXPECT_EQ(answer["obj"].at(0).at("updatedAt"), Now);
  EXPECT_EQ(answer["obj"].at(2).at("groupId"), id.c_str());
  // Rows are reused where possible: "a" is on row 1 although the list now starts with "c", "c"
  // takes over row 3, and only "d" needs a new one. Rows 2 and 4 belonged to inbound 2, which the
  // group has left.
  EXPECT_THAT(rows(), ElementsAre("1 1 a", "3 1 c", "5 1 d"));
  EXPECT_THAT(tombstones(), ElementsAre("2 2", "4 2"));
  EXPECT_EQ(Get("/hosts/byInbound/2"), Json(R"({"success":true,"msg":"","obj":null})"));

  EXPECT_EQ(Post("/hosts/del/" + id)["msg"], "Host deleted successfully");
  // Two tombstones from the update and three from the rows deleted now.
  EXPECT_EQ(tombstones().size(), 5);
  EXPECT_EQ(add("next")["obj"].at(0).at("id"), 6) << "a client may still be bound to an old id";
}

TEST_P(HostsApiTest, GroupsAreSwitchedOrderedAndDeletedTogether) {
  for (const char* id : {"a", "b", "c"}) add(id);
  // Groups that are not named follow the named ones in their former order.
  Post("/hosts/reorder", Json(R"({"ids":["b"]})"));
  EXPECT_EQ(column("/hosts/list", "groupId"), R"(["b","a","c"])");
  EXPECT_EQ(column("/hosts/raw", "sortOrder"), "[0,1,2]");

  // An unknown id is passed over here, whereas reorder refuses it.
  Post("/hosts/bulk/setEnable", Json(R"({"ids":["a","b","gone"],"enable":false})"));
  Post("/hosts/setEnable/b", {{"enable", true}});
  Post("/hosts/setEnable/c", {{"enable", false}});
  EXPECT_EQ(column("/hosts/list", "isDisabled"), "[false,true,true]");

  // A request without ids succeeds and leaves "b" in place.
  EXPECT_EQ(Post("/hosts/bulk/del")["success"], true);
  EXPECT_EQ(Post("/hosts/bulk/del", Json(R"({"ids":["a","c","gone"]})"))["success"], true);
  EXPECT_EQ(column("/hosts/list", "groupId"), R"(["b"])");
}

TEST_P(HostsApiTest, ARefusalChangesNothing) {
  add("a");
  // Taken after the group exists, so that the refused updates have something they could have
  // damaged.
  const auto before = test::Dump(Database());
  const struct {
    const char* path;
    const char* body;
    const char* message;
  } cases[] = {
      {"add", R"({"remark":"r","inboundIds":[1,9]})", "Host added successfully (inbound not found\n)"},
      {"add", R"({"remark":"r","inboundIds":[1],"finalMask":"{\"udp\":[{\"type\":\"salamander\"}]}"})",
       "salamander"},
      {"update/a", R"({"remark":"r","inboundIds":[1],"finalMask":"{\"udp\":[{\"type\":\"salamander\"}]}"})",
       "salamander"},
      {"update/a", R"({"remark":"r","inboundIds":[9]})", "(inbound not found\n)"},
      {"update/b", R"({"remark":"r","inboundIds":[9]})", "(host not found\n)"},
      {"reorder", R"({"ids":["a","a"]})", "(host group IDs must be nonempty and unique\n)"},
      {"reorder", R"({"ids":[""]})", "(host group IDs must be nonempty and unique\n)"},
      {"reorder", R"({"ids":["b","a"]})", "(host group not found\n)"},
      {"bulk/del", R"({"ids":"a"})", "Host deleted successfully ("},
  };
  // In "update/b" both the group and the inbound are unknown; the group is reported.
  for (const auto& [path, body, message] : cases) {
    json::object answer = Post(std::string("/hosts/") + path, Json(body));
    EXPECT_EQ(answer["success"], false) << body;
    EXPECT_THAT(answer["msg"].as_string().c_str(), HasSubstr(message));
  }
  EXPECT_EQ(Get("/hosts/get/b")["msg"], "Failed to load host (host not found\n)");
  EXPECT_EQ(Get("/hosts/byInbound/abc")["msg"], " (invalid number \"abc\")");
  EXPECT_EQ(test::Dump(Database()), before);
}

TEST_P(HostsApiTest, EachFaultyMemberIsNamed) {
  // Two required members are missing and five are out of range. The issues must come in exactly
  // the order listed below.
  json::object answer = Post("/hosts/add", {{"serverDescription", std::string(65, 'x')},
                                            {"port", 65536},
                                            {"security", "xtls"},
                                            {"mihomoIpVersion", "4"},
                                            {"randomCount", 101}});
  EXPECT_EQ(answer["msg"], "request body failed validation");
  std::vector<std::string> fields;
  for (const json::value& issue : answer["obj"].at("issues").as_array())
    fields.emplace_back(issue.at("field").as_string());
  EXPECT_THAT(fields, ElementsAre("inboundIds", "remark", "serverDescription", "port", "security",
                                  "mihomoIpVersion", "randomCount"));

  std::string longest;
  // The letter takes two bytes in UTF-8, so 256 of them are 512 bytes: the limit counts
  // characters. One more character is refused.
  for (int letters = 0; letters < 256; ++letters) longest += "я";
  EXPECT_EQ(add(longest)["success"], true);
  EXPECT_EQ(add(longest + "x")["success"], false);
}

TEST_P(HostsApiTest, AFailedStatementChangesNothing) {
  add("a", {1, 2}, {"x", "y"});
  add("b");
  // The changes run one after another on the same data, so the deletion of both groups has to come
  // last.
  const std::pair<const char*, const char*> changes[] = {
      {"/hosts/add", R"({"remark":"r","inboundIds":[1,2]})"},
      {"/hosts/update/a", R"({"remark":"r","inboundIds":[1],"hosts":["p","q","r"]})"},
      {"/hosts/reorder", R"({"ids":["b"]})"},
      {"/hosts/bulk/del", R"({"ids":["a","b"]})"},
  };
  for (const auto& [path, body] : changes) {
    const auto before = test::Dump(Database());
    // Lets the first statement fail, then the second and so on, until the request gets through. A
    // refusal without an injected failure ends the test, which also keeps the loop from running
    // forever.
    for (int statement = 0;; ++statement) {
      FailAt(statement);
      const web::Response response = SendAsAdmin("POST", path, "application/json", body);
      // Switched off before the dump, which needs the database itself.
      const bool failed = FailNoMore();
      if (response.Body.starts_with(R"({"success":true)")) break;
      ASSERT_TRUE(failed) << response.Body;
      ASSERT_EQ(test::Dump(Database()), before) << path << statement;
    }
    // The change must be visible in the dump, or the equal dumps above would prove nothing.
    EXPECT_NE(test::Dump(Database()), before) << path;
  }
}

TEST_ON_BOTH_ENGINES(HostsApiTest);

}  // namespace
