// The nodes: the other panels that this one manages, and the certificates with which it calls them.
#include "wiring/nodes.h"

#include "api/frame/history.h"
#include "api/frame/route.h"
#include "api/routes/tables.h"
#include "base/json/copy_fields.h"
#include "db/record.h"
#include "store/nodes/rows.h"
#include "wiring/host.h"

namespace api {
namespace {

using nodes::NodeMutationRequest;

// These are message keys, not finished texts. Adding, updating, saving and reloading name one key
// for both success and failure, while cantReadNodes also goes out from the handlers themselves,
// through Saying.
constexpr const char* cantReadNodes = "pages.nodes.toasts.obtain";
constexpr const char* nodeAdded = "pages.nodes.toasts.add";
constexpr const char* nodeUpdated = "pages.nodes.toasts.update";
constexpr const char* nodeDeleted = "pages.nodes.toasts.delete";
constexpr const char* tested = "pages.nodes.toasts.test";
constexpr const char* savedMtls = "pages.nodes.toasts.saveMtls";
constexpr const char* reloadedMtls = "pages.nodes.toasts.reloadMtls";

// A node that isn't there is told apart from a change that failed.
Answer changed(const Result<void>& done) {
  // Only db::NotFound gets the text about reading nodes. Success and other errors leave without a
  // text from here, so nothing in this function overrides the Succeeded or Failed key of the
  // route.
  if (!done && done.error().Is(db::NotFound)) return Answer(done).Saying(cantReadNodes);
  return done;
}

// The registry ---------------------------------------------------------------------------------------------

Answer listNodes(const Services& panel, web::Request&) { return TRY(panel.Nodes.Tree.GetNodeTree()); }

// The inner TRY leaves first, so the registry isn't asked when the path holds no usable id.
Answer getNode(const Services& panel, web::Request& request) {
  return TRY(panel.Nodes.Registry.GetById(TRY(PathId(request))));
}

// Gives a stored node in the shape of the body that adding and updating read, so that both can be
// compared key by key. It reads through the handle it is given, not through the registry, and
// therefore sees what that handle sees. The route that reads one node uses it as Shows, the update
// route as Replaces.
Result<std::string> nodeAsStored(const Services&, db::Handle& handle, const web::Request& request) {
  const Node node = TRY(store::GetNode(handle, TRY(PathId(request))));
  NodeMutationRequest settings;
  CopyCommon(node, settings);
  // The token is set explicitly after CopyCommon, so this line has to stay even if the two types
  // come to share more fields.
  settings.ApiToken = node.ApiToken;
  return ToJson(settings).Text;
}

// The answer is the node as Setup.Add returns it, not the body that was sent. A body that can't be
// read ends the request before anything is added.
Answer addNode(const Services& panel, web::Request& request) {
  const auto wanted = TRY(ReadBody<NodeMutationRequest>(request));
  return TRY(panel.Nodes.Setup.Add(request.Caller, wanted));
}

// The path decides which node is changed: the id goes to Update as an argument of its own, next to
// the body, which has an Id field too.
Answer updateNode(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  const auto wanted = TRY(ReadBody<NodeMutationRequest>(request));
  // Passing through changed() makes a missing node read as one that can't be obtained, not as an
  // update that failed.
  return changed(panel.Nodes.Setup.Update(request.Caller, id, wanted));
}

// The result isn't passed through changed(), so every error of Delete, whatever its kind, leaves
// here without a text of its own.
Answer removeNode(const Services& panel, web::Request& request) {
  return panel.Nodes.Registry.Delete(TRY(PathId(request)));
}

// Takes just the flag from the body, so a node can be switched without sending its other settings
// along.
Answer switchNode(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  const auto form = TRY(ReadBody<EnableForm>(request));
  return changed(panel.Nodes.Setup.SetEnable(id, form.Enable));
}

// Calls of nodes -------------------------------------------------------------------------------------------

Answer test(const Services& panel, web::Request& request) {
  const auto wanted = TRY(ReadBody<NodeMutationRequest>(request));
  return TRY(panel.Nodes.Setup.Test(request.Caller, wanted));
}

// Works from the body alone: ToNode builds the node, and neither the registry nor the database is
// asked. An id in the body therefore brings in nothing that is stored, unlike in inbounds below.
Answer certFingerprint(const Services&, web::Request& request) {
  const Node node = TRY(ToNode(TRY(ReadBody<NodeMutationRequest>(request))));
  // The fetch gets the same time limit as a probe, CheckPatience. json::value makes the
  // fingerprint the value of the answer, a JSON string as in the route's example.
  return json::value(
      TRY(nodes::FetchCertFingerprint(request.Caller.WithTimeout(nodes::CheckPatience), node)));
}

Answer inbounds(const Services& panel, web::Request& request) {
  const auto wanted = TRY(ReadBody<NodeMutationRequest>(request));
  // The id is handed over beside the whole body, so that the registry can work out from both which
  // node to call.
  const auto node = panel.Nodes.Registry.RuntimeNodeFromRequest(wanted.Id, wanted);
  // This step sets its own text because the route has no Failed key. An error of the remote call
  // below leaves without one.
  if (!node) return Answer(node.error()).Saying(cantReadNodes);
  return TRY(panel.Nodes.Prober.GetRemoteInboundOptions(request.UntilStop, *node));
}

// Looks the node up, probes it, then stores the result and answers with it. The lookup comes first
// because both the probe and the update need the stored node.
Answer probe(const Services& panel, web::Request& request) {
  const auto node = panel.Nodes.Registry.GetById(TRY(PathId(request)));
  if (!node) return Answer(node.error()).Saying(cantReadNodes);
  // Probe returns a plain heartbeat and not a Result, so a node that doesn't respond is no error
  // at this point: what was found is carried on as data.
  NodeHeartbeat heartbeat = panel.Nodes.Prober.Probe(request.Caller.WithTimeout(nodes::CheckPatience), *node);
  // Has to stand between the probe and the update: whatever it changes in the heartbeat is then
  // both stored and sent to the caller.
  panel.Nodes.Heartbeats.SilenceTwin(node->Id, heartbeat);
  // If storing fails, the request fails, even though the probe itself has finished.
  TRY(panel.Nodes.Heartbeats.UpdateHeartbeat(*node, heartbeat));
  return heartbeat;
}

// Unlike getNode this hands request.Caller on, as the registry has to ask the node itself for the
// paths.
Answer webCert(const Services& panel, web::Request& request) {
  return TRY(panel.Nodes.Registry.GetWebCertFiles(request.Caller, TRY(PathId(request))));
}

// Read by ReadJsonBody, where the other forms here use ReadBody. The ids start out empty, which
// updatePanels refuses, and Dev starts out false, which leaves each node on its own channel.
struct NodeUpdateForm {
  std::vector<std::int64_t> Ids;
  bool Dev = false;

