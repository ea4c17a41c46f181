// Tracks which clients are online and which inbounds carry traffic, on this panel's core and, as last
// reported, on its nodes and their nodes.
//
// Everything is cleared when the core restarts. Thread-safe.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/mutex.h"

namespace core {

class OnlineClients {
 public:
  using Names = std::vector<std::string>;  // emails or inbound tags
  using Tree = std::map<std::string, Names>;  // by the GUID of the panel

  // Marks these clients and inbounds as seen at `now`, and expires those that were not seen for `window`.
  // `now` and `window` must have the same unit.
  void RefreshLocalOnline(const Names& emails, const Names& activeTags, std::int64_t now,
                          std::int64_t window);

  // Returns the clients that are online on any panel, without duplicates.
  Names GetOnlineClients() const;

  // Returns the online clients of each panel. This panel's are listed under `ownGuid`.
  Tree GetOnlineClientsByGuid(const std::string& ownGuid) const;

  // Returns the active inbounds of each panel. This panel's are listed under `ownGuid`.
  Tree GetActiveInboundsByGuid(const std::string& ownGuid) const;

  // Replaces the online clients that a node reported for itself and its own nodes.
  void SetNodeOnlineTree(std::int64_t nodeId, Tree tree);

  // Replaces the active inbounds that a node reported for itself and its own nodes.
  void SetNodeActiveInboundTree(std::int64_t nodeId, Tree tree);

  // Forgets the clients and inbounds that a node reported.
  void ClearNodeOnlineClients(std::int64_t nodeId);

  // Forgets the reports of every node for which `keep` returns false. `keep` runs under the mutex and must
  // not call this object.
  void RetainNodeOnlineClients(const std::function<bool(std::int64_t nodeId)>& keep);

  void Clear();

 private:
  using Seen = std::unordered_map<std::string, std::int64_t>;
  using Trees = std::map<std::int64_t, Tree>;

  mutable Mutex mutex_;
  Names clients_ GUARDED_BY(mutex_);
  Names activeInbounds_ GUARDED_BY(mutex_);
  Seen clientsSeen_ GUARDED_BY(mutex_);
  Seen inboundsSeen_ GUARDED_BY(mutex_);
  Trees clientTrees_ GUARDED_BY(mutex_);
  Trees inboundTrees_ GUARDED_BY(mutex_);
};

}  // namespace core
