// Each reason for which a client isn't served as he should be, as each place tells it.
#include <gmock/gmock.h>

#include "api/api_fixture.h"
#include "base/encoding/encoding.h"
#include "base/encoding/uuid.h"
#include "base/json/json_members.h"
#include "base/text/text.h"
#include "notify/discord/discord_fixture.h"
#include "notify/telegram/clients/client_card.h"
#include "standin_telegram/telegram.h"
#include "store/traffic/rows.h"
#include "subscription/site.h"
#include "wiring/bot_fixture.h"

namespace {

// What the places say of one client.
struct Told {
  std::string List;  // the panel's list, and the API
  std::string Page;  // his own one
  std::string App;  // the first entry in it, without the time
  std::string Telegram;
  std::string Discord;

  // Compares all five places, so a single expectation covers everything that is said of a client.
  bool operator==(const Told&) const = default;
  // GoogleTest finds this by its name and prints the five texts in a row, which shows at once
  // which place differs.
  friend void PrintTo(const Told& told, std::ostream* out) {
    *out << told.List << " | " << told.Page << " | " << told.App << " | " << told.Telegram << " | "
         << told.Discord;
  }
};

class ToldServiceTest : public test::ApiTest {
 protected:
  // Members are built before the body runs, so `discord` has its address by now, and the panel is
  // built later, in SetUp.
  ToldServiceTest() { SetVariable("TOLVI_DISCORD_API", discord.Api()); }

  void SetUp() override {
    ApiTest::SetUp();
    if (IsSkipped()) return;
    // The subscription stays unencrypted because app() searches its text for the first name. The
    // template for a client who has expired puts a bar before the notice, which is where app()
    // splits.
    ASSERT_TRUE(Settings().SetAll({{"subInfoNodeEnable", "true"},
                                   {"subEncrypt", "false"},
                                   {"subExpiredTemplate", "{{EMAIL}} | Expired"},
                                   {"discordBotToken", "token"},
                                   {"discordChannelId", "100"}}));
    using namespace notify::telegram;
    // Takes sources from the panel, so it can't be built before ApiTest::SetUp.
    toolbox_.emplace(Context(), Toolbox::Sources{.Api = BotApi::New({}, {.Token = telegramServer_.Token},
                                                                    {.Telegram = telegramServer_.Url()})
                                                            .value(),
                                                 .Language = "en-US",
                                                 .Languages = languages_,
                                                 .Panel = Panel().Notify.TelegramSources,
                                                 .Memory = memory_});
    // The table is empty, so the nodes get the ids 1 to 4 in this order. The tests use these
    // numbers for inbounds and heartbeats.
    for (const char* node : {"sound", "away", "stopped", "given up"})
      execute("INSERT INTO nodes (name) VALUES (?)", std::string(node));
    // Nodes 1 to 3 are enabled and online at first, even "away" and "stopped", which get into
    // trouble by later heartbeats. Node 4 is disabled and offline from the start.
    execute("UPDATE nodes SET enable = id < 4, status = CASE id WHEN 4 THEN 'offline' ELSE 'online' END");
  }

  void TearDown() override {
    // Both are built from parts of the panel, which ApiTest::TearDown destroys.
    toolbox_.reset();
    site_.reset();
    ApiTest::TearDown();
  }

  wiring::Wings::Hooks Hooks() override {
    // Reads the field at each call, so a test can change `troubles` after the panel is built. The
    // change shows after the next Hindrances.Look().
    return {.GetTroubles = [this] { return troubles; }};
  }

  // Goes past the API, so no hook hears of the change. Whoever changes something that is cached
  // has to purge the cache, too.
  void execute(const std::string& sql, const auto&... args) {
    const auto done = Database().Execute(sql, args...);
    ASSERT_TRUE(done) << done.error().Text;
  }

  // Adds an inbound of the name on a node, or on this panel if that is 0.
  std::int64_t addInbound(const std::string& name, std::int64_t node = 1) {
    // The ports count up from 1001 in the order of the calls, so the fifth inbound of a test gets
    // 1005. Two expectations rely on that: the port that is taken in a heartbeat, and the former
    // port to which an inbound returns.
    const json::object answer = Post("/inbounds/add", {{"enable", true},
                                                       {"remark", name},
                                                       {"port", 1000 + ++inbounds_},
                                                       {"protocol", "vless"},
                                                       {"tag", name},
                                                       {"settings", {{"clients", json::array()}}}});
    EXPECT_EQ(answer.at("success"), true) << answer;
    const auto id = answer.at("obj").at("id").to_number<std::int64_t>();
    // The API has added it as an inbound of the panel. It is moved to its node afterwards in the
    // database, so no node has to answer.
    if (node) execute("UPDATE inbounds SET node_id = ? WHERE id = ?", node, id);
    return id;
  }

