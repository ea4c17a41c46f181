// Decides whether this panel leads, or another one that runs on a copy of the same database.
//
// With each question how a node is, a panel sends it a claim, and gets those of others that call there
// (nodes/master_calls.h). So one that is to take over notices whether the other is alive, and one whose place
// was taken learns of it. Claims are signed, so that a node can only keep them back. Thread-safe.
#pragma once

#include <map>

#include "base/mutex.h"
#include "store/panel/lead.h"
#include "store/writer.h"

namespace runtime {

class Leadership {
 public:
  Leadership(db::Database& database, store::Writer& writer, Clock now, Clock steady = SteadyClock);

  // Whether this panel leads. Cheaper than store::Leads, as it remembers the answer.
  bool Leads() const;

  // Returns what this panel sends the node as ClaimHeader; "" if it has nothing to claim.
  std::string Claim(std::int64_t nodeId) const;

  // Takes the OthersHeader of the node's answer, or "" if it has none.
  void Hear(std::int64_t nodeId, std::string_view others);

  // Whether a node has told of others yet, so that an old server that comes back after a move knows of it.
  // Until then, it leaves nodes and people alone. True without nodes, and after ten seconds.
  bool HasAsked() const;

  // Has a panel lead that was to take over, once nothing was heard of the other for half a minute. Call it
  // every second.
  void Look();

  // This panel leads from now on, whatever others do. They hear of it from their nodes.
  Result<void> TakeOver();

  // Call it when a node has seen a later database than this panel has.
  void FoundOlder();

  // Call it when the database has been replaced.
  void Forget();

 private:
  std::optional<store::Standing> standing() const;
  void become(store::Lead before, store::Lead after, std::int64_t term = 0);

  db::Database& database_;
  store::Writer& writer_;
  const Clock now_;
  const Clock steady_;
  const UnixMs startedAt_;

  mutable Mutex mutex_;
  mutable std::optional<store::Standing> standing_ GUARDED_BY(mutex_);
  std::string name_ GUARDED_BY(mutex_);  // that nobody could know before this panel told it
  std::map<std::int64_t, std::string> heard_ GUARDED_BY(mutex_);  // names of others, by node id
  std::int64_t latestTerm_ GUARDED_BY(mutex_) = 0;  // of others
  std::optional<UnixMs> listensSince_ GUARDED_BY(mutex_);
  std::optional<UnixMs> heardAt_ GUARDED_BY(mutex_);  // when a node told of another that leads
  bool isAnswered_ GUARDED_BY(mutex_) = false;  // by a node that tells of others
  bool isDecided_ GUARDED_BY(mutex_) = false;  // that this panel leads, although its data may be older
};

}  // namespace runtime
