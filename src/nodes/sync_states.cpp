/*
 * Keeps in memory since when each node has been silent and why, and what it refuses. Ask starts
 * the wait, Failed gives the reason, and Reported ends the wait but leaves the refusals. Fill
 * copies the state into a node that is about to be shown.
 */
#include "nodes/sync_states.h"

namespace nodes {
namespace {

constexpr UnixMs usualDelay = 15'000;  // nodes report every 5 s

}  // namespace

void SyncStates::Ask(std::int64_t nodeId, UnixMs now) {
  const LockGuard lock(mutex_);
  // Later calls don't move the time: a node asked at 1,000 and again at 6,000 is silent since
  // 1,000.
  if (State& state = states_[nodeId]; !state.AskedAt) state.AskedAt = now;
}

void SyncStates::Reported(std::int64_t nodeId) {
  const LockGuard lock(mutex_);
  State& state = states_[nodeId];
  state.AskedAt = 0;
  state.Reason.clear();
  state.IsCertain = false;
}

void SyncStates::Failed(std::int64_t nodeId, const std::string& reason, bool isCertain) {
  const LockGuard lock(mutex_);
  State& state = states_[nodeId];
  state.Reason = reason;
  state.IsCertain = isCertain;
}

bool SyncStates::SetRefusals(std::int64_t nodeId, std::vector<NodeRefusal> refusals) {
  const LockGuard lock(mutex_);
  State& state = states_[nodeId];
  // Passes a copy instead of moving, as the comparison still needs the new list.
  return std::exchange(state.Refusals, refusals) != refusals;
}

void SyncStates::Forget(std::int64_t nodeId) {
  const LockGuard lock(mutex_);
  states_.erase(nodeId);
}

void SyncStates::Fill(Node& node, UnixMs now) const {
  const LockGuard lock(mutex_);
  const auto found = states_.find(node.Id);
  if (found == states_.end() || !node.Enable || node.Status != "online") return;
  const State& state = found->second;
  node.Refusals = state.Refusals;
  // A node asked at 10,000 is shown as silent from 25,000 on, or at once if the failure is
  // certain. Its refusals are set above in either case.
  if (!state.AskedAt || (!state.IsCertain && now - state.AskedAt < usualDelay)) return;
  node.SilentSince = state.AskedAt;
  node.SilentReason = state.Reason;
}

}  // namespace nodes