  void addClient(const std::string& email, const std::vector<std::int64_t>& inboundIds) {
    // The subscription ID equals the email, so the tests can use one name for the API, the
    // subscription's path and the devices.
    const json::object client{{"email", email}, {"subId", email}, {"enable", true}};
    const json::object answer =
        Post("/clients/add", {{"client", client}, {"inboundIds", json::value_from(inboundIds)}});
    EXPECT_EQ(answer.at("success"), true) << answer;
  }

  // The places are asked from left to right, as braces evaluate their parts in order. The client
  // must exist, as telegram() reads his traffic row without a check.
  Told told(const std::string& email) {
    return {list(email), page(email), app(email), telegram(email), usage(email)};
  }

  test::Discord discord;
  host::Troubles troubles;  // as above each page

 private:
  // A reason that names inbounds holds for those alone and gets " somewhere". So a client with one
  // server away out of two reads "serverAway somewhere", and with his single server away just
  // "serverAway". Without hindrances the text is empty.
  static std::string described(const json::value& client) {
    std::vector<std::string> reasons;
    for (const json::value& one : Elements(client, "hindrances"))
      reasons.push_back(std::string(FindText(one, "reason")) +
                        (Elements(one, "inbounds").empty() ? "" : " somewhere"));
    return Join(reasons, ", ");
  }

  // Returns what the paged list says and expects the same of the single client and of the whole
  // list, so these three can't drift apart unnoticed.
  std::string list(const std::string& email) {
    const json::object page = Get("/clients/list/paged?words=" + email);
    const json::value& client = FirstOf(page.at("obj"), "items");
    const std::string listed = described(client);
    EXPECT_EQ(described(Get("/clients/get/" + email).at("obj")), listed);
    const json::object whole = Get("/clients/list");
    for (const json::value& one : whole.at("obj").as_array())
      if (FindText(one, "email") == email) {
        EXPECT_EQ(described(one), listed);
      }
    // Only those whom a server lets in count as active.
    const json::object active = Get("/clients/list/paged?filter=active&words=" + email);
    // Both sides must be true or both false: the filter finds one client exactly if he is served.
    // This needs emails that the search doesn't find in another client of the same test.
    EXPECT_EQ(At(active.at("obj"), "filtered") == json::value(1), At(client, "served") == json::value(true))
        << email;
    return listed;
  }

  std::string fetch(const std::string& path) {
    // Opened at the first fetch and then kept, with the settings of that moment. A test that
    // changes settings for the site has to do so before it first calls told().
    if (!site_) {
      const wiring::Subscriptions& wing = Panel().Subscriptions;
      site_ = subscription::Site::Open(
                  {Panel().Subscriptions.Database, Settings(), wing.Collector, Panel().Subscriptions.Routing,
                   Panel().Subscriptions.JsonRouting, Panel().Changes.Devices, Panel().Subscriptions.Fetches,
                   files_, [](auto&) { return false; }, Panel().Changes.Certificates, [] { return 0; }},
                  Settings().GetAllSetting().value())
                  .value();
    }
    // Comes from the device "phone-1" each time. Where a test limits devices, this one must have
    // its place already, or reading the page would itself be refused.
    web::Request request{
        .Method = "GET", .Target = path, .Headers = {{"Host", "sub.example"}, {"X-HWID", "phone-1"}}};
    return site_->Answer(request).Body;
  }

  // Gives the reason and, if the page names servers, where it holds, as in "serverAway at berlin".
  // No hindrance gives an empty text.
  std::string page(const std::string& email) {
    const json::object info = ParseJsonObject(fetch("/sub/" + email + "?format=info")).value();
    const std::string_view servers = FindText(info, "hinderedServers");
    return std::string(FindText(info, "hindrance")) + (servers.empty() ? "" : " at ") + std::string(servers);
  }

