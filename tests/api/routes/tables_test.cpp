/*
 * Checks the API's route tables from two sides: who may call a route, and what the generated
 * description says about it. The permission tests flatten the tables with allRoutes and compare
 * them in both directions with openedRoutes, where method and pattern together form the key. The
 * description tests hand either the real tables or a small made-up one to DescribeApi and read the
 * JSON that comes back. Inner, Outer and Answered serve as the records of that made-up table.
 * Nothing here starts a server.
 */
#include "api/routes/tables.h"

#include <set>

#include <gtest/gtest.h>

#include "api/frame/callers.h"
#include "api/frame/route.h"

namespace {

// Which tokens may call a route, repeated by hand: a slip in a route's row opens the panel.
const std::map<std::string, unsigned> openedRoutes = {
    {"GET /server/status", api::Monitor | api::NodeSync},
    {"GET /server/cpuHistory/:bucket", api::Monitor},
    {"GET /server/history/:metric/:bucket", api::Monitor},
    {"GET /server/xrayMetricsState", api::Monitor},
    {"GET /server/xrayMetricsHistory/:metric/:bucket", api::Monitor},
    {"GET /server/xrayObservatory", api::Monitor},
    {"GET /server/xrayObservatoryHistory/:tag/:bucket", api::Monitor},
    {"GET /server/getXrayVersion", api::Monitor},
    {"GET /server/getPanelUpdateInfo", api::Monitor},
    {"GET /nodes/history/:id/:metric/:bucket", api::Monitor},
    {"GET /inbounds/list", api::NodeSync},
    {"POST /inbounds/add", api::NodeSync},
    {"POST /inbounds/del/:id", api::NodeSync},
    {"POST /inbounds/update/:id", api::NodeSync},
    {"POST /inbounds/setEnable/:id", api::NodeSync},
    {"POST /inbounds/:id/subSortIndex", api::NodeSync},
    {"POST /clients/add", api::NodeSync},
    {"POST /clients/del/:email", api::NodeSync},
    {"POST /clients/:email/detach", api::NodeSync},
    {"POST /clients/update/:email", api::NodeSync},
    {"POST /server/restartXrayService", api::NodeSync},
    {"GET /server/getWebCertFiles", api::NodeSync},
    {"GET /server/descendants", api::NodeSync},
    {"POST /clients/resetTraffic/:email", api::NodeSync},
    {"POST /clients/bulkResetTraffic", api::NodeSync},
    {"POST /inbounds/resetAllTraffics", api::NodeSync},
    {"POST /inbounds/:id/resetTraffic", api::NodeSync},
    {"POST /clients/onlinesByGuid", api::NodeSync},
    {"POST /clients/onlines", api::NodeSync},
    {"POST /clients/lastOnline", api::NodeSync},
    {"POST /clients/activeInbounds", api::NodeSync},
    {"POST /inbounds/pushClientTraffics", api::NodeSync},
    {"GET /inbounds/clientTraffics", api::NodeSync},
    {"POST /inbounds/mark", api::NodeSync},
    {"POST /inbounds/calendar", api::NodeSync},
    {"GET /server/clientIps", api::NodeSync},
    {"POST /server/clientIps", api::NodeSync},
    {"POST /clients/clientIpsByGuid", api::NodeSync},
    {"GET /hosts/list", api::NodeSync},
    {"POST /server/updatePanel", api::NodeAdmin},
};

// Copies the routes of all tables into one vector, so that a test can loop over them or count them
// without knowing how they are grouped. A loop straight over the call is fine, because the
// returned vector lives until the loop ends.
std::vector<api::Route> allRoutes() {
  std::vector<api::Route> routes;
  for (const auto& table : api::AllTables()) routes.insert(routes.end(), table.begin(), table.end());
  return routes;
}

// Goes from the tables to the list, so a route that gains a scope fails here until openedRoutes is
// changed too. It can't notice an entry whose route is gone, which is why the next test goes the
// other way.
TEST(RoutesTest, TokensMayCallNoMoreThanTheyShould) {
  for (const api::Route& route : allRoutes()) {
    const std::string name = fmt::format("{} {}", route.Method, route.Pattern);
    const auto opened = openedRoutes.find(name);
    // A route that isn't listed counts as 0, meaning that no token but an admin's may call it.
    const unsigned scopes = opened == openedRoutes.end() ? 0 : opened->second;
    // The Admin bit is masked out first, so it makes no difference whether a row names it. A row
    // with NodeSync and Admin is compared as NodeSync alone.
    EXPECT_EQ(route.Scopes & ~api::Admin, scopes) << name;
  }
}

// A renamed or dropped route would otherwise leave a stale entry behind, and the nodes or monitors
// that call the old name would find nothing there.
TEST(RoutesTest, WhatNodesAndMonitorsCallIsThere) {
  std::set<std::string> known;
  for (const api::Route& route : allRoutes()) known.insert(fmt::format("{} {}", route.Method, route.Pattern));
  for (const auto& [name, scopes] : openedRoutes) EXPECT_TRUE(known.contains(name)) << name;
}

// Scopes alone don't decide. An admin may call a route that doesn't name it, NodeAdmin may also
// call what is open to NodeSync but not the reverse, and HEAD on a GET route is granted to Monitor
// and refused to NodeSync, although the route names both.
TEST(RoutesTest, ScopesFollowTheMethod) {
  const api::Route read{.Method = "GET", .Scopes = api::Monitor | api::NodeSync};
  const api::Route write{.Method = "POST", .Scopes = api::NodeSync};
  const api::Route update{.Method = "POST", .Scopes = api::NodeAdmin};
  const struct {
    api::Scope caller;
    // Refers to the routes declared above, which outlive the array.
    const api::Route& route;
    const char* method;
    bool may;
  } cases[] = {
      {api::Admin, update, "POST", true},     {api::Monitor, read, "GET", true},
      {api::Monitor, read, "HEAD", true},     {api::Monitor, write, "POST", false},
      {api::NodeSync, read, "GET", true},     {api::NodeSync, read, "HEAD", false},
      {api::NodeSync, write, "POST", true},   {api::NodeSync, update, "POST", false},
      {api::NodeAdmin, update, "POST", true}, {api::NodeAdmin, write, "POST", true},
  };
  for (const auto& [caller, route, method, may] : cases)
    EXPECT_EQ(api::MayCall(caller, route, method), may) << caller << method << route.Scopes;
}

TEST(RoutesTest, EveryRouteIsDescribed) {
  const json::object document = api::DescribeApi(api::AllTables(), "/base/");
  // The server's URL loses the final slash of the base path, since the paths in the description
  // begin with one. With "/" nothing would be left of it, so the next line expects no servers at
  // all.
  EXPECT_EQ(document.at("servers").at(0).at("url"), "/base");
  EXPECT_FALSE(api::DescribeApi({}, "/").contains("servers"));
  std::set<std::string> operations;
  for (const auto& [path, methods] : document.at("paths").as_object())
    for (const auto& [method, operation] : methods.as_object())
      operations.emplace(operation.at("operationId").as_string());
  // The set drops repeated ids, and a route missing from the description would add none, so equal
  // sizes show both that the ids are unique and that no route was lost.
  EXPECT_EQ(operations.size(), allRoutes().size());  // no two of them are the same
  for (const api::Route& route : allRoutes()) {
    EXPECT_STRNE(route.Summary, "") << route.Pattern;
    // An example is optional, so null passes, but one that is given has to parse as JSON.
    for (const char* example : {route.Body.Example, route.Reply.Example})
      EXPECT_TRUE(!example || CheckJson(example)) << route.Pattern;
  }
}

// Lists the keys of the record and of those in it, under their names.
void collect(const RecordKind& kind, std::map<std::string_view, std::set<std::string>>& records) {
  // Kinds without a field list, such as plain values, add no entry and end the recursion.
  if (!kind.Fields) return;
  // The keys are joined in their order, each followed by a space, so Outer below gives "kind ids
  // parts ". A field without a key still adds its space. Types aren't compared, just keys.
  std::string keys;
  for (const Field& field : kind.Fields()) keys += fmt::format("{} ", field.Json ? field.Json : "");
  // Descends when this list of keys is new for the name. A record that contains itself is found
  // again with the same keys, and the recursion stops there.
  if (records[kind.Name].insert(keys).second)
    for (const Field& field : kind.Fields()) collect(field.Inner, records);
}

// The description has one record for each name.
TEST(RoutesTest, RecordsOfTheSameNameAreTheSame) {
  std::map<std::string_view, std::set<std::string>> records;
  for (const api::Route& route : allRoutes())
    for (const RecordKind& kind : {route.Body.Record, route.Reply.Record}) collect(kind, records);
  // Two records that share a name but differ in their keys leave two strings in the set, and the
  // message prints both.
  for (const auto& [name, kinds] : records)
    EXPECT_EQ(kinds.size(), 1u) << name << testing::PrintToString(kinds);
}

struct Inner {
  double Share = 0;
  static std::span<const Field> Fields() {
    // Static, because the returned span merely points at the array and is used after the call.
    static constexpr Field fields[] = {Key<&Inner::Share>("share")};
    return fields;
  }
};
struct Outer {
  std::string Kind;
  std::vector<std::int64_t> Ids;
  std::vector<Inner> Parts;
  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Outer::Kind>("kind").Must("omitempty,oneof=a b"),
                                       Key<&Outer::Ids>("ids").Means("what it is for"),
                                       Nested<&Outer::Parts>("parts")};
    return fields;
  }
};
// One field that is always sent and one that is left out when empty, to show which of them a
// reply's schema calls required.
struct Answered {
  bool Always = false;
  bool Sometimes = false;
  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Answered::Always>("always"),
                                       Key<&Answered::Sometimes>("sometimes").OmitEmpty()};
    return fields;
  }
};

