#include "net/io/tcp_listener.h"

#include <cerrno>
#include <cstring>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include "base/logging/logger.h"
#include "net/io/socket_address.h"

namespace net {
namespace {

constexpr int connectionsPerRound = 64;  // then the loop's other sockets have their turn
constexpr std::chrono::seconds rest(1);

bool setOption(const Descriptor& socket, int level, int name, int value) {
  return setsockopt(socket.Get(), level, name, &value, sizeof value) == 0;
}

// Notices within three minutes that a peer has left the network without a word.
void keepAlive(const Descriptor& socket) {
  setOption(socket, SOL_SOCKET, SO_KEEPALIVE, 1);
  setOption(socket, IPPROTO_TCP, TCP_KEEPIDLE, 60);
  setOption(socket, IPPROTO_TCP, TCP_KEEPINTVL, 30);
  setOption(socket, IPPROTO_TCP, TCP_KEEPCNT, 4);
}

// Errors of one connection that broke off before it was accepted. All others last, such as a lack of
// descriptors.
bool concernsOne(int error) {
  return error == ECONNABORTED || error == EINTR || error == EPROTO || error == ENETDOWN ||
         error == EHOSTUNREACH || error == ENETUNREACH;
}

}  // namespace

Result<std::unique_ptr<TcpListener>> TcpListener::Open(Loop& loop, const Endpoint& local, Accepted accepted) {
  SocketAddress address = SocketAddress::Of(local);
  socklen_t size = address.Size();
  Descriptor socket(::socket(address.Any.sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!socket && errno == EAFNOSUPPORT && local.Ip == Ip{})
    return Open(loop, {Ip::FromBytes({"\0\0\0\0", 4}), local.Port}, std::move(accepted));
  if (socket) {  // accepted connections inherit these
    AvoidPacing(socket, local.Ip);
    keepAlive(socket);
  }
  if (!socket || !setOption(socket, SOL_SOCKET, SO_REUSEADDR, 1) ||
      (!local.Ip.IsV4() && !setOption(socket, IPPROTO_IPV6, IPV6_V6ONLY, 0)) ||
      bind(socket.Get(), &address.Any, size) != 0 || listen(socket.Get(), SOMAXCONN) != 0 ||
      getsockname(socket.Get(), &address.Any, &size) != 0) {
    const char* const reason = std::strerror(errno);
    return Fail("listen tcp {}: {}", local.Text(), reason);
  }
  std::unique_ptr<TcpListener> listener(
      new TcpListener(loop, std::move(socket), EndpointOf(address.Any), std::move(accepted)));
  TRY(listener->watch_.Wait(Watch::For::Reading));
  return listener;
}

TcpListener::TcpListener(Loop& loop, Descriptor socket, const Endpoint& local, Accepted accepted)
    : loop_(loop),
      socket_(std::move(socket)),
      local_(local),
      accepted_(std::move(accepted)),
      watch_(loop, socket_.Get(), [this] { accept(); }),
      resting_(loop, [this] { (void)watch_.Wait(Watch::For::Reading); }) {}

void TcpListener::accept() {
  for (int i = 0; i < connectionsPerRound; ++i) {
    SocketAddress remote;
    socklen_t size = sizeof remote;
    Descriptor socket(accept4(socket_.Get(), &remote.Any, &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket && (errno == EAGAIN || concernsOne(errno))) return;
    if (!socket) return pause(std::strerror(errno));
    auto connection = TcpSocket::Take(loop_, std::move(socket));
    if (connection) accepted_(*std::move(connection), EndpointOf(remote.Any));
  }
}

// Without a pause the failure would repeat at once, again and again.
void TcpListener::pause(const char* why) {
  logger::Warning("accept on {}: {}", local_.Text(), why);
  (void)watch_.Wait(Watch::For::Nothing);
  resting_.SetAt(Now() + rest);
}

}  // namespace net
