/*
 * Runs the whole panel inside the test and calls its API through the router. Post and Get share
 * one way: they add the admin's token, compare the response with the API's description, expect
 * status 200 and parse the body. SetUp has to come first, as it builds the panel and creates the
 * user and the token that the requests need. Send and Handle skip the token and the checks.
 */
#include "api/api_fixture.h"

#include <gmock/gmock.h>

#include "api/described_fixture.h"
#include "api/mount.h"
#include "base/encoding/hash.h"
#include "db/record.h"

namespace test {
namespace {

wiring::Wings::Hooks notifyingPages(wiring::Wings::Hooks hooks, const api::Services& panel) {
  // Holds a mere reference, because WiredApi passes its Services before they are built. This works
  // as long as no hook is called while the wings are being built.
  hooks.NotifyPages = [&panel](changes::Stale stale) { api::NotifyPages(panel, stale); };
  return hooks;
}

}  // namespace

WiredApi::WiredApi(wiring::Storage& storage, wiring::Wings::Hooks hooks)
    : Wings(storage, notifyingPages(std::move(hooks), Services), &Runtime),
      Outbox(SteadyClock),
      Notify(Wings, Outbox, TelegramMemory, DiscordReport),
      Sessions("secret", std::chrono::hours(1), storage.Now),
      Hub(storage.Now, std::chrono::milliseconds(20)),
      Repeats(storage.Now),
      Services(Wings, Notify, Sessions, Hub, Repeats) {
  // Last, since the routes refer to services that must be complete.
  api::Mount(Router, Services);
}

void ApiTest::SetUp() {
  WiringTest::SetUp();
  // A skip in the base's SetUp doesn't end this function, and there may be no storage to build on.
  if (IsSkipped()) return;
  api_.emplace(Storage(), Hooks());
  ASSERT_TRUE(db::Insert(Database(), User{.Username = "ann", .Password = HashPassword("right").value()}));
  token_ = Panel().Access.ApiTokens.Create("test", "admin", 0)->Token;
}

void ApiTest::TearDown() {
  // The panel refers to the storage of WiringTest, so it has to go first.
  api_.reset();
  WiringTest::TearDown();
}

web::Response ApiTest::Handle(web::Request& request) { return api_->Router.Handle(request); }

json::object ApiTest::Post(const std::string& path, const json::value& body) {
  return call("POST", path, CompactJson(body));
}

json::object ApiTest::Get(const std::string& path) { return call("GET", path, ""); }

web::Response ApiTest::SendAsAdmin(const char* method, const std::string& path, const char* type,
                                   std::string body) {
  web::Response response = Send({.Method = method,
                                 .Target = "/panel/api" + path,
                                 .Headers = {{"Authorization", "Bearer " + token_}, {"Content-Type", type}},
                                 .Body = std::move(body)});
  EXPECT_THAT(Undescribed(method, "/panel/api" + path, response.Body), testing::IsEmpty()) << path;
  return response;
}

json::object ApiTest::call(const char* method, const std::string& path, std::string body) {
  const web::Response response = SendAsAdmin(method, path, "application/json", std::move(body));
  EXPECT_EQ(response.Status, 200) << path;
  // No server sends the response here, so what the handler has put off until then is run by hand.
  // Send and SendAsAdmin leave it to the test.
  if (response.AfterSending) response.AfterSending();
  // A body that is no JSON object becomes an empty one, so a test fails at its own expectation.
  return ParseJsonObject(response.Body).value_or(json::object());
}

}  // namespace test
