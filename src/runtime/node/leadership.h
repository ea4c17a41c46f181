// Tells whether this panel leads, and notices others that run on copies of the same database.
//
// With each question how a node is, a panel sends it a claim, and gets those of others that call there
// (nodes/master_calls.h). So one whose place was taken learns of it, and one that is to take over notices
// whether the other is alive. Claims are signed, so that a node can only keep them back. Thread-safe.
#pragma once

#include <map>
#include <set>

#include "base/mutex.h"
#include "store/panel/lead.h"
#include "store/writer.h"

namespace runtime {

class Leadership {
 public:
  // `here` is where this panel runs, see runtime/node/home.h.
  Leadership(db::Database& database, store::Writer& writer, std::string here, Clock steady = SteadyClock);

  // Whether this panel leads. Cheaper than store::Leads, as it remembers the answer.
  bool Leads() const;

  // Whether it also knows what its nodes tell of others. An old server that comes back after a move leaves
  // nodes and people alone until then, which takes some seconds at most.
  bool IsReady() const;

  // Whether it may lead soon: it waits to know whether another panel is alive, for half a minute at most.
  bool MayLeadSoon() const;

  // Returns what this panel sends the node as ClaimHeader; "" if it has nothing to claim.
  std::string Claim(std::int64_t nodeId) const;

  // Takes the OthersHeader of the node's answer, or "" if it has none.
  void Hear(std::int64_t nodeId, std::string_view others);

  // Has a panel lead that was to take over, unless another one is alive. Call it every second.
  void Look();

  // Returns the ids of nodes that another panel leads with the same right, so that only the operator can
  // tell which one it is to be.
  std::set<std::int64_t> Contested() const;

  // Returns the GUID that this panel has if it runs elsewhere than it did until an hour ago, as a clone does.
  // Otherwise returns "".
  std::string GuidAway() const;

  // This panel leads from now on, whatever others do. They hear of it from their nodes.
  Result<void> TakeOver();

  // This panel leaves the lead to the other one.
  Result<void> StepBack();

  // Call it when a node has seen a later database than this panel has.
  void FoundOlder();

  // Call it when the database has been replaced.
  void Forget();

 private:
  // What holds as long as the process and its database.
  struct Life {
    UnixMs Began = 0;
    std::string Name;  // that nobody could know before this panel told it
    std::map<std::int64_t, std::string> Heard;  // names of others, by node id
    std::set<std::int64_t> Contested;  // the ids of nodes that a panel with the same right leads, too
    std::int64_t HighestRank = -1;  // of others
    UnixMs ListensUntil = 0;  // whether one with a higher rank is alive
    bool IsAnswered = false;  // by a node that tells of others
    bool IsDecided = false;  // that this panel leads, although its data may be older
  };

  Life begin() const;
  std::optional<store::Standing> standing() const;
  std::int64_t rankOf(const store::Standing& standing) const;
  bool hasAsked() const;
  bool listens() const;
  void yield(const store::Standing& own, std::int64_t term);
  Result<void> change(const std::function<void(store::Standing&)>& edit);

  db::Database& database_;
  store::Writer& writer_;
  const std::string here_;
  const Clock steady_;

  mutable Mutex mutex_;
  mutable std::optional<store::Standing> standing_ GUARDED_BY(mutex_);
  Life life_ GUARDED_BY(mutex_);
};

}  // namespace runtime