  static std::span<const Field> Fields() {
    // The array has to be static: the span that is returned only points at it and would dangle if
    // it were a local.
    static constexpr Field fields[] = {Key<&NodeUpdateForm::Ids>("ids"), Key<&NodeUpdateForm::Dev>("dev")};
    return fields;
  }
};

Answer updatePanels(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadJsonBody<NodeUpdateForm>(request));
  // An empty selection is refused before the registry is called. Repeated ids aren't removed here.
  if (form.Ids.empty()) return Fail("no nodes selected");
  using runtime::Remote;
  // Runs under a fresh Context() and not under request.Caller, so the updates aren't tied to the
  // request that began them. For example {"ids": [1, 2], "dev": true} passes 1 and 2 with
  // Development, and with "dev" false the same ids go with OfNode.
  return panel.Nodes.Registry.UpdatePanels(Context(), form.Ids,
                                           form.Dev ? Remote::Channel::Development : Remote::Channel::OfNode);
}

Answer history(const Services& panel, web::Request& request) {
  const std::int64_t id = TRY(PathId(request));
  // The name has to match ":metric" in the route's Pattern, so a change to one needs the other.
  const std::string& metric = request.Parameters.at("metric");
  // The name comes from the path and becomes part of a key, so it is held against the fixed list
  // before NodeMetricKey sees it.
  if (std::ranges::find(nodes::NodeMetrics, metric) == std::end(nodes::NodeMetrics))
    return Answer(Fail("unknown metric")).Saying("invalid metric");
  // The ":bucket" part isn't read in this handler. PointsOf gets the whole request for that
  // reason.
  return PointsOf(panel.Host.Monitor.SystemHistory, nodes::NodeMetricKey(id, metric), request, panel.Now());
}

// Mutual TLS -----------------------------------------------------------------------------------------------

struct AuthorityForm {
  std::string CaCert;

