// What the pages show of the synchronization of each node: how long it hasn't reported, and what it refuses.
// Kept in memory, as a node that refuses something is asked again at each run. Thread-safe.
#pragma once

#include <map>

#include "base/mutex.h"
#include "model/node.h"

namespace nodes {

class SyncStates {
 public:
  // Call it before the node is asked for its report, and Reported once that has been taken over.
  void Ask(std::int64_t nodeId, UnixMs now);
  void Reported(std::int64_t nodeId);

  // Call it when the report has not come or could not be taken over. Such things often pass within seconds,
  // so the pages wait a little before they tell them, unless `isCertain`: the node has answered something
  // else.
  void Failed(std::int64_t nodeId, const std::string& reason, bool isCertain = false);

  // Replaces what the node refuses. Returns whether that has changed.
  bool SetRefusals(std::int64_t nodeId, std::vector<NodeRefusal> refusals);

  void Forget(std::int64_t nodeId);

  // Sets the node's SilentSince, SilentReason and Refusals.
  void Fill(Node& node, UnixMs now) const;

 private:
  struct State {
    UnixMs AskedAt = 0;  // first since the latest report; 0: it has reported
    std::string Reason;
    bool IsCertain = false;
    std::vector<NodeRefusal> Refusals;
  };

  mutable Mutex mutex_;
  std::map<std::int64_t, State> states_ GUARDED_BY(mutex_);  // by node id
};

}  // namespace nodes
