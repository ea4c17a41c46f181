// The steps that a client's limits call for. Each changes the traffic rows and the directory at once, and the
// entries in `batch`, which the caller stores in the same write. While the machine's clock is in doubt, no
// client starts, ends, is renewed or resumed because of the time.
#pragma once

#include "changes/hooks.h"
#include "changes/traffic/batch.h"
#include "model/clients/dates.h"
#include "store/panel/settings.h"
#include "store/traffic/charge.h"

namespace changes {

// Returns the new expiries of the clients in `used` whose time starts with their first use. To be listed
// there counts as use, even with 0 bytes.
Result<std::vector<store::ClientLimits>> FindDelayedStarts(store::Write& write,
                                                           const store::TrafficSums& used);

// Gives the clients their new expiries. A client without an inbound doesn't start.
Result<void> StartDelayedClients(store::Write& write, std::vector<store::ClientLimits> clients,
                                 TrafficBatch& batch);

struct ClientState {
  std::string Email;
  UnixMs ExpiryTime = 0;
  bool Enable = false;
  std::optional<std::int64_t> Total;  // nullopt: the quota stays
  ValueDates Dates;  // none if no operator has decided it
};

// Gives the clients this expiry, state and quota, whatever their limits say.
Result<void> SetClientStates(store::Write& write, const std::vector<ClientState>& clients,
                             TrafficBatch& batch);

struct ClientValues {
  std::string Email;
  json::object Members;  // of the client's entry
  ValueKeys Confirmed;  // the values that he has already, and that were decided anew
  ValueDates Dates;
};

// Gives the clients these values on all their inbounds, and the limits among them to their traffic rows. The
// directory is the caller's.
Result<void> SetClientValues(store::Write& write, const std::vector<ClientValues>& clients,
                             TrafficBatch& batch);

// Moves the expiry of the clients that are due over all missed periods, as far as their maximum allows, and
// starts their counters from zero. Those that are valid again are enabled, even if the operator had disabled
// them.
Result<void> AutoRenewClients(store::Write& write, const store::Settings& settings, TrafficBatch& batch);

// Enables the clients whom only their limits had disabled, once these allow it: they were extended, their
// counters were reset, or the clock was wrong.
Result<void> ResumeClients(store::Write& write, TrafficBatch& batch);

// Disables the clients that have expired or used up their quota. One that has only just expired and is about
// to be renewed is spared.
Result<void> DisableInvalidClients(store::Write& write, const store::Settings& settings, TrafficBatch& batch);

// Disables this panel's inbounds that have expired or used up their own quota, and enables those that had and
// haven't any more.
Result<void> SwitchInbounds(store::Write& write, const Hooks& hooks, TrafficBatch& batch);

}  // namespace changes
