// What the core refuses is not stored, and what was stored all the same takes nobody else offline.
#include <filesystem>

#include "app/core_panel_fixture.h"
#include "core/program/executable.h"
#include "support/json.h"
#include "support/ports.h"
#include "support/small_server.h"

namespace {

using testing::HasSubstr;
using testing::IsEmpty;

constexpr const char* annsId = "d342d11e-d424-4583-b36e-524ab1f0afa4";
// As long as a UUID, but it ends in a z, which is no hex digit. Short free text such as "bob's id"
// is accepted in the same field.
constexpr const char* typo = "d342d11e-d424-4583-b36e-524ab1f0afaz";

// Works on a copy, so the object passed in can be the base for the next case. Only top-level keys
// are replaced: a change to "settings" puts a whole new value there and merges nothing.
json::object with(json::object object, const json::object& changes) {
  for (const auto& [key, value] : changes) object[key] = value;
  return object;
}

json::object vless(json::array clients = {}) {
  return {{"enable", true},
          {"listen", "127.0.0.1"},
          {"port", test::FreePort()},
          {"protocol", "vless"},
          {"settings", {{"clients", std::move(clients)}, {"decryption", "none"}}}};
}

json::object client(const char* email, const char* id) {
  return {{"email", email}, {"id", id}, {"enable", true}, {"subId", email}};
}

const json::object pigeon{{"streamSettings", json::object{{"network", "pigeon"}}}};

// Runs a panel with one inbound that serves ann and bob. The tests send edits, or write faults
// straight into storage, and then look at what is stored (Stored), what state the core is in
// (Status) and which configuration it was given (Served).
class RefusalsTest : public test::CorePanelTest {
 protected:
  void SetUp() override {
    CorePanelTest::SetUp();
    // A skip in the base only leaves the base's SetUp, so it has to be asked for before the panel
    // is used.
    if (!IsSkipped()) Succeed("/inbounds/add", home);
  }

  // Returns the changed text and stores nothing, so two calls do not add up unless the first
  // result was stored in between. The list must exist already: at_pointer throws for a path that
  // leads nowhere.
  std::string TemplateWith(const char* list, const json::object& item) const {
    json::value config = test::Json(Wings().Core.Template.GetXraySetting().value());
    config.at_pointer(list).as_array().push_back(item);
    return CompactJson(config);
  }

  // `place` is a JSON pointer to an object.
  std::string TemplateWith(const char* place, const char* key, const json::value& value) const {
    json::value config = test::Json(Wings().Core.Template.GetXraySetting().value());
    // An empty place points to the whole document, so TemplateWith("", "inbounds", ...) sets a
    // top-level key. A key that is not there yet is added.
    config.at_pointer(place).as_object()[key] = value;
    return CompactJson(config);
  }

  std::string Stored() const {
    return CompactJson(panel->Get("/inbounds/list")) + CompactJson(panel->Get("/clients/export")) +
           Wings().Core.Template.GetXraySetting().value();
  }

  // The results are dropped because a restart can return false and still leave a core running.
  // Callers judge by Status() and Served().
  void RestartCore() const {
    std::ignore = Wings().Core.Xray.StopXray();
    std::ignore = Wings().Core.Xray.RestartXray(core::Force::Yes);
  }

  host::XrayStatus Status() const { return Wings().Host.Monitor.RefreshStatus().Xray; }
  std::string Served() const { return ToJson(*Wings().Core.Xray.CurrentProcess()->GetConfig()).Text; }

