#include "runtime/node/resets.h"

#include <future>

#include "base/encoding/encoding.h"
#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "base/threads/parallel.h"
#include "model/clients/emails_of.h"
#include "store/nodes/inbound_resets.h"
#include "store/nodes/pending.h"
#include "store/nodes/reports.h"

namespace runtime {
namespace {

constexpr int nodesAtOnce = 32;
constexpr std::chrono::seconds answerPatience(4);
constexpr std::size_t largestBatch = 400;
constexpr std::size_t mostOneByOne = 32;

// Each delivery leaves the queue at once: if a slow node ends them halfway, it must not make the first resets
// again and again.
template <class Queued>
Result<void> oneByOne(const std::vector<Queued>& resets, const auto& deliver) {
  Result<void> first;
  for (const Queued& reset : resets) {
    const Result<void> done = deliver(reset);
    if (done) continue;
    if (!done.error().Is(NodeRefused)) return done;
    if (first) first = done;
  }
  return first;
}

// A queued reset is the same one until the node has made it.
std::string keyOf(const std::vector<NodePendingReset>& resets) {
  Sha256Sum sum;
  for (const NodePendingReset& reset : resets)
    sum.Add(fmt::format("{} {} {}\n", reset.Id, reset.QueuedAt, reset.Email));
  return Base64Encode(std::move(sum).Digest());
}

}  // namespace

// A node has at most one delivery at a time. Whoever comes meanwhile leaves his resets to that one by setting
// HasMore, and it looks into the queue again before it ends.

// Returns false if a delivery is under way, which then looks for more before it ends.
bool NodeResets::begin(std::int64_t nodeId) {
  const auto nodes = progress_.Lock();
  Progress& progress = (*nodes)[nodeId];
  const bool isIdle = progress == Progress::Idle;
  progress = isIdle ? Progress::Delivering : Progress::HasMore;
  return isIdle;
}

bool NodeResets::hasMore(std::int64_t nodeId) {
  const auto nodes = progress_.Lock();
  Progress& progress = (*nodes)[nodeId];
  progress = progress == Progress::HasMore ? Progress::Delivering : Progress::Idle;
  return progress == Progress::Delivering;
}

Result<void> NodeResets::DeliverNodeResets(const Context& context, std::int64_t nodeId, Runtime& node) {
  if (!begin(nodeId)) return {};
  try {
    Result<void> done;
    do {
      done = deliver(context, nodeId, node);
    } while (hasMore(nodeId));
    return done;
  } catch (...) {  // or no reset would ever be delivered again
    const auto nodes = progress_.Lock();
    nodes->erase(nodeId);
    throw;
  }
}

Result<void> NodeResets::deliver(const Context& context, std::int64_t nodeId, Runtime& node) {
  const Result<void> inbounds = deliverInbounds(context, nodeId, node);
  if (!inbounds && !inbounds.error().Is(NodeRefused)) return inbounds;
  TRY(deliverClients(context, nodeId, node));
  return inbounds;
}

Result<void> NodeResets::deliverInbounds(const Context& context, std::int64_t nodeId, Runtime& node) {
  const auto queued = TRY(store::PendingInboundResets(database_, nodeId));
  return oneByOne(queued, [&](const store::QueuedInboundReset& reset) -> Result<void> {
    const auto done = node.ResetInboundTraffic(context, {.Id = reset.Row.InboundId, .Tag = reset.Tag});
    if (!done && !done.error().Is(MissingOnNode)) return done;
    return writer_.Run([&](store::Write& write) { return store::RemoveInboundReset(write, reset.Row); });
  });
}

Result<void> NodeResets::deliverClients(const Context& context, std::int64_t nodeId, Runtime& node) {
  Resets queued = TRY(store::PendingNodeResets(database_, nodeId));
  if (queued.empty()) return {};
  const auto unclear = TRY(store::UnclearEmails(database_, nodeId));
  std::erase_if(queued, [&](const NodePendingReset& reset) { return unclear.contains(reset.Email); });
  const std::size_t size = queued.size() > mostOneByOne ? largestBatch : 1;
  std::vector<Resets> batches;
  for (std::size_t begin = 0; begin < queued.size(); begin += size)
    batches.emplace_back(queued.begin() + begin, queued.begin() + std::min(begin + size, queued.size()));
  return oneByOne(batches, [&](const Resets& batch) -> Result<void> {
    const auto unknown = TRY(node.ResetClientTraffics(context, EmailsOf(batch), keyOf(batch)));
    Resets missing, made;
    std::ranges::partition_copy(
        batch, std::back_inserter(missing), std::back_inserter(made),
        [&](const NodePendingReset& reset) { return std::ranges::count(unknown, reset.Email) > 0; });
    return writer_.Run([&](store::Write& write) -> Result<void> {
      TRY(store::NoteMadeResets(write, made));
      TRY(store::QueueForRenamed(write, missing));
      return store::RemoveNodeResets(write, batch);
    });
  });
}

void NodeResets::DeliverNodeResetsNow(const std::vector<std::int64_t>& nodeIds) {
  if (nodeIds.empty()) return;
  const auto end = std::make_shared<std::promise<void>>();
  const std::future<void> hasEnded = end->get_future();
  deliveries_.Start("node resets", [this, nodeIds, end](const Context& context) {
    Parallel(nodeIds.size(), nodesAtOnce, [&](std::size_t i) { deliverNow(context, nodeIds[i]); });
    end->set_value();
  });
  hasEnded.wait_for(answerPatience);
}

void NodeResets::deliverNow(const Context& context, std::int64_t nodeId) {
  const auto node = router_.RuntimeFor(nodeId);
  if (!node) return;  // it is disabled
  if (store::HasResetsBefore(database_, nodeId, clock_() - ResetPatience).value_or(true)) return;
  logger::WarnIfFailed(DeliverNodeResets(context, nodeId, **node),
                       "reset delivery to {} deferred to the next sync", (*node)->Name());
}

}  // namespace runtime
