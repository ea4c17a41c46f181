#include "model/stream/transports.h"

#include <algorithm>

std::span<const StreamTransport> StreamTransports() {
  static constexpr StreamTransport transports[] = {
      {.Name = "tcp", .OtherName = "raw", .FitsReality = true, .MayExpectProxy = true},
      {.Name = "ws",
       .OtherName = "websocket",
       .IsHttp = true,
       .IsUpgrade = true,
       .HasPath = true,
       .MayExpectProxy = true},
      {.Name = "httpupgrade", .IsHttp = true, .IsUpgrade = true, .HasPath = true, .MayExpectProxy = true},
      {.Name = "xhttp",
       .OtherName = "splithttp",
       .IsHttp = true,
       .HasPath = true,
       .FitsReality = true,
       .IsSplit = true},
      {.Name = "grpc", .IsHttp = true, .FitsReality = true},
      {.Name = "kcp", .OtherName = "mkcp", .IsOverUdp = true},
      {.Name = "xdrive"},
      {.Name = "hysteria", .IsOverUdp = true},
      {.Name = "masque"},
      {.Name = "quic", .IsOverUdp = true},  // which only older cores have
  };
  return transports;
}

const StreamTransport* FindTransport(std::string_view network) {
  if (network.empty()) return nullptr;
  const auto found = std::ranges::find_if(StreamTransports(), [&](const StreamTransport& transport) {
    return transport.Name == network || transport.OtherName == network;
  });
  return found == StreamTransports().end() ? nullptr : &*found;
}
