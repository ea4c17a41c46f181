// Each field of a client reaches every place that keeps it, on this panel and on a node, and leaves it again.
#include <set>

#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "base/text/text.h"
#include "model/clients/shared.h"
#include "model/inbounds/document.h"
#include "support/agreement.h"
#include "support/json.h"
#include "support/ports.h"

namespace {

using test::RunningPanel;
using test::Written;

// The values that an update gives to a field.
struct Sample {
  std::string_view Field;
  json::value Value;
  json::value Empty;  // takes it away again; null if a field can't be emptied: an update without it keeps it
  json::object Beside = {};  // other fields that must change with it
};

std::vector<Sample> samples() {
  constexpr const char* keys[] = {"MTExMTExMTExMTExMTExMTExMTExMTExMTExMTExMTE=",
                                  "BPXykWLDGo3voY5udCIk7oBvwXGKJ4voWbpWIEArjzo="};
  constexpr const char* otherKeys[] = {"MjIyMjIyMjIyMjIyMjIyMjIyMjIyMjIyMjIyMjIyMjI=",
                                       "WdkiVHNFHv/+azbbyu/b97GJXeYghFCaf1tYvwHQZBg="};
  return {
      {"id", "5e0b5f2c-7d0f-4a53-8d0a-1c9b3b1f6f10", nullptr},
      {"security", "aes-128-gcm", ""},
      {"password", "another one", nullptr},
      {"flow", "xtls-rprx-vision", ""},
      {"reverse", json::object{{"tag", "home"}}, json::object{{"tag", ""}}},
      {"auth", "another one", nullptr},
      {"privateKey", keys[0], nullptr, {{"publicKey", keys[1]}}},
      {"publicKey", otherKeys[1], nullptr, {{"privateKey", otherKeys[0]}}},
      {"allowedIPs", json::array{"10.8.1.77/32"}, nullptr},
      {"clientHostRuleIds", json::array{3, 1}, json::array()},
      {"preSharedKey", keys[0], nullptr},
      {"keepAlive", 25, 0},
      {"forwardedPorts", json::string(std::to_string(test::FreePort())), ""},
      {"secret", "ee0123456789abcdef0123456789abcdef612e6f7267", nullptr},
      {"adTag", "0123456789abcdef0123456789abcdef", ""},
      {"limitIp", 3, 0},
      {"totalGB", 1 << 30, 0},
      {"expiryTime", 4'102'444'800'000, 0},
      {"enable", false, true},
      {"tgId", 7, 0},
      {"subId", "another", nullptr},
      {"group", "friends", ""},
      {"comment", "pays late", ""},
      {"reset", 30, 0},
      {"resetDay", 3, 0},
      {"resetWeekday", 2, 0, {{"reset", 0}, {"resetDay", 0}}},
      {"resetMax", 5, 0},
      {"trafficReset", "monthly", "never"},
      {"trafficResetDay", 9, 1},
  };
}

// Fields whose value an update doesn't bring to all places.
constexpr std::string_view others[] = {
    "email",  // names the client
    "allowedIPsByInbound",  // becomes the allowedIPs of those inbounds
    "created_at",
    "updated_at",
    "dates",  // the panels keep them
};

// Whether a place needs the field. An entry may lack what its protocol doesn't use, and a master's hosts have
// other ids at its nodes.
bool isNeeded(std::string_view field, const std::string& place) {
  if (field == "flow") return !place.ends_with("amneziawg");
  constexpr std::string_view ofTunnels[] = {"privateKey", "publicKey", "preSharedKey", "allowedIPs"};
  if (std::ranges::count(ofTunnels, field)) return !place.ends_with("vless");
  return field != "clientHostRuleIds" || !place.contains("at the node");
}

bool isBlank(const json::value& value) {
  return value.is_null() || value == 0 || value == false || value == "" || value == json::array() ||
         value == json::object{{"tag", ""}};
}

class ClientFieldsTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    NodePanelsTest::SetUp();
    if (IsSkipped()) return;
    nodeId_ = connect();
    const json::array inbounds{add("here", "vless", nullptr), add("second", "vless", nullptr),
                               add("far", "vless", nodeId_), add("tunnel", "amneziawg", nodeId_)};
    call(*master_, "/clients/add",
         {{"client", {{"email", "ann"}, {"enable", true}}}, {"inboundIds", inbounds}});
    settle();
  }

  json::value add(const std::string& tag, const std::string& protocol, const json::value& nodeId) {
    const json::object settings{{"decryption", "mlkem768x25519plus"},  // so that VLESS takes a flow
                                {"encryption", "mlkem768x25519plus"}};
    const json::object answer = master_->Post("/inbounds/add", {{"enable", true},
                                                                {"port", test::FreePort()},
                                                                {"protocol", protocol},
                                                                {"tag", tag},
                                                                {"nodeId", nodeId},
                                                                {"settings", settings}});
    EXPECT_EQ(answer.at("success"), true) << answer;
    return answer.at("obj").at("id");
  }

  void settle() {
    for (int i = 0; i < 2; ++i) sync(nodeId_);
  }

  // Saves the client as the form does: as it was read, with some members changed.
  void update(const json::object& members) { update(*master_, members); }
  void update(const RunningPanel& panel, const json::object& members) {
    json::object form = recordOn(panel);
    if (form["keepAlive"] == 0) form.erase("keepAlive");
    for (const auto& [key, value] : members) form[key] = expected_[key] = value;
    call(panel, "/clients/update/ann", form);
    settle();
  }

  void expectEverywhere(const std::string& occasion) {
    for (const RunningPanel* panel : {master_, node_}) {
      const std::string where = occasion + (panel == master_ ? ", here, " : ", at the node, ");
      expect(recordOn(*panel), where + "the client");
      expect(asEntry(panel->Get("/clients/list").at("obj").at(0).as_object()), where + "the list");
      for (const std::string protocol : {"vless", "amneziawg"})
        for (const std::string& text :
             column(*panel, "SELECT settings FROM inbounds WHERE protocol = '" + protocol + "'"))
          expect(*SettingsDocument::Parse(text)->FindClient("ann"), where + "an inbound of " + protocol);
      EXPECT_THAT(test::Disagreements(panel->Panel->Wings.Storage.Database), testing::IsEmpty()) << where;
    }
    for (const std::string& field : std::exchange(lost_, {})) expected_.erase(field);
  }

  void expect(const json::object& client, const std::string& place) {
    for (const auto& [key, value] : expected_) {
      const json::value* found = client.if_contains(key);
      const json::value there = found ? *found : nullptr;
      if (!isNeeded(key, place)) continue;
      if (isBlank(there) ? isBlank(value) : EqualJson(there, value)) continue;
      ADD_FAILURE() << place << ": " << key << " is " << there << " and not " << value;
      lost_.insert(key);
    }
  }

  static json::object recordOn(const RunningPanel& panel) {
    return asEntry(panel.Get("/clients/get/ann").at("obj").at("client").as_object());
  }

  // A row of the directory has other names and forms for some fields.
  static json::object asEntry(json::object row) {
    row["id"] = row.at("uuid");
    row["allowedIPs"] = json::value_from(Split(std::string(FindText(row, "allowedIPs")), ','));
    return row;
  }

  std::int64_t nodeId_ = 0;
  json::object expected_;
  std::set<std::string> lost_;  // told already
};

