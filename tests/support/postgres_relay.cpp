/*
 * Passes bytes between PostgreSQL clients and the real server over Unix sockets, and holds each
 * chunk back for a set delay. One thread owns the pairs of connections: it accepts a client, dials
 * the server for it, reads both ends into queues and sends what is due. Other threads reach it
 * only through atomics, which are requests that it looks at on each turn and counters that it adds
 * to.
 */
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
  // The zeroed path and the one byte that copy leaves free give the terminating zero, which copy
  // does not write itself.
  sockaddr_un address = {.sun_family = AF_UNIX, .sun_path = {}};
  (folder + socketName).copy(address.sun_path, sizeof address.sun_path - 1);
  return function(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
}

std::string folderOfServer() {
  const std::string dsn = std::getenv("TEST_POSTGRES_DSN");
  // Skips "host=" but keeps the slash: "host=/tmp/pg user=x" gives "/tmp/pg". If no space follows,
  // the length is larger than the rest, and substr stops at the end.
  const std::size_t at = dsn.find("host=/") + 5;
  return dsn.substr(at, dsn.find(' ', at) - at);
}

bool send(const Descriptor& to, std::string_view bytes) {
  return ::send(to.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL) == std::ssize(bytes);
}

// Sends what has been on its way for long enough.
template <class Chunks>
bool deliver(Chunks& way, const Descriptor& to) {
  // All chunks of a queue wait equally long, so the front is due first and the loop can stop at
  // the first that is not.
  const auto now = PostgresRelay::Clock::now();
  for (; !way.empty() && way.front().Due <= now; way.pop_front())
    if (!send(to, way.front().Bytes)) return false;
  return true;
}

Descriptor newSocket() { return Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0)); }

}  // namespace

PostgresRelay::PostgresRelay(Clock::duration roundTrip) : delay_(roundTrip / 2), listener_(newSocket()) {
  EXPECT_EQ(withAddress(::bind, listener_, folder_.Path()), 0);
  EXPECT_EQ(::listen(listener_.Get(), SOMAXCONN), 0);
  // Starts last, because run() polls the listener at once.
  thread_ = std::thread([this] { run(); });
}

PostgresRelay::~PostgresRelay() {
  ends_ = true;
  thread_.join();
}

void PostgresRelay::Strand() { mark(&Pair::IsStranded); }

void PostgresRelay::HangUp() { mark(&Pair::HangsUp); }

// The pairs belong to the thread of run(), so the caller only posts which flag to set and sleeps
// until that thread has taken the request.
void PostgresRelay::mark(bool Pair::*fate) {
  fate_ = fate;
  fate_.wait(fate);
}

void PostgresRelay::run() {
  while (!ends_) {
    // Stands before the check for silence, so that Strand and HangUp also return while the relay
    // is silent.
    if (bool Pair::*const fate = fate_.exchange(nullptr)) {
      for (Pair& pair : pairs_) pair.*fate = true;
      fate_.notify_all();
    }
    std::vector<pollfd> sockets = {{.fd = listener_.Get(), .events = POLLIN, .revents = 0}};
    // poll skips an entry of -1. Unread bytes of a stranded pair would otherwise end each wait at
    // once.
    for (const Pair& pair : pairs_)
      for (const Descriptor* socket : {&pair.Client, &pair.Server})
        sockets.push_back({.fd = pair.IsStranded ? -1 : socket->Get(), .events = POLLIN, .revents = 0});
    const timespec patience = {.tv_sec = 0, .tv_nsec = std::chrono::nanoseconds(untilNextDue()).count()};
    ::ppoll(isSilent_ ? nullptr : sockets.data(), isSilent_ ? 0 : sockets.size(), &patience, nullptr);
    if (isSilent_) continue;
    if (sockets.front().revents) accept();
    // Visits pairs without news too, since a chunk can become due while no socket has anything to
    // read.
    std::erase_if(pairs_, [this](Pair& pair) { return !pair.IsStranded && !forward(pair); });
  }
}

void PostgresRelay::accept() {
  Pair pair{Descriptor(::accept4(listener_.Get(), nullptr, nullptr, SOCK_CLOEXEC)), newSocket()};
  if (withAddress(::connect, pair.Server, folderOfServer()) == 0) pairs_.push_back(std::move(pair));
}

bool PostgresRelay::forward(Pair& pair) {
  char byte = 0;
  // Only peeks: an error such as EAGAIN means that nothing came yet and keeps the pair. A byte or
  // a close drops it, and the server never gets that byte.
  if (pair.HangsUp) return ::recv(pair.Client.Get(), &byte, 1, MSG_PEEK | MSG_DONTWAIT) < 0;
  const std::size_t questions = pair.ToServer.size(), answers = pair.ToClient.size();
  const bool isOpen = take(pair.Client, pair.ToServer, sent_) && take(pair.Server, pair.ToClient, received_);
  // Counts only the first bytes after an answer. Two chunks sent before the server replies are one
  // round trip; the next chunk after the reply makes it two.
  if (pair.ToServer.size() > questions && !std::exchange(pair.IsAsking, true)) ++roundTrips_;
  if (pair.ToClient.size() > answers) pair.IsAsking = false;
  return isOpen && deliver(pair.ToServer, pair.Server) && deliver(pair.ToClient, pair.Client);
}

// Returns whether the connection is open.
bool PostgresRelay::take(const Descriptor& from, std::deque<Chunk>& way,
                         std::atomic<std::int64_t>& bytes) const {
  char buffer[1 << 16];
  const ssize_t got = ::recv(from.Get(), buffer, sizeof buffer, MSG_DONTWAIT);
  // EAGAIN only says that no bytes are there now. A result of 0 means that the other end has
  // closed.
  if (got < 0) return errno == EAGAIN;
  bytes += got;
  if (got > 0) way.push_back({Clock::now() + delay_, std::string(buffer, static_cast<std::size_t>(got))});
  return got > 0;
}

PostgresRelay::Clock::duration PostgresRelay::untilNextDue() const {
  using namespace std::chrono_literals;
  // The limit of 5 ms lets run() notice requests and its end on an idle line. A chunk due in 2 ms
  // shortens the wait to 2 ms, and one that is overdue to 0.
  auto due = Clock::now() + 5ms;
  for (const Pair& pair : pairs_)
    for (const auto* way : {&pair.ToServer, &pair.ToClient})
      if (!way->empty() && !pair.IsStranded) due = std::min(due, way->front().Due);
  return std::max<Clock::duration>(due - Clock::now(), 0ms);
}

}  // namespace test
