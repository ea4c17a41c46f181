// Tells nodes by which calendar the clients and inbounds go that this panel leads there, and by how much
// their clocks are ahead. Notes which nodes keep to the calendar. store/traffic/calendars.h tells what a node
// makes of it.
#pragma once

#include <map>

#include "base/mutex.h"
#include "runtime/node/remote.h"
#include "store/traffic/calendars.h"

namespace nodes {

// Thread-safe, except that calls for one node must not overlap.
class ToldCalendars {
 public:
  ToldCalendars(db::Database& database, store::Writer& writer, const store::Settings& settings)
      : database_(database), writer_(writer), settings_(settings) {}

  // Does nothing if the node was told the same within the last hour.
  Result<void> Tell(const Context& context, const Node& node, runtime::Remote& remote, std::string ownGuid,
                    UnixMs now);

  // Call it when the database has been replaced.
  void Forget();

 private:
  bool isNews(std::int64_t nodeId, const store::MasterCalendar& calendar) const;

  db::Database& database_;
  store::Writer& writer_;
  const store::Settings& settings_;

  mutable Mutex mutex_;
  std::map<std::int64_t, store::MasterCalendar> told_ GUARDED_BY(mutex_);  // by node id
};

}  // namespace nodes
