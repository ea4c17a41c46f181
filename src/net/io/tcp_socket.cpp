#include "net/io/tcp_socket.h"

#include <cassert>
#include <cerrno>
#include <cstring>

#include <netinet/tcp.h>
#include <sys/socket.h>

#include "net/io/socket_address.h"

namespace net {
namespace {

constexpr std::size_t bytesPerRound = 64 << 10;  // then the loop's other sockets have their turn

// What a stream has received mostly goes on before the next stream's turn, so they can share it.
char* sharedBuffer() {
  thread_local const auto buffer = std::make_unique_for_overwrite<char[]>(bytesPerRound);
  return buffer.get();
}

void trySetOption(const Descriptor& socket, int level, int name, const auto& value) {
  setsockopt(socket.Get(), level, name, &value, sizeof value);
}

Error lastError() { return {std::strerror(errno), {}}; }

}  // namespace

void AvoidPacing(const Descriptor& socket, const Ip& address) {
  const bool isLoopback = address.IsV4() && address.View().front() == 127;
  if (isLoopback) trySetOption(socket, IPPROTO_TCP, TCP_CONGESTION, std::array{'r', 'e', 'n', 'o'});
}

Result<std::unique_ptr<TcpSocket>> TcpSocket::Connect(Loop& loop, const Endpoint& remote, const Ip& source) {
  const SocketAddress address = SocketAddress::Of(remote);
  Descriptor socket(::socket(address.Any.sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!socket) return tl::unexpected(lastError());
  AvoidPacing(socket, remote.Ip);
  if (!source.IsUnspecified()) {
    // The port is chosen by connect, which can take one that is in use for another target.
    trySetOption(socket, IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT, 1);
    const SocketAddress own = SocketAddress::Of({source});
    if (bind(socket.Get(), &own.Any, own.Size()) != 0) return tl::unexpected(lastError());
  }
  if (connect(socket.Get(), &address.Any, address.Size()) != 0 && errno != EINPROGRESS)
    return tl::unexpected(lastError());
  return Take(loop, std::move(socket));
}

Result<std::unique_ptr<TcpSocket>> TcpSocket::Take(Loop& loop, Descriptor socket) {
  trySetOption(socket, IPPROTO_TCP, TCP_NODELAY, 1);
  std::unique_ptr<TcpSocket> stream(new TcpSocket(loop, std::move(socket)));
  TRY(stream->watch_.Wait(Watch::For::Writing));
  return stream;
}

Descriptor TcpSocket::Release(std::unique_ptr<TcpSocket> stream) {
  (void)stream->watch_.Wait(Watch::For::Nothing);
  return std::move(stream->socket_);
}

TcpSocket::TcpSocket(Loop& loop, Descriptor socket)
    : socket_(std::move(socket)), watch_(loop, socket_.Get(), [this] { ready(); }) {}

TcpSocket::~TcpSocket() {
  if (call_) call_->Stream = nullptr;
  if (socket_ && !closedWrite_)
    trySetOption(socket_, SOL_SOCKET, SO_LINGER, linger{.l_onoff = 1, .l_linger = 0});
}

void TcpSocket::Consume(std::size_t count) {
  unread_.remove_prefix(count);
  if (!unread_.empty()) return;
  kept_ = {};
  wait();
}

std::size_t TcpSocket::WriteInTurn(std::span<const std::string_view> pieces) {
  assert(pieces.size() <= MostPieces);
  iovec parts[MostPieces];
  std::size_t count = 0, size = 0;
  for (const std::string_view piece : pieces) {
    parts[count++] = {const_cast<char*>(piece.data()), piece.size()};
    size += piece.size();
  }
  if (closedWrite_ || writeFailure_ || size == 0) return 0;
  const msghdr message{.msg_iov = parts, .msg_iovlen = count};
  const ssize_t sent = sendmsg(socket_.Get(), &message, MSG_NOSIGNAL);
  const std::size_t taken = sent > 0 ? static_cast<std::size_t>(sent) : 0;
  if (sent < 0 && errno != EAGAIN) writeFailure_ = lastError();
  if (taken < size) {
    wantsRoom_ = true;
    wait();
  }
  return taken;
}

void TcpSocket::CloseWrite() {
  if (!std::exchange(closedWrite_, true)) shutdown(socket_.Get(), SHUT_WR);
}

void TcpSocket::ready() {
  const bool hasRoom = std::exchange(wantsRoom_, false);
  if (!receive() && !hasRoom) return wait();
  Call call{this};
  call_ = &call;
  changed_.Run();
}

TcpSocket::Call::~Call() {
  if (!Stream) return;
  Stream->call_ = nullptr;
  Stream->keepUnread();
  Stream->wait();
}

// Returns whether bytes, the end or a failure have arrived.
bool TcpSocket::receive() {
  if (!unread_.empty() || receivedAll_ || failure_) return false;
  const ssize_t got = recv(socket_.Get(), sharedBuffer(), bytesPerRound, 0);
  if (got < 0 && errno == EAGAIN) return false;
  if (got < 0) failure_ = lastError();
  else if (got > 0) unread_ = {sharedBuffer(), static_cast<std::size_t>(got)};
  else receivedAll_ = true;
  return true;
}

void TcpSocket::keepUnread() {
  if (unread_.empty() || !kept_.empty()) return;
  kept_ = unread_;
  unread_ = kept_;
}

// Watches for what is wanted now. Inside ready() that waits until the user is done, as it changes with each
// call and watching costs a system call.
void TcpSocket::wait() {
  if (call_) return;
  const bool reads = unread_.empty() && !receivedAll_ && !failure_;
  const Watch::For events = reads ? (wantsRoom_ ? Watch::For::Both : Watch::For::Reading)
                                  : (wantsRoom_ ? Watch::For::Writing : Watch::For::Nothing);
  if (auto watched = watch_.Wait(events); !watched) failure_ = std::move(watched).error();
}

}  // namespace net
