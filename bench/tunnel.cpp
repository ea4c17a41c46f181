// A download through a tunnel: from the panel's own end of it, beside one from the wireguard-go that is in
// the PATH, with the kernel's TCP. The client is the same. Needs root, for a network of its own.
#include "servers/amneziawg/tunnel.h"


#include "net/own_network_fixture.h"
#include "net/wireguard/wireguard_go_fixture.h"
#include "support/small_server.h"
#include "table.h"

namespace {

using net::netstack::TcpStream;
using servers::amneziawg::Tunnel;

// Compares two tunnels that end at the same client: one served by an End in this process, the
// other by wireguard-go with a kernel TCP server behind it. Both send the same number of bytes, in
// alternating rounds, and each round records the elapsed time and the processor time. The medians
// of the ratios between neighbours decide two rows, one for speed and one for thrift. Tunnels and
// their streams are touched only on the loop of their End, while the measuring thread waits.
constexpr std::size_t size = 100 << 20;
constexpr int clientKey = 1, ownKey = 2, foreignKey = 3;
// 256 KiB, which divides size exactly: 400 chunks make the 100 MiB. The writer behind wireguard-go
// sends whole chunks and relies on this.
const std::string chunk(1 << 18, 'x');

// One end of a tunnel on a loop of its own.
class End {
 public:
  End(int key, const std::string& address, const std::string& lines, net::netstack::Stack::Hooks hooks = {}) {
    const std::string text = fmt::format("private_key={}\n{}", test::TunnelKeys(key).Private, lines);
    Loop->Call([&] {
      tunnel_ = Tunnel::Open(*Loop, {.Addresses = {address}, .MTU = 1420}, std::move(hooks)).Take();
      if (const auto configured = tunnel_->Configure(net::wireguard::ParseConfig(text).Take()); !configured)
        throw std::runtime_error(configured.error().Text);
    });
  }
  ~End() {
    // The tunnel has to go on its own loop's thread, before Loop itself is destroyed.
    Loop->Call([this] { tunnel_.reset(); });
  }

  // Returns the number of bytes.
  std::size_t Download(const std::string& source) {
    std::promise<void> done;
    std::size_t heard = 0;
    std::unique_ptr<TcpStream> stream;
    Loop->Call([&] {
      stream =
          tunnel_->Inside().Connect(net::Endpoint::Parse(source).Take(), std::chrono::seconds(10)).Take();
      stream->OnChange([&] {
        // Changes may still arrive after the last byte; returning here keeps the promise from
        // being set a second time.
        if (heard >= size) return;
        for (std::size_t count; (count = stream->Peek().size()); heard += count) stream->Consume(count);
        if (heard >= size || stream->Failure()) done.set_value();
      });
    });
    done.get_future().wait();
    // The handler refers to locals of this function, so the stream is dropped before they go, and
    // before the check below can throw.
    Loop->Call([&] { stream.reset(); });
    if (heard < size) throw std::runtime_error("the download broke off");
    return heard;
  }

  const std::unique_ptr<net::Loop> Loop = net::Loop::Start("tunnel").Take();

