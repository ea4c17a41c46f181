// What it costs a core that the panel knows whose its connections are: 5,000 new ones through a core whose
// access log it reads, beside a core without one. They go through the stand-in, or through the real core that
// TEST_REAL_CORE names. The limit is meant for the latter: a connection costs the stand-in less, and so a
// line of its log weighs more.
#include <filesystem>
#include <thread>

#include <arpa/inet.h>
#include <sys/socket.h>

#include "core/api/client.h"
#include "core/program/executable.h"
#include "core/program/process.h"
#include "support/ports.h"
#include "support/standin_core.h"
#include "support/temporary_folder.h"
#include "table.h"

namespace {

using namespace std::chrono_literals;

// Has to be divisible by `threads`: 5,000 / 8 = 625 for each. With a remainder, fewer connections
// would be opened than `measure` expects, and it would give up.
constexpr int connections = 5000;
constexpr int threads = 8;

// Port and address are in network byte order, as the socket calls want them. Port 0 leaves the
// choice to the system.
sockaddr_in loopback(std::int64_t port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  return address;
}

// Closes every connection at once.
class Site {
 public:
  Site() : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    // Bound to port 0, then asked by getsockname which port the system has chosen. That call
    // overwrites `address`, from which the port is read below.
    sockaddr_in address = loopback(0);
    socklen_t size = sizeof address;
    ::bind(socket_.Get(), reinterpret_cast<sockaddr*>(&address), size);
    ::getsockname(socket_.Get(), reinterpret_cast<sockaddr*>(&address), &size);
    ::listen(socket_.Get(), SOMAXCONN);
    port_ = ntohs(address.sin_port);
    // Started last, when the socket listens and the port is known. The loop ends when accept
    // fails, which the destructor brings about.
    accepting_ = std::jthread([this] {
      for (int visitor; (visitor = ::accept(socket_.Get(), nullptr, nullptr)) >= 0;) ::close(visitor);
    });
  }
  // Wakes the thread that waits in accept, which then fails. Without this, the destructor of the
  // jthread would wait for the loop forever.
  ~Site() { ::shutdown(socket_.Get(), SHUT_RDWR); }

  std::uint16_t Port() const { return port_; }

 private:
  // The thread is declared after the socket and so is joined before the socket is closed. Its loop
  // never sees a descriptor that is closed or used again.
  const Descriptor socket_;
  std::uint16_t port_ = 0;
  std::jthread accepting_;
};

class Core {
 public:
  explicit Core(const std::string& ownConfig)
      : standin_(folder_.Path()), process_(environment_, config(), {}, ownConfig) {
    const char* real = std::getenv("TEST_REAL_CORE");
    if (!real) return;
    std::filesystem::remove(core::GetBinaryPath(environment_));
    std::filesystem::create_symlink(real, core::GetBinaryPath(environment_));
  }

  bool Start() {
    // The API port is asked for only once the process has started. The core then has 30 seconds to
    // answer.
    if (!process_.Start()) return false;
    return core::CoreApi::Connect(process_.GetAPIPort()).value()->WaitUntilReady(30s);
  }

  // Opens one connection to the site after the other, as "ann", and waits until the site has closed it.
  int Visit(const Site& site, int count) const {
    // Counts only the connections that went through completely, so the caller can tell a failure
    // from a fast run.
    int done = 0;
    for (int i = 0; i < count; ++i) {
      const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
      const sockaddr_in address = loopback(socksPort_);
      ::connect(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address);
      // Two SOCKS5 messages in one: the greeting, which offers a password as the only method (3
      // bytes), and the login of "ann" with "x" (7 bytes). They must match the account in
      // `config`.
      const std::string login("\5\1\2\1\3ann\1x", 10);
      // Asks for a connection to 127.0.0.1. The length is given because the text contains zero
      // bytes, at the first of which a plain literal would end.
      std::string request("\5\1\0\1\x7F\0\0\1", 8);
      // The port follows with its high byte first: 8080 becomes 0x1F and 0x90.
      request.append({static_cast<char>(site.Port() >> 8), static_cast<char>(site.Port())});
      // Room for all three replies: 2 bytes for the method, 2 for the login and 10 for the
      // connection with its IPv4 address. As everything is sent without waiting in between, they
      // can be read together.
      char answer[14];
      ::send(socket.Get(), login.data(), login.size(), MSG_NOSIGNAL);
      ::send(socket.Get(), request.data(), request.size(), MSG_NOSIGNAL);
      // The conditions run in this order: all 14 bytes must arrive, then the sending side is
      // closed, and then a read of 0 bytes shows that the other end has closed too.
      done += ::recv(socket.Get(), answer, sizeof answer, MSG_WAITALL) == sizeof answer &&
              ::shutdown(socket.Get(), SHUT_WR) == 0 && ::recv(socket.Get(), answer, 1, 0) == 0;
    }
    return done;
  }

 private:
  // Called while `process_` is being built, so it may use only members declared before that one,
  // such as `socksPort_`.
  core::Config config() const {
    core::Config config;
    config.LogConfig = {R"({"access":"none"})"};
    config.API = {R"({"services":["StatsService"],"tag":"api"})"};
    config.RouterConfig = {R"({"rules":[{"inboundTag":["api"],"outboundTag":"api"}]})"};
    config.OutboundConfigs = {
        R"([{"protocol":"freedom","settings":{"finalRules":[{"action":"allow"}]},"tag":"direct"}])"};
    config.InboundConfigs = {{.Port = test::FreePort(),
                              .Protocol = "tunnel",
                              .Settings = {R"({"address":"127.0.0.1"})"},
                              .Tag = "api"},
                             {.Port = socksPort_,
                              .Protocol = "socks",
                              .Settings = {R"({"auth":"password","accounts":[{"user":"ann","pass":"x"}]})"},
                              .Tag = "in"}};
    return config;
  }

  // `process_` comes last because it is built from the others, and so it is destroyed first, while
  // its folder still exists.
  const test::TemporaryFolder folder_;
  const std::int64_t socksPort_ = test::FreePort();
  test::StandinCore standin_;
  const Environment environment_{
      {{"TOLVI_BIN_FOLDER", folder_.Path()}, {"TOLVI_LOG_FOLDER", folder_.Path()}}};
  core::Process process_;
};

// Each visit runs on a thread of its own and refers to the caller's objects. That holds because
// get() waits for all of them before this returns.
int visitAtOnce(const Core& core, const Site& site) {
  std::vector<std::future<int>> visits;
  for (int i = 0; i < threads; ++i)
    visits.push_back(std::async(std::launch::async, [&] { return core.Visit(site, connections / threads); }));
  int done = 0;
  for (auto& visit : visits) done += visit.get();
  return done;
}

int measure() {
  const test::TemporaryFolder folder;
  const Site site;
  // Only the second argument differs between the two cores: an empty one here, and the path of a
  // configuration of its own below.
  Core known("");
  Core unknown(folder / "own.json");  // a temporary core has no access log
  if (!known.Start() || !unknown.Start()) return 1;
  // A first run through each core, not measured, shows that all 5,000 connections succeed. A core
  // that refused them would otherwise look fast.
  if (visitAtOnce(known, site) != connections || visitAtOnce(unknown, site) != connections) return 1;
  const char* what = "5,000 new connections whose clients are known, beside unknown ones";
  // The core whose clients are known may take 5% longer than the other, for the same connections
  // to the same site.
  return bench::UsuallyAtMost(
             what, 1.05, [&] { return visitAtOnce(known, site); }, [&] { return visitAtOnce(unknown, site); })
             ? 0
             : 1;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
