/*
 * Checks the /inbounds/ routes, and the /clients/ routes where they rewrite the settings of an
 * inbound. A test builds a body from vless, sends it, and compares the answer with what is read
 * back through the routes or from the inbounds table. Much depends on who sends and what is stored
 * already: input is tidied and completed for users but taken literally from a token made for
 * "node-sync", and members an edit does not name mostly keep their stored value. The last test
 * listens on a web socket to see what open pages are told.
 */
#include <semaphore>

#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "base/json/comments.h"
#include "db/record.h"
#include "model/clients/rows.h"
#include "support/json.h"
#include "support/websocket_client.h"
#include "web/server.h"

namespace {

using test::Json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;
using testing::UnorderedElementsAre;

constexpr const char* created = "Inbound has been successfully created.";
constexpr const char* updated = "Inbound has been successfully updated.";

class InboundsApiTest : public test::ApiTest {
 protected:
  // A valid body in which only the port varies. The settings are given as text and the stream
  // settings as an object, since the routes take both forms.
  static json::object vless(std::int64_t port) {
    return {{"enable", true},
            {"port", port},
            {"protocol", "vless"},
            {"nodeId", 0},
            {"settings", R"({"clients":[],"decryption":"none"})"},
            {"streamSettings", {{"network", "tcp"}}}};
  }
};

TEST_P(InboundsApiTest, CreateChangeAndDelete) {
  json::object answer = Post("/inbounds/add", vless(443));
  EXPECT_EQ(answer["msg"], created);
  // The tag is made from the port and the network when the body names none.
  EXPECT_EQ(answer["obj"].at("tag"), "in-443-tcp");
  // A nodeId of 0 stands for this panel: it is left out of the answer, and the call goes to the
  // local runtime.
  EXPECT_FALSE(answer["obj"].as_object().contains("nodeId"));
  EXPECT_THAT(Runtime().Calls(), ElementsAre("local: AddInbound in-443-tcp"));
  EXPECT_EQ(Get("/inbounds/list")["obj"].as_array().size(), 1);
  EXPECT_EQ(Get("/inbounds/list/slim")["obj"].as_array().size(), 1);
  EXPECT_EQ(Get("/inbounds/options")["obj"].at(0).at("port"), 443);
  EXPECT_EQ(Get("/inbounds/get/1")["obj"].at("id"), 1);
  EXPECT_EQ(Get("/inbounds/allLinks")["success"], true);

  answer = Post("/inbounds/update/1", vless(444));
  EXPECT_EQ(answer["msg"], updated);
  EXPECT_EQ(answer["obj"].at("port"), 444);
  EXPECT_EQ(Post("/inbounds/setEnable/1", {{"enable", false}})["msg"], updated);
  EXPECT_EQ(Post("/inbounds/1/subSortIndex", {{"subSortIndex", 5}})["msg"], updated);
  EXPECT_EQ(Get("/inbounds/get/1")["obj"].at("subSortIndex"), 5);
  // The first entry names the inbound as its own child and is not kept, so the one with a
  // destination moves to the front.
  EXPECT_EQ(Post("/inbounds/1/fallbacks", Json(R"({"fallbacks":[{"childId":1},{"dest":"80"}]})"))["msg"],
            updated);
  EXPECT_EQ(Get("/inbounds/1/fallbacks")["obj"].at(0).at("dest"), "80");
  EXPECT_EQ(Post("/inbounds/1/resetTraffic")["msg"], "Inbound traffic has been reset.");
  EXPECT_EQ(Post("/inbounds/resetAllTraffics")["msg"], "All traffic has been reset.");
  EXPECT_EQ(Post("/inbounds/1/delAllClients")["obj"], Json(R"({"deleted":0})"));
  EXPECT_EQ(Post("/inbounds/pushClientTraffics", {{"masterGuid", "m"}})["msg"], "success");

  answer = Post("/inbounds/del/1");
  EXPECT_EQ(answer["msg"], "Inbound has been successfully deleted.");
  EXPECT_EQ(answer["obj"], 1);
  // An id that does not exist is counted as deleted and causes no error.
  EXPECT_EQ(Post("/inbounds/bulkDel", Json(R"({"ids":[7]})"))["obj"], Json(R"({"deleted":1})"));
}

TEST_P(InboundsApiTest, WhatWasPastedIsTakenAsItWasMeant) {
  const auto pathOf = [&](const json::object& answer) {
    return answer.at("obj").at("streamSettings").at("wsSettings").at("path");
  };
  // The host is wrapped in invisible marks for text direction, as they come along when text is
  // copied from a page.
  const auto streamWith = [](const char* path) {
    return json::value{{"network", "ws"}, {"wsSettings", {{"path", path}, {"host", "\u2066a.org\u2069"}}}};
  };
  json::object inbound = vless(443);
  // Blanks may be part of a password, so this one must come back with them.
  inbound["settings"] = Json(R"({"clients":[{"email":"ann ","id":"1","password":" p "}]})");
  inbound["streamSettings"] = streamWith("/ws ");
  const json::object added = Post("/inbounds/add", inbound);
  EXPECT_EQ(pathOf(added), "/ws");
  EXPECT_EQ(added.at("obj").at("streamSettings").at("wsSettings").at("host"), "a.org");
  const json::value settings = Get("/inbounds/get/1")["obj"].at("settings");
  EXPECT_EQ(settings.at("clients").at(0).at("password"), " p ");

  // Links that were handed out hold what earlier versions have stored.
  ASSERT_TRUE(
      Database().Execute("UPDATE inbounds SET stream_settings = ?", CompactJson(streamWith("/old "))));
  inbound["port"] = 444;
  // A value equal to the stored one is left alone, blank included; only a path that really changes
  // is trimmed, as the next update shows.
  inbound["streamSettings"] = streamWith("/old ");
  EXPECT_EQ(pathOf(Post("/inbounds/update/1", inbound)), "/old ");
  inbound["streamSettings"] = streamWith(" /new");
  EXPECT_EQ(pathOf(Post("/inbounds/update/1", inbound)), "/new");

  // A master and its node must hold the same.
  inbound = vless(445);
  inbound["streamSettings"] = streamWith("/ws ");
  // The token makes the difference: the same "/ws " was trimmed when it came through Post above.
  const std::string token = Panel().Access.ApiTokens.Create("master", "node-sync", 0)->Token;
  const web::Response answer =
      Send({.Method = "POST",
            .Target = "/panel/api/inbounds/add",
            .Headers = {{"Authorization", "Bearer " + token}, {"Content-Type", "application/json"}},
            .Body = CompactJson(inbound)});
  EXPECT_EQ(pathOf(ParseJsonObject(answer.Body).value()), "/ws ");
}

TEST_P(InboundsApiTest, BareAnswersOnlyCountTheClients) {
  json::object inbound = vless(443);
  // The odd member holds a fraction and a null, which must pass through the bare form unchanged.
  inbound["settings"] = R"({"clients":[{"email":"a","id":"1"},{"email":"b","id":"2"}],"odd":[1.5,null]})";
  ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);

