// The wing of the panel's own requests to other machines, which may leave through the core.
#pragma once

#include "host/remote_documents.h"
#include "net/http_client.h"
#include "store/panel/egress.h"
#include "wiring/core.h"

namespace wiring {

struct Outside {
  Outside(Storage& storage, Core& core);

  const net::HttpClient Http;
  const store::Egress Egress;
  host::RemoteDocuments Documents;
};

}  // namespace wiring
