// Who gets in, and who is charged, after what operators do to clients and templates.
#include "db/record.h"
#include "real_core/real_core_fixture.h"
#include "support/json.h"

namespace {

// Changes clients and the template through the panel's own requests, then lets real apps download
// to see who gets in and reads the database to see who was charged. An app keeps the credentials
// it was built with, so one that is used again shows whether the core still knows the client by
// them, while a fresh outbound shows what the panel hands out now. Traffic reaches the database
// only when the traffic job runs, so the tests run it before they look at a counter.
class ClientsTest : public test::RealCoreTest {
 protected:
  // Looked up at each call rather than kept, since a test may restart the panel in between.
  wiring::Wings& wings() { return Panel().Panel->Wings; }

  // Runs the traffic job first, so that what the core has counted by now is in the row. The client
  // must exist, as a missing row has no value to take.
  std::int64_t downOf(const std::string& email) {
    wings().Traffic.CoreTraffic.Run();
    return db::First<ClientTraffic>(wings().Storage.Database, "WHERE email = ?", email).value().Down;
  }

  // Adds a section to the template, or replaces it.
  void SetSection(const char* name, const json::value& section) {
    // Starts from the template as it is now, so sections set earlier stay changed. Null takes the
    // section out altogether instead of storing a null.
    json::value config = test::Json(wings().Core.Template.GetXraySetting().value());
    if (section.is_null()) config.get_object().erase(name);
    else config.get_object()[name] = section;
    Do("/xray/update", {{"xraySetting", CompactJson(config)}});
    Reconcile();
  }
};

// The quota is 1048576 bytes and each spending takes 2097152, so one download is enough to end
// him. The same app without a flow is used on all three roads, and it would be refused if one of
// them brought the old flow back to the core.
TEST_P(ClientsTest, OnceTheInboundHasLeftVisionHeComesBackWithoutIt) {
  const json::object inbound = AddInbound("vless", Tls());
  AddClient(inbound, "ann", {{"flow", "xtls-rprx-vision"}, {"totalGB", 1 << 20}});
  json::object edited = Stored(inbound);
  edited["streamSettings"] = Tls("ws");
  Do(fmt::format("/inbounds/update/{}", inbound.at("id").as_int64()), edited);
  json::object outbound = OutboundOf(inbound, "ann");
  // Taken out by hand, so that the app has no flow whatever the panel still keeps for him.
  outbound["settings"].as_object().erase("flow");
  const test::ClientApp ann(outbound);
  const json::object emails{{"emails", json::array{"ann"}}};
  // Reading the counter also runs the job that charges him, so the quota takes effect here and not
  // at some later moment.
  const auto spend = [&] {
    EXPECT_TRUE(ann.Download(2 << 20));
    EXPECT_GT(downOf("ann"), 1 << 20);
  };
  // Each row has the way he is stopped, the request that lets him in again, and its body. Two
  // resets undo a spent quota, the last one undoes a disabling.
  const std::tuple<std::function<void()>, const char*, json::object> roads[] = {
      {spend, "/clients/resetTraffic/ann", {}},
      {spend, "/clients/bulkResetTraffic", emails},
      {[&] { Do("/clients/bulkDisable", emails); }, "/clients/bulkEnable", emails}};
  for (const auto& [end, path, body] : roads) {
    end();
    EXPECT_TRUE(ann.IsLockedOut()) << path;
    Do(path, body);
    EXPECT_TRUE(ann.Download()) << path;
  }
}

// Flow is a property of both sides, so each app is built from an outbound fetched after the
// change. The second round starts from vision, so taking a flow away is tried as well as giving
// one.
TEST_P(ClientsTest, ManyGetAnotherFlowAtOnce) {
  const json::object inbound = AddInbound("vless", Tls());
  for (const char* email : {"ann", "bob"}) AddClient(inbound, email);
  for (const char* flow : {"xtls-rprx-vision", "none"}) {
    Do("/clients/bulkAdjust", {{"emails", json::array{"ann", "bob"}}, {"flow", flow}});
    for (const char* email : {"ann", "bob"})
      EXPECT_TRUE(test::ClientApp(OutboundOf(inbound, email)).Download()) << email << " " << flow;
  }
}

// As earlier versions allowed it.
TEST_P(ClientsTest, TwoWithOnePasswordGoOnUntilBothAreDisabled) {
  const std::pair<const char*, json::object> kinds[] = {{"trojan", {}},
                                                        {"hysteria", {}},
                                                        {"shadowsocks", {}},
                                                        {"shadowsocks", {{"method", "aes-256-gcm"}}},
                                                        {"wireguard", {}}};
  int number = 0;
  for (const auto& [protocol, settings] : kinds) {
    SCOPED_TRACE(protocol);
    const json::object inbound = AddInbound(protocol, {}, settings);
    // The inbounds of earlier rounds stay, so each round needs names of its own: ann1 and bob1,
    // then ann2 and bob2.
    const std::string ann = fmt::format("ann{}", ++number);
    const std::string bob = fmt::format("bob{}", number);
    for (const std::string& email : {ann, bob}) AddClient(inbound, email);
    json::value stored = Stored(inbound).at("settings");
    json::array& clients = stored.at("clients").as_array();
    // Copies whichever of these the protocol uses. For WireGuard the private key, the public key
    // and the shared one have to go together, or the two halves wouldn't match.
    for (const char* key : {"password", "auth", "privateKey", "publicKey", "preSharedKey"})
      if (const json::value* value = FindMember(clients[0], key)) clients[1].get_object()[key] = *value;
    // Writes the settings past the requests of the panel. The tables that are derived from them
    // are brought up to date in the same write, so the two can't disagree.
    const auto imported = wings().Storage.Writer.Run([&](store::Write& write) -> Result<void> {
      const std::string text = CompactJson(stored);
      const std::int64_t id = inbound.at("id").as_int64();
      TRY(write.Execute("UPDATE inbounds SET settings = ? WHERE id = ?", text, id));
      return wings().Changes.Tables.SyncInbound(write, id, TRY(SettingsDocument::Parse(text)));
    });
    ASSERT_TRUE(imported) << imported.error().Text;
    // The panel and the core then start from the stored state, as they would with data that was
    // there before.
    RestartPanel();

    // New apps each time, with outbounds fetched anew, and one after the other.
    const auto canBothConnect = [&] {
      return test::ClientApp(OutboundOf(inbound, ann)).Download() &&
             test::ClientApp(OutboundOf(inbound, bob)).Download();
    };
    const auto become = [&](const char* path, const json::array& emails) {
      Do(path, {{"emails", emails}});
      Reconcile();
    };
    EXPECT_TRUE(canBothConnect());
    // Core users with equal credentials can't be told apart by what the app sends. Taking out one
    // must leave the credentials valid for the other, and putting him back must not clash with the
    // one who stayed.
    for (const std::string& one : {ann, bob}) {
      become("/clients/bulkDisable", {one.c_str()});
      EXPECT_TRUE(test::ClientApp(OutboundOf(inbound, one == ann ? bob : ann)).Download()) << one;
      become("/clients/bulkEnable", {one.c_str()});
      EXPECT_TRUE(canBothConnect()) << one;
    }
    become("/clients/bulkDisable", {ann.c_str(), bob.c_str()});
    // With nobody left who may use the password, it has to stop working. Ann's outbound stands for
    // both, as bob's credentials are the same.
    EXPECT_TRUE(test::ClientApp(OutboundOf(inbound, ann)).IsLockedOut());
  }
}

TEST_P(ClientsTest, WhoeverIsBlockedStaysBlockedUnderAnotherName) {
  json::value config = test::Json(wings().Core.Template.GetXraySetting().value());
  // The rule names the client by his email, so it would lose him with the renaming if the panel
  // didn't carry it along.
  config.at_pointer("/routing/rules")
      .as_array()
      .push_back({{"type", "field"}, {"user", json::array{"ann"}}, {"outboundTag", "blocked"}});
  SetSection("routing", config.at("routing"));
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann"));
  EXPECT_TRUE(ann.IsLockedOut());
  // The id stays the same, so the app from before is still his and needn't be built again.
  Do("/clients/update/ann", {{"email", "anna"}, {"enable", true}});
  Reconcile();
  EXPECT_TRUE(ann.IsLockedOut());
  EXPECT_TRUE(test::ClientApp(AddClient(inbound, "ann")).Download()) << "the name is somebody else's now";
}

// The core counts only if its policy and its stats section tell it to, and here the operator's
// template takes these away. The changes add up: in the third round both sections are gone.
TEST_P(ClientsTest, WhateverTheTemplateSaysBytesAreCounted) {
  const json::object inbound = AddInbound("vless");
  const test::ClientApp ann(AddClient(inbound, "ann"));
  const std::pair<const char*, json::value> templates[] = {
      {"policy", test::Json(R"({"levels": {"0": {"handshake": 4}}})")},
      {"stats", nullptr},
      {"policy", nullptr}};
  std::int64_t counted = downOf("ann");
  for (const auto& [name, section] : templates) {
    SetSection(name, section);
    // Without a complete download the comparisons below would mean nothing, so the test stops
    // here.
    ASSERT_TRUE(ann.Download(1 << 20));
    const std::int64_t now = downOf("ann");
    // The payload is the least that must be counted, as headers come on top.
    EXPECT_GE(now, counted + (1 << 20)) << name;
    // Ann is alone on this inbound, so its total follows hers. Half a megabyte is left as leeway.
    // The traffic job has already run in the line that read hers.
    EXPECT_GT(Stored(inbound).at("down").as_int64(), counted + (1 << 19)) << name;
    counted = now;
  }
}

TEST_WITH_REAL_CORE(ClientsTest);

}  // namespace
