// What the kernel tells of the clients of AmneziaWG inbounds: their traffic, when they were last connected,
// and from where. The core never sees this traffic.
//
// A byte is returned once. The counters of an interface begin at zero, and so does what is known of it; where
// the panel has taken an interface over, the first reading only shows where to begin. Thread-safe.
#pragma once

#include "base/threads/guarded.h"
#include "base/time/time.h"
#include "servers/amneziawg/instance.h"
#include "servers/client_ips.h"
#include "servers/traffic.h"

namespace servers::amneziawg {

// A client's line in the output of `awg show INTERFACE dump`.
struct KernelPeer {
  std::string PublicKey;
  std::string Endpoint;  // "" if it has never connected
  std::int64_t LatestHandshake = 0;  // Unix seconds; 0 for none
  std::int64_t RxBytes = 0;  // received from the client
  std::int64_t TxBytes = 0;  // sent to it
};
Result<std::vector<KernelPeer>> ParseDump(std::string_view dump);

class KernelPeers {
 public:
  enum class Counted { Return, Skip };  // what becomes of the traffic in a reading

  // Takes a reading of the inbound's interface, and returns the traffic since the last one. Forgets all peers
  // but those of the instance.
  std::vector<ClientTrafficDelta> Read(const Instance& instance, std::span<const KernelPeer> reading,
                                       UnixMs now, Counted counted = Counted::Return);

  // Forgets the inbound's interface, as it is gone.
  void Forget(std::int64_t inboundId);

  // Returns what was seen within the last 30 minutes.
  ClientIPs GetClientIPs() const;

  // Returns the emails of the clients that had a handshake in the last 3 minutes.
  std::vector<std::string> GetOnlineClients(UnixMs now) const;

 private:
  struct Known {
    std::string Email;
    MovedBytes Counted;
    std::int64_t LatestHandshake = 0;
    Sightings Addresses;
  };
  // By inbound id and public key.
  Guarded<std::map<std::int64_t, std::map<std::string, Known>>> peers_;
};

}  // namespace servers::amneziawg
