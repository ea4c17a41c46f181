// A download through an MTProto proxy, and what thousands of clients and strangers cost it. Needs root, for a
// network of its own with the address of a data centre.
#include <atomic>
#include <deque>
#include <thread>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include "base/encoding/encoding.h"
#include "base/files/files.h"
#include "base/process/child_process.h"
#include "base/text/text.h"
#include "net/io/tcp_listener.h"
#include "servers/mtproto/proxy/hello.h"
#include "servers/mtproto/proxy/proxy.h"
#include "servers/mtproto/proxy/telegram_fixture.h"
#include "servers/mtproto/servers.h"
#include "servers/relay/two_way_copy.h"
#include "support/own_network.h"
#include "support/ports.h"
#include "support/temporary_folder.h"
#include "table.h"

namespace {

using servers::mtproto::ClientList;
using servers::mtproto::Proxy;
using test::TelegramApp;

// Measures what an MTProto proxy costs, with a local server in the place of the data centre.
// Served runs a proxy in this process and Socket plays its clients, while BareRelay carries the
// same download without MTProto as the yardstick. main first enters a network that has the
// centre's address, because the server listens there and the relay connects to it. Site starts
// before the proxies and outlives them, as they lead strangers to it.
constexpr std::size_t downloadSize = 256 << 20;
constexpr const char* centre = "149.154.167.51";
constexpr const char* domain = "a.example";

// Gives 16 bytes for each number used here: 7 becomes 0000000000000007, and -1 becomes
// -000000000000001, a key that no client in the lists has.
std::string keyOf(int client) { return fmt::format("{:016}", client); }
std::string secretOf(int client) { return "ee" + HexEncode(keyOf(client) + domain); }

class Socket {
 public:
  explicit Socket(std::uint16_t port, std::uint32_t source = INADDR_LOOPBACK)
      : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const sockaddr_in own = {.sin_family = AF_INET, .sin_addr = {htonl(source)}};
    const sockaddr_in proxy = {
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    if (bind(socket_.Get(), reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0 ||
        connect(socket_.Get(), reinterpret_cast<const sockaddr*>(&proxy), sizeof proxy) != 0)
      throw std::runtime_error("no connection");
  }

  // MSG_NOSIGNAL keeps a peer that has hung up from ending the process with SIGPIPE. The loss
  // shows later, when Receive returns too few bytes.
  void Send(const std::string& bytes) const { send(socket_.Get(), bytes.data(), bytes.size(), MSG_NOSIGNAL); }

  // Returns the number of bytes until the end, or until there are so many.
  std::size_t Receive(std::size_t most = -1) const {
    // One buffer for each thread spares an allocation for every call. A single recv can take up to
    // 256 KiB, so the result may exceed `most`; the default of -1 becomes the largest size_t and
    // reads to the end.
    thread_local std::string room(256 << 10, '\0');
    std::size_t received = 0;
    while (received < most) {
      const ssize_t got = recv(socket_.Get(), room.data(), room.size(), 0);
      if (got <= 0) break;
      received += static_cast<std::size_t>(got);
    }
    return received;
  }

 private:
  Descriptor socket_;
};

// Sends a download after the header. BBR, the default of many systems, would pace it by what it takes for a
// line, at another speed each time.
void serveDownload(test::Peer& peer) {
  constexpr std::string_view unpaced = "reno";
  setsockopt(peer.Descriptor(), IPPROTO_TCP, TCP_CONGESTION, unpaced.data(), unpaced.size());
  const std::string block(256 << 10, 'x');
  if (peer.Read(64).size() < 64) return;
  // downloadSize must be a multiple of the block, here 1,024 times 256 KiB, or the unsigned `left`
  // would wrap past 0 and the loop go on.
  for (std::size_t left = downloadSize; left > 0; left -= block.size()) peer.Write(block);
}

std::size_t checked(std::size_t received) {
  // Only too few bytes are an error, because the proxy's framing adds to those of the download.
  if (received < downloadSize) throw std::runtime_error("the download broke off");
  return received;
}

// Copies between its clients and the data centre.
class BareRelay {
 public:
  BareRelay() {
    loop_->Call([this] {
      listener_ = net::TcpListener::Open(*loop_, net::Endpoint::Parse("127.0.0.1:0").Take(),
                                         [this](auto client, const auto&) { accept(std::move(client)); })
                      .Take();
    });
  }
  ~BareRelay() {
    // The copy and the listener belong to the loop, so they are taken down on its thread before
    // the loop itself goes.
    loop_->Call([this] {
      copy_.reset();
      listener_.reset();
    });
  }

