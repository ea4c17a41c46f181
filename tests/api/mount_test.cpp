/*
 * Tests what stands between a request and the routes of the API: who the caller is, what a
 * stranger gets to see, who may send packed bodies and how results are put into words. Two tests
 * are about the database failing or being replaced in the middle of a request, which must not pass
 * for an ordinary result. Token() makes the credentials for these cases, with the scope as part of
 * the name.
 */
#include <future>

#include "api/api_fixture.h"
#include "api/frame/answer.h"
#include "api/frame/callers.h"
#include "base/encoding/compression.h"

namespace {

class FrameTest : public test::ApiTest {
 protected:
  std::string Token(const std::string& scope, UnixMs expiresAt = 0) {
    // The counter keeps the names apart, as in admin1 and monitor2. An expiry of 0 means that the
    // token doesn't run out.
    return "Bearer " +
           Panel().Access.ApiTokens.Create(scope + std::to_string(++made_), scope, expiresAt)->Token;
  }

 private:
  int made_ = 0;
};

TEST_P(FrameTest, KnowsItsCallers) {
  const std::string expired = Token("admin", Now + 1);
  // Moves the clock to the very moment of expiry, when the token must already be worthless.
  Now += 1;
  const std::string disabled = Token("monitor");
  // Takes the last of the list for the token just made, so no other may be created in between.
  ASSERT_TRUE(Panel().Access.ApiTokens.SetEnabledExpectedScope(Panel().Access.ApiTokens.List()->back().Id,
                                                               "monitor", false));
  const struct {
    std::string authorization;
    bool verified;
    std::optional<api::Scope> scope;
  } cases[] = {
      {"", false, {}},
      {"Bearer nonsense", false, {}},
      {expired, false, {}},
      {disabled, false, {}},
      {Token("admin"), false, api::Admin},
      {Token("monitor"), false, api::Monitor},
      {Token("node-sync"), false, api::NodeSync},
      {Token("node-admin"), false, api::NodeAdmin},
      // A node panel may do no more than nodes may, whatever its token says.
      {"", true, api::NodeSync},
      {Token("admin"), true, api::NodeSync},
      {Token("monitor"), true, api::NodeSync},
      {Token("node-admin"), true, api::NodeAdmin},
  };
  for (const auto& [authorization, verified, scope] : cases) {
    web::Request request{.Headers = {{"Authorization", authorization}}, .VerifiedClient = verified};
    // The Result tells whether the question could be answered, the optional inside it whether the
    // caller is known. A stranger is therefore an empty scope and not a failure.
    EXPECT_EQ(api::Authenticate(Panel(), request).value(), scope) << authorization << verified;
    EXPECT_EQ(api::GetLoginUser(Panel(), request).value().has_value(), scope.has_value());
  }
}

// What may be stored as a token's scope is written down once more in store::ApiTokens, and for callers of the
// API in ApiTokenView.
TEST_P(FrameTest, TokensCanHaveEachScope) {
  const auto told = std::ranges::find(ApiTokenView::Fields(), std::string_view("scope"), &Field::Json);
  // Goes through the API's own list, so a scope added there fails here until the token store
  // accepts it and the description of the field names it.
  for (const auto& [name, scope] : api::AllScopes()) {
    EXPECT_TRUE(Panel().Access.ApiTokens.Create(std::string(name), std::string(name), 0)) << name;
    EXPECT_TRUE(std::string_view(told->Meaning).contains(name)) << name;
  }
}

TEST_P(FrameTest, HidesFromStrangers) {
  // Whoever shows neither a token nor the header of a script gets a bare 404, as if nothing were
  // there. "bearer" in small letters doesn't count as a token. A body of nullptr isn't compared.
  const struct {
    std::vector<web::Header> headers;
    int status;
    const char* body;
  } cases[] = {
      {{}, 404, ""},
      {{{"Authorization", "bearer x"}}, 404, ""},
      {{{"Authorization", "Bearer x"}}, 401, ""},
      {{{"X-Requested-With", "XMLHttpRequest"}}, 401, ""},
      {{{"Authorization", Token("monitor")}},
       403,
       R"({"msg":"this API token is not permitted to access this endpoint","success":false,)"
       R"("fault":{"field":"Authorization","rule":"scope"}})"},
      {{{"Authorization", Token("admin")}}, 200, nullptr},
  };
  for (const auto& [headers, status, body] : cases) {
    const web::Response response =
        Send({.Method = "GET", .Target = "/panel/api/setting/apiTokens", .Headers = headers});
    EXPECT_EQ(response.Status, status);
    if (body) {
      EXPECT_EQ(response.Body, body);
    }
    const bool tellsOfNodes = std::ranges::any_of(
        response.Headers, [](const web::Header& header) { return header.Name == "X-kor-Node-Caps"; });
    EXPECT_EQ(tellsOfNodes, status == 200);
  }
}

// A few kilobytes can unpack to as much as the server has.
TEST_P(FrameTest, OnlyMastersMaySendPackedBodies) {
  // The size counts after unpacking: 64 << 20 = 67,108,864 blanks are accepted, and one more gives
  // 400. A monitor is refused with 415 for just ten.
  const struct {
    const char* scope;
    const char* method;
    const char* path;
    std::size_t size;
    int status;
  } cases[] = {
      {"monitor", "GET", "/server/status", 10, 415},
      {"admin", "GET", "/server/status", 10, 200},
      {"node-sync", "POST", "/clients/onlines", 10, 200},
      {"node-sync", "POST", "/clients/onlines", 64 << 20, 200},
      {"node-admin", "POST", "/clients/onlines", (64 << 20) + 1, 400},
  };
  for (const auto& [scope, method, path, size, status] : cases) {
    const web::Response response =
        Send({.Method = method,
              .Target = fmt::format("/panel/api{}", path),
              .Headers = {{"Authorization", Token(scope)}, {"Content-Encoding", "zstd"}},
              .Body = Compress(std::string(size, ' '))});
    EXPECT_EQ(response.Status, status) << scope << size << response.Body;
  }
}

// A connection to the database may break at any moment. Otherwise a known caller would be sent to the login,
// and a master would delete the inbounds that the list lacks.
TEST_P(FrameTest, WhatCantBeReadCountsAsMissingNowhere) {
  // "ann" occurs in the remark and in the client, so each of the lists below contains it when it
  // is complete.
  const json::object inbound{{"port", 10'001},
                             {"protocol", "trojan"},
                             {"remark", "ann's"},
                             {"settings", R"({"clients":[{"email":"ann","password":"a"}]})"}};
  ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);
  for (const char* path : {"/inbounds/list", "/inbounds/list/slim", "/inbounds/options", "/clients/list"})
    for (int statement = 0;; ++statement) {
      // Lets a different statement fail in each round, beginning with the first. Once the number
      // lies beyond the last statement of the request nothing fails any more, and the loop ends.
      FailAt(statement);
      const web::Response answer = SendAsAdmin("GET", path, "", "");
      if (!FailNoMore()) break;
      // Either the answer admits the failure or it is complete. A success without ann would be the
      // dangerous one.
      const bool saysSo = answer.Status == 503 || answer.Body.starts_with(R"({"success":false)");
      EXPECT_TRUE(saysSo || answer.Body.contains("ann")) << path << statement << answer.Body;
    }
}

// Arrives after an import that has begun later than the request.
struct LateBody : web::BodyReader {
  explicit LateBody(db::Database& database) : Database(database) {}

