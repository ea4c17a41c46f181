// Builds the filter that drops the datagrams of single clients.
#pragma once

#include <span>

#include "core/connections/core_sockets.h"

namespace core {

// Of a client with port 0, all datagrams are dropped, whatever their port. `quicIds` are connections whose
// datagrams are dropped wherever they come from; see QuicConnection. With neither, the filter is empty.
DatagramFilter DropDatagramsFrom(std::span<const net::Endpoint> clients,
                                 std::span<const std::uint32_t> quicIds = {});

}  // namespace core
