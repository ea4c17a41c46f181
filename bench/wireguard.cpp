// Full packets through two engines, sealed by one and opened by the other: beside the bare cipher, and with
// 10,000 peers beside one. No packet of a running session may allocate.
#include <deque>

#include "net/wireguard/tunnel_fixture.h"
#include "table.h"

namespace {

thread_local std::int64_t allocations = 0;

}  // namespace

// Both operator new and OpenSSL end here.
extern "C" void* __libc_malloc(std::size_t size);
extern "C" void* malloc(std::size_t size) {
  ++allocations;
  return __libc_malloc(size);
}

namespace {

using namespace net::wireguard;
using namespace std::chrono_literals;

constexpr int packets = 4'000;
constexpr std::size_t mtu = 1400;

const std::string obfuscated = fmt::format(
    "s1=88\ns2=131\ns3=37\ns4=19\nh1=100-199\nh2=200-299\nh3=300-399\nh4=400-499\ncontent_padding_addition="
    "14-43\n"
    "random_trailers=true\nheader_protection_key={:064}\n",
    1);

std::string addressOf(int client) { return fmt::format("10.1.{}.{}", client / 256, client % 256); }

// A server with `peers` peers, of which the first `connected` have an engine and a session.
class Network {
 public:
  Network(std::string_view settings, int peers, int connected) {
    const test::TunnelKeys serverKeys(-1);
    std::string text = fmt::format("private_key={}\n{}", serverKeys.Private, settings);
    for (int i = 0; i < peers; ++i)
      text += fmt::format("public_key={}\nallowed_ip={}/32\n", test::TunnelKeys(i).Public, addressOf(i));
    server_.Configure(ParseConfig(text).value());

    for (int i = 0; i < connected; ++i) {
      Engine& client = clients_.emplace_back(hooks(), random_, mtu);
      text = fmt::format("private_key={}\n{}public_key={}\nendpoint=192.0.2.1:1\nallowed_ip=0.0.0.0/0\n",
                         test::TunnelKeys(i).Private, settings, serverKeys.Public);
      client.Configure(ParseConfig(text).value());
      uploads_.push_back(test::UdpPacket(addressOf(i), "10.0.0.1", mtu));
      addresses_.push_back(net::Address::Parse(addressOf(i))->Bytes);
      ahead_ += 1ms;  // or the server would be under load
      client.Send(uploads_.back());
      for (Engine* receiver : {&server_, &client, &server_}) receiver->Receive(path_, std::string(sent_));
    }
  }

  // The first client seals and the server opens. Returns the number of packets delivered.
  int Upload() {
    delivered_ = 0;
    for (int i = 0; i < packets; ++i) {
      clients_.front().Send(uploads_.front());
      server_.Receive(path_, sent_);
    }
    return delivered_;
  }

  // The server alone: it opens a packet of each connected client in turn, and seals one for it.
  double ServerMilliseconds() {
    std::vector<std::string> datagrams;
    for (int i = 0; i < packets; ++i) {
      clients_[i % clients_.size()].Send(uploads_[i % clients_.size()]);
      datagrams.emplace_back(sent_);
    }
    std::string download = test::UdpPacket("10.0.0.1", addressOf(0), mtu);
    constexpr std::size_t destinationAt = 16;
    delivered_ = 0;
    const double time = bench::Milliseconds([&] {
      for (int i = 0; i < packets; ++i) {
        server_.Receive(path_, datagrams[i]);
        server_.Send(download.replace(destinationAt, 4, addresses_[i % addresses_.size()]));
      }
      return delivered_;
    });
    if (delivered_ != packets) throw std::logic_error("packets were lost");
    return time;
  }

 private:
  Hooks hooks() {
    return {.Transmit = [this](const net::Path&, std::string_view datagram) { sent_ = datagram; },
            .Deliver = [this](std::string_view) { ++delivered_; },
            .SteadyClock = [this] { return std::chrono::steady_clock::now() + ahead_; }};
  }

  const net::Path path_ = {.Remote = net::Endpoint::Parse("192.0.2.2:1").value()};
  Random random_;
  Engine server_{hooks(), random_, mtu};
  std::deque<Engine> clients_;
  std::vector<std::string> uploads_;
  std::vector<std::string> addresses_;
  std::string_view sent_;  // in the buffer of the engine that sent last
  int delivered_ = 0;
  Duration ahead_ = {};
};

int bareCipher() {
  Aead cipher;
  std::vector<std::uint8_t> plain(mtu), sealed(mtu + sizeof(Tag));
  int opened = 0;
  for (int i = 0; i < packets; ++i) {
    cipher.Seal({}, i, plain, {}, sealed);
    opened += cipher.Open({}, i, sealed, {}, plain);
  }
  return opened;
}

bool besideTheCipher(std::string_view name, std::string_view settings, double limit) {
  Network network(settings, 1, 1);
  const bool fast = bench::AtMost(
      fmt::format("{} packets through two engines, beside the bare cipher", name), limit,
      [&] { return network.Upload(); }, bareCipher);
  allocations = 0;
  if (network.Upload() != packets) throw std::logic_error("packets were lost");
  const auto count = static_cast<double>(allocations);
  return bench::Row(fmt::format("allocations for 4,000 {} packets", name), count, bench::Bound::Most, 0) &&
         fast;
}

bool withManyPeers() {
  Network many(obfuscated, 10'000, 1'000), one(obfuscated, 1, 1);
  double withMany = 1e9, withOne = 1e9;
  for (int round = 0; round < 50; ++round) {
    withMany = std::min(withMany, many.ServerMilliseconds());
    withOne = std::min(withOne, one.ServerMilliseconds());
  }
  return bench::Row("an engine's speed with 10,000 peers, 1,000 connected, beside one", withOne / withMany,
                    bench::Bound::Least, 0.8, fmt::format("{:.1f} ms against {:.1f}", withMany, withOne));
}

int measure() {
  bool holds = besideTheCipher("plain", "", 1.25);
  holds &= besideTheCipher("obfuscated", obfuscated, 1.6);
  holds &= withManyPeers();
  return holds ? 0 : 1;
}

}  // namespace

int main() { return bench::OnAWorker(measure); }
