#include "api/api_fixture.h"
#include "api/routes/tables.h"
#include "support/json.h"

namespace {

using test::Json;

bool isAboutMany(const api::Route& route) {
  return route.Body.Record.Fields && std::ranges::any_of(route.Body.Record.Fields(), [](const Field& field) {
           return field.Json && field.Json == std::string_view("emails");
         });
}

// Somebody has renamed ann to anna, and given her old name to another client, since the caller looked.
class ClientIdsTest : public test::ApiTest {
 protected:
  void SetUp() override {
    ApiTest::SetUp();
    if (IsSkipped()) return;
    const json::object inbound{
        {"port", 10'001}, {"protocol", "vless"}, {"settings", R"({"decryption":"none","clients":[]})"}};
    ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);
    add("ann");
    anna = idOf("ann");
    json::object renamed = Get("/clients/get/ann")["obj"].at("client").as_object();
    renamed["email"] = "anna";
    ASSERT_EQ(Post("/clients/update/ann", renamed)["success"], true);
    add("ann");
    stranger = idOf("ann");
    ASSERT_NE(anna, stranger);
  }

  void add(const char* email) {
    ASSERT_EQ(Post("/clients/add", {{"client", {{"email", email}}}, {"inboundIds", {1}}})["success"], true);
  }
  std::int64_t idOf(const std::string& email) {
    return Get("/clients/get/" + email)["obj"].at("client").at("id").to_number<std::int64_t>();
  }
  std::set<std::string> everybody() {
    std::set<std::string> emails;
    const json::value page = Get("/clients/list/paged")["obj"];
    for (const json::value& client : page.at("items").as_array())
      emails.emplace(client.at("email").as_string());
    return emails;
  }

  std::int64_t anna = 0;
  std::int64_t stranger = 0;
};

TEST_P(ClientIdsTest, WhoIsNamedByHisIdIsFoundUnderAnyName) {
  const std::string asAnn = fmt::format("ann?id={}", anna);
  EXPECT_EQ(Get("/clients/get/" + asAnn)["obj"].at("client").at("email"), "anna");
  EXPECT_EQ(Post("/clients/del/" + asAnn)["success"], true);
  EXPECT_EQ(everybody(), std::set<std::string>{"ann"});
  for (const std::string& path : {"/clients/del/" + asAnn, "/clients/resetTraffic/" + asAnn}) {
    const json::object answer = Post(path);
    EXPECT_EQ(answer.at("success"), false) << path;
    EXPECT_EQ(answer.at("missing"), true) << path;
  }
  EXPECT_EQ(Post("/clients/del/ann?id=x")["success"], false);
  EXPECT_EQ(everybody(), std::set<std::string>{"ann"});
}

TEST_P(ClientIdsTest, ManyAreChangedOnlyIfTheirNamesAreStillTheirs) {
  const auto named = [](const json::array& emails, const json::array& ids) {
    return json::object{{"emails", emails}, {"ids", ids},        {"addDays", 3},
                        {"group", "a"},     {"inboundIds", {1}}, {"keepTraffic", false}};
  };
  const auto before = test::Dump(Database());
  std::vector<std::string> paths;
  for (const std::span<const api::Route> table : api::AllTables())
    for (const api::Route& route : table)
      if (isAboutMany(route)) paths.emplace_back(route.Pattern);
  EXPECT_GT(paths.size(), 5);
  for (const std::string& path : paths) {
    json::object answer = Post(path, named({"anna", "ann"}, {anna, anna}));
    EXPECT_EQ(answer["success"], false) << path;
    EXPECT_EQ(answer["fault"], Json(R"({"field":"ids","rule":"changed","param":"ann"})")) << path;
    EXPECT_EQ(Post(path, named({"anna", "ann"}, {anna}))["success"], false) << path;
    EXPECT_EQ(test::Dump(Database()), before) << path;
  }
  const json::object answer = Post("/clients/bulkDel", named({"ann", "gone"}, {stranger, 999}));
  EXPECT_EQ(answer.at("obj").at("deleted"), 1);
  EXPECT_EQ(everybody(), std::set<std::string>{"anna"});
}

TEST_ON_BOTH_ENGINES(ClientIdsTest);

}  // namespace