  static std::span<const Field> Fields() {
    // The rule belongs to the type, so it is declared once for both uses of the form, the reply of
    // mtlsCa and the body of setMtlsTrustCA.
    static constexpr Field fields[] = {Key<&AuthorityForm::CaCert>("caCert").Must("given")};
    return fields;
  }
};

// Answers in the same form that setMtlsTrustCA reads, so what one panel returns here can be posted
// unchanged to the trustCA route of another.
Answer mtlsCa(const Services& panel, web::Request&) {
  return AuthorityForm{TRY(panel.Runtime.NodeMtls.NodeMtlsCaCert())};
}

Answer setMtlsTrustCA(const Services& panel, web::Request& request) {
  const auto form = TRY(ReadBody<AuthorityForm>(request));
  return panel.Runtime.NodeMtls.SetNodeMtlsTrustCA(form.CaCert);
}

// No certificate is sent or received by this handler; the answer is just whether the check
// succeeded.
Answer reloadMtlsClient(const Services& panel, web::Request&) {
  return panel.Runtime.NodeMtls.CheckMasterClientCert();
}

// Shared by the five routes that read a NodeMutationRequest: add, update, test, certFingerprint
// and inbounds. A change to the example shows in all of them.
constexpr JsonShape requestShape = Shape<NodeMutationRequest>(
    R"({"name": "Frankfurt", "scheme": "https", "address": "node.example.org", "port": 2053, "basePath": "/",
        "apiToken": "a token of that panel", "enable": true, "tlsVerifyMode": "verify"})");
constexpr JsonShape authorityShape = Shape<AuthorityForm>(R"({"caCert": "-----BEGIN CERTIFICATE-----..."})");

