// Decides whether this panel leads, or another one that runs on a copy of the same database.
//
// With each call, a panel tells its node the term since which it leads, and hears from the node whether
// others of its line are at work there (nodes/master_calls.h). So one that is to take over notices whether
// the other is alive, and one whose place was taken learns of it. What a node says of a later term is signed
// by the panel that has it. Thread-safe.
#pragma once

#include "base/mutex.h"
#include "store/panel/lead.h"
#include "store/writer.h"

namespace runtime {

class Leadership {
 public:
  Leadership(db::Database& database, store::Writer& writer, Clock now, Clock steady = SteadyClock)
      : database_(database), writer_(writer), now_(std::move(now)), steady_(std::move(steady)) {}

  // Returns what this panel tells its nodes as ClaimHeader.
  std::string Claim() const;

  // Takes the OthersHeader of an answer to a call that began at `askedAt`, by the steady clock.
  void Hear(std::string_view others, UnixMs askedAt);
  UnixMs SteadyNow() const { return steady_(); }

  // Has a panel lead that was to take over, once nothing was heard of the other for half a minute. Call it
  // every second.
  void Look();

  // This panel leads from now on, whatever others do. They hear of it from their nodes.
  Result<void> TakeOver();

  // Call it when the nodes have seen a later database than this panel has.
  void FoundOlder();

  // Call it when another panel with this one's GUID leads a node, too. Whoever has come later leaves it.
  void FoundTwin() { listen(); }

  // Call it when the database has been replaced.
  void Forget();

 private:
  bool listen();
  void judge(std::int64_t term, std::string_view proof);
  void become(store::Lead lead, std::int64_t term = 0);

  db::Database& database_;
  store::Writer& writer_;
  const Clock now_;
  const Clock steady_;

  mutable Mutex mutex_;
  std::optional<UnixMs> listensSince_ GUARDED_BY(mutex_);  // whether the other panel is alive
  std::int64_t latestTerm_ GUARDED_BY(mutex_) = 0;  // of which a node has told
  bool isDecided_ GUARDED_BY(mutex_) = false;  // that this panel leads, although its data may be older
};

}  // namespace runtime
