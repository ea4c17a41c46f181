// From stored data to the core's configuration.
//
// Nothing is written: what the steps repair stays as it is in the database. The same data always gives the
// same bytes.
#pragma once

#include "core/assembly/outbounds.h"
#include "core/assembly/relays.h"
#include "store/views/core_data.h"

namespace core {

// What the configuration depends on beside stored data.
struct Surroundings {
  Loader& CoreLoader;
  std::string LogFolder;
  ProtocolServers Servers;
};

Result<Config> BuildConfig(const store::CoreData& data, const SubscriptionOutbounds& subscriptions,
                           const Surroundings& surroundings);

// The same from what is stored now. Any thread may use it.
class Builder {
 public:
  struct Sources {
    db::Database& Database;
    const store::Settings& Settings;

    // Renews clients that are due and switches off those that ran out, so that the configuration shows it.
    std::function<void()> SettleTraffic = [] {};
    std::function<Result<SubscriptionOutbounds>()> Subscriptions = [] { return SubscriptionOutbounds(); };
  };

  Builder(Sources sources, Surroundings surroundings)
      : sources_(std::move(sources)), surroundings_(std::move(surroundings)) {}

  Result<Config> GetXrayConfig() const;

 private:
  const Sources sources_;
  const Surroundings surroundings_;
};

}  // namespace core
