/*
 * Wraps blocking POSIX sockets in the owning type Socket. Listen and Dial resolve a host and try
 * to open a descriptor; Listen reports a failure as text, while Accept and Dial return a Socket
 * without a descriptor. Join then carries the bytes between two connected sockets on the calling
 * thread, using poll to wait for both.
 */
#include "standin_core/sockets.h"

#include <chrono>
#include <cstring>
#include <memory>

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/text/text.h"

namespace standin {
namespace {

using Addresses = std::unique_ptr<addrinfo, decltype(&freeaddrinfo)>;

// An empty host is passed as null, which means the loopback address unless AI_PASSIVE is set. A
// failed lookup shows as a null pointer, which callers must check or loop over.
Addresses resolve(const std::string& host, std::int64_t port, int type, int flags) {
  addrinfo wanted{};
  wanted.ai_socktype = type;
  wanted.ai_flags = flags;
  addrinfo* found = nullptr;
  getaddrinfo(host.empty() ? nullptr : host.c_str(), std::to_string(port).c_str(), &wanted, &found);
  return {found, &freeaddrinfo};
}

// Copies what is there. Returns false once the sender has ended or the receiver has gone.
bool copy(const Socket& from, const Socket& to, const Count& count) {
  char buffer[16384];
  const ssize_t bytes = recv(from.Number(), buffer, sizeof(buffer), 0);
  // Zero bytes mean the sender has ended, and a negative number means an error. Bytes are counted
  // once they have been written in full.
  if (bytes > 0 && to.Write({buffer, static_cast<std::size_t>(bytes)})) {
    count(bytes);
    return true;
  }
  return false;
}

}  // namespace

Socket::~Socket() {
  if (number_ >= 0) close(number_);
}

bool Socket::Read(void* bytes, std::size_t count) const {
  // MSG_WAITALL waits for the full count, so a smaller number means that the stream ended or
  // failed midway.
  return recv(number_, bytes, count, MSG_WAITALL) == static_cast<ssize_t>(count);
}

bool Socket::Write(std::string_view bytes) const {
  while (!bytes.empty()) {
    // send may take just a part, hence the loop. Without MSG_NOSIGNAL, writing to a connection
    // that the peer has closed would end the process with SIGPIPE.
    const ssize_t sent = send(number_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (sent <= 0) return false;
    bytes.remove_prefix(static_cast<std::size_t>(sent));
  }
  return true;
}

Result<Socket> Listen(Network network, const std::string& host, std::int64_t port, Sharing sharing) {
  const int type = network == Network::Tcp ? SOCK_STREAM : SOCK_DGRAM;
  const Addresses address = resolve(host.empty() ? "0.0.0.0" : host, port, type, AI_PASSIVE);
  const char* name = network == Network::Tcp ? "tcp" : "udp";
  if (!address) return Fail("listen {}: lookup {}: no such host", name, host);
  Socket socket(::socket(address->ai_family, type | SOCK_CLOEXEC, 0));
  const int on = 1;
  // Must be set before bind. It lets a new listener take a port while old TCP connections linger
  // in TIME_WAIT. UDP goes without, because on Linux two UDP sockets could then share a port
  // unnoticed.
  if (network == Network::Tcp) setsockopt(socket.Number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof(on));
  if (sharing == Sharing::Shared) setsockopt(socket.Number(), SOL_SOCKET, SO_REUSEPORT, &on, sizeof(on));
  const bool bound = bind(socket.Number(), address->ai_addr, address->ai_addrlen) == 0;
  if (!bound || (network == Network::Tcp && listen(socket.Number(), 128) != 0))
    return Fail("listen {} {}:{}: bind: {}", name, host, port, LowerAscii(strerror(errno)));
  return socket;
}

Socket Accept(const Socket& listener) {
  return Socket(accept4(listener.Number(), nullptr, nullptr, SOCK_CLOEXEC));
}

Socket Dial(const std::string& host, std::int64_t port) {
  const Addresses addresses = resolve(host, port, SOCK_STREAM, 0);
  // Tries the addresses in the order of the lookup. A socket that fails to connect is closed at
  // the end of its round.
  for (const addrinfo* address = addresses.get(); address; address = address->ai_next) {
    Socket socket(::socket(address->ai_family, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (connect(socket.Number(), address->ai_addr, address->ai_addrlen) == 0) return socket;
  }
  return Socket();
}

std::string PeerOf(const Socket& socket, bool withPort) {
  sockaddr_storage address{};
  socklen_t length = sizeof(address);
  char host[INET6_ADDRSTRLEN] = "";
  char port[8] = "";
  if (getpeername(socket.Number(), reinterpret_cast<sockaddr*>(&address), &length) != 0) return "";
  // The numeric flags avoid a reverse DNS lookup.
  getnameinfo(reinterpret_cast<sockaddr*>(&address), length, host, sizeof(host), port, sizeof(port),
              NI_NUMERICHOST | NI_NUMERICSERV);
  return withPort ? fmt::format("{}:{}", host, port) : host;
}

std::int64_t PortOf(const Socket& socket) {
  sockaddr_in address{};
  socklen_t length = sizeof(address);
  getsockname(socket.Number(), reinterpret_cast<sockaddr*>(&address), &length);
  return ntohs(address.sin_port);
}

void Join(const Socket& client, const Socket& server, const Count& up, const Count& down) {
  using Clock = std::chrono::steady_clock;
  bool sending = true;
  bool receiving = true;
  Clock::time_point uploadEnded;
  while (sending || receiving) {
    // poll skips negative descriptors, so a direction that has ended no longer wakes the loop.
    pollfd ends[] = {{sending ? client.Number() : -1, POLLIN, 0},
                     {receiving ? server.Number() : -1, POLLIN, 0}};
    // Once the client has stopped sending, poll wakes at least every second, so the deadline below
    // is checked even if the server is silent.
    if (poll(ends, 2, sending ? -1 : 1000) < 0 && errno != EINTR) return;
    if (!sending && Clock::now() >= uploadEnded + std::chrono::seconds(1)) return;
    if (ends[0].revents) {
      sending = copy(client, server, up);
      // Updated after each piece but read only once sending is over, so it then holds the time
      // when the upload ended. An upload that ends at second 5 ends the whole Join at about second
      // 6.
      uploadEnded = Clock::now();
    }
    if (!ends[1].revents || copy(server, client, down)) continue;
    receiving = false;
    // Tells the client that the download is over, while its upload may go on.
    shutdown(client.Number(), SHUT_WR);
  }
}

}  // namespace standin
