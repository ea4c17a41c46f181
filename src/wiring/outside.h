// The wing of the panel's own requests to other machines, which may leave through the core.
#pragma once

#include "base/process/environment.h"
#include "host/remote_documents.h"
#include "net/http_client.h"
#include "store/panel/egress.h"
#include "wiring/core.h"

namespace wiring {

struct Outside {
  Outside(Storage& storage, Core& core);

  const net::HttpClient Http;
  const store::Egress Egress;
  const std::function<std::string()> Proxy = [this] { return Egress.PanelEgressProxyURL(); };
  host::RemoteDocuments Documents;
};

// Returns the address that the operator has set in place of the `usual` one, such as a mirror's.
std::string AddressOr(const Environment& environment, const char* variable, const char* usual);

// Returns the folder of the keys that only others can give.
std::string KeysFolder(const Environment& environment);

}  // namespace wiring
