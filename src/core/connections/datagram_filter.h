// Builds the filter that drops the datagrams of single clients.
#pragma once

#include <span>

#include "core/connections/core_sockets.h"

namespace core {

// A peer with port 0 is dropped on all its ports. Without peers, the filter is empty.
DatagramFilter DropDatagramsFrom(std::span<const Peer> peers);

}  // namespace core
