// The steps of the Builder that concern the whole draft of a configuration.
//
// Some of them add bridges. A bridge is a SOCKS inbound on loopback, with a routing rule ahead of the others
// that leads to the outbound or balancer that the operator chose. One whose tag is taken or whose target
// doesn't exist is skipped with a warning.
#pragma once

#include "core/assembly/draft.h"
#include "net/own_hosts.h"
#include "store/views/core_data.h"

namespace core {

// Keeps connections from going round in circles through this server, which would use up the core's sockets:
// leaves out the inbounds that send strangers back to themselves, and the outbounds whose connections come
// back to this server and leave it the same way again. The draft notes them with their reasons. Call it when
// the inbounds and outbounds are complete, but for the panel's own.
void BreakCircles(Draft& draft, const store::CoreData& data, net::OwnHosts& hosts);

// Adds the bridge for the panel's own requests. Does nothing if `target` is "".
void InjectPanelEgress(Draft& draft, const std::string& target);

// Adds one bridge for the requests to each of these nodes.
void InjectNodeEgresses(Draft& draft, std::span<const store::NodeEgress> nodes);

// Adds in advance the rules and balancers for bridges that are opened while the core runs.
void InjectSpareBridges(Draft& draft);

// Adds a bridge for each MTProto inbound that routes its connections through the core. `inbounds` are this
// panel's enabled inbounds.
void InjectMtprotoEgress(Draft& draft, std::span<const Inbound> inbounds);

// Lets the core ask those of its DNS servers that are in private networks or on this machine, also if clients
// are kept from there. Does nothing for a server that the rules reach through a proxy.
void ReachDnsServers(Draft& draft);

// Keeps clients out of private networks and away from this machine's own services. Routing rules can't
// do that, as an app may ask for a name that leads there. So only the final rules of an outbound let such a
// connection pass: the operator's, or those of a copy that the outbound gets for a rule that names private
// addresses. Such a copy opens these and no others, for clients of SOCKS, HTTP and the panel's own servers. A
// rule with a list, such as "geoip:private", opens neither loopback nor what a cloud tells only its servers.
//
// The core blocks private addresses by itself, but not for what comes over SOCKS and HTTP. Where people have
// such an inbound, this closes the outbounds for everybody. The operator's own connections then take copies
// that are as open as he made them: those of tunnels, of the template's inbounds and of the panel, and the
// core's questions to DNS servers. Where a rule leads them to a balancer of such outbounds alone,
// connections to private addresses take the copy of its first one. Through balancers and loopback outbounds
// themselves, nobody reaches a private address.
//
// Call it after the steps that lead bridges to outbounds, and before HideCorePorts.
void GuardPrivateNetworks(Draft& draft);

}  // namespace core
