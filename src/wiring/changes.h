// The wing of all changes of inbounds and clients.
#pragma once

#include "changes/clients/bulk.h"
#include "changes/clients/directory.h"
#include "changes/clients/groups.h"
#include "changes/clients/resets.h"
#include "changes/clients/transfer.h"
#include "changes/inbounds/balancers.h"
#include "changes/inbounds/hosts.h"
#include "changes/inbounds/inbounds.h"
#include "store/clients/devices.h"
#include "wiring/core.h"

namespace wiring {

struct Changes {
  Changes(Storage& storage, Servers& servers, Core& core, runtime::Router& router,
          const changes::Hooks& hooks);

  // The ways from a change to the core, the nodes and the pages. Services of other wings that make changes
  // take them, too.
  runtime::Router& Router;
  const changes::Hooks Hooks;

  store::ClientTombstones Tombstones;
  store::ClientTables Tables;
  changes::InboundLocks Locks;
  changes::ClientLocks ClientLocks;
  changes::InboundClients InboundClients;
  changes::Directory Directory;
  changes::BulkClients BulkClients;
  changes::ClientResets ClientResets;
  changes::ClientTransfer ClientTransfer;
  changes::Groups Groups;
  changes::Hosts Hosts;
  changes::SubBalancers SubBalancers;
  store::Devices Devices;
  net::ServedCertificates Certificates;
  changes::Inbounds Inbounds;
};

}  // namespace wiring
