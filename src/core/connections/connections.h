// The connections that clients have open to one run of the core, and a way to end those of one client alone,
// which the core's API can't.
//
//   TRY(api.RemoveUser(tag, name));  // first, or his app is back at once
//   for (const Unended& left : connections.End({{name, DoorOf(inbound)}})) ...
//
// Thread-safe.
#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "core/config/document.h"
#include "core/connections/openings.h"
#include "net/io/endpoint.h"

namespace core {

// The properties of an inbound by which its connections are found.
struct Door {
  std::string Tag;
  std::string Protocol;
  std::int64_t Port = 0;
  std::string SocketPath;  // in place of a port; see SocketPathOf
  unsigned Transports = 0;  // see model/ports.h

  // A proxy in front tells the core where clients come from.
  bool AcceptsProxyProtocol = false;

  // The access log names the source of each connection over TCP that a client uses.
  bool NamesAll = false;
};
Door DoorOf(const InboundConfig& inbound);

// Whether the core itself ends what a client has open when he is removed. It may list him for minutes
// afterwards.
bool EndsWithItsUser(const Door& door);

// Returns how long the core may go on listing a client as online after the last that it heard from him.
std::chrono::seconds FadingTime(const Door& door);

// Somebody who is no longer served on an inbound.
struct Leaver {
  std::string Name;  // in the core; "" for whoever is connected
  core::Door Door;
  std::vector<std::string> Addresses;  // only what comes from these, as the core lists them; empty for all
  std::size_t Credential = 0;  // a hash of what he was let in with; 0 if that can't let him in again

  // He is still connected after a call of End. So he may share a connection with others, who are then cut off
  // with him.
  bool IsMissed = false;
};

// A leaver whose connections may still be open.
struct Unended {
  core::Leaver Leaver;
  std::string Reason;
};

// Something came from a client at this address.
struct Sighting {
  std::string Name;  // in the core
  std::string Address;  // as the core lists it
  std::chrono::milliseconds Ago{};
};

// Somebody has opened a connection, or a flow within one.
struct Arrival {
  std::string Name;  // in the core
  std::string InboundTag;
  std::string Address;  // as the core lists it

  auto operator<=>(const Arrival&) const = default;
};

class Connections {
 public:
  virtual ~Connections() = default;

  // Ends the connections that the leavers have open at this moment, and returns what couldn't be ended. Where
  // nobody can tell whose a connection is, as on SOCKS inbounds, it ends all of that inbound.
  //
  // Looks at all the core's sockets, which may take 100 ms with 10,000, so call it once for all who leave
  // together. Datagrams from a leaver's address and port are dropped until the core must have let go of him;
  // his app may come back from a new port.
  //
  // A connection is missed if the core didn't log it, as one to Hysteria that carries only UDP, if it has
  // moved to another address, or if a proxy sends others through it, too. Then the client is still connected
  // after FadingTime. Call this again with IsMissed, and then with the addresses that the core lists, and ""
  // for the name: others behind the same addresses are cut off, too.
  //
  // When an inbound is removed, the core ends what is connected over UDP. For the rest, call this with "" and
  // without addresses.
  virtual std::vector<Unended> End(std::span<const Leaver> leavers) = 0;

  // Passes everybody who arrives from now on to `judge`, and ends at once what that returns, as End does.
  // Call it once. `judge` runs on another thread.
  using Judge = std::function<std::vector<Leaver>(const Arrival& arrival)>;
  virtual void Watch(Judge judge) = 0;

  // Ends the connections over TCP to these doors that have been in use for seconds although the access log
  // names nobody there, as when a call goes on over another connection than the one on which it began. Does
  // nothing where honest connections may have no name, either. Finds them at the second call, seconds later.
  virtual void EndNameless(std::span<const Door> doors) = 0;

  // Returns who has by far the most flows open, as far as the access log tells, and counts him anew. The name
  // is empty if nobody stands out, or has at least `fewest`. May take as long as End.
  virtual Opener TakeGreediest(std::size_t fewest) = 0;

  // Lets the datagrams of clients pass again who were cut off by End, and are served again with the same
  // credential. What they had open over UDP goes on.
  virtual void Readmit(std::span<const Leaver> returned) = 0;

  // Returns who has connected since the last call, or opened a flow within a connection. Of the `watched`
  // clients it also returns when their open connections over TCP were last in use. Leaves out who comes by a
  // proxy on this machine. Meant for one caller, every second or more often.
  virtual std::vector<Sighting> TakeSightings(const std::vector<std::string>& watched) = 0;

  // Stops datagrams to this address from reaching the core's sockets. Call it when an inbound is gone whose
  // sockets the core has left open.
  virtual Result<void> Retire(const net::Endpoint& address) = 0;

  // Returns "" if this machine lets the panel end single connections, or why it doesn't: "forbidden",
  // "oldKernel", or "onlyTcp" if it can't end those over UDP. For the page of the core.
  virtual std::string Obstacle() const = 0;
};

}  // namespace core
