// What an operator may want to know about a running AmneziaWG server.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/time/time.h"

namespace servers::amneziawg {

struct ClientDiagnostic {
  std::string Email;
  UnixMs LastHandshake = 0;  // 0: none since the server has started
  std::uint64_t RxBytes = 0;  // received from the client
  std::uint64_t TxBytes = 0;  // sent to it
  std::string Endpoint;  // its current address and port; "" if it has never connected
  std::string AllowedIPs;  // its addresses in the tunnel, separated by ", "

  // Whether it has connected since the server has started. It may have left.
  bool Connected() const { return LastHandshake > 0; }
};

struct Diagnostics {
  bool Running = false;
  std::uint16_t ListenPort = 0;
  std::size_t Peers = 0;  // that may connect
  std::vector<ClientDiagnostic> Clients;
};

}  // namespace servers::amneziawg
