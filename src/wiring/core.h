// The wing of the Xray core: its configuration, its process and its data files.
#pragma once

#include "base/threads/event_bus.h"
#include "core/assembly/builder.h"
#include "core/bridges.h"
#include "core/geodata/store.h"
#include "core/queries.h"
#include "core/service.h"
#include "core/template/template.h"
#include "core/trial/trials.h"
#include "wiring/servers.h"

namespace wiring {

struct Core {
  struct Hooks {
    std::function<void(Event)> Publish = [](Event) {};  // must not block
    std::function<void()> SettleTraffic = [] {};  // see core::Builder::Hooks
    std::function<Result<core::SubscriptionOutbounds>()> Subscriptions = [] {  // see core::Builder::Hooks
      return core::SubscriptionOutbounds();
    };
    std::function<void()> Starting = [] {};  // see core::XrayService::Hooks
    net::OwnHosts::PublicAddresses PublicAddresses = [] { return std::vector<std::string>(); };
  };
  Core(Storage& storage, Servers& servers, Hooks hooks);

  const std::unique_ptr<core::Loader> Loader;
  net::OwnHosts Hosts;
  const core::Builder Builder;
  const core::Trials Trials;
  core::XrayService Xray;
  const core::OutboundBridges Bridges;
  core::Template Template;
  core::GeodataStore Geodata;
};

}  // namespace wiring
