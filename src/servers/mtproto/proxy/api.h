// The HTTP API of a proxy, for the panel. Every request needs the token, as "Authorization: Bearer TOKEN".
#pragma once

#include "servers/mtproto/proxy/proxy.h"
#include "web/http.h"

namespace servers::mtproto {

// GET /stats returns {"users": {"NAME": {"connections": 1, "bytes_in": 10, "bytes_out": 20}}}.
// PUT /secrets takes {"secrets": {...}} in place of all clients; ReadClients tells their form.
// POST /secrets/NAME/reset-quota lets the client use its quota anew.
// The proxy must outlive the handler.
web::Handler ApiOf(Proxy& proxy, std::string token);

}  // namespace servers::mtproto
