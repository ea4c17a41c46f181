#include "nodes/setup.h"

#include "base/logger.h"

namespace nodes {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 6s;

}  // namespace

Result<void> Setup::ensureReachable(const Context& context, std::int64_t id,
                                    const NodeMutationRequest& request) const {
  const Node node = TRY(registry_.RuntimeNodeFromRequest(id, request));
  const NodeHeartbeat beat = prober_.Probe(context.WithTimeout(patience), node);
  return beat.Status == "online" ? Result<void>() : Fail("{}", beat.LastError);
}

void Setup::applyBridges(const char* change) {
  if (const auto restarted = xray_.RestartXray(core::Force::No); !restarted)
    logger::Warning("apply node {} failed: {}", change, restarted.error().Text);
}

Result<Node> Setup::Add(const Context& context, const NodeMutationRequest& request) {
  if (request.OutboundTag.empty()) TRY(ensureReachable(context, 0, request));
  Node node = TRY(registry_.CreateFromRequest(request));
  if (request.OutboundTag.empty()) return node;
  applyBridges("outbound bridge");
  TRY(ensureReachable(context, node.Id, request));
  return node;
}

Result<void> Setup::Update(const Context& context, std::int64_t id, const NodeMutationRequest& request) {
  const std::string before = TRY(registry_.GetById(id)).OutboundTag;
  const bool isRetired = request.ClearApiToken && !request.Enable;
  if (before.empty() && request.OutboundTag.empty() && !isRetired) TRY(ensureReachable(context, id, request));
  TRY(registry_.UpdateFromRequest(id, request));
  if (request.OutboundTag == before) return {};
  applyBridges("outbound bridge change");
  return ensureReachable(context, id, request);
}

Result<void> Setup::SetEnable(std::int64_t id, bool enable) {
  const Node node = TRY(registry_.GetById(id));
  TRY(registry_.SetEnable(id, enable));
  if (!node.OutboundTag.empty()) applyBridges("enable change");
  return {};
}

Result<NodeHeartbeat> Setup::Test(const Context& context, const NodeMutationRequest& request) const {
  const Node node = TRY(registry_.RuntimeNodeFromRequest(request.Id, request));
  return prober_.ProbeWithOutbound(context.WithTimeout(patience), node);
}

}  // namespace nodes
