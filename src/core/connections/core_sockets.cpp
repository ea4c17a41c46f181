#include "core/connections/core_sockets.h"

#include <cstring>
#include <filesystem>

#include <linux/filter.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <sys/un.h>

#include "base/files/descriptor.h"
#include "base/text/text.h"
#include "net/io/socket_address.h"

extern "C" {  // missing from the header
#include <sys/pidfd.h>
}

namespace core {
namespace {

// Nothing is allowed.
class OutOfReach : public CoreSockets {
 public:
  explicit OutOfReach(std::string obstacle) : obstacle_(std::move(obstacle)) {}

  Result<void> EndIf(const std::function<bool(const Connection&)>&) const override { return refuse(); }
  Result<void> Filter(const std::map<std::int64_t, DatagramFilter>&) const override { return refuse(); }
  Result<void> Retire(const net::Endpoint&) const override { return refuse(); }
  std::string Obstacle() const override { return obstacle_; }

 private:
  static tl::unexpected<Error> refuse() {
    return Fail("this machine keeps the core's sockets from the panel");
  }

  const std::string obstacle_;
};

int optionOf(int socket, int name) {
  int value = 0;
  socklen_t size = sizeof value;
  return ::getsockopt(socket, SOL_SOCKET, name, &value, &size) == 0 ? value : -1;
}

// Returns an empty one for what has no IP address.
net::Endpoint endpointOf(const sockaddr_storage& address) {
  if (address.ss_family != AF_INET && address.ss_family != AF_INET6) return {};
  return net::EndpointOf(reinterpret_cast<const sockaddr&>(address));
}

std::string pathIn(const sockaddr_storage& address, socklen_t size) {
  const auto& named = reinterpret_cast<const sockaddr_un&>(address);
  if (address.ss_family != AF_UNIX || size <= offsetof(sockaddr_un, sun_path)) return "";
  std::string path(named.sun_path, size - offsetof(sockaddr_un, sun_path));
  if (path.front() == '\0') path.front() = '@';
  return path.substr(0, path.find('\0'));
}

// The panel duplicates the core's sockets. What it does to the duplicate happens to the core's connection.
class Duplicates : public CoreSockets {
 public:
  Duplicates(int id, Descriptor process) : id_(id), process_(std::move(process)) {}

  // Returns errno, or 0 if the core's sockets can be duplicated.
  int Try() const { return duplicate(STDIN_FILENO) ? 0 : errno; }

  Result<void> EndIf(const std::function<bool(const Connection&)>& isMeant) const override {
    return forEach(SOCK_STREAM, [&](int socket, const sockaddr_storage& own, socklen_t size) -> Result<void> {
      sockaddr_storage peer{};
      socklen_t peerSize = sizeof peer;
      if (::getpeername(socket, reinterpret_cast<sockaddr*>(&peer), &peerSize) != 0) return {};  // a listener
      if (isMeant({.Port = endpointOf(own).Port, .Path = pathIn(own, size), .From = endpointOf(peer)}))
        ::shutdown(socket, SHUT_RDWR);
      return {};
    });
  }

  Result<void> Filter(const std::map<std::int64_t, DatagramFilter>& byPort) const override {
    return forEach(SOCK_DGRAM, [&](int socket, const sockaddr_storage& own, socklen_t) -> Result<void> {
      const auto filter = byPort.find(endpointOf(own).Port);
      if (own.ss_family == AF_UNIX || filter == byPort.end()) return {};
      const int nothing = 0;
      DatagramFilter code = filter->second;
      const sock_fprog program{static_cast<unsigned short>(code.size()), code.data()};
      const int done = code.empty()
                           ? ::setsockopt(socket, SOL_SOCKET, SO_DETACH_FILTER, &nothing, sizeof nothing)
                           : ::setsockopt(socket, SOL_SOCKET, SO_ATTACH_FILTER, &program, sizeof program);
      if (done == 0 || errno == ENOENT) return {};  // there was none to detach
      return Fail("port {} takes no filter: {}", filter->first, std::strerror(errno));
    });
  }

  // One that is connected receives only what its peer sends, and nobody sends from there.
  Result<void> Retire(const net::Endpoint& own) const override {
    const auto isMeant = [&](const net::Endpoint& bound) {
      return bound == own || (bound.Port == own.Port && bound.Ip.IsUnspecified() && own.Ip.IsUnspecified());
    };
    return forEach(SOCK_DGRAM, [&](int socket, const sockaddr_storage& bound, socklen_t) -> Result<void> {
      if (bound.ss_family == AF_UNIX || !isMeant(endpointOf(bound))) return {};
      const char* const nobody = bound.ss_family == AF_INET ? "127.0.0.1:9" : "[::1]:9";
      const auto peer = net::SocketAddress::Of(net::Endpoint::Parse(nobody).value());
      if (::connect(socket, &peer.Any, peer.Size()) == 0) return {};
      return Fail("port {} can't be freed: {}", own.Port, std::strerror(errno));
    });
  }

  std::string Obstacle() const override { return ""; }

 private:
  Descriptor duplicate(int number) const { return Descriptor(::pidfd_getfd(process_.Get(), number, 0)); }

  // Holds only one duplicate at a time, as a socket stays open until its last one is closed.
  template <class Use>
  Result<void> forEach(int type, const Use& use) const {
    std::error_code error;
    Result<void> done;
    std::filesystem::directory_iterator entry(fmt::format("/proc/{}/fd", id_), error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
      const Descriptor socket = duplicate(ParseNumber<int>(entry->path().filename().string()).value_or(-1));
      if (!socket && errno == ESRCH) return {};
      if (!socket || optionOf(socket.Get(), SO_TYPE) != type) continue;
      sockaddr_storage own{};
      socklen_t size = sizeof own;
      if (::getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&own), &size) != 0) continue;
      if (Result<void> used = use(socket.Get(), own, size); !used) done = std::move(used);
    }
    if (error && error != std::errc::no_such_file_or_directory && error != std::errc::no_such_process)
      return Fail("the core's sockets can't be listed: {}", error.message());
    return done;
  }

  const int id_;
  const Descriptor process_;
};

}  // namespace

std::unique_ptr<CoreSockets> CoreSockets::Of(int process) {
  auto duplicates = std::make_unique<Duplicates>(process, Descriptor(::pidfd_open(process, 0)));
  const int failure = duplicates->Try();
  if (failure == 0 || failure == ESRCH) return duplicates;
  if (auto diagnosis = DiagnoseSockets()) return diagnosis;
  return std::make_unique<OutOfReach>(failure == ENOSYS ? "oldKernel" : "forbidden");
}

}  // namespace core
