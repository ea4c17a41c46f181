// The PROXY protocol, in which a proxy in front tells from where a connection comes. Its header comes before
// all other bytes.
#pragma once

#include <optional>

#include "net/io/endpoint.h"

namespace servers::mtproto {

struct ProxyHeader {
  std::size_t Size = 0;  // of the bytes that it takes
  std::optional<net::Path> Visit;  // absent if the proxy itself is the visitor
};

// Reads either version. Returns nullopt if more must arrive first.
Result<std::optional<ProxyHeader>> ReadProxyHeader(std::string_view bytes);

// Returns the header of version 1.
std::string ProxyHeaderFor(const net::Path& visit);

}  // namespace servers::mtproto