TEST_P(ClientFieldsTest, ReachAllPlacesAndCanBeTakenAway) {
  const auto known = samples();
  for (const Field& field : Client::Fields()) {
    if (std::ranges::count(others, field.Json)) continue;
    const auto sample = std::ranges::find(known, std::string_view(field.Json), &Sample::Field);
    ASSERT_NE(sample, known.end())
        << "A new field of clients? Add \"" << field.Json
        << "\" with a value to samples(), and see \"A client's field\" in docs/recipes.md";
    json::object members = sample->Beside;
    members[field.Json] = sample->Value;
    update(members);
    expectEverywhere(fmt::format("after a change of {}", field.Json));
  }
  restart(*master_);
  restart(*node_);
  settle();
  expectEverywhere("after a restart");
  for (const auto& [field, value, empty, beside] : known) {
    const json::value before = expected_[field];
    update({{field, empty}});
    if (empty.is_null()) expected_[field] = before;
    expectEverywhere(fmt::format("after {} was taken away", field));
  }
}

TEST_P(ClientFieldsTest, ReachTheMasterFromItsNodeAndCanBeTakenAwayThere) {
  const auto isTold = [](std::string_view field) {
    constexpr std::string_view ofEachPanel[] = {"comment", "clientHostRuleIds", "reverse"};
    return KindOfValue(field) == ClientValue::Shared && !std::ranges::count(ofEachPanel, field);
  };
  for (const auto& [field, value, empty, beside] : samples()) {
    if (!isTold(field)) continue;
    json::object members = beside;
    members[field] = value;
    update(*node_, members);
    expectEverywhere(fmt::format("after a change of {} on the node", field));
  }
  for (const auto& [field, value, empty, beside] : samples()) {
    if (!isTold(field) || empty.is_null()) continue;
    update(*node_, {{field, empty}});
    expectEverywhere(fmt::format("after {} was taken away on the node", field));
  }
}

TEST_ON_BOTH_ENGINES(ClientFieldsTest);

}  // namespace