  // "🚫 ann | No server" becomes "No server".
  std::string app(const std::string& email) {
    // The first entry lies at the start of the body. Its name is what stands between the first #
    // and the end of that line, in URL encoding.
    const std::string first = fetch("/sub/" + email).substr(0, 300);
    const std::string name =
        UrlDecode(first.substr(first.find('#') + 1, first.find('\n') - first.find('#') - 1));
    const std::vector<std::string> parts = Split(name, '|');
    // A name without a bar carries no notice, and the empty text stands for that.
    return parts.size() < 2 ? "" : Trim(parts[1]);
  }

  // The lines that tell of hindrances.
  std::string telegram(const std::string& email) {
    // An error and a missing row both throw here, which fails the test.
    const ClientTraffic traffic = store::GetClientTrafficByEmail(Database(), email, Now).value().value();
    const notify::telegram::Tools& tools = toolbox_->Handlers;
    const auto facts = notify::telegram::LoadCardFacts(tools, {traffic});
    const std::string card =
        notify::telegram::PlainText(notify::telegram::ClientCard(tools.Texts, facts, traffic));
    std::vector<std::string> lines;
    for (const std::string& line : Split(card, '\n'))
      if (line.starts_with("⛔") || line.starts_with("⚠️")) lines.push_back(Trim(line));
    // Whoever isn't served as he should be must not read that he is active.
    EXPECT_EQ(card.contains("Active"), lines.empty()) << card;
    return Join(lines, ", ");
  }

  std::string usage(const std::string& email) {
    const notify::DiscordCommands commands(Panel().Notify.DiscordSources);
    commands.Answer({}, {.Content = "!usage " + email});
    const json::value message = discord.NextMessage().Payload;
    return std::string(FindText(FirstOf(FirstOf(message, "embeds"), "fields"), "value"));
  }

