// Everything that changes clients, over HTTP and many times at once, beside a busy charge.
#include <random>

#include "app/core_panel_fixture.h"
#include "base/text/text.h"
#include "db/record.h"
#include "model/inbounds/document.h"
#include "support/agreement.h"
#include "support/ports.h"

namespace {

constexpr int workerCount = 20;
constexpr int callsOfEach = 150;
constexpr UnixMs day = 86'400'000;

class ClientChangesTest : public test::CorePanelTest {
 protected:
  void SetUp() override {
    CorePanelTest::SetUp();
    if (IsSkipped()) return;
    add("vless", {{"decryption", "none"}});
    add("trojan", {});
    add("vmess", {});
    add("shadowsocks", {{"method", "2022-blake3-aes-128-gcm"}, {"password", "MTIzNDU2Nzg5MDEyMzQ1Ng=="}});
  }

  void add(const char* protocol, const json::object& settings) {
    const json::object answer = Succeed("/inbounds/add", {{"enable", true},
                                                          {"port", test::FreePort()},
                                                          {"protocol", protocol},
                                                          {"settings", settings},
                                                          {"streamSettings", {{"network", "tcp"}}}});
    ids_.push_back(answer.at("obj").at("id").to_number<std::int64_t>());
  }

  // Calls the API for anything that may become of a client. Many calls fail, as somebody else was faster.
  void meddle(std::mt19937& random);

  std::vector<Inbound> inbounds() { return db::Find<Inbound>(Wings().Storage.Database, "").value(); }

  std::vector<std::int64_t> ids_;
  std::atomic<int> successes_ = 0;
};

void ClientChangesTest::meddle(std::mt19937& random) {
  const auto one = [&](const auto& list) { return list[random() % std::size(list)]; };
  const auto anybody = [&] { return fmt::format("client{}", random() % 12); };
  const std::string email = anybody(), other = anybody();
  const UnixMs now = SystemClock();
  json::object client{{"email", email}, {"subId", "sub-" + email}};
  if (random() % 2) client["expiryTime"] = one(std::array<UnixMs, 4>{0, -day, now + 300, now + day});
  if (random() % 2) client["totalGB"] = static_cast<std::int64_t>(random() % 3000);
  if (random() % 4 == 0) client["enable"] = random() % 3 > 0;
  if (random() % 4 == 0)
    client["id"] = fmt::format("{:08x}-0000-4000-8000-000000000000", static_cast<unsigned>(random()));
  if (random() % 8 == 0) client["reset"] = 1;
  json::array some;
  for (const std::int64_t id : ids_)
    if (random() % 2) some.push_back(id);
  const json::object wish{{"client", client}, {"inboundIds", some}};
  const auto post = [&](const std::string& path, const json::object& body) {
    successes_ += panel->Post(path, body).at("success") == true;
  };
  // As the page sends it: what was read, with some changes.
  const auto form = [&] {
    json::object read = panel->Get("/clients/get/" + email);
    if (read.at("success") != true) return client;
    json::object stored = read.at("obj").at("client").as_object();
    stored["id"] = stored.at("uuid");
    stored.erase("allowedIPs");
    if (random() % 2) stored["expiryTime"] = now + day;
    if (random() % 2) stored["totalGB"] = 5000;
    if (random() % 2) stored["comment"] = std::to_string(random());
    return stored;
  };
  const std::function<void()> calls[] = {
      [&] { post("/clients/add", wish); },
      [&] { post("/clients/add", wish); },
      [&] {
        const json::object second{{"client", {{"email", other}, {"subId", "sub-" + other}}},
                                  {"inboundIds", json::array{ids_.front()}}};
        successes_ += test::Ask(panel->Port, "POST /panel/api/clients/bulkCreate",
                                panel->Authorization + "Content-Type: application/json\r\n",
                                CompactJson(json::array{wish, second}))
                          .Status == 200;
      },
      [&] { post("/clients/update/" + email, form()); },
      [&] { post(fmt::format("/clients/update/{}?inboundIds={}", email, one(ids_)), form()); },
      [&] {
        post("/clients/bulkAdjust", {{"emails", {email, other}}, {"addDays", 1}, {"addBytes", 500}});
      },
      [&] {
        post(random() % 2 ? "/clients/bulkEnable" : "/clients/bulkDisable", {{"emails", {email, other}}});
      },
      [&] {
        post("/clients/bulkAttach", {{"emails", {email, other}}, {"inboundIds", some}});
      },
      [&] {
        post(fmt::format("/clients/{}/detach", email), {{"inboundIds", some}});
      },
      [&] { post("/clients/del/" + email, {}); },
      [&] { post("/clients/resetTraffic/" + email, {}); },
      [&] {
        post("/clients/updateTraffic/" + email, {{"upload", 1}, {"download", 2}});
      },
      [&] {
        post("/clients/groups/bulkAdd", {{"emails", {email, other}}, {"group", "friends"}});
      },
      [&] {
        post("/clients/import", {{"data", CompactJson(json::array{wish})}});
      },
      [&] {
        const std::int64_t id = one(ids_);
        json::object inbound = panel->Get(fmt::format("/inbounds/get/{}", id)).at("obj").as_object();
        inbound["remark"] = std::to_string(random());
        post(fmt::format("/inbounds/update/{}", id), inbound);
      },
  };
  one(calls)();
}

TEST_P(ClientChangesTest, LeaveAllPlacesAndTheCoreInAgreement) {
  std::atomic<bool> isOver = false;
  std::jthread charge([&] {
    std::mt19937 random(7);
    while (!isOver) {
      std::vector<ClientTraffic> used;
      for (int i = 0; i < 4; ++i)
        used.push_back({.Email = fmt::format("client{}", random() % 12), .Down = 200});
      EXPECT_TRUE(Wings().Traffic.Charge.AddTraffic({}, used));
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  });
  std::vector<std::jthread> workers;
  for (int seed = 0; seed < workerCount; ++seed)
    workers.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (int call = 0; call < callsOfEach; ++call) meddle(random);
    });
  workers.clear();
  isOver = true;
  charge.join();
  EXPECT_GT(successes_, workerCount * callsOfEach / 2);
  EXPECT_THAT(test::Disagreements(Wings().Storage.Database), testing::IsEmpty());

  Wings().Core.Xray.PayDebts(core::XrayService::Pay::All);
  const auto local = Wings().Changes.Router.RuntimeFor(std::nullopt).value();
  for (const Inbound& inbound : inbounds()) {
    const auto settings = SettingsDocument::Parse(inbound.Settings.Text).value();
    for (int i = 0; i < 12; ++i) {
      const std::string email = fmt::format("client{}", i);
      const json::object* entry = settings.FindClient(email);
      const bool isServed = entry && changes::IsEnabled(*entry);
      // The core refuses to remove whom it doesn't have.
      EXPECT_EQ(local->RemoveAccount(Context(), inbound, email).has_value(), isServed)
          << email << " on " << inbound.Protocol;
    }
  }
}

TEST_ON_BOTH_ENGINES(ClientChangesTest);

}  // namespace
