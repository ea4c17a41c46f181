// The connections that clients have open to one run of the core, and a way to end those of one client alone,
// which the core's API can't.
//
//   TRY(api.RemoveUser(tag, email));  // first, or his app is back at once
//   for (const Unended& left : connections.End({{email, DoorOf(inbound)}})) ...
//
// Thread-safe.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "core/config/document.h"

namespace core {

// What the connections of an inbound are found by.
struct Door {
  std::string Tag;
  std::string Protocol;
  std::int64_t Port = 0;
  std::string Network;  // of its stream settings, such as "xhttp"
  bool IsHttp3 = false;
};
Door DoorOf(const InboundConfig& inbound);

// Somebody who is no longer served on an inbound.
struct Leaver {
  std::string Email;  // "" for all who are connected to the inbound
  core::Door Door;
};

// What may still be open.
struct Unended {
  core::Leaver Leaver;
  std::string Reason;
};

class Connections {
 public:
  virtual ~Connections() = default;

  // Ends the connections that the leavers have open at this moment, and returns what couldn't be ended. Looks
  // at all the core's sockets once, which takes some 30 ms with 10,000, so call it once for all who leave
  // together. Later connections are left alone.
  virtual std::vector<Unended> End(std::span<const Leaver> leavers) = 0;

  // Returns why this machine doesn't let the panel end single connections, or "". For the page of the core.
  virtual std::string Obstacle() const = 0;
};

}  // namespace core
