// The client's side of a connection, which follows from an entry and its endpoint in all formats alike:
//
//   const ClientTls own = TlsOf(entry, RealityNames::Random);
//   for (const Endpoint& endpoint : entry.Endpoints) write(TlsAt(entry, endpoint, own));
#pragma once

#include "model/stream/client_tls.h"
#include "subscription/collect/endpoint.h"
#include "subscription/collect/entry.h"

namespace subscription {

// Returns the text from which the client's REALITY spider path is derived.
const std::string& SubKey(const Client& client);

// Returns the client's flow, or "" if the inbound can't carry one with this security.
std::string_view VlessFlow(const Entry& entry, std::string_view security);

// For a 2022 method, the inbound's key and a ":" come before the client's.
std::string ShadowsocksPassword(const Entry& entry);

// Returns what holds at the inbound itself. REALITY's spider path is stable for the client.
ClientTls TlsOf(const Entry& entry, RealityNames names);

// Returns what holds at the endpoint, which may override `own`, the result of TlsOf.
ClientTls TlsAt(const Entry& entry, const Endpoint& endpoint, ClientTls own);

// Applies the endpoint's host header, path, socket options and masks to a copy of the stream settings, for
// the formats that write whole streams.
void ApplyHostStreamOverrides(const Endpoint& endpoint, json::object& stream);

// Appends the masks of `added` to those of `base`. The base's "quicParams" win, but port hopping alone takes
// the added ones beside it; of other members, the added ones win. A base that is not an object counts as
// empty.
json::object MergeFinalMask(const json::value& base, const json::object& added);

}  // namespace subscription