  Result<std::string> ReadSome() override {
    // The first read brings the whole body, the second an empty piece that ends it.
    if (std::exchange(IsRead, true)) return "";
    const auto import = [this] { return Database.Replace({.Replace = [] { return Result<void>(); }}); };
    // Waits for the import, so it is finished before the request gets its body and can start its
    // change.
    EXPECT_TRUE(std::async(std::launch::async, import).get());
    return R"({"name":"a"})";
  }

  db::Database& Database;
  bool IsRead = false;
};

TEST_P(FrameTest, AChangeThatAnImportOvertakesIsRefused) {
  const web::Response response = Send({.Method = "POST",
                                       .Target = "/panel/api/clients/groups/create",
                                       .Headers = {{"Authorization", Token("admin")}},
                                       .Incoming = std::make_shared<LateBody>(Database())});
  EXPECT_TRUE(response.Body.contains("the database was replaced")) << response.Body;
  EXPECT_EQ(Database().Query<int>("SELECT COUNT(*) FROM client_groups")->at(0), 0);
  // The same change goes through afterwards, so only the request that was overtaken is refused.
  EXPECT_EQ(Post("/clients/groups/create", {{"name", "a"}})["success"], true);
}

TEST_P(FrameTest, TellsFailuresInTheCallersLanguage) {
  const api::Route plain{.Method = "POST"};
  const api::Route route{.Method = "POST", .Succeeded = "enabled", .Failed = "fail", .BadId = ""};
  api::Answer withObject = Fail("broken\n");
  // Gives a failure an object all the same: this text appears as "obj" in place of null.
  withObject.Beside = {"[1]"};
  struct Case {
    // A reference, so both routes have to outlive the table.
    const api::Route& route;
    api::Answer answer;
    const char* body;
  };
  // The route's own words come first and the error follows in brackets: "fail" and "broken\n" give
  // "Failed (broken\n)". Without such words the blank before the bracket stays, and with neither a
  // general sentence steps in. The error for a bad id uses BadId instead of Failed, here empty.
  // The raw strings need the longer delimiter because their text contains a bracket followed by a
  // quote.
  const Case cases[] = {
      {plain, json::value(5), R"({"success":true,"msg":"","obj":5})"},
      {route, api::Nothing(), R"({"success":true,"msg":"Enabled","obj":null})"},
      {route, Fail("broken\n"), R"-({"success":false,"msg":"Failed (broken\n)","obj":null})-"},
      {plain, withObject, R"-({"success":false,"msg":" (broken\n)","obj":[1]})-"},
      {plain, Fail(""), R"({"success":false,"msg":"Something went wrong","obj":null})"},
      {route, Fail(""), R"({"success":false,"msg":"Failed","obj":null})"},
      {route, FailAs(api::BadPathId, "bad id"), R"-({"success":false,"msg":" (bad id)","obj":null})-"},
      {plain, api::Answer(Fail("unsupported")).Saying("invalid bucket"),
       R"-({"success":false,"msg":"invalid bucket (unsupported)","obj":null})-"},
  };
  for (const auto& [row, answer, body] : cases)
    EXPECT_EQ(api::ToResponse(Panel(), row, {.Method = "POST", .Target = "/a"}, answer).Body, body);
}

TEST_ON_BOTH_ENGINES(FrameTest);

}  // namespace
