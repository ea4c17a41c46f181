// The wing of what subscriptions are made from. Its caches outlive the restarts of the subscription server.
#pragma once

#include "subscription/collect/collector.h"
#include "subscription/collect/external_sources.h"
#include "subscription/collect/inbound_views.h"
#include "wiring/outside.h"

namespace wiring {

struct Subscriptions {
  Subscriptions(Storage& storage, Outside& outside);

  subscription::InboundViews Inbounds;
  subscription::ExternalSources External;
  const subscription::Collector Collector;
};

}  // namespace wiring