 private:
  std::unique_ptr<Tunnel> tunnel_;
};

std::string peer(int key, const std::string& prefix, int port = 0) {
  // Without a port there is no endpoint line: the own end then learns the client's address from
  // the client's handshake.
  return fmt::format("public_key={}\nallowed_ip={}\n{}", test::TunnelKeys(key).Public, prefix,
                     port ? fmt::format("endpoint=127.0.0.1:{}\n", port) : "");
}

// For example "wireguard-go v0.0.20250522". Those of 2023 and later are several times as fast as their
// predecessors.
std::string yardstick() {
  const Finished finished = RunCommand({}, {.Program = "wireguard-go", .Arguments = {"--version"}}).Take();
  return finished.Output.substr(0, finished.Output.find('\n'));
}

struct Cost {
  double Milliseconds = 0;
  double Processor = 0;  // seconds
};

// Takes a copy, so the caller's order survives the sort. The list must not be empty; of 15
// figures, index 7 is the middle one.
double median(std::vector<double> figures) {
  std::ranges::sort(figures);
  return figures[figures.size() / 2];
}

int measure() {
  struct Upload {
    std::unique_ptr<TcpStream> Stream;
    std::size_t Left = size;
  };
  // A list, because each handler keeps a reference to its element, which must stay valid as more
  // uploads are added.
  std::list<Upload> uploads;
  const auto serve = [&](const net::Path&, std::unique_ptr<TcpStream> accepted) {
    Upload& upload = uploads.emplace_back(std::move(accepted));
    upload.Stream->OnChange([&upload] {
      // Writes until the stream takes no more, then goes on at the next change. Once Left is 0 the
      // view is empty, which ends the loop as well.
      while (const std::size_t sent =
                 upload.Stream->Write(std::string_view(chunk).substr(0, std::min(upload.Left, chunk.size()))))
        upload.Left -= sent;
    });
  };
  End own(ownKey, "10.0.0.2", "listen_port=2000\n" + peer(clientKey, "10.0.0.1/32"), {.Accepted = serve});

  const test::WireguardGo foreign({.PrivateKey = test::TunnelKeys(foreignKey).Private,
                                   .Address = "10.0.0.3/24",
                                   .PeerKey = test::TunnelKeys(clientKey).Public,
                                   .AllowedIPs = "10.0.0.1/32"});
  const auto write = [](test::Peer& client) {
    for (std::size_t sent = 0; sent < size; sent += chunk.size()) client.Write(chunk);
  };
  const test::SmallServer behindForeign(write, {}, "10.0.0.3");

  End client(clientKey, "10.0.0.1",
             peer(ownKey, "10.0.0.2/32", 2000) + peer(foreignKey, "10.0.0.3/32", 1000));
  // The process clock covers all threads here, so the client and the own end are both in it;
  // wireguard-go is a process of its own and is added. Only differences between two readings
  // count.
  const auto processorTime = [&] {
    timespec used{};
    clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &used);
    return static_cast<double>(used.tv_sec) + static_cast<double>(used.tv_nsec) / 1e9 +
           foreign.ProcessorTime();
  };
  const auto download = [&](const std::string& source) {
    const double before = processorTime();
    const double time = bench::Milliseconds([&] { return client.Download(source); });
    return Cost{time, processorTime() - before};
  };
  // Where the system puts the threads changes the speed from run to run, so neighbours are compared.
  std::vector<Cost> ownCosts, foreignCosts;
  for (int round = 0; round < 15; ++round) {
    ownCosts.push_back(download("10.0.0.2:80"));
    foreignCosts.push_back(download(fmt::format("10.0.0.3:{}", behindForeign.Port())));
  }
  // The streams belong to the stack of own, and uploads outlives own. They are therefore dropped
  // now, on its loop.
  own.Loop->Call([&] { uploads.clear(); });

  const auto usual = [](const std::vector<Cost>& costs, double Cost::*figure) {
    std::vector<double> figures;
    for (const Cost& cost : costs) figures.push_back(cost.*figure);
    return median(figures);
  };
  // Takes the ratio within each round first and the median afterwards, so a round that slows both
  // neighbours alike does not shift the result.
  const auto ratio = [&](double Cost::*figure) {
    std::vector<double> ratios;
    for (std::size_t i = 0; i < ownCosts.size(); ++i)
      ratios.push_back(ownCosts[i].*figure / foreignCosts[i].*figure);
    return median(ratios);
  };
  // Bytes per millisecond, divided by 1,000, are megabytes per second: 100 ms for the 104,857,600
  // bytes gives about 1,049 MB/s.
  const auto speedOf = [&](const auto& costs) { return size / usual(costs, &Cost::Milliseconds) / 1e3; };
  const auto secondsOf = [&](const auto& costs) { return usual(costs, &Cost::Processor) * 1e9 / size; };
  // The ratio is of times, so its inverse is the speed: 0.8 of the time is 1.25 times the speed,
  // which meets 1.2.
  const bool isFast = bench::Row(
      "the speed of a tunnel, beside wireguard-go at the same end", 1 / ratio(&Cost::Milliseconds),
      bench::Bound::Least, 1.2,
      fmt::format("{:.0f} MB/s against {:.0f} of {}", speedOf(ownCosts), speedOf(foreignCosts), yardstick()));
  const bool isThrifty = bench::Row(
      "the processor time of both ends, beside wireguard-go at one of them", ratio(&Cost::Processor),
      bench::Bound::Most, 1,
      fmt::format("{:.1f} s for a gigabyte against {:.1f}", secondsOf(ownCosts), secondsOf(foreignCosts)));
  return isFast && isThrifty ? 0 : 1;
}

}  // namespace

int main() {
  // Stays 1, a failure, unless measure runs to its end and sets it.
  int status = 1;
  test::WithOwnNetwork([&] { status = measure(); });
  return status;
}