  const json::value listed = Get("/inbounds/list/slim?bare=1")["obj"].at(0);
  // The bare row is sent back as an update just as it was listed, without its clients. The list is
  // built before the first pass, so both answers exist when the checks begin.
  for (const json::value& bare : {listed, Post("/inbounds/update/1?bare=1", listed)["obj"]}) {
    EXPECT_EQ(bare.at("settings"), Json(R"({"odd":[1.5,null]})"));
    EXPECT_EQ(bare.at("clientCount"), 2);
    EXPECT_EQ(bare.at("clientStats"), Json("[]"));
  }
  // The missing list in the bare body was not taken for an empty one: both clients are still
  // stored.
  EXPECT_EQ(Get("/inbounds/get/1")["obj"].at("settings").at("clients").as_array().size(), 2);
}

TEST_P(InboundsApiTest, TellWhatIsWrong) {
  ASSERT_EQ(Post("/inbounds/add", vless(443))["success"], true);
  // Told is only the beginning of the message. Some refusals open with the sentence for success,
  // such as an update or a deletion with the id "x", so the loop checks the flag as well. An
  // imported port of 99999 sits inside a text, passes the check of the request body and is refused
  // later with other words.
  const struct {
    const char* Path;
    json::value Body;
    std::string Told;
  } cases[] = {
      {"/inbounds/add", vless(443), "Something went wrong (port 443 (tcp) already used by inbound"},
      {"/inbounds/add", vless(99999), "request body failed validation"},
      {"/inbounds/add", {{"protocol", "vless"}, {"nodeId", -1}}, "request body failed validation"},
      {"/clients/bulkCreate", Json(R"([{"client": {"email": "a\u0000b"}, "inboundIds": [1]}])"),
       "Something went wrong (text must not contain a NUL"},
      {"/inbounds/del/x", {}, "Inbound has been successfully deleted. ("},
      {"/inbounds/update/x", vless(1), updated},
      {"/inbounds/update/9", vless(1), "Something went wrong (record not found)"},
      {"/inbounds/1/subSortIndex", json::object(), "Something went wrong"},
      {"/inbounds/import", {{"data", "{"}}, "Something went wrong"},
      {"/inbounds/import",
       {{"data", CompactJson(vless(99999))}},
       "Something went wrong (port must be at most"},
  };
  for (const auto& [path, body, told] : cases) {
    const json::object answer = Post(path, body);
    EXPECT_EQ(answer.at("success"), false) << path;
    EXPECT_THAT(answer.at("msg").as_string().c_str(), StartsWith(told)) << path;
  }
  EXPECT_THAT(Get("/inbounds/get/9")["msg"].as_string().c_str(), HasSubstr("record not found"));
}

