// The wing of what subscriptions are made from. Its caches outlive the restarts of the subscription server.
#pragma once

#include "subscription/collect/collector.h"
#include "subscription/collect/external_sources.h"
#include "subscription/collect/inbound_views.h"
#include "subscription/routing/json_routing.h"
#include "subscription/routing/resolver.h"
#include "wiring/outside.h"

namespace wiring {

struct Subscriptions {
  Subscriptions(Storage& storage, Outside& outside);

  subscription::InboundViews Inbounds;
  subscription::ExternalSources External;
  const subscription::Collector Collector;
  subscription::RemoteRoutingResolver Routing;
  subscription::JsonRouting JsonRouting;
};

}  // namespace wiring
