// How the client of an entry secures its connection, in all formats alike:
//
//   const ClientTls own = TlsOf(entry, RealityNames::Random);
//   for (const Endpoint& endpoint : entry.Endpoints) write(TlsAt(entry, endpoint, own));
#pragma once

#include "model/stream/client_tls.h"
#include "subscription/collect/entry.h"

namespace subscription {

// Returns what holds at the inbound itself. REALITY's spider path is stable for the client.
ClientTls TlsOf(const Entry& entry, RealityNames names);

// Returns what holds at the endpoint, which may override `own`, the result of TlsOf.
ClientTls TlsAt(const Entry& entry, const Endpoint& endpoint, ClientTls own);

}  // namespace subscription
