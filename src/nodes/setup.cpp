/*
 * Carries out an operator's change to a node: the prober tries it, the registry stores it, and the
 * core catches up if an outbound is involved. A twin is another enabled node with the same GUID,
 * and one that is found fails the change before it is stored. What a successful trial has seen
 * travels as a Sight to record, which needs the node's id and so runs after the registry has
 * stored the node. Test goes through the same checks but hands the heartbeat back.
 */
#include "nodes/setup.h"

#include "base/logging/logger.h"
#include "base/text/text.h"
#include "core/config/egress_bridge.h"
#include "nodes/selection.h"

namespace nodes {

Result<Setup::Sight> Setup::ensureReachable(const Context& context, std::int64_t id,
                                            const NodeMutationRequest& request) const {
  Node node = TRY(registry_.RuntimeNodeFromRequest(id, request));
  NodeHeartbeat beat = prober_.Probe(context.WithTimeout(CheckPatience), node);
  // If the heartbeat names no fault, the address is blamed, so the error carries a Fault either
  // way.
  if (beat.Status != "online") return FailAt(beat.Fault.value_or(Fault{"address"}), "{}", beat.LastError);
  TRY(checkIsNew(context, id, beat));
  return Sight{std::move(node), std::move(beat)};
}

// A panel that has been restarted is another process than at the last heartbeat, so those with the same GUID
// are asked anew.
Result<void> Setup::checkIsNew(const Context& context, std::int64_t id, const NodeHeartbeat& beat) const {
  // The node's own record is left out by its id, or an update would find the node to be its own
  // twin. A heartbeat without a GUID matches no record, so nobody is asked. The others are asked
  // one after another, each with its own timeout.
  for (const Node& node : TRY(registry_.GetAll()))
    if (node.Id != id && node.Enable && !beat.Guid.empty() && node.Guid == beat.Guid)
      heartbeats_.NoteProcess(prober_.Probe(context.WithTimeout(CheckPatience), node));
  return heartbeats_.CheckTwins(id, beat);
}

void Setup::applyBridges(const char* change) {
  // The callers have stored their change by now, so a failure is logged and undoes nothing.
  logger::WarnIfFailed(xray_.CatchUp("the way to a node"), "apply node {} failed", change);
}

void Setup::record(std::int64_t id, Sight sight) {
  sight.Node.Id = sight.Heartbeat.Id = id;  // a new node had none yet
  heartbeats_.SilenceTwin(id, sight.Heartbeat);  // it may have been added twice at once
  logger::WarnIfFailed(heartbeats_.UpdateHeartbeat(sight.Node, sight.Heartbeat),
                       "store the state of node {} failed", id);
}

// Without its outbound, the node would be reached directly.
Result<void> Setup::checkOutbound(const NodeMutationRequest& request) const {
  const std::string& tag = request.OutboundTag;
  const auto core = xray_.IsXrayRunning() ? xray_.CurrentProcess() : nullptr;
  // A tag can only be looked up in the config of a running core. Without one it passes unchecked,
  // as does the tag of a disabled node.
  if (!request.Enable || tag.empty() || !core) return {};
  const auto config = core->GetConfig();
  // A part that can't be parsed counts as null instead of failing the request.
  const auto partOf = [](const RawJson& part) { return ParseJson(part.Text).value_or(nullptr); };
  if (core::RoutingTargetExists(partOf(config->RouterConfig), partOf(config->OutboundConfigs), tag))
    return {};
  return FailAt({"outboundTag", "unknown"}, "there is no outbound {}", Quoted(tag));
}

// A node that doesn't answer yet passes.
Result<void> Setup::checkTwins(const Context& context, std::int64_t id,
                               const NodeMutationRequest& request) const {
  const Node node = TRY(registry_.RuntimeNodeFromRequest(id, request));
  return checkIsNew(context, id, prober_.ProbeWithOutbound(context.WithTimeout(CheckPatience), node));
}

Result<Node> Setup::Add(const Context& context, const NodeMutationRequest& request) {
  TRY(checkOutbound(request));
  const bool needsBridge = !request.OutboundTag.empty();
  std::optional<Sight> sight;
  if (needsBridge) TRY(checkTwins(context, 0, request));
  else sight = TRY(ensureReachable(context, 0, request));
  const std::int64_t id = TRY(registry_.CreateFromRequest(request)).Id;
  if (needsBridge) {
    applyBridges("outbound bridge");
    sight = TRY(ensureReachable(context, id, request));
  }
  record(id, *std::move(sight));
  return registry_.GetById(id);
}

Result<void> Setup::Update(const Context& context, std::int64_t id, const NodeMutationRequest& request) {
  const Node stored = TRY(registry_.GetById(id));
  // The registry's runtime node is compared, not the bare request, whose blank token means that
  // the stored one stays. A change of the name or remark alone ends here, without a probe.
  if (AreReachedAlike(stored, TRY(registry_.RuntimeNodeFromRequest(id, request))))
    return registry_.UpdateFromRequest(id, request);
  const std::string& before = stored.OutboundTag;
  TRY(checkOutbound(request));
  // A node that is switched off and loses its token is not asked at all, neither for an answer nor
  // for a twin.
  const bool isRetired = request.ClearApiToken && !request.Enable;
  // An outbound on either side rules out a full trial before storing. Going from "a" to "" or from
  // "" to "a", the node is only checked for twins first, and has to answer once the bridges have
  // been applied.
  const bool needsNoBridge = before.empty() && request.OutboundTag.empty();
  std::optional<Sight> sight;
  if (needsNoBridge && !isRetired) sight = TRY(ensureReachable(context, id, request));
  else if (!isRetired) TRY(checkTwins(context, id, request));
  TRY(registry_.UpdateFromRequest(id, request));
  if (request.OutboundTag != before) {
    applyBridges("outbound bridge change");
    if (!isRetired) sight = TRY(ensureReachable(context, id, request));
  }
  if (sight) record(id, *std::move(sight));
  return {};
}

Result<void> Setup::SetEnable(std::int64_t id, bool enable) {
  // Read first, so that an unknown id fails before anything is written.
  const Node node = TRY(registry_.GetById(id));
  TRY(registry_.SetEnable(id, enable));
  if (!node.OutboundTag.empty()) applyBridges("enable change");
  return {};
}

Result<NodeHeartbeat> Setup::Test(const Context& context, const NodeMutationRequest& request) const {
  TRY(checkOutbound(request));
  const Node node = TRY(registry_.RuntimeNodeFromRequest(request.Id, request));
  NodeHeartbeat beat = prober_.ProbeWithOutbound(context.WithTimeout(CheckPatience), node);
  // A failed check becomes part of the heartbeat, not an error of Test, so the operator sees the
  // node as offline with the reason. The probe's own fault stays if the check names none.
  if (const auto checked = checkIsNew(context, request.Id, beat); !checked) {
    beat.Status = "offline";
    beat.LastError = checked.error().Text;
    if (checked.error().Fault) beat.Fault = *checked.error().Fault;
  }
  return beat;
}

}  // namespace nodes
