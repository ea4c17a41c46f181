// The panel's own servers of one protocol, for code that treats all such protocols alike.
#pragma once

#include "servers/client_ips.h"
#include "servers/traffic.h"

namespace servers {

// An inbound that is to be served, and has no server, or one that still runs with earlier settings.
struct UnservedInbound {
  std::string Tag;
  std::string Reason;
};

// Thread-safe.
class ProtocolServers {
 public:
  virtual void StopAll() = 0;

  // Like StopAll, but for good: no inbound is served from then on.
  virtual void End() = 0;

  // Returns one delta for each client with traffic since the last call, including that of servers that were
  // stopped since.
  virtual std::vector<ClientTrafficDelta> CollectClientTraffic() = 0;

  // Returns the emails of the clients that are connected. Some servers only know what the last
  // CollectClientTraffic has found.
  virtual std::vector<std::string> GetActiveClients() const = 0;

  // Returns from where the clients are connected, and when each was last heard from there, for the IP limit.
  virtual ClientIPs GetClientIPs() const = 0;

  // Ends what the client has open from this address; the app may come back. Returns whether these servers can
  // do that.
  virtual bool EndFrom(const std::string& /*email*/, const std::string& /*address*/) { return false; }

  // Returns the inbounds that are to be served and aren't, or not as they are stored. Waits for nothing.
  virtual std::vector<UnservedInbound> Unserved() const = 0;

  // Whether the inbound has a server on this port. Waits for nothing.
  virtual bool HoldsPort(std::int64_t inboundId, std::int64_t port) const = 0;

 protected:
  ~ProtocolServers() = default;
};

}  // namespace servers
