// Builds the filter that drops the datagrams of single clients.
#pragma once

#include <span>

#include "core/connections/core_sockets.h"

namespace core {

// One with port 0 is dropped on all its ports. Without any, the filter is empty.
DatagramFilter DropDatagramsFrom(std::span<const net::Endpoint> clients);

}  // namespace core
