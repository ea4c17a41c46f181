// Downloads over lines as phones have them: from the tunnels' TCP, beside the kernel's over the same line.
// The client is the kernel. Needs root, for networks of its own.
//
// bench_lines 150 0.02 0.05 tries another line: a delay of 150 ms in each direction, 2 % of the packets lost
// and 5 % late.
#include <random>

#include <fcntl.h>
#include <net/if.h>
#include <sys/ioctl.h>

#include "net/io/socket_address.h"
#include "net/netstack/stack.h"
#include "net/own_network_fixture.h"
#include "support/small_server.h"
#include "table.h"

// It must follow the C library's headers.
#include <linux/if_tun.h>

namespace {

using namespace std::chrono_literals;
using namespace std::string_view_literals;
using net::netstack::Stack;
using net::netstack::TcpStream;

// Compares downloads from the netstack's TCP with downloads from the kernel's over the same
// emulated line. Two TUN devices in separate networks are joined by a Line, whose loop reads
// packets from either, drops or delays them in send() and passes them on in deliver(). Packets for
// stackEnd go to the stack instead of a device, and its answers also pass through send(), so both
// servers suffer the same faults.
constexpr std::size_t size = 3 << 20;
constexpr int downloads = 10;
const net::Ip kernelEnd = net::Ip::FromBytes("\x0a\x09\0\1"sv);
const net::Ip clientEnd = net::Ip::FromBytes("\x0a\x09\0\2"sv);
const net::Ip stackEnd = net::Ip::FromBytes("\x0a\x09\0\3"sv);
const std::string chunk(1 << 18, 'x');

struct Faults {
  std::chrono::milliseconds Delay{};  // of each packet
  double Lost = 0;  // shares of the packets
  double Late = 0;  // by 2 to 20 ms
};

// A network device of the calling thread's network, whose packets are read and written here.
Descriptor openDevice(const net::Ip& address) {
  Descriptor device(open("/dev/net/tun", O_RDWR | O_NONBLOCK | O_CLOEXEC));
  // Without IFF_NO_PI, four more bytes would precede each packet, and deliver() would look for the
  // address in the wrong place. Two devices can both be called "line" because each is in a network
  // of its own.
  ifreq request{.ifr_ifrn = {"line"}, .ifr_ifru = {.ifru_flags = IFF_TUN | IFF_NO_PI}};
  if (ioctl(device.Get(), TUNSETIFF, &request) != 0) throw std::runtime_error("can't make a device");
  test::RunInOwnNetwork(
      "ip -batch -", fmt::format("address add {}/24 dev line\nlink set line mtu 1420 up\n", address.Text()));
  return device;
}

// Carries packets between two devices. A stack takes part at the far end, beside the kernel.
class Line {
 public:
  Line(Descriptor near, Descriptor far) : near_(std::move(near)), far_(std::move(far)) {
    // The setup runs on the loop's thread, where the callbacks run too. They share the queue, the
    // faults and the random numbers without a lock.
    loop_->Call([&] {
      const auto serve = [this](const net::Path&, std::unique_ptr<TcpStream> stream) {
        upload(std::move(stream));
      };
      stack_ =
          Stack::Open(*loop_, {.Addresses = {stackEnd}},
                      {.Send = [this](std::string_view packet) { send(near_, packet); }, .Accepted = serve})
              .Take();
      timer_.emplace(*loop_, [this] { deliver(); });
      for (const auto& [from, to] : {std::pair(&near_, &far_), std::pair(&far_, &near_)}) {
        auto& watch = watches_.emplace_back(*loop_, from->Get(), [this, from, to] { read(*from, *to); });
        if (!watch.Wait(net::Watch::For::Reading)) throw std::runtime_error("can't watch a device");
      }
    });
  }

  ~Line() {
    loop_->Call([this] {
      // The watches go first, so that no more packets are read, and the streams go before the
      // stack they came from.
      watches_.clear();
      uploads_.clear();
      stack_.reset();
      timer_.reset();
    });
  }

  void Suffer(const Faults& faults) {
    loop_->Call([&] { faults_ = faults; });
  }

 private:
  struct Upload {
    std::unique_ptr<TcpStream> Stream;
    std::size_t Left = size;
  };

  void upload(std::unique_ptr<TcpStream> accepted) {
    // The callback keeps a reference to this element. A list leaves its elements in place when it
    // grows, as a vector wouldn't.
    Upload& upload = uploads_.emplace_back(std::move(accepted));
    upload.Stream->OnChange([&upload] {
      // Writes until the stream takes no more. The next change goes on from Left, and at 0 the
      // sending side is closed, which ends the client's download.
      while (const std::size_t sent =
                 upload.Stream->Write(std::string_view(chunk).substr(0, std::min(upload.Left, chunk.size()))))
        upload.Left -= sent;
      if (upload.Left == 0) upload.Stream->CloseWrite();
    });
  }

  void read(const Descriptor& from, const Descriptor& to) {
    // One read gives one packet, and the MTU of 1420 fits the buffer. The device doesn't block, so
    // the loop ends once nothing waits.
    char packet[2000];
    for (ssize_t length; (length = ::read(from.Get(), packet, sizeof packet)) > 0;)
      send(to, {packet, static_cast<std::size_t>(length)});
  }

