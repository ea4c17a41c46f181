// Connections through a SOCKS5 proxy, which resolves the host's name by itself.
#pragma once

#include "net/client_stream.h"

namespace net {

// `proxy` is "socks5://host:port", or "socks5://name:password@host:port" for one that asks for them.
Result<ClientStream> DialThroughSocks(const Context& context, const std::string& proxy,
                                      const std::string& host, std::uint16_t port);

}  // namespace net