TEST_P(InboundsApiTest, AnUpdateThatNamesNoShareAddressKeepsIt) {
  json::object inbound = vless(443);
  inbound["shareAddrStrategy"] = "custom";
  inbound["shareAddr"] = "a.org";
  ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);
  // This body lacks both share members. Absent is not the same as empty, so the stored values
  // stay.
  const json::value stored = Post("/inbounds/update/1", vless(444))["obj"];
  EXPECT_EQ(stored.at("shareAddrStrategy"), "custom");
  EXPECT_EQ(stored.at("shareAddr"), "a.org");
}

// Plants an unknown member at three depths: in the settings, in a client and in the client's
// reverse object. A route that rebuilt any of these from the fields it knows would lose one of
// them.
TEST_P(InboundsApiTest, WhatNobodyHereKnowsSurvivesEveryEdit) {
  json::object inbound = vless(443);
  inbound["settings"] =
      R"({"decryption":"none","top":"kept 1","clients":[{"id":"i","email":"ann","enable":true,)"
      R"("subId":"s","totalGB":5,"level":"kept 2","reverse":{"tag":"t","more":"kept 3"}}]})";
  ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);
  // The body is reused for the last edit below. It changes the protocol and names no clients, yet
  // "kept 2" and "kept 3" live in a client, so the stored list has to survive.
  inbound["protocol"] = "trojan";
  inbound["settings"] = R"({"top":"kept 1"})";
  // The order matters: bob must be added before he can be deleted, ann is called anna from the
  // second edit on, and disabling comes before enabling so that both have something to change.
  const std::pair<const char*, std::string> edits[] = {
      {"/clients/add", R"({"client":{"email":"bob"},"inboundIds":[1]})"},
      {"/clients/update/ann", R"({"email":"anna","enable":true,"totalGB":5,"reverse":{"tag":"u"}})"},
      {"/clients/bulkDisable", R"({"emails":["anna"]})"},
      {"/clients/bulkEnable", R"({"emails":["anna"]})"},
      {"/clients/bulkAdjust", R"({"emails":["anna"],"addBytes":5})"},
      {"/clients/groups/bulkAdd", R"({"emails":["anna"],"group":"g"})"},
      {"/clients/bulkDel", R"({"emails":["bob"]})"},
      {"/inbounds/update/1", CompactJson(inbound)},
  };
  // Reads the table anew at each call; there is only one inbound.
  const auto stored = [&] { return Database().Query<std::string>("SELECT settings FROM inbounds")->at(0); };
  for (const auto& [path, body] : edits) {
    const std::string before = stored();
    EXPECT_EQ(Post(path, Json(body))["success"], true) << path;
    // An edit that did not touch the settings would keep the members without proving anything.
    EXPECT_NE(stored(), before) << path;
    for (const char* member : {"kept 1", "kept 2", "kept 3"})
      EXPECT_THAT(stored(), HasSubstr(member)) << path;
  }
}