  // The port is picked once for each test, before SetUp, so home.at("port") can be used to provoke
  // a clash.
  const json::object home = vless({client("ann", annsId), client("bob", "bob's id")});  // has the id 1
};

TEST_P(RefusalsTest, AMistakeIsAnsweredWithWhatIsWrongAndChangesNothing) {
  const test::SmallServer other([](test::Peer&) {});
  // Gets the id 2. The unknown network is accepted while the inbound is disabled; switching it on
  // is one of the mistakes below.
  Succeed("/inbounds/add", with(with(vless(), pigeon), {{"enable", false}}));
  Succeed("/inbounds/add", vless());
  // Inbound 3 has no clients and comes first, so a refusal that is due to ann in inbound 1 must
  // not leave the new client behind in 3.
  const auto onBoth = [](const json::object& one) {
    return json::object{{"client", one}, {"inboundIds", {3, 1}}};
  };
  const auto asTemplate = [&](const char* list, const json::object& item) {
    return json::object{{"xraySetting", TemplateWith(list, item)}};
  };
  const auto edited = [&](const char* place, const char* key, const json::value& value) {
    return json::object{{"xraySetting", TemplateWith(place, key, value)}};
  };
  const auto address = [](std::int64_t port) { return json::value(fmt::format("127.0.0.1:{}", port)); };
  const json::value homeAddress = address(home.at("port").as_int64());
  // The bodies are all built here, before the first request is sent. Words is only a part of the
  // expected message. No row may change what the next one starts from.
  const struct {
    const char* Path;
    json::object Body;
    const char* Words;
  } mistakes[] = {
      {"/clients/add", onBoth(client("cat", typo)), "neither a UUID"},
      {"/clients/add", onBoth(client("cat", annsId)), R"(already in use by "ann")"},
      {"/clients/add", onBoth(with(client("cat", "x"), {{"flow", "fast"}})), "is unknown"},
      {"/clients/update/bob", client("bob", typo), "neither a UUID"},
      {"/clients/update/bob", client("robert", annsId), R"(already in use by "ann")"},
      {"/inbounds/add", vless({client("cat", typo)}), "neither a UUID"},
      {"/inbounds/add", vless({client("cat", "x"), client("dan", "x")}), R"(already in use by "cat")"},
      {"/inbounds/add", with(vless(), pigeon), "pigeon"},
      {"/inbounds/add", with(vless(), {{"port", other.Port()}}), "address already in use"},
      {"/inbounds/add", with(vless(), {{"port", home.at("port")}}), "already used by inbound"},
      {"/inbounds/add", with(vless(), {{"listen", "/no/such/folder/in.sock"}}), "does not exist"},
      {"/inbounds/update/1", with(home, pigeon), "pigeon"},
      {"/inbounds/update/1", with(home, {{"listen", "/" + std::string(120, 'x')}}), "too long"},
      {"/inbounds/update/1", with(home, {{"port", other.Port()}}), "address already in use"},
      {"/inbounds/setEnable/2", {{"enable", true}}, "pigeon"},
      {"/xray/update", asTemplate("/routing/rules", {{"outboundTag", "direct"}}), "no effective fields"},
      {"/xray/update", asTemplate("/routing/rules", {{"port", "25"}, {"outboundTag", "typo"}}),
       R"(there is no outbound "typo" (routing.rules[)"},
      {"/xray/update", edited("/outbounds/0", "streamSettings", {{"sockopt", {{"dialerProxy", "typo"}}}}),
       R"(there is no outbound "typo" (outbounds[0]))"},
      {"/xray/update", edited("/outbounds/0", "streamSettings", {{"sockopt", {{"dialerProxy", "direct"}}}}),
       R"(outbound "direct" dials through itself)"},
      {"/xray/update", asTemplate("/outbounds", {{"protocol", "amneziawg"}}), "tag must be"},
      {"/xray/update", asTemplate("/inbounds", with(vless(), {{"port", home.at("port")}})), "both bind"},
      {"/xray/update", edited("/metrics", "listen", address(other.Port())), "metrics: can't bind"},
      {"/xray/update", edited("/metrics", "listen", homeAddress), "both bind"},
      {"/xray/update", edited("/metrics", "listen", "11111"), "not an address with a port"},
      {"/xray/update", edited("/api", "listen", homeAddress), "both bind"},
      {"/xray/update", edited("/api", "listen", "10085"), "not an address with a port"},
      {"/xray/update", edited("/api", "listen", address(test::FreePort())),
       R"("api" must not have "listen")"},
      {"/xray/update", edited("/api", "tag", "api2"), R"("api" needs the tag "api")"},
      {"/xray/update", edited("", "inbounds", json::array()), R"("inbounds" needs one)"},
      {"/xray/update", edited("", "outbounds", json::array()), "there is no outbound"},
      {"/setting/update", {{"subJsonRules", R"([{"outboundTag": "direct"}])"}}, "no effective fields"},
      {"/xray/update", edited("/inbounds/0", "protocol", "socks"), R"("inbounds" needs one)"},
      {"/xray/update", edited("", "fakedns", {{"ipPool", "198.18.0.0"}, {"poolSize", 100}}), "fakedns"},
  };
  const std::string before = Stored();
  const std::vector<int> cores = standin->Running();
  // Takes away the calls recorded during the set-up, so that the check for emptiness below speaks
  // of the mistakes alone.
  standin->Calls();
  for (const auto& [path, body, words] : mistakes) {
    const json::object answer = panel->Post(path, body);
    EXPECT_EQ(answer.at("success"), false) << path << body;
    EXPECT_THAT(std::string(FindText(answer, "msg")), HasSubstr(words)) << path << body;
  }
  // Work for the core that a request has put off is done now, or a late restart would slip past
  // the checks below.
  Wings().Core.Xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_EQ(Stored(), before);
  EXPECT_EQ(standin->Running(), cores);
  EXPECT_THAT(standin->Calls(), IsEmpty());
}

TEST_P(RefusalsTest, AMastersPushIsJudgedToo) {
  const auto push = [&](const json::object& changes) {
    // The form carries no id, so that of home is set by hand. Each push starts from home again and
    // not from the push before.
    Inbound inbound = FromJson<Inbound>(CompactJson(with(home, changes))).value();
    inbound.Id = 1;
    const auto stored = Wings().Changes.Inbounds.UpdateInbound(inbound, changes::Sender::Master);
    return stored ? "stored" : stored.error().Text;
  };
  EXPECT_THAT(push(pigeon), HasSubstr("pigeon"));
  EXPECT_THAT(push({{"settings", vless({client("ann", typo)}).at("settings")}}), HasSubstr("neither a UUID"));
  EXPECT_EQ(push({{"listen", "0.0.0.0"}}), "stored") << "the core's own port is no conflict";
  EXPECT_EQ(push(with(pigeon, {{"enable", false}})), "stored");
}

TEST_P(RefusalsTest, OlderFaultsBlockNoOtherEditAndNoStart) {
  const json::object office = vless();
  Succeed("/inbounds/add", office);
  db::Database& database = Wings().Storage.Database;
  // Writes past the panel's checks. The id is kept both in the clients table and in the settings
  // of the inbound, so both get the typo.
  ASSERT_TRUE(database.Execute("UPDATE clients SET uuid = ? WHERE email = 'ann'", typo));
  ASSERT_TRUE(database.Execute("UPDATE inbounds SET settings = REPLACE(settings, ?, ?)", annsId, typo));
  ASSERT_TRUE(database.Execute("UPDATE inbounds SET stream_settings = ? WHERE id = 2",
                               CompactJson(pigeon.at("streamSettings"))));
  RestartCore();
  EXPECT_EQ(Status().State, "running");
  EXPECT_THAT(Status().ErrorMsg, testing::AllOf(HasSubstr("left out"), HasSubstr("pigeon")));
  EXPECT_THAT(Served(), testing::AllOf(HasSubstr("bob"), testing::Not(HasSubstr(typo))));

  // Taken after the restart, since the edits below must get by without another one.
  const std::vector<int> cores = standin->Running();
  Succeed("/xray/update",
          {{"xraySetting", TemplateWith("/routing/rules", {{"port", "25"}, {"outboundTag", "blocked"}})}});
  // Sends the stored typo again, together with a new comment. The first test shows that the same
  // id is refused when it is new.
  Succeed("/clients/update/ann", with(client("ann", typo), {{"comment", "pays late"}}));
  Succeed("/inbounds/update/2", with(with(office, pigeon), {{"port", test::FreePort()}}));
  Wings().Core.Xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_EQ(Status().LeftOut.size(), 1u);

  Succeed("/inbounds/update/2", office);
  Wings().Core.Xray.PayDebts(core::XrayService::Pay::All);
  EXPECT_EQ(Status().ErrorMsg, "");
  EXPECT_EQ(standin->Running(), cores);
}

TEST_P(RefusalsTest, AStoredTemplateWithoutTheApiCanBeEdited) {
  // Stored directly, because /xray/update refuses to empty "inbounds". The edit below is built
  // from this template and lacks them too, but that fault is an old one.
  ASSERT_TRUE(
      Wings().Storage.Settings.SetString("xrayTemplateConfig", TemplateWith("", "inbounds", json::array())));
  Succeed("/xray/update", {{"xraySetting", TemplateWith("/log", "loglevel", "info")}});
}

TEST_P(RefusalsTest, ABadTemplateGivesWayToTheLastThatRanWithTodaysClients) {
  const std::string good = Wings().Core.Template.GetXraySetting().value();
  // Both texts are made before either is stored. TemplateWith starts from the stored template, so
  // the second would carry the first mistake along if it were made in the loop.
  const std::pair<std::string, const char*> templates[] = {
      {TemplateWith("/routing/rules", {{"outboundTag", "direct"}}), "no effective fields"},
      {TemplateWith("/outbounds", {{"protocol", "amneziawg"}}), "tag must be"}};
  // Bob goes after the good template has run. A return to the whole old configuration would serve
  // him again, while the old template with today's clients does not.
  Succeed("/clients/del/bob", {});
  for (const auto& [text, words] : templates) {
    ASSERT_TRUE(Wings().Storage.Settings.SetString("xrayTemplateConfig", text));
    RestartCore();
    EXPECT_EQ(Status().State, "running");
    EXPECT_THAT(Status().ErrorMsg, HasSubstr(words));
    EXPECT_THAT(Served(), testing::AllOf(HasSubstr(annsId), testing::Not(HasSubstr("bob"))));
  }
  Succeed("/xray/update", {{"xraySetting", good}});
  EXPECT_EQ(Status().ErrorMsg, "");
}

TEST_P(RefusalsTest, AStartFromTheFileBringsNobodyBack) {
  Succeed("/clients/add", {{"client", client("cat", "cat's id")}, {"inboundIds", json::array{1}}});
  // Starts a core that knows bob and cat's first id. The two edits that follow make this state
  // outdated, so a start from an old copy would show in Served().
  RestartCore();
  Succeed("/clients/del/bob", {});
  Succeed("/clients/update/cat", client("cat", "a new id"));
  db::Database& database = Wings().Storage.Database;
  // Without this table no configuration can be built from the database. RestartXray returns false
  // for it, and yet a core has to be up.
  ASSERT_TRUE(database.Execute("ALTER TABLE inbounds RENAME TO unreadable"));
  ASSERT_TRUE(Wings().Core.Xray.StopXray());
  EXPECT_FALSE(Wings().Core.Xray.RestartXray(core::Force::Yes));
  EXPECT_EQ(Status().State, "running");
  EXPECT_THAT(Served(), testing::AllOf(HasSubstr("a new id"), testing::Not(HasSubstr("cat's id")),
                                       testing::Not(HasSubstr("bob"))));

  // Now the clients can be read, but there is no template to build with.
  ASSERT_TRUE(database.Execute("ALTER TABLE unreadable RENAME TO inbounds"));
  // A lone brace is not valid JSON, and the last template that ran is removed as well, so the way
  // out that the test before relies on is closed.
  ASSERT_TRUE(Wings().Storage.Settings.SetString("xrayTemplateConfig", "{"));
  std::filesystem::remove(core::GetLastTemplatePath(panel->Environment));
  RestartCore();
  EXPECT_EQ(Status().State, "running");
  EXPECT_THAT(Served(), testing::AllOf(HasSubstr("a new id"), testing::Not(HasSubstr("bob"))));
}

TEST_ON_BOTH_ENGINES(RefusalsTest);

}  // namespace
