// Asio provides the event loops (web/loop.h). Beast provides the request parser (web/request_parser.h), where
// mistakes would be most dangerous, and the reason phrases. The connection, the TLS stream, the response head
// and the websocket frames are our own, for these reasons:
// - Compile time. Beast's streams are templates: instantiating them for TCP and TLS took 149 s in one file,
//   and still 42 s with a single stream type and no websocket compression.
// - Broadcasts. Beast frames and compresses a message anew for each connection. Here that happens once, and
//   all pages are sent the same bytes.
// - Little would be saved. The pages send no messages, so a small part of the websocket protocol suffices,
//   and Beast leaves the connection's logic to its user anyway: keep-alive, "100 Continue", feeding a body to
//   a blocking handler, and graceful shutdown.
#include "web/server.h"

#include <csignal>
#include <future>

#include <fcntl.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include "base/logging/logger.h"
#include "base/text/host_port.h"
#include "web/http.h"
#include "web/http_connection.h"

namespace web {
namespace {

using namespace std::chrono_literals;

constexpr auto betweenLooks = 250ms;
constexpr auto pauseWithoutRoom = 10ms;

void logFault(std::exception_ptr fault) {
  if (!fault) return;
  try {
    std::rethrow_exception(fault);
  } catch (const std::exception& exception) {
    logger::Error("connection: {}", exception.what());
  }
}

// Checks the timeouts of the loop's connections, until the server has stopped and the last one has closed.
Task<> watch(Loop& loop) {
  while (!loop.Stopping || !loop.Connections.empty()) {
    loop.Date = HttpDate(SystemClock() / 1000);
    const auto now = std::chrono::steady_clock::now();
    for (Connection* connection : loop.Connections) connection->Look(now);
    loop.Clock.expires_after(betweenLooks);
    co_await loop.Clock.async_wait(awaited);
  }
}

std::string textOf(const sockaddr_storage& address, socklen_t size) {
  char text[NI_MAXHOST] = "";
  getnameinfo(reinterpret_cast<const sockaddr*>(&address), size, text, sizeof text, nullptr, 0,
              NI_NUMERICHOST);
  const std::string_view mapped = "::ffff:";  // the prefix of IPv4 peers on a dual-stack socket
  return std::string_view(text).starts_with(mapped) ? text + mapped.size() : text;
}

// Each loop has a thread of its own from Begin until Stop has ended, and `threads_` is empty before and
// afterwards. The first loop also accepts the connections, and hands them to all loops in turn.
class SocketServer final : public Server {
 public:
  SocketServer(std::shared_ptr<const Listener> listener, std::shared_ptr<const Site> site)
      : listener_(std::move(listener)), site_(std::move(site)) {}
  ~SocketServer() override { SocketServer::Stop(10s); }

  Result<void> Begin() {
    const int socket = fcntl(listener_->Socket(), F_DUPFD_CLOEXEC, 0);
    if (socket < 0) return Fail("listen: {}", std::generic_category().message(errno));
    for (int i = 0; i < std::max(site_->Options.Threads, 1); ++i) loops_.push_back(std::make_unique<Loop>());
    arrivals_.emplace(loops_.front()->Context, socket);
    asio::co_spawn(loops_.front()->Context, accept(), logFault);
    for (const auto& loop : loops_) run(*loop);
    return {};
  }

  bool Stop(std::chrono::milliseconds grace) override {
    const auto deadline = std::chrono::steady_clock::now() + grace;
    if (threads_.empty()) return true;
    std::promise<void> closed;
    asio::post(loops_.front()->Context, [&] {
      arrivals_->close();
      closed.set_value();
    });
    closed.get_future().wait();

    onEachLoop([](Loop& loop) {
      loop.Stopping = true;
      for (Connection* connection : loop.Connections) connection->ShutDown();
      if (loop.Connections.empty()) loop.Clock.cancel();
    });
    bool clean = true;
    for (const auto& ended : ended_) clean &= ended.wait_until(deadline) == std::future_status::ready;
    if (!clean)
      onEachLoop([](Loop& loop) {
        for (Connection* connection : loop.Connections) connection->Cut();
      });
    threads_.clear();
    return clean;
  }

 private:
  void run(Loop& loop) {
    asio::co_spawn(loop.Context, watch(loop), logFault);
    std::promise<void> ended;
    ended_.push_back(ended.get_future());
    threads_.emplace_back([&loop, ended = std::move(ended)]() mutable {
      sigset_t brokenPipe;  // OpenSSL writes without MSG_NOSIGNAL
      sigemptyset(&brokenPipe);
      sigaddset(&brokenPipe, SIGPIPE);
      pthread_sigmask(SIG_BLOCK, &brokenPipe, nullptr);
      loop.Context.run();
      ended.set_value();
    });
  }

