// The wing of what subscriptions are made from. Its caches outlive the restarts of the subscription server.
#pragma once

#include "db/share.h"
#include "subscription/collect/collector.h"
#include "subscription/collect/external_sources.h"
#include "subscription/collect/inbound_views.h"
#include "subscription/happ/service.h"
#include "subscription/link_provider.h"
#include "subscription/routing/json_routing.h"
#include "subscription/routing/resolver.h"
#include "subscription/serving/fetch_log.h"
#include "wiring/host.h"

namespace wiring {

struct Subscriptions {
  Subscriptions(Storage& storage, Outside& outside, Host& host, const web::Languages& languages);

  db::Share Database;  // a flood of fetches leaves connections to the panel
  subscription::InboundViews Inbounds;
  subscription::ExternalSources External;
  const subscription::Collector Collector;
  subscription::RemoteRoutingResolver Routing;
  subscription::JsonRouting JsonRouting;
  subscription::FetchLog Fetches;
  const subscription::LinkProvider Links;
  const subscription::HappService Happ;
};

}  // namespace wiring