  std::size_t Download() const {
    const Socket socket(listener_->Local().Port);
    // serveDownload sends nothing until it has read 64 bytes. What they say doesn't matter to it.
    socket.Send(std::string(64, 'h'));
    return checked(socket.Receive());
  }

 private:
  void accept(std::unique_ptr<net::Stream> client) {
    auto server = net::TcpSocket::Connect(*loop_, {net::Ip::Parse(centre).Take(), 443}).Take();
    const auto ignore = [](std::size_t) {};
    // There is room for one copy, and a new client would replace it, so downloads through this
    // relay must follow each other. When a copy ends, its hook drops it together with both
    // streams, and the client sees the end.
    copy_ = std::make_unique<servers::TwoWayCopy>(
        *loop_, std::move(client), std::move(server),
        servers::TwoWayCopy::Hooks{ignore, ignore, [this] { copy_.reset(); }});
  }

  const std::unique_ptr<net::Loop> loop_ = net::Loop::Start("relay").Take();
  std::unique_ptr<net::TcpListener> listener_;
  std::unique_ptr<servers::TwoWayCopy> copy_;
};

// Where strangers are led. It only hangs up, as its own work isn't the proxy's.
class Site {
 public:
  Site() {
    loop_->Call([this] {
      // The handler takes the stream by value and does nothing with it, so the connection closes
      // as the handler returns.
      listener_ =
          net::TcpListener::Open(*loop_, net::Endpoint::Parse("127.0.0.1:0").Take(), [](auto, const auto&) {
          }).Take();
    });
  }
  ~Site() {
    loop_->Call([this] { listener_.reset(); });
  }

  std::uint16_t Port() const { return listener_->Local().Port; }

 private:
  const std::unique_ptr<net::Loop> loop_ = net::Loop::Start("site").Take();
  std::unique_ptr<net::TcpListener> listener_;
};

class Served {
 public:
  Served(int clients, std::uint16_t sitePort) : proxy_(start(clients, sitePort)) {}

  std::uint16_t Port() const { return proxy_->Local().Port; }

  std::size_t Download() const {
    const Socket socket = greet();
    socket.Send(TelegramApp::HeaderWith(secretOf(0)));
    return checked(socket.Receive());
  }

  // Clients come again and again from the same address.
  int Greet(int times) const {
    // The returned socket is destroyed at once, so each greeting is a new connection that closes
    // after the answer.
    for (int i = 0; i < times; ++i) greet();
    return times;
  }

 private:
  static std::unique_ptr<Proxy> start(int clients, std::uint16_t sitePort) {
    ClientList list;
    // The number of clients is the only difference between the two proxies in main. Client 0 is in
    // both lists, and the greetings and downloads use its secret.
    for (int i = 0; i < clients; ++i) list[std::to_string(i)] = {.Key = keyOf(i), .Domain = domain};
    return Proxy::Start({.BindTo = net::Endpoint::Parse("127.0.0.1:0").Take(),
                         .DomainFronting = {.Host = "127.0.0.1", .Port = sitePort},
                         .Clients = std::move(list)})
        .Take();
  }

  Socket greet() const {
    Socket socket(Port());
    socket.Send(TelegramApp::HelloWith(secretOf(0)));
    constexpr std::size_t shortestAnswer = 1500;
    // Waiting for this many bytes makes sure that the proxy has accepted the hello before the
    // caller goes on or stops the clock.
    if (socket.Receive(shortestAnswer) < shortestAnswer) throw std::runtime_error("no answer");
    return socket;
  }

  const std::unique_ptr<Proxy> proxy_;
};

// Sends 1,000 hellos with unknown keys each second, all from different addresses.
class Flood {
 public:
  explicit Flood(std::uint16_t port)
      : thread_([this, port] {
          std::uint32_t source = INADDR_LOOPBACK;
          std::deque<Socket> waiting;  // for half a second each
          // The schedule moves on by 1 ms from its own last value, not from the present time, so a
          // late pass is made up for and the rate holds.
          for (auto next = std::chrono::steady_clock::now(); !stops_; next += std::chrono::milliseconds(1)) {
            std::this_thread::sleep_until(next);
            // The source is raised before its first use, so the addresses start at 127.0.0.2. At
            // one connection each millisecond, the 500 kept below stay open for about half a
            // second.
            waiting.emplace_back(port, ++source).Send(TelegramApp::HelloWith(secretOf(-1)));
            if (waiting.size() > 500) waiting.pop_front();
          }
        }) {}
  ~Flood() { stops_ = true; }

