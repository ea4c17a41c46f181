/*
 * Falls back from an inbound's external proxies to one endpoint at its own address and port.
 */
#include "subscription/collect/entry.h"

namespace subscription {

std::vector<Endpoint> AdvertisedEndpoints(const InboundView& inbound, const std::string& address) {
  if (!inbound.ExternalProxies.empty()) return inbound.ExternalProxies;
  return {{.Address = address, .Port = inbound.Row.Port, .ForceTls = "same"}};
}

}  // namespace subscription
