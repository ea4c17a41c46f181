#include "servers/amneziawg/meter.h"

namespace servers::amneziawg {

std::vector<ClientTrafficDelta> Meter::Collect() {
  std::vector<ClientTrafficDelta> traffic;
  for (const auto& [client, moved] : std::exchange(moved_, {}))
    traffic.push_back({.TrafficID = client->Peer.TrafficID,
                       .Email = client->Peer.Email,
                       .Up = moved.Up,
                       .Down = moved.Down});
  return traffic;
}

}  // namespace servers::amneziawg
