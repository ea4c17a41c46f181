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
  };
  Servers(Storage& storage, Hooks hooks);

  // The servers log in with it at their relays in the core, and so does the core at the server for its
  // AmneziaWG outbounds.
  const std::string Password;

  servers::RelayGates RelayGates;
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
