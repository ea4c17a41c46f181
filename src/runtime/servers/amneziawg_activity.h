// What the AmneziaWG servers know about their clients, for the log page.
#pragma once

#include "db/handle.h"
#include "servers/amneziawg/servers.h"

namespace runtime {

struct PeerActivity {
  std::string Interface;  // "awg7"
  std::string Tag;  // of the inbound
  std::int64_t InboundId = 0;
  std::string Email;
  std::string Endpoint;  // the client's current address and port
  std::string AllowedIPs;  // its addresses in the tunnel, separated by ", "
  UnixMs Handshake = 0;  // the latest; 0 for none
  std::int64_t Up = 0;  // bytes received from the client
  std::int64_t Down = 0;  // bytes sent to it
  bool Online = false;

  static std::span<const Field> Fields();
};

// Returns up to `count` clients, those with the latest handshake first. With a filter, only those that have
// it in one of their texts, in whatever case. A failure to read the inbounds is logged.
std::vector<PeerActivity> GetPeerActivity(db::Handle& handle, const servers::amneziawg::Servers& servers,
                                          std::size_t count, std::string_view filter, UnixMs now);

// Returns what the server of one inbound knows about its clients. Empty unless this panel serves it itself
// and not in the kernel. Fails for an inbound of another protocol. No route leads here.
Result<servers::amneziawg::Diagnostics> GetAmneziaWGDiagnostics(db::Handle& handle,
                                                                const servers::amneziawg::Servers& servers,
                                                                std::int64_t inboundId);

}  // namespace runtime