// C++20 wants designated initializers in the order in which Route declares its members, so Scopes
// comes before Handler and Handler before Succeeded. Each route with ":id" in its Pattern also
// sets BadId, and its handler relies on that part being there.
constexpr Route nodeRoutes[] = {
    {.Method = "GET",
     .Pattern = "/nodes/list",
     .Handler = listNodes,
     .Failed = "pages.nodes.toasts.list",
     .Summary = "List the nodes, and below them the nodes that they have themselves",
     .Reply = ListShape<Node>()},
    {.Method = "GET",
     .Pattern = "/nodes/get/:id",
     .Handler = getNode,
     .Failed = cantReadNodes,
     .BadId = "",
     .Summary = "One node",
     .Reply = Shape<Node>(),
     .Shows = nodeAsStored},
    {.Method = "GET",
     .Pattern = "/nodes/webCert/:id",
     .Handler = webCert,
     .Failed = cantReadNodes,
     .BadId = "",
     .Summary = "Ask a node where its panel's own certificate and key are",
     .Reply = Shape<runtime::WebCertFiles>()},
    {.Method = "POST",
     .Pattern = "/nodes/add",
     .Handler = addNode,
     .Succeeded = nodeAdded,
     .Failed = nodeAdded,
     .Summary = "Add a node that can be reached; one with an outbound is stored before it is tried",
     .Body = requestShape,
     .Reply = Shape<Node>(),
     .ListsIssues = true,
     .IsSecret = true},
    {.Method = "POST",
     .Pattern = "/nodes/update/:id",
     .Handler = updateNode,
     .Succeeded = nodeUpdated,
     .Failed = nodeUpdated,
     .BadId = "",
     .Summary = "Change a node; without \"apiToken\" it keeps its token",
     .Body = requestShape,
     .ListsIssues = true,
     .Replaces = nodeAsStored},
    {.Method = "POST",
     .Pattern = "/nodes/del/:id",
     .Handler = removeNode,
     .Succeeded = nodeDeleted,
     .Failed = nodeDeleted,
     .BadId = "",
     .Summary = "Delete a node that has no inbounds left"},
    {.Method = "POST",
     .Pattern = "/nodes/setEnable/:id",
     .Handler = switchNode,
     .Succeeded = nodeUpdated,
     .Failed = nodeUpdated,
     .BadId = "",
     .Summary = "Switch the synchronization with a node on or off",
     .Body = Shape<EnableForm>(R"({"enable": true})")},
    {.Method = "POST",
     .Pattern = "/nodes/test",
     .Handler = test,
     .Failed = tested,
     .Summary = "Try to reach a node without storing it; with the \"id\" of a stored one, by its token",
     .Body = requestShape,
     .Reply = Shape<NodeHeartbeat>(),
     .ListsIssues = true,
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/nodes/certFingerprint",
     .Handler = certFingerprint,
     .Failed = tested,
     .Summary = "Read the SHA-256 of the certificate that a node presents, to pin it",
     .Body = requestShape,
     .Reply = {.Example = R"("47DEQpj8HBSa+/TImW+5JCeuQeRkm5NMpJWZG3hSuFU=")"},
     .ListsIssues = true,
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/nodes/inbounds",
     .Handler = inbounds,
     .Summary = "List the inbounds that a node has, to select from",
     .Body = requestShape,
     .Reply = ListShape<runtime::RemoteInboundOption>(),
     .ListsIssues = true,
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/nodes/probe/:id",
     .Handler = probe,
     .Failed = tested,
     .BadId = "",
     .Summary = "Look how a node is now",
     .Reply = Shape<NodeHeartbeat>(),
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/nodes/updatePanel",
     .Handler = updatePanels,
     .Succeeded = "pages.nodes.toasts.updateStarted",
     .Failed = WentWrong,
     .Summary = "Have nodes update their panels, each on its own channel unless \"dev\" is set",
     .Body = Shape<NodeUpdateForm>(R"({"ids": [1, 2], "dev": false})"),
     .Reply = ListShape<nodes::NodeUpdateResult>()},
    {.Method = "GET",
     .Pattern = "/nodes/history/:id/:metric/:bucket",
     .Scopes = Monitor,
     .Handler = history,
     .BadId = "",
     .Summary = "The history of a node's cpu, mem, netUp or netDown",
     .Reply = ListShape<MetricSample>()},
    {.Method = "POST",
     .Pattern = "/nodes/mtls/ca",
     .Handler = mtlsCa,
     .Failed = cantReadNodes,
     .Summary = "The authority of this panel's client certificate, for its nodes to trust",
     .Reply = authorityShape,
     .ChangesNothing = true},
    {.Method = "POST",
     .Pattern = "/nodes/mtls/trustCA",
     .Handler = setMtlsTrustCA,
     .Succeeded = savedMtls,
     .Failed = savedMtls,
     .Summary = "Set the authorities of the masters that this panel accepts, from its next restart on",
     .Body = authorityShape},
    {.Method = "POST",
     .Pattern = "/nodes/mtls/reloadClient",
     .Handler = reloadMtlsClient,
     .Succeeded = reloadedMtls,
     .Failed = reloadedMtls,
     .Summary = "Check the stored client certificate, which nodes are called with from then on"},
};

}  // namespace

// The array is in an unnamed namespace, so this span is the only way to it from other sources. It
// stays valid as long as the program runs.
std::span<const Route> NodeRoutes() { return nodeRoutes; }

}  // namespace api
