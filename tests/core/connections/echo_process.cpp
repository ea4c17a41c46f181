#include "core/connections/echo_process.h"

#include <csignal>
#include <cstring>

#include <arpa/inet.h>
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/un.h>
#include <sys/wait.h>

namespace test {
namespace {

struct Address {
  sockaddr_storage Where{};
  socklen_t Size = sizeof Where;

  sockaddr* Get() { return reinterpret_cast<sockaddr*>(&Where); }
};

Address addressOf(const std::string& host, std::int64_t port) {
  Address address;
  auto& v4 = reinterpret_cast<sockaddr_in&>(address.Where);
  auto& v6 = reinterpret_cast<sockaddr_in6&>(address.Where);
  const bool isV6 = host.contains(':');
  (isV6 ? v6.sin6_port : v4.sin_port) = htons(static_cast<std::uint16_t>(port));
  address.Where.ss_family = isV6 ? AF_INET6 : AF_INET;
  inet_pton(address.Where.ss_family, host.c_str(),
            isV6 ? static_cast<void*>(&v6.sin6_addr) : static_cast<void*>(&v4.sin_addr));
  return address;
}

Address addressOf(const std::string& path) {
  Address address;
  auto& named = reinterpret_cast<sockaddr_un&>(address.Where);
  named.sun_family = AF_UNIX;
  path.copy(named.sun_path, sizeof named.sun_path - 1);
  return address;
}

// Returns none if somebody else has the address.
Descriptor bound(Address address, int type) {
  Descriptor socket(::socket(address.Where.ss_family, type | SOCK_CLOEXEC, 0));
  const socklen_t size = address.Where.ss_family == AF_UNIX ? sizeof(sockaddr_un) : address.Size;
  if (::bind(socket.Get(), address.Get(), size) != 0) {
    if (errno == EADDRINUSE) return {};
    throw std::runtime_error(std::strerror(errno));
  }
  if (type == SOCK_STREAM) ::listen(socket.Get(), 100);
  return socket;
}

std::int64_t portOf(int socket) {
  Address own;
  ::getsockname(socket, own.Get(), &own.Size);
  return ntohs(reinterpret_cast<const sockaddr_in6&>(own.Where).sin6_port);
}

// Runs after a fork, so it makes nothing but system calls.
[[noreturn]] void echo(int stream, int datagrams, int local) {
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  pollfd ends[200] = {{stream, POLLIN, 0}, {datagrams, POLLIN, 0}, {local, POLLIN, 0}};
  nfds_t count = 3;
  char buffer[100];
  for (;;) {
    ::poll(ends, count, -1);
    for (nfds_t i = 0; i < count; ++i) {
      if (!ends[i].revents) continue;
      sockaddr_storage from{};
      socklen_t size = sizeof from;
      auto* peer = reinterpret_cast<sockaddr*>(&from);
      if (ends[i].fd == stream || ends[i].fd == local) {
        ends[count++] = {::accept(ends[i].fd, nullptr, nullptr), POLLIN, 0};
      } else if (ends[i].fd == datagrams) {
        const ssize_t got = ::recvfrom(datagrams, buffer, sizeof buffer, 0, peer, &size);
        if (got > 0) ::sendto(datagrams, buffer, static_cast<std::size_t>(got), 0, peer, size);
      } else if (const ssize_t got = ::read(ends[i].fd, buffer, sizeof buffer); got > 0) {
        ::send(ends[i].fd, buffer, static_cast<std::size_t>(got), MSG_NOSIGNAL);
      } else {
        ::close(ends[i].fd);
        ends[i].fd = -1;
      }
    }
  }
}

}  // namespace

EchoProcess::EchoProcess(const std::string& path) {
  Descriptor datagrams;
  Descriptor stream;
  while (!stream) {  // the port of the datagrams may be taken for streams
    datagrams = bound(addressOf("::", 0), SOCK_DGRAM);
    port_ = portOf(datagrams.Get());
    stream = bound(addressOf("::", port_), SOCK_STREAM);
  }
  const Descriptor local = path.empty() ? Descriptor() : bound(addressOf(path), SOCK_STREAM);
  id_ = ::fork();
  if (id_ == 0) echo(stream.Get(), datagrams.Get(), local.Get());
}

EchoProcess::~EchoProcess() {
  ::kill(id_, SIGKILL);
  ::waitpid(id_, nullptr, 0);
}

EchoClient::EchoClient(const std::string& host, std::int64_t port, int type, const std::string& from) {
  Address server = addressOf(host, port);
  Address own = addressOf(from, 0);
  socket_ = Descriptor(::socket(server.Where.ss_family, type | SOCK_CLOEXEC, 0));
  EXPECT_TRUE(from.empty() || ::bind(socket_.Get(), own.Get(), own.Size) == 0) << std::strerror(errno);
  EXPECT_EQ(::connect(socket_.Get(), server.Get(), server.Size), 0) << std::strerror(errno);
  EXPECT_TRUE(IsServed());  // now the server has accepted it
}

EchoClient::EchoClient(const std::string& path) {
  Address server = addressOf(path);
  socket_ = Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
  EXPECT_EQ(::connect(socket_.Get(), server.Get(), sizeof(sockaddr_un)), 0) << std::strerror(errno);
  EXPECT_TRUE(IsServed());
}

std::string EchoClient::Source() const {
  Address own;
  ::getsockname(socket_.Get(), own.Get(), &own.Size);
  char text[INET6_ADDRSTRLEN] = "";
  const bool isV6 = own.Where.ss_family == AF_INET6;
  ::inet_ntop(own.Where.ss_family,
              isV6 ? static_cast<const void*>(&reinterpret_cast<const sockaddr_in6&>(own.Where).sin6_addr)
                   : static_cast<const void*>(&reinterpret_cast<const sockaddr_in&>(own.Where).sin_addr),
              text, sizeof text);
  return fmt::format("{}{}{}:{}", isV6 ? "[" : "", text, isV6 ? "]" : "", portOf(socket_.Get()));
}

bool EchoClient::IsServed(int patience) const {
  if (::send(socket_.Get(), "x", 1, MSG_NOSIGNAL) != 1) return false;
  pollfd end{socket_.Get(), POLLIN, 0};
  char answer = 0;
  return ::poll(&end, 1, patience) == 1 && ::recv(socket_.Get(), &answer, 1, 0) == 1;
}

}  // namespace test
