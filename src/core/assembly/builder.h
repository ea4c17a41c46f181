// From stored data to the core's configuration.
//
// Nothing is written: what the steps repair stays as it is in the database. The same data always gives the
// same bytes.
#pragma once

#include "core/assembly/outbounds.h"
#include "core/assembly/relays.h"
#include "store/views/core_data.h"

namespace core {

// Any thread may use it.
class Builder {
 public:
  struct Sources {
    db::Database& Database;
    const store::Settings& Settings;
    Loader& CoreLoader;
    std::string LogFolder;
    ProtocolServers Servers;
  };
  struct Hooks {
    // Renews clients that are due and switches off those that ran out, so that the configuration shows it.
    std::function<void()> SettleTraffic = [] {};
    std::function<Result<SubscriptionOutbounds>()> Subscriptions = [] { return SubscriptionOutbounds(); };
  };

  Builder(Sources sources, Hooks hooks) : sources_(std::move(sources)), hooks_(std::move(hooks)) {}

  // Builds the configuration from what is stored now.
  Result<Config> GetXrayConfig() const;

 private:
  Result<Config> build(const store::CoreData& data, const SubscriptionOutbounds& subscriptions) const;

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace core