  void send(const Descriptor& to, std::string_view packet) {
    // A share of 0 never happens, as no number is below 0. A share of 0.05 happens for about one
    // packet in twenty.
    const auto happens = [this](double share) { return random_() < share * random_.max(); };
    if (happens(faults_.Lost)) return;
    net::Moment due = std::chrono::steady_clock::now() + faults_.Delay;
    // Adds 2 ms to just under 20 ms. Packets sent shortly afterwards can overtake this one, so
    // they arrive out of order.
    if (happens(faults_.Late)) due += std::chrono::microseconds(2000 + random_() % 18'000);
    // The map sorts by due time and keeps equal times in order of insertion. The packet is copied,
    // because the caller's buffer is reused.
    underWay_.emplace(due, std::pair(&to, std::string(packet)));
    timer_->SetAt(underWay_.begin()->first);
  }

  void deliver() {
    const net::Moment now = std::chrono::steady_clock::now();
    while (!underWay_.empty() && underWay_.begin()->first <= now) {
      // The packet leaves the queue before it is handed over, since the stack may answer through
      // send(), which adds to the same queue.
      const auto [to, packet] = underWay_.extract(underWay_.begin()).mapped();
      // Bytes 16 to 19 of an IPv4 header are the destination address.
      if (net::Ip::FromBytes(std::string_view(packet).substr(16, 4)) == stackEnd) stack_->Input(packet);
      else std::ignore = write(to->Get(), packet.data(), packet.size());
    }
    if (!underWay_.empty()) timer_->SetAt(underWay_.begin()->first);
  }

  const Descriptor near_;
  const Descriptor far_;
  const std::unique_ptr<net::Loop> loop_ = net::Loop::Start("line").Take();
  std::unique_ptr<Stack> stack_;
  std::list<Upload> uploads_;
  std::list<net::Watch> watches_;
  std::optional<net::Timer> timer_;
  std::multimap<net::Moment, std::pair<const Descriptor*, std::string>> underWay_;
  Faults faults_;
  std::mt19937 random_;
};

void download(const net::Endpoint& source) {
  const Descriptor socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
  const net::SocketAddress address = net::SocketAddress::Of(source);
  if (connect(socket.Get(), &address.Any, address.Size()) != 0) throw std::runtime_error("can't connect");
  std::string buffer(1 << 18, '\0');
  std::size_t heard = 0;
  for (ssize_t count; (count = recv(socket.Get(), buffer.data(), buffer.size(), 0)) > 0;) heard += count;
  // A download that breaks off would otherwise pass for a fast one.
  if (heard != size) throw std::runtime_error("the download broke off");
}

// `asked` are the numbers after the program's name.
int measure(std::span<char*> asked) {
  Descriptor far;
  std::optional<test::SmallServer> kernel;
  // The kernel's server and its device live in a second network, so the client reaches them only
  // through the Line.
  test::WithOwnNetwork([&] {
    far = openDevice(kernelEnd);
    kernel.emplace(
        [](test::Peer& peer) {
          // Relies on size being a multiple of the chunk: 3 MiB are 12 chunks of 256 KiB.
          for (std::size_t sent = 0; sent < size; sent += chunk.size()) peer.Write(chunk);
        },
        std::nullopt, kernelEnd.Text());
  });
  Line line(openDevice(clientEnd), std::move(far));
  const net::Endpoint fromKernel{kernelEnd, kernel->Port()};
  const net::Endpoint fromStack{stackEnd, 80};

  const auto compare = [&](std::string_view what, const Faults& faults) {
    line.Suffer(faults);
    double own = 0, kernels = 0;
    // The two sources take turns, so a disturbance of the machine tends to hit both. The ratio is
    // that of the total times.
    for (int i = 0; i < downloads; ++i) {
      own += bench::Milliseconds([&] { return download(fromStack), 0; });
      kernels += bench::Milliseconds([&] { return download(fromKernel), 0; });
    }
    return bench::Row(what, own / kernels, bench::Bound::Most, 2,
                      fmt::format("{:.0f} ms against {:.0f}", own / downloads, kernels / downloads));
  };
  if (!asked.empty()) {
    // Numbers left out count as 0, so "150" alone means a delay without loss or lateness.
    const auto number = [&](std::size_t i) { return i < asked.size() ? std::stod(asked[i]) : 0; };
    const std::chrono::milliseconds delay(static_cast<int>(number(0)));
    return compare("a tunnel's download over this line, beside the kernel's", {delay, number(1), number(2)})
               ? 0
               : 1;
  }
  const bool late =
      compare("a tunnel's download with 5 % of the packets late, beside the kernel's", {.Late = 0.05});
  // Both comparisons run before the results are joined, so a failure of the first doesn't hide the
  // second. A delay of 20 ms each way makes the 40 ms.
  const bool lossy = compare("a tunnel's download at 40 ms with 1 % lost, beside the kernel's",
                             {.Delay = 20ms, .Lost = 0.01});
  return late && lossy ? 0 : 1;
}

}  // namespace

int main(int count, char** words) {
  int status = 1;
  test::WithOwnNetwork([&] { status = measure(std::span(words, count).subspan(1)); });
  return status;
}
