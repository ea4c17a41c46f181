// The API for nodes, on a master and panels that are its nodes.
#include <gmock/gmock.h>

#include "app/open_page.h"
#include "app/panel_fixture.h"
#include "base/logging/logger.h"
#include "support/json.h"
#include "support/ports.h"

namespace {

using test::Json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

// Takes the token out of the header line that the fixture sends: what stands between "Bearer ",
// which is 7 characters long, and the end of that line.
std::string tokenOf(const test::RunningPanel& panel) {
  const std::string& header = panel.Authorization;
  const std::size_t begin = header.find("Bearer ") + 7;
  return header.substr(begin, header.find("\r\n") - begin);
}

std::string messageOf(const json::object& answer) { return std::string(FindText(answer, "msg")); }

// Every test gets a running master from SetUp and starts the panels that it needs as nodes. The
// messages are compared with their reasons, as a refusal and a success differ there: "Delete node"
// means done, "Delete node (...)" means refused.
class NodeRoutesTest : public test::PanelTest {
 protected:
  void SetUp() override {
    PanelTest::SetUp();
    // The base may skip the test. Then no panel is started, and master_ stays null.
    if (!IsSkipped()) master_ = &StartPanel();
  }

  // Describes the panel as it can be reached from here: by plain HTTP on the loopback address.
  // That is a private address, so allowPrivateAddress is needed, or the master reports the node as
  // offline.
  static json::object requestFor(const test::RunningPanel& node, const char* name) {
    return {{"name", name},
            {"scheme", "http"},
            {"address", "127.0.0.1"},
            {"port", node.Port},
            {"apiToken", tokenOf(node)},
            {"enable", true},
            {"allowPrivateAddress", true}};
  }

  // The request is taken by value, so the caller's own stays as it was, and calls can be nested to
  // change two keys.
  static json::object with(json::object request, const char* key, const json::value& value) {
    request[key] = value;
    return request;
  }

  // Returns the id of the new node.
  static std::int64_t add(const test::RunningPanel& master, const json::object& request) {
    // A refusal is reported with the whole answer before the id is looked for in it.
    const json::object answer = master.Post("/nodes/add", request);
    EXPECT_EQ(answer.at("success"), true) << answer;
    return answer.at("obj").at("id").to_number<std::int64_t>();
  }

