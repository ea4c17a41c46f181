// Watches the sites that this panel's REALITY inbounds pose as. The core asks such a site at each connection,
// so while it is away, nobody gets through.
//
//   PosedSites sites(database, SteadyClock);
//   sites.Ask(context);  // every other minute
//   if (const std::string trouble = sites.Trouble(); !trouble.empty()) ...
//
// Thread-safe, except that calls of Ask must not overlap.
#pragma once

#include <map>

#include "base/threads/context.h"
#include "base/threads/guarded.h"
#include "base/time/time.h"
#include "db/handle.h"

namespace outbounds {

class PosedSites {
 public:
  PosedSites(db::Handle& database, Clock steadyClock) : database_(database), clock_(std::move(steadyClock)) {}

  // Takes at most 10 s.
  void Ask(const Context& context);

  // Returns which inbounds are concerned and why, or "". A site that has failed for less than ten minutes is
  // none, as it may only be restarting.
  std::string Trouble() const;

 private:
  struct Outage {
    UnixMs Since = 0;
    std::string Reason;
  };

  db::Handle& database_;
  const Clock clock_;
  Guarded<std::map<std::string, Outage>> outages_;  // by the inbound and its site
};

}  // namespace outbounds
