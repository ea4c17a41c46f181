#include "app/nodes_fixture.h"

#include <regex>

#include <gmock/gmock.h>

#include "support/http_client.h"
#include "web/http.h"

namespace test {
namespace {

std::string callOf(const std::string& request) { return request.substr(0, request.find(" HTTP/")); }

}  // namespace

// Wire ------------------------------------------------------------------------------------------------------

Wire::Wire(std::uint16_t port) : port_(port), server_([this](Peer& peer) { serve(peer); }) {}

void Wire::serve(Peer& peer) {
  Line line(port_);
  while (const auto request = peer.ReadRequest()) {
    const State state = stateForNext();
    if (state == State::CutOff) return;
    const std::string call = callOf(*request);
    const bool isPush = call.starts_with("POST") && !call.contains("nlines") &&
                        !call.contains("lastOnline") && !call.contains("activeInbounds") &&
                        !call.contains("lientIps") && !call.contains("pushClientTraffics");
    if (isPush) {
      const std::lock_guard lock(mutex_);
      if (state == State::HoldsChanges) return held_.push_back(*request);
      pushes_.push_back(call);
    }
    line.Send(*request);
    Answer answer = line.ReadAnswer();
    if (Reported && call.contains("inbounds/list")) Reported();
    if (HidesClock) {
      const UnixMs shown = ShownTime;
      answer.Head = std::regex_replace(answer.Head, std::regex("\r\nDate:[^\r]*"),
                                       shown ? "\r\nDate: " + web::HttpDate(shown / 1000) : "");
    }
    if (!answer.Status || (isPush && state == State::LosesAnswers)) return;
    send(peer, answer.Head + answer.Body);
  }
}

std::vector<std::string> Wire::DeliverHeld() {
  std::vector<std::string> held, calls;
  {
    const std::lock_guard lock(mutex_);
    held.swap(held_);
  }
  for (const std::string& request : held) {
    Line line(port_);
    line.Send(request);
    line.ReadAnswer();
    calls.push_back(callOf(request));
  }
  return calls;
}

bool Wire::HoldsAny() {
  const std::lock_guard lock(mutex_);
  return !held_.empty();
}

void Wire::FailAfter(int requests, State next) {
  const std::lock_guard lock(mutex_);
  left_ = requests;
  next_ = next;
}

Wire::State Wire::stateForNext() {
  const std::lock_guard lock(mutex_);
  if (left_ && (*left_)-- == 0) {
    left_.reset();
    Now = next_;
  }
  return Now;
}

void Wire::send(Peer& peer, std::string_view answer) const {
  constexpr int partsPerSecond = 20;
  while (const std::size_t speed = answer.empty() ? 0 : BytesPerSecond.load()) {
    const std::string_view part = answer.substr(0, speed / partsPerSecond);
    peer.Write(part);
    answer.remove_prefix(part.size());
    std::this_thread::sleep_for(std::chrono::milliseconds(1000 / partsPerSecond));
  }
  peer.Write(answer);
}

std::vector<std::string> Wire::Pushes() {
  const std::lock_guard lock(mutex_);
  return std::exchange(pushes_, {});
}

// Panels ----------------------------------------------------------------------------------------------------

void NodePanelsTest::SetUp() {
  PanelTest::SetUp();
  if (IsSkipped()) return;
  master_ = &StartPanel();
  node_ = &StartPanel();
}

nodes::NodeMutationRequest NodePanelsTest::request(const RunningPanel& node, std::uint16_t port) {
  const std::size_t begin = node.Authorization.find("Bearer ") + 7;
  return {.Name = fmt::format("far {}", port),
          .Scheme = "http",
          .Address = "127.0.0.1",
          .Port = port,
          .ApiToken = node.Authorization.substr(begin),
          .Enable = true,
          .AllowPrivateAddress = true};
}

std::int64_t NodePanelsTest::connect(const RunningPanel& master, const nodes::NodeMutationRequest& request) {
  const std::int64_t id = master.Panel->Wings.Nodes.Registry.CreateFromRequest(request)->Id;
  probe(master, id);
  return id;
}

std::string NodePanelsTest::backUp(const RunningPanel& panel) {
  return Ask(panel.Port, "GET /panel/api/server/getDb", panel.Authorization).Body;
}

void NodePanelsTest::restoreOnThePage(RunningPanel& panel, const std::string& backup,
                                      std::string authorization, const std::string& query) {
  const Answer answer =
      Ask(panel.Port, "POST /panel/api/server/importDB" + query,
          panel.Authorization + "Content-Type: multipart/form-data; boundary=mark\r\n",
          "--mark\r\nContent-Disposition: form-data; name=db\r\n\r\n" + backup + "\r\n--mark--");
  ASSERT_THAT(answer.Body, testing::HasSubstr("\"success\":true"));
  panel.Authorization = std::move(authorization);
}

void NodePanelsTest::restart(RunningPanel& panel) {
  panel.Panel.reset();
  panel.Panel = app::Panel::Open(panel.Environment, {}).value();
  EXPECT_TRUE(panel.Panel->Start());
}

void NodePanelsTest::probe(const RunningPanel& master, std::int64_t id) {
  wiring::Nodes& nodes = master.Panel->Wings.Nodes;
  const Node node = nodes.Registry.GetById(id).value();
  EXPECT_TRUE(nodes.Heartbeats.UpdateHeartbeat(node, nodes.Prober.Probe(Context(), node)));
}

// The master's heartbeat may have found it away before the line was back, or store that only now.
nodes::NodeSync::Outcome NodePanelsTest::sync(const RunningPanel& master, std::int64_t id) {
  wiring::Nodes& nodes = master.Panel->Wings.Nodes;
  const auto run = [&] { return nodes.Sync.Run(Context(), id, {}); };
  const nodes::NodeSync::Outcome outcome = run();
  const auto node = nodes.Registry.GetById(id);
  if (!node || node->Status != "offline") return outcome;
  probe(master, id);
  return run();
}

std::string NodePanelsTest::reconcile(std::int64_t id) {
  std::string refusals;
  undisturbed(id, [&] {
    const Node node = master().Nodes.Registry.GetById(id).value();
    const auto remote = master().Runtime.Router.RemoteFor(id).value();
    const runtime::Remote::Hold hold(*remote, Context());
    const auto reconciled = nodes::ReconcileNode(hold, Context(), master().Storage.Database,
                                                 master().Storage.Writer, *remote, node);
    if (const auto done = Combine(reconciled->Refusals); !done) refusals = done.error().Text;
  });
  return refusals;
}

void NodePanelsTest::undisturbed(std::int64_t id, const std::function<void()>& step) {
  const bool isEnabled = master().Nodes.Registry.GetById(id)->Enable;
  const auto enable = [&](bool isOn) {
    EXPECT_TRUE(master().Storage.Database.Execute("UPDATE nodes SET enable = ? WHERE id = ?", isOn, id));
  };
  enable(false);
  master().Nodes.TrafficSyncJob.WaitUntilIdle();
  step();
  enable(isEnabled);
}

std::int64_t NodePanelsTest::addInbound(const RunningPanel& panel, const std::string& tag, std::int64_t port,
                                        std::optional<std::int64_t> nodeId) {
  json::object inbound{{"enable", true},
                       {"port", port},
                       {"protocol", "vless"},
                       {"tag", tag},
                       {"settings", {{"decryption", "none"}}}};
  if (nodeId) inbound["nodeId"] = *nodeId;
  const json::object answer = panel.Post("/inbounds/add", inbound);
  EXPECT_EQ(answer.at("success"), true) << answer;
  return answer.at("obj").at("id").to_number<std::int64_t>();
}

void NodePanelsTest::call(const RunningPanel& panel, const std::string& path, const json::object& body) {
  const json::object answer = panel.Post(path, body);
  EXPECT_EQ(answer.at("success"), true) << path << answer;
}

std::vector<std::string> NodePanelsTest::there(const std::string& sql) {
  master().Nodes.TrafficSyncJob.WaitUntilIdle();
  return column(*node_, sql);
}

std::vector<std::string> NodePanelsTest::column(const RunningPanel& panel, const std::string& sql) {
  return panel.Panel->Wings.Storage.Database.Query<std::string>(sql).value();
}

}  // namespace test