TEST(RoutesTest, DescribesBodiesAndParameters) {
  static constexpr api::Route routes[] = {
      {.Method = "POST",
       .Pattern = "/things/:id",
       .Summary = "Do it",
       .Body = api::Shape<Outer>(),
       .Reply = api::ListShape<Inner>(),
       .Query = "a b"},
      {.Method = "POST",
       .Pattern = "/things/import",
       .Body = {},
       .Reply = api::Shape<Answered>(),
       .File = "db"},
  };
  // The pattern "/things/:id" appears as "/panel/api/things/{id}": the prefix is added and the
  // parameter is rewritten in braces.
  const json::object document = api::DescribeApi({routes}, "/");
  const json::value& change = document.at("paths").at("/panel/api/things/{id}").at("post");
  EXPECT_EQ(change.at("operationId"), "postThingsById");
  EXPECT_EQ(change.at("tags"), json::array{"Things"});
  // The failures are described once under components and referred to from the operation, so both
  // the reference and its target have to exist.
  for (const char* status : {"401", "403", "503"}) {
    const json::value place(fmt::format("#/components/responses/{}", status));
    EXPECT_EQ(change.at("responses").at(status).at("$ref"), place);
    EXPECT_TRUE(document.at("components").at("responses").as_object().contains(status));
  }
  EXPECT_EQ(change.at("parameters").as_array().size(), 4u);
  EXPECT_EQ(CompactJson(change.at("requestBody").at("content").at("application/json").at("schema")),
            R"({"$ref":"#/components/schemas/Outer"})");
  const json::value& records = document.at("components").at("schemas");
  // Because of omitempty the enum also takes "", next to the a and b of oneof. The list of numbers
  // is nullable while the nested list of records isn't.
  EXPECT_EQ(CompactJson(records.at("Outer")),
            R"({"type":"object","properties":{"kind":{"type":"string","enum":["a","b",""]},)"
            R"("ids":{"type":"array","items":{"type":"integer","format":"int64"},"nullable":true,)"
            R"("description":"what it is for"},)"
            R"("parts":{"type":"array","items":{"$ref":"#/components/schemas/Inner"}}}})");
  EXPECT_EQ(CompactJson(records.at("Inner")),
            R"({"type":"object","properties":{"share":{"type":"number"}}})");
  // Answered occurs in a reply alone and lists "always" as required, but not the field with
  // OmitEmpty. Inner, used in a body as well as in a reply, has no such list.
  EXPECT_EQ(CompactJson(records.at("Answered")),
            R"({"type":"object","properties":{"always":{"type":"boolean"},"sometimes":{"type":"boolean"}},)"
            R"("required":["always"]})");
  const auto replyOf = [](const json::value& operation) {
    return operation.at("responses").at("200").at("content").at("application/json").at("schema");
  };
  EXPECT_EQ(replyOf(change).at("properties").at("obj").at("nullable"), true);  // after a failure
  // The real tables are needed for two routes with answers of their own: the description itself,
  // and the backup, which is sent as bytes and not as JSON.
  const json::object all = api::DescribeApi(api::AllTables(), "/");
  const json::object& paths = all.at("paths").as_object();
  EXPECT_EQ(replyOf(paths.at("/panel/api/openapi.json").at("get")).at("type"), "object");
  const json::value& backup = paths.at("/panel/api/server/getDb").at("get").at("responses").at("200");
  EXPECT_EQ(backup.at("content").at("application/octet-stream").at("schema").at("format"), "binary");
  // A route with File takes a multipart form whose one binary property bears that name, here "db".
  const json::value& import = document.at("paths").at("/panel/api/things/import").at("post");
  EXPECT_EQ(
      CompactJson(import.at("requestBody").at("content")),
      R"({"multipart/form-data":{"schema":{"type":"object","properties":{"db":{"type":"string","format":"binary"}}}}})");
}

}  // namespace
