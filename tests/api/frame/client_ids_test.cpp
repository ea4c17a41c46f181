/*
 * Checks that a request which names a client by email and id reaches the one with the id, even
 * after the email has passed to somebody else. SetUp prepares this on each database engine: anna
 * was once ann, and a stranger is called ann now. The tests then say "ann" but send anna's id, and
 * look at the answers, at the stranger and at the whole database. The bulk routes are collected
 * from the route tables, so one that is added there is covered by the loops or reported as lacking
 * a case.
 */
#include "api/frame/client_ids.h"

#include <future>

#include "api/api_fixture.h"
#include "api/routes/tables.h"
#include "support/json.h"

namespace {

using test::Json;

// Tells by the body's record: one of its fields has the key "emails". Routes without a record and
// fields without a key are passed over, as both pointers may be null.
bool isAboutMany(const api::Route& route) {
  return route.Body.Record.Fields && std::ranges::any_of(route.Body.Record.Fields(), [](const Field& field) {
           return field.Json && field.Json == std::string_view("emails");
         });
}

std::set<std::string> routesAboutMany() {
  std::set<std::string> paths;
  for (const std::span<const api::Route> table : api::AllTables())
    for (const api::Route& route : table)
      if (isAboutMany(route)) paths.emplace(route.Pattern);
  return paths;
}

// Somebody has renamed ann to anna, and given her old name to another client, since the caller looked.
class ClientIdsTest : public test::ApiTest {
 protected:
  void SetUp() override {
    ApiTest::SetUp();
    // A skip in the base class only returns from its own SetUp, so without this line the requests
    // below would still be sent.
    if (IsSkipped()) return;
    const json::object inbound{
        {"port", 10'001}, {"protocol", "vless"}, {"settings", R"({"decryption":"none","clients":[]})"}};
    ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);
    // The order matters: anna's id is read while she is still ann, and the stranger can take that
    // name only after the rename has freed it.
    add("ann");
    anna = idOf("ann");
    rename("ann", "anna");
    add("ann");
    stranger = idOf("ann");
    ASSERT_NE(anna, stranger);
  }

  // A failed ASSERT leaves only this helper, and the test that called it goes on.
  void add(const char* email) {
    ASSERT_EQ(Post("/clients/add", {{"client", {{"email", email}}}, {"inboundIds", {1}}})["success"], true);
  }
  void rename(const std::string& email, const char* name) {
    // Sends back the whole client as it was read, with nothing but the email replaced.
    json::object client = Get("/clients/get/" + email)["obj"].at("client").as_object();
    client["email"] = name;
    ASSERT_EQ(Post("/clients/update/" + email, client)["success"], true);
  }
  std::int64_t idOf(const std::string& email) {
    return Get("/clients/get/" + email)["obj"].at("client").at("id").to_number<std::int64_t>();
  }
  // A body for all routes about many.
  static json::object named(const json::array& emails, const json::array& ids) {
    return {{"emails", emails}, {"ids", ids}, {"limitHwid", 2}, {"group", "a"}, {"inboundIds", {1}}};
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
  // Nobody has this id any more. The answer must say so, and not fall back on the stranger, whose
  // email does match.
  for (const std::string& path : {"/clients/del/" + asAnn, "/clients/resetTraffic/" + asAnn}) {
    const json::object answer = Post(path);
    EXPECT_EQ(answer.at("success"), false) << path;
    EXPECT_EQ(answer.at("missing"), true) << path;
  }
  // An id that isn't a number is refused too, not ignored in favour of the email.
  EXPECT_EQ(Post("/clients/del/ann?id=x")["success"], false);
  EXPECT_EQ(everybody(), std::set<std::string>{"ann"});
}

TEST_P(ClientIdsTest, ManyAreFoundUnderAnyName) {
  // The order of the rows matters: each route must find something to change. Anna is disabled
  // before she is enabled, detached before she is attached, put into the group before she is
  // removed from it, and deleted last.
  const struct {
    const char* path;
    const char* answer;
  } cases[] = {
      {"/clients/bulkAdjust", R"({"adjusted":1})"},
      {"/clients/bulkDisable", R"({"changed":1})"},
      {"/clients/bulkEnable", R"({"changed":1})"},
      {"/clients/bulkDetach", R"({"detached":["anna"],"skipped":null,"errors":null})"},
      {"/clients/bulkAttach", R"({"attached":["anna"],"skipped":null,"errors":null})"},
      {"/clients/bulkResetTraffic", R"({"affected":1})"},
      {"/clients/groups/bulkAdd", R"({"affected":1})"},
      {"/clients/groups/bulkRemove", R"({"affected":1})"},
      {"/clients/bulkDel", R"({"deleted":1})"},
  };
  // Every row strikes its path off this set. An erase that returns 0 reveals a path that isn't in
  // the tables, and whatever is left at the end is a route without a row.
  std::set<std::string> paths = routesAboutMany();
  const json::object before = Get("/clients/get/ann");
  for (const auto& [path, answer] : cases) {
    EXPECT_EQ(paths.erase(path), 1) << path;
    EXPECT_EQ(Post(path, named({"ann"}, {anna}))["obj"], Json(answer)) << path;
  }
  EXPECT_EQ(paths, std::set<std::string>());
  EXPECT_EQ(Get("/clients/get/ann"), before);
  EXPECT_EQ(everybody(), std::set<std::string>{"ann"});
}

TEST_P(ClientIdsTest, AnAnswerTellsTheIdsOfThoseWhomItNames) {
  // The names are crossed: "ann" goes with anna's id and "anna" with the stranger's. An answer
  // that merely repeated the request's pairs would fail the checks below.
  const json::object both = named({"ann", "anna"}, {anna, stranger});
  // Gives 0 if the list doesn't have the email, so comparing with a real id also checks that the
  // client is listed.
  const auto idIn = [](const json::object& answer, const char* list, const char* email) {
    for (const json::value& client : Elements(answer.at("obj"), list))
      if (FindText(client, "email") == email) return client.at("id").to_number<std::int64_t>();
    return std::int64_t{};
  };
  json::object adjustment = both;
  adjustment["addDays"] = 30;  // neither has an end
  const json::object adjusted = Post("/clients/bulkAdjust", adjustment);
  EXPECT_EQ(idIn(adjusted, "skipped", "anna"), anna);
  EXPECT_EQ(idIn(adjusted, "skipped", "ann"), stranger);

  // Both clients are now off and expired long ago, so neither enabling nor a reset can bring them
  // back, and the answers have to list them as still off. The end is stored in both tables, hence
  // the second statement.
  ASSERT_TRUE(Database().Execute("UPDATE client_traffics SET expiry_time = 1, enable = FALSE"));
  ASSERT_TRUE(Database().Execute("UPDATE clients SET expiry_time = 1"));
  for (const char* path : {"/clients/bulkEnable", "/clients/bulkResetTraffic"}) {
    const json::object answer = Post(path, both);
    EXPECT_EQ(idIn(answer, "stillOff", "anna"), anna) << path;
    EXPECT_EQ(idIn(answer, "stillOff", "ann"), stranger) << path;
  }
  EXPECT_EQ(idIn(Post(fmt::format("/clients/resetTraffic/ann?id={}", anna)), "stillOff", "anna"), anna);

  // There is no cleo, so her entry must lack the key altogether instead of showing a made-up id.
  const json::value nobody = Post("/clients/bulkDel", {{"emails", {"cleo"}}})["obj"];
  EXPECT_FALSE(nobody.at("skipped").at(0).as_object().contains("id")) << nobody;
}

TEST_P(ClientIdsTest, WhoeverIsRenamedAgainAndAgainIsFound) {
  const std::string token = "Bearer " + Panel().Access.ApiTokens.Create("other", "admin", 0)->Token;
  const auto post = [&](const std::string& path, const json::value& body) {
    const web::Response answer = Send({.Method = "POST",
                                       .Target = "/panel/api/clients/" + path,
                                       .Headers = {{"Authorization", token}},
                                       .Body = CompactJson(body)});
    // Returns nothing on success and the answer's body otherwise, so that a failed comparison
    // prints the reason.
    return answer.Status == 200 && Json(answer.Body).at("success") == true ? "" : answer.Body;
  };
  // Declared before the future: the thread reads it by reference, and the future's destructor
  // waits for that thread.
  std::atomic<bool> isOver = false;
  auto renaming = std::async(std::launch::async, [&] {
    int renames = 0;
    // Gives anna a new name on every round (anna0, anna1 and so on) while the loop below addresses
    // her by the same id.
    for (; !isOver; ++renames)
      EXPECT_EQ(post(fmt::format("update/ann?id={}", anna), {{"email", fmt::format("anna{}", renames)}}), "");
    return renames;
  });
  for (int i = 0; i < 30; ++i) {
    EXPECT_EQ(post("bulkDisable", named({"ann"}, {anna})), "");
    EXPECT_EQ(post(fmt::format("resetTraffic/ann?id={}", anna), json::object()), "");
  }
  isOver = true;
  // Waits for the thread, and makes sure that at least one rename took place before the end, as
  // the test would prove nothing otherwise.
  EXPECT_GT(renaming.get(), 0);
  EXPECT_EQ(Get("/clients/get/ann")["obj"].at("client").at("enable"), true) << "she is a stranger";
}

TEST_P(ClientIdsTest, WhoeverHasTheNameOfOneWhoIsGoneIsLeftAlone) {
  ASSERT_EQ(Post("/clients/del/anna")["success"], true);
  // Taken after the deletion, so each refused request below must leave the database exactly like
  // this.
  const auto before = test::Dump(Database());
  for (const std::string& path : routesAboutMany()) {
    const json::object answer = Post(path, named({"ann"}, {anna}));
    EXPECT_EQ(answer.at("success"), false) << path;
    EXPECT_EQ(answer.at("fault"), Json(R"({"field":"ids","rule":"changed","param":"ann"})")) << path;
    // Two ids beside one email are refused as well, although the first is ann's own.
    EXPECT_EQ(Post(path, named({"ann"}, {stranger, anna}))["success"], false) << path;
    EXPECT_EQ(test::Dump(Database()), before) << path;
  }

  // A name that nobody has is no conflict: anna is skipped as not found, and ann, sent with her
  // own id, is deleted.
  const json::value answer = Post("/clients/bulkDel", named({"anna", "ann"}, {anna, stranger}))["obj"];
  EXPECT_EQ(answer.at("deleted"), 1);
  EXPECT_EQ(FindText(answer.at("skipped").at(0), "reason"), "client not found");
}

TEST_P(ClientIdsTest, WhoeverIsRenamedInTheLastMomentIsNotTakenForGone) {
  std::vector<std::string> emails{"ann"};
  const std::vector<std::int64_t> ids{anna};
  // Fixes who is meant before the rename, and stays in scope so that it still applies during the
  // deletion. The rename runs on another thread, but get() waits for it, so the order is certain:
  // follow, rename, delete.
  const store::Condition areMeant(api::FollowClients(Panel(), emails, ids).value());
  std::async(std::launch::async, [&] { rename("anna", "annette"); }).get();
  const auto deleted = Panel().Changes.BulkClients.BulkDelete(emails, false);
  ASSERT_FALSE(deleted);
  EXPECT_EQ(deleted.error().Fault->Rule, "changed");
}

TEST_ON_BOTH_ENGINES(ClientIdsTest);

}  // namespace
