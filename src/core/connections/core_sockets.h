// The sockets of the running core, which the panel may reach as its parent. Thread-safe.
#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

#include "base/result.h"
#include "net/io/endpoint.h"

struct sock_filter;

namespace core {

// A connection over TCP or a Unix socket.
struct Connection {
  std::int64_t Port = 0;  // the core's
  std::string Path;  // the core's, for a Unix socket; that of an abstract one begins with "@"
  net::Endpoint From;  // empty for a Unix socket
};

// What decides about the datagrams that a socket receives, as the kernel runs it.
using DatagramFilter = std::vector<sock_filter>;

class CoreSockets {
 public:
  // Takes the best way that this machine allows for the child process.
  static std::unique_ptr<CoreSockets> Of(int process);
  virtual ~CoreSockets() = default;

  // Calls `isMeant` for every connection, and ends those for which it returns true. Does nothing once the
  // core has exited.
  virtual Result<void> EndIf(const std::function<bool(const Connection&)>& isMeant) const = 0;

  // Attaches the filters to the core's UDP sockets on these ports, in place of their earlier ones. An empty
  // filter lets everything pass.
  virtual Result<void> Filter(const std::map<std::int64_t, DatagramFilter>& byPort) const = 0;

  // Stops datagrams to this address from reaching the core's present UDP sockets, for good. Those that are
  // opened afterwards get them all.
  virtual Result<void> Retire(const net::Endpoint& own) const = 0;

  // See Connections::Obstacle.
  virtual std::string Obstacle() const = 0;
};

// A filter that drops the datagrams of single clients. Of a client with port 0, all datagrams are dropped,
// whatever their port. Without clients, the filter is empty.
DatagramFilter DropDatagramsFrom(std::span<const net::Endpoint> clients);

// Returns the second choice for machines on which the core's sockets can't be duplicated: the kernel ends
// connections for a process that may administer the network. Returns null if this one may not.
std::unique_ptr<CoreSockets> DiagnoseSockets();

// Ends what these visitors have open to other programs of this machine, such as a proxy in front of the core,
// and returns who had anything open. Spares the programs of root and of the panel's own user, such as remote
// logins: a proxy may have been told a visitor that somebody has made up.
Result<std::set<net::Endpoint>> EndAtProxies(const std::set<net::Endpoint>& visitors);

// Returns how long ago something last came over each connection of this machine, by its other end. That is
// data, or the acknowledgement of data, and not of a probe whether the other end is still there.
Result<std::unordered_map<net::Endpoint, std::chrono::milliseconds>> SilenceByPeer();

}  // namespace core
