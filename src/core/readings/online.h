// Who is online and which inbounds carry traffic: on this panel's core, and on the panels below it as their
// nodes last told.
//
// It describes the running core, so a restart begins with nothing. Any thread may use it.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

namespace core {

class OnlineClients {
 public:
  using Names = std::vector<std::string>;
  using Tree = std::map<std::string, Names>;  // by the GUID of the panel

  // An email or tag stays until it was not given for the length of the window. Both times have one unit.
  void RefreshLocalOnline(const Names& emails, const Names& activeTags, std::int64_t now,
                          std::int64_t window);

  Names GetOnlineClients() const;  // of all panels, each once
  Names GetLocalOnlineClients() const;
  Names GetLocalActiveInbounds() const;

  // Of each panel. What this one sees stands under its own GUID.
  Tree GetOnlineClientsByGuid(const std::string& ownGuid) const;
  Tree GetActiveInboundsByGuid(const std::string& ownGuid) const;

  // An empty tree removes the node's.
  void SetNodeOnlineTree(std::int64_t nodeId, Tree tree);
  void SetNodeActiveInboundTree(std::int64_t nodeId, Tree tree);
  void ClearNodeOnlineClients(std::int64_t nodeId);
  void RetainNodeOnlineClients(const std::function<bool(std::int64_t nodeId)>& keep);

  void Clear();

 private:
  using Seen = std::unordered_map<std::string, std::int64_t>;
  using Trees = std::map<std::int64_t, Tree>;

  mutable std::shared_mutex mutex_;
  Names clients_;
  Names activeInbounds_;
  Seen clientsSeen_;
  Seen inboundsSeen_;
  Trees clientTrees_;
  Trees inboundTrees_;
};

}  // namespace core
