// Merges what a node reports into what this panel stores: its inbounds and clients, their traffic, and who is
// online there. plan.h tells what is taken over.
//
// The report is parsed and compared before the writer is asked for, and what has not changed is not written.
// Each merge is one write, so every byte is charged once. Thread-safe, except that merges of one node must
// not overlap.
#pragma once

#include <set>

#include "base/mutex.h"
#include "changes/hooks.h"
#include "core/readings/online.h"
#include "nodes/sync/plan.h"
#include "store/panel/settings.h"

namespace nodes {

// What the reconcile that came just before a report has left behind.
struct PushState {
  std::optional<nodes::Reconciled> Reconciled;  // nullopt if there was none, or if it failed altogether
  UnixMs DirtyAt = 0;  // the node's ConfigDirtyAt from before it
};

class Merger {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    store::Settings& Settings;
    store::ClientTables& Tables;
    store::ClientTombstones& Tombstones;
    core::OnlineClients& Online;

    // Renames a client on all inbounds, with all that belongs to it, as was decided at that moment. May wait
    // for nodes.
    std::function<Result<void>(const std::string& email, const std::string& next, UnixMs decidedAt)> Rename;
  };
  Merger(Sources sources, changes::Hooks hooks, PresentClock clock)
      : sources_(sources), hooks_(std::move(hooks)), clock_(std::move(clock)) {}

  struct Outcome {
    bool HasChanged = false;  // anything here
    bool IsVisible = false;  // open pages must load inbounds and clients again
  };

  // The report holds the inbounds that this panel manages, and no others. A failure changes nothing.
  Result<Outcome> SetRemoteTraffic(runtime::Remote& node, const runtime::TrafficSnapshot& report,
                                   const PushState& pushed);

  // Whether the snapshot has an inbound that was never here.
  Result<bool> SnapshotHasUnadoptedInbounds(std::int64_t nodeId, const runtime::TrafficSnapshot& snapshot);

 private:
  bool followRenames(const MergePlan& plan);
  bool makeUpForRenewals(const MergePlan& plan) const;
  Result<void> noteChanges(store::Write& write, const MergePlan& plan) const;
  void log(std::int64_t nodeId, std::set<std::string> warnings);
  void notePushes(runtime::Remote& node, const MergePlan& plan);
  void noteDifferences(std::int64_t nodeId, std::vector<std::string> differences);
  void showOnline(const MergePlan& plan, const runtime::TrafficSnapshot& report);

  const Sources sources_;
  const changes::Hooks hooks_;
  const PresentClock clock_;

  Mutex renames_;  // held while clients are renamed as a node tells

  Mutex mutex_;
  std::map<std::int64_t, std::set<std::string>> warnings_ GUARDED_BY(mutex_);  // of a node's latest merge
  std::map<std::int64_t, std::map<std::string, UnixMs>> corrected_ GUARDED_BY(mutex_);  // see MergeContext
};

}  // namespace nodes