TEST_P(InboundsApiTest, AnUnchangedDocumentKeepsItsBytes) {
  json::object inbound = vless(443);
  ASSERT_EQ(Post("/inbounds/add", inbound)["success"], true);
  // Added through the route, so that the client's own record exists and agrees with the settings.
  ASSERT_EQ(Post("/clients/add", Json(R"({"client":{"email":"ann"},"inboundIds":[1]})"))["success"], true);
  const auto stored = [&] { return Database().Query<std::string>("SELECT settings FROM inbounds")->at(0); };
  // The compact text without its opening brace is put behind a new beginning. Writing the document
  // anew would lose the blanks and turn 1.50 into another form, so any rewrite shows.
  const std::string odd = "{ \"z\": 1.50," + CompactJson(Json(stored())).substr(1);
  ASSERT_TRUE(Database().Execute("UPDATE inbounds SET settings = ?", odd));
  inbound["settings"] = odd;
  // Gives the update something to store other than the settings.
  inbound["remark"] = "new";
  // None of these changes a client: it is sent back as it is, is enabled already and is attached
  // already.
  const std::pair<const char*, json::value> edits[] = {
      {"/inbounds/update/1", inbound},
      {"/inbounds/setEnable/1", Json(R"({"enable":false})")},
      {"/clients/update/ann", Json(odd).at("clients").at(0)},
      {"/clients/bulkEnable", Json(R"({"emails":["ann"]})")},
      {"/clients/bulkAttach", Json(R"({"emails":["ann"],"inboundIds":[1]})")},
  };
  for (const auto& [path, body] : edits) {
    EXPECT_EQ(Post(path, body)["success"], true) << path;
    EXPECT_EQ(stored(), odd) << path;
  }
}

TEST_P(InboundsApiTest, ImportWhatAnotherPanelExported) {
  json::object exported = vless(443);
  exported["id"] = 17;
  exported["nodeId"] = 5;
  // The counter of 7 is taken over, but the disabled state is not.
  exported["clientStats"] = Json(R"([{"id":3,"email":"ann","enable":false,"up":7}])");
  const json::object answer = Post("/inbounds/import", {{"data", CompactJson(exported)}});
  EXPECT_EQ(answer.at("msg"), created);
  // The exported id 17 is not kept; the row is numbered as the first one here.
  EXPECT_EQ(answer.at("obj").at("id"), 1);
  EXPECT_FALSE(answer.at("obj").as_object().contains("nodeId")) << "there is no such node here";
  const auto row = db::First<ClientTraffic>(Database(), "WHERE email = ?", std::string("ann"));
  ASSERT_TRUE(row);
  EXPECT_TRUE(row->Enable);
  EXPECT_EQ(row->Up, 7);
}

TEST_P(InboundsApiTest, TakeWhatWasWrittenForTheCore) {
  // Differs from the panel's own form in several ways: a comment in front, the port as text,
  // "users" where the panel says "clients", and no word on whether anything is enabled.
  constexpr const char* published = R"(// a bare inbound
    {"port": "443", "protocol": "trojan", "settings": {"users": [{"password": "p", "email": "ann"}]}})";
  const auto clientOf = [](const json::value& inbound) { return inbound.at("settings").at("clients").at(0); };
  // Gives the translated form without storing it, which the empty list confirms.
  const json::object read = Post("/inbounds/read", {{"data", published}});
  EXPECT_EQ(clientOf(read.at("obj")).at("enable"), true);
  EXPECT_THAT(Get("/inbounds/list")["obj"].as_array(), testing::IsEmpty()) << "it only reads";

  const json::value imported = Post("/inbounds/import", {{"data", published}})["obj"];
  // What does not say whether it is enabled counts as enabled, the inbound as well as its client.
  EXPECT_EQ(imported.at("enable"), true);
  EXPECT_EQ(clientOf(imported).at("enable"), true);
  // The document names no subscription id, so one was made up. It is kept to compare it with the
  // client of the next inbound.
  const json::value subId = clientOf(imported).at("subId");
  EXPECT_FALSE(subId.as_string().empty());

  // In the core, whoever has the same name and password is the same everywhere.
  json::object other = Json(WithoutComments(published)).as_object();
  // Ports must differ, as 443 is taken by the import.
  other["port"] = 444;
  EXPECT_EQ(clientOf(Post("/inbounds/add", other)["obj"]).at("subId"), subId);
  // The same name with another password is another person, and is refused as a duplicate.
  other["port"] = 445;
  other["settings"] = Json(R"({"users": [{"password": "q", "email": "ann"}]})");
  EXPECT_THAT(Post("/inbounds/add", other)["msg"].as_string().c_str(), HasSubstr("Duplicate email: ann"));

  // Sent by hand, since the body has to reach the route with its comments, one in the middle and
  // one after the end.
  const std::string token = Panel().Access.ApiTokens.Create("program", "admin", 0)->Token;
  const web::Response commented =
      Send({.Method = "POST",
            .Target = "/panel/api/inbounds/add",
            .Headers = {{"Authorization", "Bearer " + token}, {"Content-Type", "application/json"}},
            .Body = R"({"port": 446, /* the old one */ "protocol": "http"} # kept)"});
  EXPECT_EQ(Json(commented.Body).at("success"), true) << commented.Body;

  // A list that an edit brings may be old, under whatever name.
  ASSERT_EQ(Post("/clients/del/ann")["success"], true);
  // Back to the port of inbound 1. The body still lists ann under "users".
  other["port"] = 443;
  ASSERT_EQ(Post("/inbounds/update/1", other)["success"], true);
  // Deleted clients do not return through an update, and the foreign member is not stored beside
  // the list either.
  const json::value settings = Get("/inbounds/get/1")["obj"].at("settings");
  EXPECT_EQ(settings, Json(R"({"clients": []})"));
}

