// One client on one inbound: the unit from which links, Clash proxies and Xray configurations are written.
#pragma once

#include <memory>

#include "model/panel/subscription_formats.h"
#include "subscription/collect/inbound_view.h"

namespace subscription {

using Format = SubscriptionFormat;

struct Entry {
  std::shared_ptr<const InboundView> Inbound;
  ::Client Client;  // with the flow, password, tunnel keys and addresses that it has on this inbound
  ClientTraffic Traffic;
  std::string Address;  // where clients reach the inbound itself

  // Never empty. The hosts that apply to the client, else the inbound's external proxies, else its own
  // address.
  std::vector<Endpoint> Endpoints;
};

// Returns the endpoints that an inbound has without its hosts: its external proxies, else its own address.
std::vector<Endpoint> AdvertisedEndpoints(const InboundView& inbound, const std::string& address);

}  // namespace subscription