  test::RunningPanel* master_ = nullptr;
};

TEST_P(NodeRoutesTest, OnlyANodeThatAnswersIsAdded) {
  const test::RunningPanel& node = StartPanel();
  const json::object right = requestFor(node, "far");
  // Apart from the last, each request differs from the right one in a single field, so that its
  // message has a single cause. The last one is right in itself, but leads the master to itself.
  const std::pair<json::object, std::string> cases[] = {
      {with(right, "apiToken", "mistyped"), "Add node (HTTP 401 from remote panel)"},
      {with(right, "basePath", "elsewhere"), "Add node (HTTP 404 from remote panel)"},
      {with(right, "apiToken", " "), "Add node (apiToken is required unless mtls is enabled\n)"},
      {with(right, "scheme", "https"),
       "Add node (the server speaks HTTP, not HTTPS; set the node scheme to http)"},
      {with(right, "port", 0), "request body failed validation"},
      {requestFor(*master_, "far"),
       "Add node (remote returned success=false: this panel can't be its own node)"},
  };
  for (const auto& [request, message] : cases)
    EXPECT_EQ(messageOf(master_->Post("/nodes/add", request)), message);
  // No refused request has left a row, so the name "far" is still free for the right request
  // below.
  EXPECT_EQ(master_->Get("/nodes/list")["obj"], json::array());

  // The trial itself succeeds even if the node can't be used. What it found is in the status and
  // the error, which is why both answers are looked into.
  json::object tried = master_->Post("/nodes/test", with(right, "allowPrivateAddress", false));
  EXPECT_EQ(tried["success"], true);
  EXPECT_EQ(tried["obj"].at("status"), "offline");
  EXPECT_THAT(FindText(tried["obj"], "error"), HasSubstr("private/internal address"));
  EXPECT_EQ(master_->Post("/nodes/test", right)["obj"].at("status"), "online");

  add(*master_, right);
  // The same request a second time. The test leaves open for which reason it is refused, but the
  // list must not grow.
  EXPECT_THAT(messageOf(master_->Post("/nodes/add", right)), testing::StartsWith("Add node ("));
  EXPECT_EQ(master_->Get("/nodes/list")["obj"].as_array().size(), 1);
}

TEST_P(NodeRoutesTest, AChangeThatCutsTheNodeOffIsRefused) {
  const test::RunningPanel& node = StartPanel();
  const json::object right = requestFor(node, "far");
  const std::string id = std::to_string(add(*master_, right));
  EXPECT_EQ(master_->Get("/nodes/get/" + id)["obj"].at("status"), "online");
  json::object kept = with(right, "name", "near");
  // An update without a token keeps the stored one; hasApiToken below would be false otherwise.
  kept.erase("apiToken");
  EXPECT_EQ(messageOf(master_->Post("/nodes/update/" + id, kept)), "Update node");
  // Nobody listens on a free port, so the master gets no answer under the new address and must
  // keep the old one.
  const std::string closed =
      messageOf(master_->Post("/nodes/update/" + id, with(kept, "port", test::FreePort())));
  EXPECT_THAT(closed, testing::StartsWith("Update node ("));
  const json::value stored = master_->Get("/nodes/get/" + id)["obj"];
  EXPECT_EQ(stored.at("name"), "near");
  EXPECT_EQ(stored.at("port"), node.Port);
  EXPECT_EQ(stored.at("hasApiToken"), true);
  EXPECT_EQ(stored.at("configDirty"), true);

  const int away = test::FreePort();
  // Written past the API, to make the node unreachable before the next update. That update keeps
  // the dead port and changes the name, and is accepted: an update is refused for cutting a node
  // off, not for leaving it cut off.
  ASSERT_TRUE(master_->Panel->Wings.Storage.Database.Execute("UPDATE nodes SET port = ?", away));
  EXPECT_EQ(messageOf(master_->Post("/nodes/update/" + id, with(with(kept, "port", away), "name", "gone"))),
            "Update node");
  // The way back to the right port must be open as well, though the stored one doesn't answer.
  EXPECT_EQ(messageOf(master_->Post("/nodes/update/" + id, right)), "Update node");

  EXPECT_EQ(messageOf(master_->Post("/nodes/setEnable/" + id, {{"enable", false}})), "Update node");
  // The file names are asked from the node itself, so a disabled one is refused, and the same
  // request works as soon as the node is enabled again.
  EXPECT_EQ(messageOf(master_->Get("/nodes/webCert/" + id)), "Failed to load node (node is disabled)");
  EXPECT_EQ(messageOf(master_->Post("/nodes/setEnable/" + id, {{"enable", true}})), "Update node");
  EXPECT_EQ(master_->Get("/nodes/webCert/" + id)["obj"], Json(R"({"webCertFile":"","webKeyFile":""})"));

  // The body is one that was accepted above, so the unknown id is all that can be wrong.
  for (const char* path : {"/nodes/update/99", "/nodes/setEnable/99", "/nodes/probe/99"})
    EXPECT_EQ(messageOf(master_->Post(path, kept)), "Failed to load node (record not found)") << path;
  // "far" is no number. This refusal has no name of an action before the bracket, hence the
  // leading space.
  EXPECT_THAT(messageOf(master_->Post("/nodes/del/far", {})), testing::StartsWith(" ("));

  kept["clearApiToken"] = true;
  kept["enable"] = false;
  kept["outboundTag"] = "elsewhere";
  EXPECT_EQ(messageOf(master_->Post("/nodes/update/" + id, kept)), "Update node")
      << "nobody expects a node without token to answer";
}

TEST_P(NodeRoutesTest, ANodeIsDeletedOnlyWithoutInbounds) {
  const test::RunningPanel& node = StartPanel();
  const std::int64_t id = add(*master_, requestFor(node, "far"));
  const json::object inbound{{"enable", true},      {"port", test::FreePort()},
                             {"protocol", "vless"}, {"tag", "web"},
                             {"nodeId", id},        {"settings", {{"decryption", "none"}}}};
  // The inbound belongs to the node by its nodeId in the master's database. It counts at once,
  // without a synchronization.
  const json::object added = master_->Post("/inbounds/add", inbound);
  ASSERT_EQ(added.at("success"), true) << added;
  const std::string path = fmt::format("/nodes/del/{}", id);
  EXPECT_EQ(
      messageOf(master_->Post(path, {})),
      "Delete node (cannot delete node: 1 inbound(s) still attached to it; detach or delete them first\n)");
  const auto inboundId = added.at("obj").at("id").to_number<std::int64_t>();
  master_->Post(fmt::format("/inbounds/del/{}", inboundId), {});
  // The same request as before succeeds now that no inbound is left.
  EXPECT_EQ(messageOf(master_->Post(path, {})), "Delete node");
  EXPECT_EQ(master_->Get("/nodes/list")["obj"], json::array());
}

TEST_P(NodeRoutesTest, AProbeLeavesItsFiguresInTheHistory) {
  const test::RunningPanel& node = StartPanel();
  const std::string id = std::to_string(add(*master_, requestFor(node, "far")));
  EXPECT_EQ(master_->Post("/nodes/probe/" + id, {})["obj"].at("status"), "online");
  EXPECT_EQ(master_->Get("/nodes/get/" + id)["obj"].at("status"), "online");
  const std::string path = "/nodes/history/" + id;
  // The last two parts of the path are the metric and the bucket. The next two requests get one of
  // them wrong each, so that each refusal has one cause.
  EXPECT_FALSE(master_->Get(path + "/mem/2")["obj"].as_array().empty());
  EXPECT_EQ(messageOf(master_->Get(path + "/swap/2")), "invalid metric (unknown metric)");
  EXPECT_EQ(messageOf(master_->Get(path + "/mem/5")), "invalid bucket (unsupported bucket)");
}

TEST_P(NodeRoutesTest, PanelsAreUpdatedOneByOne) {
  const test::RunningPanel& node = StartPanel();
  const std::int64_t id = add(*master_, requestFor(node, "far"));
  master_->Post(fmt::format("/nodes/probe/{}", id), {});
  EXPECT_EQ(messageOf(master_->Post("/nodes/updatePanel", {{"ids", json::array()}})),
            "Something went wrong (no nodes selected)");
  // An unknown id doesn't spoil the request: the answer has a result for each id, in the order in
  // which they were sent.
  json::object answer = master_->Post("/nodes/updatePanel", {{"ids", {id, 99}}, {"dev", true}});
  EXPECT_EQ(messageOf(answer), "Panel update started");
  EXPECT_THAT(FindText(answer["obj"].at(0), "error"), testing::StartsWith("remote: Panel update started ("))
      << "the node's panel has no updater here";
  EXPECT_EQ(answer["obj"].at(1), Json(R"({"id":99,"name":"","ok":false,"error":"node not found"})"));
}

TEST_P(NodeRoutesTest, AMasterSeesItsNodesAndTheirs) {
  const test::RunningPanel& node = StartPanel();
  const test::RunningPanel& below = StartPanel();
  add(*master_, requestFor(node, "far"));
  add(node, requestFor(below, "farther"));
  // The order matters: the node has to hear from its own node first, or it would have nothing to
  // tell the master about it.
  node.Panel->Wings.Nodes.HeartbeatJob.Run(Context());
  master_->Panel->Wings.Nodes.HeartbeatJob.Run(Context());
  std::vector<std::string> names;
  const json::array nodes = master_->Get("/nodes/list")["obj"].as_array();
  for (const json::value& one : nodes)
    names.push_back(fmt::format("{} {}", FindText(one, "name"), one.at("id").as_int64()));
  EXPECT_EQ(names.size(), 2);
  EXPECT_EQ(names.at(0).substr(0, 4), "far ");
  // A node of a node has no row of its own on the master, and is listed with id 0.
  EXPECT_EQ(names.at(1), "farther 0");
  // The node names itself as the parent, by its own GUID, so that the master can tell under which
  // node the other one belongs.
  const json::value reported = node.Get("/server/descendants")["obj"];
  EXPECT_EQ(FindText(reported.at(0), "parentGuid"),
            node.Panel->Wings.Storage.Settings.GetPanelGuid().value());
}

TEST_P(NodeRoutesTest, OnlyCertificatesAreTrusted) {
  const test::RunningPanel& node = StartPanel();
  // The master creates the authority, and the node is told to trust it. The node refuses what is
  // no certificate, and keeps the one that it got before, as the comparison after that shows.
  json::object authority = master_->Post("/nodes/mtls/ca", {});
  EXPECT_EQ(messageOf(node.Post("/nodes/mtls/trustCA", authority["obj"].as_object())), "Save node mTLS");
  EXPECT_THAT(messageOf(node.Post("/nodes/mtls/trustCA", {{"caCert", "nonsense"}})),
              testing::StartsWith("Save node mTLS (invalid trust CA certificate bundle:"));
  // The setting is stored without the final line break of the certificate, so it is added for the
  // comparison.
  EXPECT_EQ(node.Panel->Wings.Storage.Settings.GetString("nodeMtlsClientCAPem").value() + "\n",
            FindText(authority["obj"], "caCert"));
  EXPECT_EQ(messageOf(master_->Post("/nodes/mtls/reloadClient", {})), "Reload master mTLS credential");
  // The same call fails on the node: it has been told whom to trust, but has created no authority
  // of its own.
  EXPECT_THAT(messageOf(node.Post("/nodes/mtls/reloadClient", {})), HasSubstr("is not fully configured"));
}

TEST_P(NodeRoutesTest, NobodyIsShownTheToken) {
  const test::RunningPanel& node = StartPanel();
  const std::string token = tokenOf(node);
  // Opened before anything happens to the nodes, so that what is sent to open pages is searched
  // for the token, too.
  test::OpenPage page(*master_);
  std::string shown;
  // Sends a request and keeps its answer for the search at the end, whether it succeeded or not.
  const auto post = [&](const std::string& path, const json::object& body) {
    const json::object answer = master_->Post(path, body);
    shown += path + CompactJson(answer) + "\n";
    return answer;
  };
  const json::object request = requestFor(node, "far");
  post("/nodes/test", request);
  // Failures are tried on purpose, as an error text might quote the request, with the token in it.
  // The first fails because nobody answers, the second because the port is no number.
  post("/nodes/add", with(request, "port", test::FreePort()));
  post("/nodes/add", with(request, "port", "not a number"));
  post("/nodes/inbounds", request);
  post("/nodes/certFingerprint", request);
  const std::int64_t id = post("/nodes/add", request).at("obj").at("id").to_number<std::int64_t>();
  post(fmt::format("/nodes/update/{}", id), request);
  post(fmt::format("/nodes/probe/{}", id), {});
  for (const char* path : {"/nodes/list", "/nodes/get/1", "/server/descendants"})
    shown += CompactJson(master_->Get(path));
  shown += CompactJson(page.Next("nodes"));
  for (const std::string& line : logger::GetLogs(10'000, "debug")) shown += line;
  // Shows that the node was really among the answers. Without this, the search for the token would
  // also pass on empty ones.
  EXPECT_THAT(shown, HasSubstr(R"("hasApiToken":true)"));
  EXPECT_THAT(shown, Not(HasSubstr(token)));
}

TEST_ON_BOTH_ENGINES(NodeRoutesTest);

}  // namespace