TEST_P(InboundsApiTest, WhatAMasterSendsIsNotTranslated) {
  const std::string token = Panel().Access.ApiTokens.Create("master", "node-sync", 0)->Token;
  json::object inbound = vless(443);
  inbound["settings"] = R"({"clients":[{"email":"ann","id":"1"}],"decryption":"none"})";
  // No network is named, and none may be filled in.
  inbound["streamSettings"] = R"({"security":"none"})";
  const web::Response answer =
      Send({.Method = "POST",
            .Target = "/panel/api/inbounds/add",
            .Headers = {{"Authorization", "Bearer " + token}, {"Content-Type", "application/json"}},
            .Body = CompactJson(inbound)});
  const json::value added = Json(answer.Body).at("obj");
  // A missing "enable" is read as false here, whereas the import of a foreign document reads it as
  // true.
  EXPECT_EQ(added.at("settings").at("clients").at(0).at("enable"), false);
  EXPECT_EQ(added.at("streamSettings"), Json(R"({"security":"none"})"));
}

TEST_P(InboundsApiTest, OpenPagesHearOfChanges) {
  // The page may be connected before the hub knows it. Waiting for this keeps the first change
  // from being announced to nobody.
  std::binary_semaphore joined{0};
  const auto join = [&](web::Request&) {
    return web::Response{.Upgraded = [&](std::shared_ptr<web::WebSocket> connection) {
      Panel().Hub.Join(std::move(connection), [] { return true; });
      joined.release();
    }};
  };
  // Port 0 lets the system pick a free one, which the client then asks the listener for.
  const std::shared_ptr<const web::Listener> listener = web::Listener::Open("127.0.0.1", 0).value();
  WorkerPool workers{1};
  // Declared after the semaphore and the handler it uses, so it is destroyed before them.
  const auto server = web::Server::Start(listener, {}, join, workers).value();
  test::WebSocketClient page(listener->Port());
  joined.acquire();

  Post("/inbounds/add", vless(443));
  // The two messages may come in either order. The new list is sent in full, while for clients the
  // page is only told to load them again.
  const std::vector<std::string> heard{page.ReadText(), page.ReadText()};
  EXPECT_THAT(heard, UnorderedElementsAre(StartsWith(R"({"type":"inbounds","payload":[{"id":1,)"),
                                          HasSubstr(R"("invalidate","payload":{"type":"clients"})")));
  Post("/inbounds/setEnable/1", {{"enable", false}});
  EXPECT_THAT(page.ReadText(), HasSubstr(R"({"type":"invalidate","payload":{"type":"inbounds"})"));

  std::vector<ClientInbound> clients;
  // Both ends are included, which makes 5001 links. They are put directly into the table and need
  // no clients.
  for (int i = 0; i <= 5000; ++i) clients.push_back({.ClientId = 100 + i, .InboundId = 1});
  ASSERT_TRUE(db::InsertAll(Database(), clients));
  Post("/inbounds/add", vless(444));
  const std::vector<std::string> told{page.ReadText(), page.ReadText()};
  // Beyond the limit the page is told to fetch the inbounds itself instead of getting the list.
  // The other message is of no interest here.
  EXPECT_THAT(told, testing::Contains(HasSubstr(R"({"type":"invalidate","payload":{"type":"inbounds"})")))
      << "too many to push";
}

TEST_ON_BOTH_ENGINES(InboundsApiTest);

}  // namespace
