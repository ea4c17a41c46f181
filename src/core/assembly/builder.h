// Assembles the core's configuration from the template and the stored inbounds, clients and nodes.
//
// Repairs are made only in the result, never in the database. The same data always gives the same bytes.
#pragma once

#include <set>

#include "core/assembly/amneziawg_outbounds.h"
#include "core/assembly/outbounds.h"
#include "net/own_hosts.h"
#include "store/views/core_data.h"

namespace core {

// Thread-safe.
class Builder {
 public:
  struct Sources {
    db::Database& Database;
    const store::Settings& Settings;
    Loader& CoreLoader;
    std::string LogFolder;
    ServerAccess Servers;
    net::OwnHosts& Hosts;
  };
  struct Hooks {
    // Called before the data is read. Renews the clients that are due and disables the depleted and expired
    // ones, so that the configuration reflects that.
    std::function<void()> SettleTraffic = [] {};

    // Returns the outbounds of the outbound subscriptions. A failure is logged, and the configuration is
    // built without them.
    std::function<Result<SubscriptionOutbounds>()> Subscriptions = [] { return SubscriptionOutbounds(); };

    // Returns the traffic rows of clients who are to be left out although they may connect.
    std::function<std::set<std::int64_t>()> KeptOut = [] { return std::set<std::int64_t>(); };
  };

  Builder(Sources sources, Hooks hooks) : sources_(std::move(sources)), hooks_(std::move(hooks)) {}

  const ServerAccess& Servers() const { return sources_.Servers; }

  // Builds the configuration from what is stored now. May write (through SettleTraffic) and run the loader,
  // so never call it inside a write.
  Result<Config> GetXrayConfig() const;

  // Like GetXrayConfig, with another template than the stored one.
  Result<Config> GetConfigWith(const std::string& configTemplate) const;

  // Like GetConfigWith, but leaves out all clients and writes nothing.
  Result<Config> Preview(const std::string& configTemplate) const;

  // Returns the tags to which the rules of a configuration may lead, also those of outbounds that the core
  // makes by itself.
  Result<std::set<std::string, std::less<>>> TargetsIn(const Config& config) const;

 private:
  Result<Config> build(store::CoreData data) const;
  void keepOut(store::CoreData& data) const;
  SubscriptionOutbounds readSubscriptions() const;

  const Sources sources_;
  const Hooks hooks_;
};

}  // namespace core
