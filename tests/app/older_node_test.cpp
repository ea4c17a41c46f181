// A node whose program is older than a field costs nobody the field's value.
#include <regex>
#include <set>

#include <gmock/gmock.h>

#include "app/nodes_fixture.h"
#include "model/inbounds/document.h"
#include "model/inbounds/pushed_fields.h"
#include "runtime/node/api.h"
#include "support/json.h"
#include "support/ports.h"
#include "web/http.h"

namespace {

// Stands before a panel and makes it seem older: its answers, and what reaches it, lack a key of clients and
// inbounds.
class OlderPanel {
 public:
  explicit OlderPanel(std::uint16_t port) : port_(port), server_([this](test::Peer& peer) { serve(peer); }) {}

  std::uint16_t Port() const { return server_.Port(); }

  // With "" the panel is up to date.
  void Forget(std::string key) {
    const std::lock_guard lock(mutex_);
    unknown_ = std::move(key);
  }

  std::atomic<int> Pushes = 0;  // of whole inbounds

 private:
  void serve(test::Peer& peer) {
    test::Line line(port_);
    while (const auto request = peer.ReadRequest()) {
      Pushes += request->starts_with("POST /panel/api/inbounds/update");
      const auto end = request->find("\r\n\r\n");
      line.Send(withBody(request->substr(0, end), older(request->substr(end + 4))));
      const test::Answer answer = line.ReadAnswer();
      if (!answer.Status) return;
      peer.Write(withBody(answer.Head.substr(0, answer.Head.find("\r\n\r\n")), older(answer.Body)));
    }
  }

  // Without what newer panels can do with a body, and its checksum.
  static std::string withBody(const std::string& head, const std::string& body) {
    static const std::regex others(
        "\r\n(Accept-Encoding|Content-Length|X-Config-Sha256|X-kor-Node-Caps):[^\r]*", std::regex::icase);
    return fmt::format("{}\r\nContent-Length: {}\r\n\r\n{}", std::regex_replace(head, others, ""),
                       body.size(), body);
  }

  std::string older(const std::string& body) {
    const std::lock_guard lock(mutex_);
    return unknown_.empty() ? body : without(body);
  }

  std::string without(const std::string& body) const {
    if (auto value = ParseJson(body)) return CompactJson(without(*std::move(value)));
    runtime::NodeForm form;
    for (const auto& [name, value] : web::ParseForm(body))
      if (name != unknown_) form[name] = name == "settings" ? without(value) : value;
    return runtime::FormBody(form).Text;
  }

  json::value without(json::value value) const {
    if (json::array* list = value.if_array())
      for (json::value& element : *list) element = without(std::move(element));
    if (json::object* object = value.if_object()) {
      if (object->contains("email") || object->contains("streamSettings")) object->erase(unknown_);
      if (object->contains("panelVersion")) (*object)["panelVersion"] = "0.1";
      for (auto& member : *object) member.value() = without(std::move(member.value()));
    }
    return value;
  }

  const std::uint16_t port_;
  std::mutex mutex_;
  std::string unknown_;
  test::SmallServer server_;
};

class OlderNodeTest : public test::NodePanelsTest {
 protected:
  void SetUp() override {
    NodePanelsTest::SetUp();
    if (IsSkipped()) return;
    older_.emplace(node_->Port);
    nodeId_ = connect(request(*node_, older_->Port()));
    inbound_ = addInbound(*master_, "far", test::FreePort(), nodeId_);
    call(*master_, "/clients/add",
         {{"client", {{"email", "ann"}, {"enable", true}, {"subId", "key"}}}, {"inboundIds", {inbound_}}});
    settle();
  }

  void settle() {
    probe(nodeId_);
    for (int i = 0; i < 3; ++i) sync(nodeId_);
  }

  // Saves the inbound or ann with another value for the key.
  void change(const std::string& route, json::object form, const std::string& key, const json::value& value) {
    form[key] = value;
    call(*master_, route, form);
  }

  static json::value valueOfAnn(const test::RunningPanel& panel, const std::string& key) {
    const auto settings =
        SettingsDocument::Parse(column(panel, "SELECT settings FROM inbounds").at(0)).value();
    const json::value* value = settings.FindClient("ann")->if_contains(key);
    return value ? *value : nullptr;
  }

  json::object inboundOn(const test::RunningPanel& panel) {
    return panel.Get("/inbounds/list").at("obj").at(0).as_object();
  }

  std::optional<OlderPanel> older_;
  std::int64_t nodeId_ = 0;
  std::int64_t inbound_ = 0;
};

TEST_P(OlderNodeTest, KeepsWhatItDoesNotKnowAndTheNodeGetsItWithItsUpdate) {
  const json::object ofClients{{"adTag", "0123456789abcdef0123456789abcdef"},
                               {"limitIp", 3},
                               {"tgId", 7},
                               {"group", "friends"},
                               {"resetMax", 5},
                               {"resetDay", 3}};
  const json::object ofInbounds{
      {"remark", "home"},          {"subSortIndex", 4},          {"total", 1 << 30},
      {"trafficReset", "monthly"}, {"trafficResetDay", 9},       {"excludeFromSub", true},
      {"disableFlow", true},       {"shareAddr", "example.com"}, {"shareAddrStrategy", "custom"}};
  const std::set<std::string_view> alwaysKnown{"enable",   "expiryTime",     "listen",  "port",
                                               "protocol", "streamSettings", "sniffing"};
  for (const Field& field : PushedInboundFields())
    ASSERT_TRUE(ofInbounds.contains(field.Json) || alwaysKnown.contains(field.Json))
        << "A new field of inbounds? Add " << field.Json << " with a value to ofInbounds";
  json::object ann{{"email", "ann"}, {"enable", true}, {"subId", "key"}};
  for (const auto& [key, value] : ofClients) {
    older_->Forget(key);
    settle();
    change("/clients/update/ann", ann, key, value);
    ann[key] = value;
    settle();
    EXPECT_EQ(valueOfAnn(*master_, key), value) << key;
    older_->Pushes = 0;
    settle();
    EXPECT_EQ(older_->Pushes, 0) << key;
  }
  for (const auto& [key, value] : ofInbounds) {
    older_->Forget(key);
    settle();
    change(fmt::format("/inbounds/update/{}", inbound_), inboundOn(*master_), key, value);
    settle();
    EXPECT_EQ(inboundOn(*master_).at(key), value) << key;
    older_->Pushes = 0;
    settle();
    EXPECT_EQ(older_->Pushes, 0) << key;
  }
  EXPECT_THAT(column(*master_, "SELECT name FROM nodes WHERE config_dirty"), testing::IsEmpty());

  older_->Forget("");
  settle();
  for (test::RunningPanel* panel : {master_, node_}) {
    for (const auto& [key, value] : ofClients) EXPECT_EQ(valueOfAnn(*panel, key), value) << key;
    for (const auto& [key, value] : ofInbounds) EXPECT_EQ(inboundOn(*panel).at(key), value) << key;
  }
}

TEST_ON_BOTH_ENGINES(OlderNodeTest);

}  // namespace
