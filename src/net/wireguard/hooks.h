// An engine's links to the world around it.
#pragma once

#include <functional>

#include "base/time/time.h"
#include "net/io/endpoint.h"
#include "net/io/loop.h"
#include "net/wireguard/outgoing.h"

namespace net::wireguard {

// Callbacks run inside the engine's functions. The bytes that they get are valid only during the call.
struct Hooks {
  // Sends a datagram, or drops it. It must not call the engine.
  std::function<void(const Path& path, std::string_view datagram)> Transmit;

  // Optional. Returns room for a transport message of `size` bytes, which the engine writes at once. Whoever
  // gave the room seals and sends the message later, in place of Transmit.
  std::function<Buffer(const Path& path, std::size_t size, const Sealing& sealing)> MakeRoom;

  // Takes a decrypted IP packet whose source address belongs to the peer that sent it. Of the engine's
  // functions it may call Send and the const ones.
  std::function<void(std::string_view packet)> Deliver;

  // Optional. Takes a line for a debug log about each step of a handshake; it never holds a secret. Strangers
  // can cause thousands a second. It must not call the engine.
  std::function<void(std::string_view line)> Trace;

  // For all timers.
  std::function<Moment()> SteadyClock = std::chrono::steady_clock::now;

  // For the time inside initiations and chain packets, and for the status.
  Clock WallClock = SystemClock;
};

}  // namespace net::wireguard
