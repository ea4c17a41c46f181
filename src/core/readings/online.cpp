#include "core/readings/online.h"

#include <algorithm>
#include <unordered_set>

#include "base/maps.h"

namespace core {
namespace {

using ClientNames = OnlineClients::Names;
using Tree = OnlineClients::Tree;

ClientNames refresh(std::unordered_map<std::string, std::int64_t>& seen, const ClientNames& names,
                    std::int64_t now, std::int64_t window) {
  for (const std::string& name : names) seen[name] = now;
  std::erase_if(seen, [&](const auto& entry) { return now - entry.second >= window; });
  return KeysOf(seen);
}

// Collects distinct names in the order in which they first appear.
class Union {
 public:
  void Add(const ClientNames& names) {
    for (const std::string& name : names)
      if (!name.empty() && known_.insert(name).second) names_.push_back(name);
  }
  ClientNames Take() { return std::move(names_); }

 private:
  std::unordered_set<std::string> known_;
  ClientNames names_;
};

Tree merge(const std::map<std::int64_t, Tree>& trees, const std::string& ownGuid, const ClientNames& own) {
  std::map<std::string, Union> unions;
  for (const auto& [node, tree] : trees)
    for (const auto& [guid, names] : tree)
      if (!guid.empty() && !names.empty()) unions[guid].Add(names);
  if (!ownGuid.empty() && !own.empty()) unions[ownGuid].Add(own);
  Tree merged;
  for (auto& [guid, names] : unions) merged[guid] = names.Take();
  return merged;
}

void set(std::map<std::int64_t, Tree>& trees, std::int64_t nodeId, Tree tree) {
  if (tree.empty()) trees.erase(nodeId);
  else trees[nodeId] = std::move(tree);
}

}  // namespace

void OnlineClients::RefreshLocalOnline(const ClientNames& emails, const ClientNames& activeTags,
                                       std::int64_t now, std::int64_t window) {
  LockGuard lock(mutex_);
  clients_ = refresh(clientsSeen_, emails, now, window);
  activeInbounds_ = refresh(inboundsSeen_, activeTags, now, window);
}

ClientNames OnlineClients::GetOnlineClients() const {
  LockGuard lock(mutex_);
  if (clientTrees_.empty()) return clients_;
  Union all;
  all.Add(clients_);
  for (const auto& [node, tree] : clientTrees_)
    for (const auto& [guid, emails] : tree) all.Add(emails);
  return all.Take();
}

Tree OnlineClients::GetOnlineClientsByGuid(const std::string& ownGuid) const {
  LockGuard lock(mutex_);
  return merge(clientTrees_, ownGuid, clients_);
}

Tree OnlineClients::GetActiveInboundsByGuid(const std::string& ownGuid) const {
  LockGuard lock(mutex_);
  return merge(inboundTrees_, ownGuid, activeInbounds_);
}

void OnlineClients::SetNodeOnlineTree(std::int64_t nodeId, Tree tree) {
  LockGuard lock(mutex_);
  set(clientTrees_, nodeId, std::move(tree));
}

void OnlineClients::SetNodeActiveInboundTree(std::int64_t nodeId, Tree tree) {
  LockGuard lock(mutex_);
  set(inboundTrees_, nodeId, std::move(tree));
}

void OnlineClients::ClearNodeOnlineClients(std::int64_t nodeId) {
  RetainNodeOnlineClients([&](std::int64_t id) { return id != nodeId; });
}

void OnlineClients::RetainNodeOnlineClients(const std::function<bool(std::int64_t nodeId)>& keep) {
  LockGuard lock(mutex_);
  for (Trees* trees : {&clientTrees_, &inboundTrees_})
    std::erase_if(*trees, [&](const auto& tree) { return !keep(tree.first); });
}

void OnlineClients::Clear() {
  LockGuard lock(mutex_);
  clients_.clear();
  activeInbounds_.clear();
  clientsSeen_.clear();
  inboundsSeen_.clear();
  clientTrees_.clear();
  inboundTrees_.clear();
}

}  // namespace core