  void onEachLoop(void (*action)(Loop&)) {
    for (const auto& loop : loops_) asio::post(loop->Context, [&loop = *loop, action] { action(loop); });
  }

  Task<> accept() {
    while (arrivals_->is_open()) {
      if (site_->IsFull()) {
        co_await waitForRoom();
        continue;
      }
      sockaddr_storage address;
      socklen_t size = sizeof address;
      const int socket = accept4(arrivals_->native_handle(), reinterpret_cast<sockaddr*>(&address), &size,
                                 SOCK_NONBLOCK | SOCK_CLOEXEC);
      if (socket >= 0) {
        serve(socket, textOf(address, size));
      } else if (errno == EAGAIN) {
        co_await arrivals_->async_wait(AsyncDescriptor::wait_read, awaited);
      } else if (errno != ECONNABORTED && errno != EINTR) {  // out of descriptors: some will be freed
        co_await waitForRoom();
      }
    }
  }

  Task<> waitForRoom() {
    Timer pause(loops_.front()->Context, pauseWithoutRoom);
    co_await pause.async_wait(awaited);
  }

  void serve(int socket, std::string remoteAddress) {
    Loop& loop = *loops_[next_++ % loops_.size()];
    ++site_->Connections;
    asio::co_spawn(loop.Context, ServeHttp(loop, site_, socket, std::move(remoteAddress)),
                   [site = site_](std::exception_ptr fault) {
                     --site->Connections;
                     logFault(fault);
                   });
  }

  const std::shared_ptr<const Listener> listener_;
  const std::shared_ptr<const Site> site_;
  std::vector<std::unique_ptr<Loop>> loops_;
  std::optional<AsyncDescriptor> arrivals_;
  std::size_t next_ = 0;  // the loop for the next connection
  std::vector<std::future<void>> ended_;
  std::vector<std::jthread> threads_;
};

Result<int> openSocket(const addrinfo& address) {
  const int socket =
      ::socket(address.ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, address.ai_protocol);
  if (socket < 0) return Fail("{}", std::generic_category().message(errno));
  const auto set = [&](int level, int option, int value) {
    setsockopt(socket, level, option, &value, sizeof value);
  };
  set(SOL_SOCKET, SO_REUSEADDR, 1);
  set(IPPROTO_TCP, TCP_NODELAY, 1);  // its connections inherit this
  if (address.ai_family == AF_INET6) set(IPPROTO_IPV6, IPV6_V6ONLY, 0);
  if (bind(socket, address.ai_addr, address.ai_addrlen) == 0 && listen(socket, SOMAXCONN) == 0) return socket;
  const int error = errno;
  close(socket);
  const std::string reason = std::generic_category().message(error);
  return error == EADDRNOTAVAIL ? FailAs(AddressMissing, "{}", reason) : Fail("{}", reason);
}

std::uint16_t portOf(int socket) {
  sockaddr_storage address = {};
  socklen_t size = sizeof address;
  getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
  return ntohs(address.ss_family == AF_INET6 ? reinterpret_cast<sockaddr_in6&>(address).sin6_port
                                             : reinterpret_cast<sockaddr_in&>(address).sin_port);
}

}  // namespace

Result<std::shared_ptr<const Listener>> Listener::Open(const std::string& address, std::uint16_t port) {
  Error failure;
  // A machine without IPv6 has only "0.0.0.0" for every interface.
  for (const std::string& host :
       address.empty() ? std::vector<std::string>{"::", "0.0.0.0"} : std::vector{address}) {
    addrinfo hints = {};
    hints.ai_flags = AI_NUMERICHOST | AI_NUMERICSERV | AI_PASSIVE;
    hints.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (const int error = getaddrinfo(host.c_str(), std::to_string(port).c_str(), &hints, &found)) {
      failure = {gai_strerror(error), {}};
      continue;
    }
    const auto socket = openSocket(*found);
    freeaddrinfo(found);
    if (socket) return std::shared_ptr<const Listener>(new Listener(*socket, portOf(*socket)));
    failure = socket.error();
  }
  return Wrap(std::move(failure), "listen {}", JoinHostPort(address, port));
}

Listener::~Listener() { close(socket_); }

std::size_t AffordableConnections() {
  constexpr rlim_t plenty = 4096;
  rlimit descriptors = {};
  return getrlimit(RLIMIT_NOFILE, &descriptors) == 0 ? std::min(descriptors.rlim_cur / 4, plenty) : plenty;
}

Result<std::unique_ptr<Server>> Server::Start(std::shared_ptr<const Listener> listener, ServerOptions options,
                                              Handler handler, WorkerPool& workers) {
  auto site = std::make_shared<const Site>(std::move(options), std::move(handler), workers);
  auto server = std::make_unique<SocketServer>(std::move(listener), std::move(site));
  TRY(server->Begin());
  return server;
}

}  // namespace web
