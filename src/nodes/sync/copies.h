// Notices when a node, or this panel, goes on with an older copy of its database: a snapshot of the machine,
// a file that somebody copied back, or what a power failure has left.
//
//   TRY(copies.Check(context, node, remote, report));
//   ...  // merge the report
//   TRY(copies.Renew(context, remote, report, hasChanged));
//
// store/nodes/sync_marks.h tells how. Thread-safe, except that calls for one node must not overlap.
#pragma once

#include <set>

#include "base/mutex.h"
#include "runtime/node/panel_router.h"
#include "store/panel/settings.h"

namespace nodes {

class Copies {
 public:
  struct Sources {
    db::Database& Database;
    store::Writer& Writer;
    store::Settings& Settings;
    runtime::PanelRouter& Router;
    runtime::Leadership& Leadership;
  };
  Copies(Sources sources, Clock clock) : sources_(sources), clock_(std::move(clock)), startedAt_(clock_()) {}

  // Fails if the report must not be merged, nor anything be pushed in this run, and says why. The node's
  // record may have changed then. Tells in the report whether the node may know more than this panel.
  // Makes up for the resets of traffic that an older copy of this panel's database lacks.
  Result<void> Check(const Context& context, const Node& node, runtime::Remote& remote,
                     runtime::TrafficSnapshot& report);

  // Leaves a new mark on the node, unless it has the latest one and nothing has changed since on either side.
  Result<void> Renew(const Context& context, runtime::Remote& remote, const runtime::TrafficSnapshot& report,
                     bool hasChanged);

  // Returns the names of the nodes that another panel leads with the same right, or "". Only the operator can
  // tell which one it is to be.
  std::string Trouble() const;

  // Call it when the database has been replaced.
  void Forget();

 private:
  Result<void> checkData(const Node& node, const std::string& dataId);
  Result<void> bringUpToDate(const Node& node, const std::string& guid, const std::string& noted,
                             const runtime::TrafficSnapshot& report);
  Result<void> catchUp(const Node& node);
  Result<void> useOutdatedMarks(const Context& context, const Node& node, const std::string& guid,
                                runtime::Remote& remote, runtime::TrafficSnapshot& report);
  Result<void> leave(const Context& context, runtime::Remote& remote, const runtime::TrafficSnapshot& report);

  bool hasMarked(std::int64_t nodeId) const;
  Result<void> takeGuid(const std::string& guid);

  const Sources sources_;
  const Clock clock_;
  const UnixMs startedAt_;

  mutable Mutex mutex_;
  std::set<std::int64_t> marked_ GUARDED_BY(mutex_);  // the nodes on which this process has left a mark
};

}  // namespace nodes