 private:
  // Declared before the thread, which reads it from the start. At the end the thread is destroyed
  // first, and a jthread joins then, so the flag outlives the loop that checks it.
  std::atomic<bool> stops_ = false;
  std::jthread thread_;
};

// Strangers can cut a hello into records of one byte, and send each in a packet of its own.
bool hellosInPieces() {
  using namespace servers::mtproto;
  const std::string hello = TelegramApp::HelloWith(secretOf(0));
  const std::string onePart = RecordHeader(RecordType::Handshake, Tls12, 1);
  std::string records;
  // Leaves out the header of the original record and gives each byte behind it a header of its own
  // that announces a length of 1.
  for (const char byte : std::string_view(hello).substr(RecordHeaderSize)) records += onePart + byte;
  const auto read = [&](std::size_t packet) {
    constexpr int times = 200;
    int whole = 0;
    for (int i = 0; i < times; ++i) {
      HelloReader reader;
      // Each step passes everything received so far, not just the new packet. A reader that began
      // anew each time would do work that grows with the square of the length.
      for (std::size_t size = packet; size <= records.size(); size += packet)
        whole += reader.Read(std::string_view(records).substr(0, size)).Take().has_value();
    }
    // Each hello must be complete exactly once, with its last packet: 200 for 200 readers.
    if (whole != times) throw std::runtime_error("a hello was not read");
    return whole;
  };
  return bench::AtMost(
      "reading a hello in 500 packets, beside the same in one", 4, [&] { return read(onePart.size() + 1); },
      [&] { return read(records.size()); });
}

// Returns the megabytes that only this process has. The panel runs the same executable, so they share that.
double ownMemory(int process) {
  std::int64_t kilobytes = 0;
  // The kernel writes lines such as "Private_Dirty: 5120 kB". atoll skips the spaces and stops at
  // the unit, so this one adds 5120, which is 5 megabytes.
  for (const std::string& line : Split(ReadFile(fmt::format("/proc/{}/smaps_rollup", process)).Take(), '\n'))
    if (line.starts_with("Private_Dirty:")) kilobytes += std::atoll(line.c_str() + line.find(':') + 1);
  return static_cast<double>(kilobytes) / 1024;
}

double memoryOfAnIdleInbound() {
  const test::TemporaryFolder folder;
  const std::string file = folder / "proxy.toml";
  const std::int64_t api = test::FreePort();
  WriteFile(file,
            fmt::format("bind-to = \"127.0.0.1:{}\"\napi-bind-to = \"127.0.0.1:{}\"\napi-token = \"t\"\n"
                        "[secrets]\nann = \"{}\"\n",
                        test::FreePort(), api, secretOf(0)))
      .Take();
  const auto process = ChildProcess::Start({.Program = PANEL_PROGRAM,
                                            .Arguments = {servers::mtproto::ServeCommand, file},
                                            .Folder = folder.Path()},
                                           {})
                           .Take();
  // The process counts as idle once its API answers with 200. Measured earlier, it might still be
  // starting and show too little memory.
  while (test::Ask(static_cast<std::uint16_t>(api), "GET /stats", "Authorization: Bearer t\r\n").Status !=
         200)
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
  return ownMemory(process->Id());
}

}  // namespace

int main() {
  // Without the network nothing can be measured, and the benchmark counts as skipped, not as
  // failed.
  if (!test::EnterOwnNetwork(centre)) {
    fmt::print("mtproto: needs root\n");
    return 0;
  }
  const test::SmallServer telegram(serveDownload, {}, centre, 443);
  const Site site;
  const BareRelay bare;
  const Served small(1, site.Port()), large(10'000, site.Port());
  const auto download = [&] { return large.Download(); };

  bool holds = hellosInPieces();
  // &= evaluates its right side even if `holds` is already false, so every row gets measured and
  // printed.
  holds &= bench::UsuallyAtLeast("speed of a download over MTProto, beside a bare relay", 0.8, download,
                                 [&] { return bare.Download(); });
  holds &= bench::UsuallyAtMost(
      "handshakes of a known address over MTProto, 10,000 clients beside one", 1.1,
      [&] { return large.Greet(300); }, [&] { return small.Greet(300); });
  holds &= bench::UsuallyAtLeast(
      "speed of a download over MTProto, while 1,000 strangers come a second", 0.8,
      [&] {
        // The flood lasts as long as this download: its destructor stops the thread and joins it
        // before the lambda returns.
        const Flood flood(large.Port());
        return large.Download();
      },
      download);
  holds &= bench::Row("megabytes that an idle MTProto inbound takes", memoryOfAnIdleInbound(),
                      bench::Bound::Most, 8);
  return holds ? 0 : 1;
}
