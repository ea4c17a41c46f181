#include <poll.h>
#include <sys/eventfd.h>

#include "base/mutex.h"
#include "base/text/host_port.h"
#include "base/text/text.h"
#include "base/threads/parallel.h"
#include "base/threads/tasks.h"
#include "net/dial.h"
#include "outbounds/trials/tcp.h"

namespace outbounds {
namespace {

using std::chrono::steady_clock;

constexpr int lookupsAtOnce = 64;
constexpr std::size_t mostServers = 4096;  // as each takes a file descriptor

struct Server {
  std::string Host;
  std::uint16_t Port = 0;
};

Result<Server> serverAt(const std::string& endpoint) {
  const std::size_t colon = endpoint.rfind(':');
  const std::int64_t port = colon == endpoint.npos ? 0 : ParseInteger(endpoint.substr(colon + 1)).value_or(0);
  if (port < 1 || port > 65535) return Fail("address {}: invalid port", endpoint);
  return Server{std::string(WithoutBrackets(endpoint.substr(0, colon))), static_cast<std::uint16_t>(port)};
}

// A connection to one of an endpoint's addresses.
struct Dial {
  std::size_t Endpoint;
  net::PendingDial Pending;
};

// Names are looked up on other threads, which begin the dials too; the caller's thread waits for all dials.
// An endpoint ends once: when one of its addresses accepts, when the last has refused, or when it has none.
class Connects {
 public:
  Connects(const Context& context, const std::vector<std::string>& endpoints)
      : context_(context), endpoints_(endpoints), states_(endpoints.size()), left_(endpoints.size()) {
    for (std::size_t i = 0; i < endpoints.size(); ++i) states_[i].Result.Address = endpoints[i];
  }

  std::vector<TestEndpointResult> Run() {
    std::vector<std::size_t> named;
    for (std::size_t i = 0; i < endpoints_.size(); ++i) {
      const auto server = serverAt(endpoints_[i]);
      if (server && !net::Address::Parse(server->Host)) named.push_back(i);
      else begin(i);
    }
    Tasks lookups;
    const auto lookUp = [&](const Context&) {
      RunParallel(named.size(), lookupsAtOnce, [&](std::size_t n) { begin(named[n]); });
    };
    if (!named.empty() && !lookups.Start("lookups of an outbound's servers", lookUp))
      for (const std::size_t i : named) end(i, Fail("lookup: no thread"));
    waitForAll();
    lookups.Stop();
    if (takeBegun())
      for (const Dial& dial : dials_)
        end(dial.Endpoint, Wrap(context_.Check().error(), "{}", dial.Pending.Name));

    const LockGuard lock(mutex_);
    std::vector<TestEndpointResult> results;
    for (State& state : states_) results.push_back(std::move(state.Result));
    return results;
  }

 private:
  struct State {
    TestEndpointResult Result;
    std::size_t Dials = 0;  // that are under way
    bool Ended = false;
  };

  void begin(std::size_t i) {
    if (const auto begun = beginDials(i); !begun) end(i, begun);
  }

  Result<void> beginDials(std::size_t i) {
    if (i >= mostServers) return Fail("too many servers for one test");
    const Server server = TRY(serverAt(endpoints_[i]));
    std::vector<Dial> dials;
    Result<void> failed = Fail("no usable address for {}", server.Host);
    for (const net::Address& address : TRY(net::Resolve(context_, server.Host))) {
      auto dial = net::PendingDial::Begin(address, server.Port);
      if (dial) dials.push_back({i, *std::move(dial)});
      else failed = tl::unexpected(dial.error());
    }
    if (dials.empty()) return failed;
    const LockGuard lock(mutex_);
    states_[i].Dials = dials.size();
    std::ranges::move(dials, std::back_inserter(begun_));
    ring();
    return {};
  }

  void end(std::size_t i, const Result<void>& connected) {
    using namespace std::chrono;
    const LockGuard lock(mutex_);
    State& state = states_[i];
    if (std::exchange(state.Ended, true)) return;
    state.Result.Success = connected.has_value();
    state.Result.Delay = duration_cast<milliseconds>(steady_clock::now() - start_).count();
    if (!connected) state.Result.Error = connected.error().Text;
    --left_;
    ring();
  }

  void waitForAll() {
    const auto watch = context_.OnCancel([this] { ring(); });
    while (takeBegun() && !context_.Ended()) {
      std::vector<pollfd> sockets{{bell_.Get(), POLLIN, 0}};
      for (const Dial& dial : dials_) sockets.push_back({dial.Pending.Socket.Get(), POLLOUT, 0});
      poll(sockets.data(), sockets.size(), net::PollTime(context_));
      eventfd_t rings;
      eventfd_read(bell_.Get(), &rings);
      for (std::size_t i = 0; i < dials_.size(); ++i)
        if (sockets[i + 1].revents) settle(dials_[i]);
      std::erase_if(dials_, [](const Dial& dial) { return !dial.Pending.Socket; });
    }
  }

  // Returns false once all endpoints have ended.
  bool takeBegun() {
    const LockGuard lock(mutex_);
    std::ranges::move(begun_, std::back_inserter(dials_));
    begun_.clear();
    return left_ > 0;
  }

  // An endpoint has failed once all its addresses have.
  void settle(Dial& dial) {
    const auto connected = dial.Pending.Outcome();
    dial.Pending.Socket.Close();
    const bool isLast = [&] {
      const LockGuard lock(mutex_);
      return --states_[dial.Endpoint].Dials == 0;
    }();
    if (connected || isLast) end(dial.Endpoint, connected);
  }

  void ring() { eventfd_write(bell_.Get(), 1); }

  const Context context_;
  const std::vector<std::string>& endpoints_;
  const steady_clock::time_point start_ = steady_clock::now();
  const Descriptor bell_{eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)};

  std::vector<Dial> dials_;  // of the caller's thread

  Mutex mutex_;  // guards what follows
  std::vector<State> states_ GUARDED_BY(mutex_);
  std::vector<Dial> begun_ GUARDED_BY(mutex_);  // that are not in dials_ yet
  std::size_t left_ GUARDED_BY(mutex_);  // endpoints that have not ended
};

}  // namespace

std::vector<TestEndpointResult> ConnectToAll(const Context& context,
                                             const std::vector<std::string>& endpoints) {
  return Connects(context, endpoints).Run();
}

}  // namespace outbounds
