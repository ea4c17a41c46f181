// The wing that counts traffic and enforces the limits of clients and inbounds.
#pragma once

#include <deque>

#include "changes/traffic/core_traffic.h"
#include "changes/traffic/ip_limit.h"
#include "changes/traffic/ldap_sync.h"
#include "changes/traffic/periodic_resets.h"
#include "changes/traffic/server_traffic.h"
#include "wiring/changes.h"
#include "wiring/outside.h"

namespace wiring {

struct Traffic {
  Traffic(Storage& storage, Servers& servers, Core& core, Outside& outside, Changes& changes);

  changes::Charge Charge;
  changes::TrafficReport Report;
  changes::XrayTrafficJob CoreTraffic;
  std::deque<changes::ServerTraffic> OwnServers;  // one for each of Servers::All
  changes::PeriodicResets PeriodicResets;
  changes::CheckClientIpJob IpLimit;
  changes::LdapSyncJob LdapSync;
};

}  // namespace wiring
