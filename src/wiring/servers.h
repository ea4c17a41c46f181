// The wing of the panel's own protocol servers, which follow the stored inbounds. Without such inbounds they
// have no thread.
#pragma once

#include "runtime/servers/amneziawg_sync.h"
#include "runtime/servers/mtproto_sync.h"
#include "runtime/servers/tuic_sync.h"
#include "servers/amneziawg/kernel_readiness.h"
#include "wiring/storage.h"

namespace wiring {

struct Servers {
  struct Hooks {
    std::function<void()> EgressMoved;  // see runtime::AmneziaWGSync
    runtime::TellCore TellCore;  // for all servers with relays
  };
  Servers(Storage& storage, Hooks hooks);

  // The servers' clients are known by it at their relays in the core (servers::RelayId), and the core logs in
  // with it at the server for its AmneziaWG outbounds.
  const std::string Password;

  servers::tuic::Servers Tuic;
  servers::amneziawg::Servers AmneziaWG;
  servers::amneziawg::Outbounds AmneziaWGOutbounds;
  servers::amneziawg::HostReadiness KernelReadiness;
  servers::mtproto::Servers Mtproto;

  runtime::TuicSync TuicSync;
  runtime::AmneziaWGSync AmneziaWGSync;
  runtime::MtprotoSync MtprotoSync;

  // One for each protocol that the core doesn't serve. Whatever concerns all of them goes over this list:
  // changes, jobs, traffic, ports, troubles, imports and the panel's end.
  const std::vector<runtime::ProtocolSync*> All;
};

}  // namespace wiring
