// A download on one QUIC stream over loopback, each end on a thread of its own.
#include <thread>

#include <sys/socket.h>

#include "net/io/socket_address.h"
#include "quic_peers.h"
#include "table.h"

namespace {

using namespace bench;

// Times a 128 MB download on one QUIC stream against the same amount through a plain TCP socket,
// and then a download from a server that also holds 1,000 idle connections against one from a
// server without them. The download from the quiet server is the subject of the first row and the
// yardstick of the second.
constexpr int idleConnections = 1000;

std::size_t copyOverTcp() {
  net::SocketAddress address = net::SocketAddress::Of(loopback);
  socklen_t size = address.Size();
  const Descriptor listener(socket(AF_INET, SOCK_STREAM, 0));
  const Descriptor reader(socket(AF_INET, SOCK_STREAM, 0));
  // Port 0 lets the system pick a port, so getsockname must fetch it before connect. The
  // connection completes in the listen queue, before the sender accepts it.
  if (bind(listener.Get(), &address.Any, size) != 0 || listen(listener.Get(), 1) != 0 ||
      getsockname(listener.Get(), &address.Any, &size) != 0 || connect(reader.Get(), &address.Any, size) != 0)
    throw std::runtime_error("no TCP connection over loopback");

  const std::jthread sender([&] {
    const Descriptor writer(accept(listener.Get(), nullptr, nullptr));
    for (std::size_t sent = 0; sent < downloadSize; sent += block.size())
      send(writer.Get(), block.data(), block.size(), 0);
  });
  std::string buffer = block;
  std::size_t received = 0;
  for (ssize_t count; (count = recv(reader.Get(), buffer.data(), buffer.size(), 0)) > 0;) received += count;
  return received;
}

}  // namespace

int main() {
  AllowManyDescriptors();
  const Origin quiet, crowded;
  // Each constructor waits for its handshakes, so all connections stand before the first
  // measurement.
  Clients alone(quiet.Local(), 1), amongMany(crowded.Local(), 1), idle(crowded.Local(), idleConnections);
  const auto download = [&] { return alone.Download(); };

  bool holds = bench::AtMost("128 MB on a QUIC stream, beside plain TCP", 8, download, copyOverTcp);
  holds &= bench::AtMost(
      "128 MB on a QUIC stream with 1,000 idle connections, beside none", 1.25,
      [&] { return amongMany.Download(); }, download);
  return holds ? 0 : 1;
}