  // How many inbounds the test has added, from which the next port follows.
  int inbounds_ = 0;
  // What the toolbox and the site are built from is declared before them and so outlives them.
  const test::Telegram telegramServer_;
  const web::Languages languages_;
  notify::telegram::BotMemory memory_;
  std::optional<notify::telegram::Toolbox> toolbox_;
  const web::Files files_;
  std::shared_ptr<subscription::Site> site_;
};

// Adds the clients while nothing is wrong, then brings each into the state that his email names,
// and finally asks all places about everyone. With all of them in one panel, it also shows that
// the trouble of one client isn't told to another.
TEST_P(ToldServiceTest, EachPlaceTellsEachReason) {
  // The order matters: oslo is the fifth and gets port 1005, which a heartbeat below reports as
  // taken. Without a number, an inbound is on node 1; 0 means the panel itself.
  const std::int64_t home = addInbound("home"), berlin = addInbound("berlin", 2),
                     riga = addInbound("riga", 3), kyiv = addInbound("kyiv", 4), oslo = addInbound("oslo"),
                     rome = addInbound("rome"), bonn = addInbound("bonn"), kiel = addInbound("kiel"),
                     off = addInbound("off"), own = addInbound("own", 0);
  // One row for each client, with the inbounds he is added to and the texts expected once
  // everything below has been set up.
  const struct {
    const char* Email;
    std::vector<std::int64_t> Inbounds;
    Told Expected;
  } cases[] = {
      {"well", {home}, {"", "", "", "", "Enabled"}},
      {"ended", {home}, {"ended", "ended", "Expired", "⛔ The time is up", "The time is up"}},
      {"usedup",
       {home},
       {"usedUp", "usedUp", "Traffic Depleted", "⛔ The traffic is used up", "The traffic is used up"}},
      {"disabled", {home}, {"off", "off", "Switched off", "⛔ Switched off", "Switched off"}},
      {"homeless", {home}, {"noServer", "noServer", "No server", "⛔ No server", "No server"}},
      {"inboundoff",
       {off},
       {"inboundOff", "inboundOff", "Server switched off", "⛔ Server switched off", "Server switched off"}},
      {"crowd",
       {home},
       {"beyondIps", "beyondIps", "Too many devices at once", "⚠️ Too many devices at once",
        "Too many devices at once"}},
      {"nodestopped",
       {riga},
       {"coreStopped", "coreStopped", "Server stopped", "⛔ Server stopped", "Server stopped"}},
      {"panelstopped",
       {own},
       {"coreStopped", "coreStopped", "Server stopped", "⛔ Server stopped", "Server stopped"}},
      {"away",
       {berlin},
       {"serverAway", "serverAway", "Server can't be reached", "⛔ Server can't be reached",
        "Server can't be reached"}},
      {"givenup",
       {kyiv},
       {"serverAway", "serverAway", "Server can't be reached", "⛔ Server can't be reached",
        "Server can't be reached"}},
      {"unlucky",
       {berlin, riga},
       {"coreStopped somewhere, serverAway somewhere", "coreStopped", "Server stopped",
        "⛔ Server stopped: riga, ⛔ Server can't be reached: berlin",
        "Server stopped: riga\nServer can't be reached: berlin"}},
      {"partly",
       {home, berlin},
       {"serverAway somewhere", "serverAway at berlin", "", "⚠️ Server can't be reached: berlin",
        "Server can't be reached: berlin"}},
      {"leftout",
       {oslo},
       {"leftOut", "leftOut", "Server isn't working", "⛔ Server isn't working", "Server isn't working"}},
      // An app that updates knows the certificate by its hash, and a device that is allowed has its place.
      {"certificate",
       {rome},
       {"oldSubscription", "oldSubscription", "", "⚠️ The app has to update the subscription",
        "The app has to update the subscription"}},
      {"renewed",
       {kiel},
       {"oldSubscription", "oldSubscription", "", "⚠️ The app has to update the subscription",
        "The app has to update the subscription"}},
      {"bylink", {kiel}, {"oldLink", "oldLink", "", "⚠️ Needs a new link", "Needs a new link"}},
      {"newcomer", {rome}, {"", "", "", "", "Enabled"}},
      {"ownhash", {bonn}, {"", "", "", "", "Enabled"}},
      {"devices",
       {home},
       {"beyondDevices", "beyondDevices", "", "⚠️ A further device was refused",
        "A further device was refused"}},
      {"unnamed",
       {home},
       {"unnamedDevice", "unnamedDevice", "", "⚠️ The app sends no device ID, unlike Happ",
        "The app sends no device ID, unlike Happ"}},
      {"granted",
       {home},
       {"oldSubscription", "oldSubscription", "", "⚠️ The app has to update the subscription",
        "The app has to update the subscription"}},
  };
  for (const auto& one : cases) addClient(one.Email, one.Inbounds);

  execute("UPDATE inbounds SET enable = FALSE WHERE id = ?", off);
  // Two certificates that end now, of which just the one of rome is marked as trusted. Clients of
  // rome from before have to update, while "ownhash" in bonn is expected to have no trouble.
  execute("UPDATE inbounds SET certificates = ? WHERE id = ?",
          fmt::format(R"([{{"notAfter":{},"trusted":true}}])", Now), rome);
  execute("UPDATE inbounds SET certificates = ? WHERE id = ?", fmt::format(R"([{{"notAfter":{}}}])", Now),
          bonn);
  // This certificate is still valid for a millisecond, but marked as needing an update since now.
  // So the reason here is the mark and not the end.
  execute("UPDATE inbounds SET certificates = ? WHERE id = ?",
          fmt::format(R"([{{"notAfter":{},"needsUpdateSince":{}}}])", Now + 1, Now), kiel);
  // Makes everyone older than the certificates. "newcomer" keeps the time at which he was added,
  // so he already has the present one and must not be bothered, although he shares rome with
  // "certificate".
  execute("UPDATE clients SET created_at = 1 WHERE email <> 'newcomer'");
  // The attachments have times of their own. Left as they are, they would say that the clients got
  // their servers just now.
  execute("UPDATE client_inbounds SET created_at = (SELECT created_at FROM clients WHERE id = client_id)");
  // These two have an app that fetched the subscription once, long ago, so they are told to
  // update. "bylink" shares the inbound kiel with "renewed" but has no such fetch, and so needs a
  // new link.
  execute("UPDATE client_traffics SET last_sub_fetch = 1 WHERE email IN ('certificate', 'renewed')");
  execute("UPDATE clients SET expiry_time = 1 WHERE email = 'ended'");
  execute("UPDATE clients SET total_gb = 1 WHERE email = 'usedup'");
  // One byte used of one allowed: reaching the limit is enough to count as used up.
  execute("UPDATE client_traffics SET up = 1, total = 1 WHERE email = 'usedup'");
  execute("UPDATE clients SET enable = FALSE WHERE email = 'disabled'");
  execute("DELETE FROM client_inbounds WHERE client_id = (SELECT id FROM clients WHERE email = 'homeless')");
  execute("UPDATE clients SET limit_hwid = 1 WHERE email IN ('devices', 'unnamed', 'granted')");
  store::Devices& devices = Panel().Changes.Devices;
  // The limit is one device, and "phone-1" takes that place for all three. It is also the device
  // as which fetch() comes, so reading their pages later adds no refusal.
  for (const char* subId : {"devices", "unnamed", "granted"})
    EXPECT_EQ(devices.Admit(subId, {.Hwid = "phone-1"})->Outcome, store::DeviceVerdict::Allowed);
  // The second device finds the place taken.
  for (const char* subId : {"devices", "granted"})
    EXPECT_EQ(devices.Admit(subId, {.Hwid = "phone-2"})->Outcome, store::DeviceVerdict::Surplus);
  // A request without a device ID gets a verdict of its own and not that of a surplus device.
  EXPECT_EQ(devices.Admit("unnamed", {})->Outcome, store::DeviceVerdict::Unnamed);
  devices.StoreSightings();
  // There is room for "phone-2" now, though it was refused before. So the reason changes from too
  // many devices to an app that has to fetch again.
  execute("UPDATE clients SET limit_hwid = 2 WHERE email = 'granted'");
  // The statements above went past the hooks that would have done this.
  Panel().Subscriptions.Inbounds.PurgeAll();

  // Node 1 has left out oslo and sees "crowd" at too many addresses. "partly" and the others at
  // home are on the same node and must not inherit either.
  NodeHeartbeat sound{
      .Id = 1, .Status = "online", .LeftOut = {{"oslo", "port 1005 is taken"}}, .BeyondIPs = {"crowd"}};
  sound.XrayState = "running";
  // Names "well", whose only inbound is on node 1. The report of a node on a client it doesn't
  // serve must change nothing, so "well" is still expected without a hindrance.
  NodeHeartbeat stopped{.Id = 3, .Status = "online", .BeyondIPs = {"well"}};  // who isn't there
  stopped.XrayState = "stop";
  // Node 2 reports no status, and the core of node 3 has stopped. In each round the expectation
  // comes before the Look, so the last one shows that two Looks are not enough. The third, at the
  // end of the loop, makes the troubles count.
  for (int i = 0; i < 3; ++i) {
    for (const auto& beat : {sound, NodeHeartbeat{.Id = 2}, stopped})
      ASSERT_TRUE(Panel().Nodes.Heartbeats.UpdateHeartbeat({}, beat));
    // One lost probe or a core that restarts frightens nobody.
    EXPECT_EQ(told("away").List + told("panelstopped").List, "");
    Panel().Host.Hindrances.Look();
  }
  for (const auto& [email, inbounds, expected] : cases) EXPECT_EQ(told(email), expected) << email;

  // The operator has given up a node himself.
  using host::Part;
  // Nodes 2 and 3 are reported by name, and oslo with the reason that its node gave.
  EXPECT_EQ(Panel().Host.Hindrances.Troubles(),
            (host::Troubles{{Part::Nodes, "away\nstopped"},
                            {Part::LeftOut, "inbound \"oslo\": port 1005 is taken"}}));
}

// The trouble names its inbound in quotes. "web-2" begins with the same letters, so the client
// "plain" shows that the whole name has to match. Both inbounds are on the panel, whose core
// doesn't run in the tests; there are just two calls of Look here, and a stopped core is told
// after three, as the test above shows.
TEST_P(ToldServiceTest, WhereRealityLacksItsSiteNobodyIsServed) {
  addClient("posing", {addInbound("web", 0)});
  addClient("plain", {addInbound("web-2", 0)});
  troubles = {{host::Part::Reality, "inbound \"web\": 127.0.0.1:9: connection failed"}};
  Panel().Host.Hindrances.Look();
  EXPECT_EQ(told("posing"), (Told{"leftOut", "leftOut", "Server isn't working", "⛔ Server isn't working",
                                  "Server isn't working"}));
  EXPECT_EQ(told("plain"), (Told{"", "", "", "", "Enabled"}));
  // A trouble that is gone is forgotten at the next Look.
  troubles.clear();
  Panel().Host.Hindrances.Look();
  EXPECT_EQ(told("posing"), (Told{"", "", "", "", "Enabled"}));
}

TEST_P(ToldServiceTest, AppsTellItInTheLanguageOfTheBots) {
  // Has to come before told(), which opens the site with the settings it finds.
  ASSERT_TRUE(Settings().SetAll({{"tgLang", "de-DE"}}));
  addClient("disabled", {addInbound("home")});
  execute("UPDATE clients SET enable = FALSE");
  EXPECT_EQ(told("disabled").App, "Ausgeschaltet");
}

// Follows two clients through a long story: "app" fetches his subscription now and then, and
// "link" uses a link that he was given by hand. After each step, the panel has to know which of
// them lacks a working way in. The steps build on each other, so one that is added, moved or
// removed can change what is expected of later ones.
TEST_P(ToldServiceTest, WhomAChangeCutsOffIsToldSoAtOnceAndNobodyElse) {
  constexpr UnixMs hour = 3'600'000;
  const std::int64_t web = addInbound("web", 0), other = addInbound("other", 0),
                     spare = addInbound("spare", 0);
  // Changes some members of an inbound and returns whether the panel warned that this voids what
  // clients have. It has to ask before the update, because afterwards there is no difference left
  // to find.
  const auto edit = [&](std::int64_t id, const json::object& changes) {
    json::object inbound = Get(fmt::format("/inbounds/get/{}", id)).at("obj").as_object();
    for (const auto& [key, value] : changes) inbound[key] = value;
    const std::string path = fmt::format("/inbounds/{}/voided", id);
    const bool isVoid = !Post(path, inbound).at("obj").as_array().empty();
    EXPECT_EQ(Post(fmt::format("/inbounds/update/{}", id), inbound).at("success"), true);
    return isVoid;
  };
  // A new name must not cause a warning, so the result is turned round. A new port must cause one,
  // even when it goes back to the former port.
  const auto rename = [&] { return !edit(web, {{"remark", "shop"}}); };
  const auto listenOn = [&](std::int64_t id, int port) {
    return [&edit, id, port] { return edit(id, {{"port", port}}); };
  };
  const auto bulk = [&](const char* path, std::int64_t inbound) {
    return [=, this] {
      return Post(path, {{"emails", {"app", "link"}}, {"inboundIds", {inbound}}}).at("success") == true;
    };
  };
  // Hides the fixture's function of this name. It merely notes that the app fetched now, which
  // means that the app knows the inbounds that are on at this time.
  const auto fetch = [&] {
    execute("UPDATE client_traffics SET last_sub_fetch = ? WHERE email = 'app'", Now);
    return true;
  };
  // A connection after a change shows that "link" has got a link that works.
  const auto connect = [&] {
    execute("UPDATE client_traffics SET last_online = ? WHERE email = 'link'", Now);
    return true;
  };
  // Both come online after more than a day. What that proves depends on the servers that are on:
  // if there is one, they must know it, so it may later become the only one again without a
  // notice. If there are two, they may have used the older, and the newer still counts as unknown.
  const auto goOn = [&] {  // by what they know
    Now += 30 * hour;
    execute("UPDATE client_traffics SET last_online = ?", Now);
    return true;
  };
  // The same time goes by with nobody online. That proves nothing, so whoever had to be told
  // before still has to be, and nobody else.
  const auto sleep = [&] {
    Now += 30 * hour;
    return true;
  };
  const auto change = [&](const std::string& path, const json::object& body = {}) {
    return [=, this] { return Post("/inbounds/" + path, body).at("success") == true; };
  };
  // Switching on and off matters because of what an app sees meanwhile. An app that updates while
  // one server is off doesn't have that one afterwards. When the other is switched off later, it
  // is told to update, though both servers were attached long before.
  const auto turnOn = [&](std::int64_t inbound, bool on) {
    return change(fmt::format("setEnable/{}", inbound), {{"enable", on}});
  };
  // Replaces just the ID by which a client logs in and sends the rest back as it was. The servers
  // stay the same, but neither the old subscription nor the old link works any more.
  const auto changeKeys = [&] {
    for (const std::string email : {"app", "link"}) {
      json::object client = Get("/clients/get/" + email).at("obj").at("client").as_object();
      client["id"] = NewUuid();
      EXPECT_EQ(Post("/clients/update/" + email, client).at("success"), true);
    }
    return true;
  };
  // Exports first, as the clients are gone after the deletion. Imported clients start afresh:
  // "link" still had an old link before the first import, and nothing is expected to be told of
  // him after it.
  const auto bringAnew = [&] {
    const std::string exported = WrittenJson(Get("/clients/export").at("obj"));
    for (const char* email : {"app", "link"})
      EXPECT_EQ(Post(fmt::format("/clients/del/{}", email)).at("success"), true);
    EXPECT_EQ(Post("/clients/import", {{"data", exported}}).at("success"), true);
    return true;
  };
  addClient("app", {web});
  addClient("link", {web});
  // Gives "app" a fetch before the story begins, which is what tells him apart from "link".
  fetch();
  // Texts that a step leaves out are empty, which means that nobody has to be told. An example:
  // web moves from 1001 to 2000 and both are cut off; back at 1001, what they have fits again. At
  // 3000 they are cut off once more, the app's fetch helps "app" alone, and "link" is fine when he
  // has connected.
  const struct {
    const char* What;
    std::function<bool()> Do;
    std::string App, Link;
  } steps[] = {
      {"another name", rename},
      {"another port", listenOn(web, 2000), "oldSubscription", "oldLink"},
      {"the former port", listenOn(web, 1001)},
      {"a third one", listenOn(web, 3000), "oldSubscription", "oldLink"},
      {"the app updates", fetch, "", "oldLink"},
      {"the new link is used", connect},
      {"one more server", bulk("/clients/bulkAttach", other)},
      {"the first one is taken away", bulk("/clients/bulkDetach", web), "oldSubscription", "oldLink"},
      {"another app update", fetch, "", "oldLink"},
      {"the next link is used", connect},
      {"new keys", changeKeys, "oldSubscription", "oldLink"},
      {"the app gets them", fetch, "", "oldLink"},
      {"an import", bringAnew},

      {"a second server", bulk("/clients/bulkAttach", web)},
      {"which nobody needs yet", goOn},
      {"until the first one is taken away", bulk("/clients/bulkDetach", other), "oldSubscription", "oldLink"},
      {"whoever is offline", sleep, "oldSubscription", "oldLink"},
      {"the link is used once", connect, "oldSubscription"},
      {"and the app has updated", fetch},
      {"whoever is merely offline", sleep},

      {"one more", bulk("/clients/bulkAttach", other)},
      {"with which the app updates", fetch},
      {"it is switched off", turnOn(other, false)},
      {"and is missing in the next update", fetch},
      {"it is switched on", turnOn(other, true)},
      {"and they go on by the other one", goOn},
      {"which is switched off", turnOn(web, false), "oldSubscription", "oldLink"},
      {"and on again", turnOn(web, true)},
      {"another update", fetch},
      {"without one, nobody needs to know", turnOn(web, false), "", "oldLink"},
      {"both links are known by now", connect},
      {"the older one is deleted", change(fmt::format("del/{}", web))},

      {"one for the night", bulk("/clients/bulkAttach", spare)},
      {"in which the other one is off", turnOn(other, false), "oldSubscription", "oldLink"},
      {"all find their way", goOn},
      {"by day it is on", turnOn(other, true)},
      {"the next night, all know", turnOn(other, false)},
      {"and the next day", turnOn(other, true)},

      {"another import", bringAnew},
      {"which the app has", fetch},
      {"the spare one moves", listenOn(spare, 4000), "oldSubscription somewhere", "oldLink somewhere"},
      {"and nobody cares", goOn},
      {"until the other one is off", turnOn(other, false), "oldSubscription", "oldLink"},
      {"and on again", turnOn(other, true)},
  };
  for (const auto& [what, act, app, link] : steps) {
    // An hour passes before each step, so a change and the fetch or connection that answers it
    // don't share a time. Steps that wait add their 30 hours to this.
    Now += hour;
    EXPECT_TRUE(act()) << what;
    // Just the list is compared, but told() asks the other places, too, with the checks they
    // contain.
    EXPECT_EQ(told("app").List, app) << what;
    EXPECT_EQ(told("link").List, link) << what;
  }
  // Whoever is added at the end got the present state from the start, so the many changes before
  // him don't concern him.
  addClient("new", {other});
  EXPECT_EQ(told("new").List, "");
}

// Tests written with TEST_P don't run until their suite is instantiated, which this does for both
// database engines.
TEST_ON_BOTH_ENGINES(ToldServiceTest);

}  // namespace
