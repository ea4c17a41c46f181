#include "support/postgres_relay.h"

#include <cstdlib>

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

namespace test {
namespace {

constexpr const char* socketName = "/.s.PGSQL.5432";

// The socket's address in the folder, for bind or connect.
int withAddress(int (*function)(int, const sockaddr*, socklen_t), const Descriptor& socket,
                const std::string& folder) {
  sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
  (folder + socketName).copy(address.sun_path, sizeof address.sun_path - 1);
  return function(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

std::string folderOfServer() {
  const std::string dsn = std::getenv("TEST_POSTGRES_DSN");
  const std::size_t at = dsn.find("host=/") + 5;
  return dsn.substr(at, dsn.find(' ', at) - at);
}

bool pass(const Descriptor& from, const Descriptor& to) {
  char bytes[1 << 16];
  const ssize_t got = ::recv(from.Get(), bytes, sizeof bytes, MSG_DONTWAIT);
  if (got < 0) return errno == EAGAIN;
  return got > 0 && ::send(to.Get(), bytes, static_cast<std::size_t>(got), MSG_NOSIGNAL) == got;
}

Descriptor newSocket() { return Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)); }

}  // namespace

PostgresRelay::PostgresRelay() : listener_(newSocket()) {
  EXPECT_EQ(withAddress(::bind, listener_, folder_.Path()), 0);
  EXPECT_EQ(::listen(listener_.Get(), SOMAXCONN), 0);
  thread_ = std::thread([this] { run(); });
}

PostgresRelay::~PostgresRelay() {
  ends_ = true;
  thread_.join();
}

void PostgresRelay::Strand() { mark(&Pair::IsStranded); }

void PostgresRelay::HangUp() { mark(&Pair::HangsUp); }

void PostgresRelay::mark(bool Pair::*fate) {
  fate_ = fate;
  fate_.wait(fate);
}

void PostgresRelay::run() {
  while (!ends_) {
    if (bool Pair::*const fate = fate_.exchange(nullptr)) {
      for (Pair& pair : pairs_) pair.*fate = true;
      fate_.notify_all();
    }
    std::vector<pollfd> sockets = {{.fd = listener_.Get(), .events = POLLIN, .revents = 0}};
    for (const Pair& pair : pairs_)
      for (const Descriptor* socket : {&pair.Client, &pair.Server})
        sockets.push_back({.fd = pair.IsStranded ? -1 : socket->Get(), .events = POLLIN, .revents = 0});
    ::poll(isSilent_ ? nullptr : sockets.data(), isSilent_ ? 0 : sockets.size(), 5);
    if (isSilent_) continue;
    if (sockets.front().revents) accept();
    std::erase_if(pairs_, [](const Pair& pair) { return !pair.IsStranded && !forward(pair); });
  }
}

void PostgresRelay::accept() {
  Pair pair{Descriptor(::accept4(listener_.Get(), nullptr, nullptr, SOCK_CLOEXEC)), newSocket()};
  if (withAddress(::connect, pair.Server, folderOfServer()) == 0) pairs_.push_back(std::move(pair));
}

bool PostgresRelay::forward(const Pair& pair) {
  char byte = 0;
  if (pair.HangsUp) return ::recv(pair.Client.Get(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0;
  return pass(pair.Client, pair.Server) && pass(pair.Server, pair.Client);
}

}  // namespace test
