// The scheme and host under which a request reached the subscription server, possibly through a reverse
// proxy.
#pragma once

#include "store/panel/settings.h"
#include "web/http.h"

namespace subscription {

struct Origin {
  std::string Scheme;
  std::string Host;  // an IPv6 address may be in brackets
  std::string HostWithPort;
};

// Believes forwarding headers only from the peers in the setting trustedProxyCIDRs, and logs when it ignores
// them.
Origin ResolveRequest(const web::Request& request, const store::Settings& settings);

// Whether another debug message about a request may be written. Strangers cause them, and could push
// everything else out of the log file: so after the first hundred there is only one a second. Thread-safe.
bool MayLogRequest();

}  // namespace subscription
