#include "servers/amneziawg/port_forwards.h"

#include <set>

#include "base/text/text.h"

namespace servers::amneziawg {
namespace {

using net::netstack::TcpStream;
using net::netstack::UdpFlow;

constexpr std::chrono::seconds patience(10);
constexpr std::chrono::seconds longestClientSilence(120);

// Each takes a descriptor, and one of the 4,096 flows that the client's address may have.
constexpr FlowLimits::Most mostConnections{512, 4096};

}  // namespace

// One port of one client.
class PortForwards::Port {
 public:
  Port(PortForwards& all, std::int64_t number) : all_(all), number_(static_cast<std::uint16_t>(number)) {}

  // Flows that began before keep their target.
  void LeadTo(const std::shared_ptr<Client>& client, const net::Ip& address) {
    client_ = client;
    target_ = {address, number_};
  }

  // Returns whether both listeners are open.
  bool Open();

  const std::shared_ptr<Client>& Owner() const { return client_; }
  const net::Endpoint& Target() const { return target_; }

  // For warnings.
  std::string Name() const {
    return fmt::format("amneziawgnet: port-forward: inbound {} peer {}", all_.sources_.InboundId,
                       Quoted(client_->Peer.Email));
  }

 private:
  // The datagrams between one sender outside and the client.
  struct Flow {
    std::shared_ptr<Client> Owner;
    std::unique_ptr<FlowLimits::Place> Place;
    std::unique_ptr<UdpFlow> Inside;
  };

  bool report(const char* transport, const Result<void>& opened);
  void receive(const net::Path& outside, std::string_view datagram);
  Result<UdpFlow*> open(const net::Path& outside);

  PortForwards& all_;
  const std::uint16_t number_;
  std::shared_ptr<Client> client_;
  net::Endpoint target_;
  std::set<std::string> reported_;  // failures to listen
  std::unique_ptr<net::TcpListener> tcp_;
  std::unique_ptr<net::UdpSocket> udp_;
  std::unordered_map<net::Endpoint, Flow> flows_;  // by the sender outside
};

bool PortForwards::Port::Open() {
  const net::Endpoint everywhere{.Port = number_};
  if (!tcp_) {
    const auto accepted = [this](std::unique_ptr<net::TcpSocket> connection, const net::Endpoint&) {
      all_.connect(*this, std::move(connection));
    };
    auto listener = net::TcpListener::Open(all_.sources_.Loop, everywhere, accepted);
    if (report("tcp", listener ? Result<void>() : tl::unexpected(listener.error())))
      tcp_ = *std::move(listener);
  }
  if (!udp_) {
    const auto received = [this](const net::Path& path, std::span<char> datagram) {
      receive(path, {datagram.data(), datagram.size()});
    };
    auto socket = net::UdpSocket::Open(all_.sources_.Loop, everywhere, {received});
    if (report("udp", socket ? Result<void>() : tl::unexpected(socket.error()))) udp_ = *std::move(socket);
  }
  return tcp_ && udp_;
}

// Logs the outcome, but a failure only once. Returns whether the port was opened.
bool PortForwards::Port::report(const char* transport, const Result<void>& opened) {
  if (opened) logger::Info("{}: listening {} :{}", Name(), transport, number_);
  else if (reported_.insert(opened.error().Text).second)
    logger::Warning("{}: listen {} :{}: {}", Name(), transport, number_, opened.error().Text);
  return opened.has_value();
}

void PortForwards::Port::receive(const net::Path& outside, std::string_view datagram) {
  const auto known = flows_.find(outside.Remote);
  const auto inside = known == flows_.end() ? open(outside) : known->second.Inside.get();
  if (!inside)
    return all_.sources_.Log.Warn("forward-dial", "{}: dial tunnel {}: {}", Name(), target_.Text(),
                                  inside.error().Text);
  const Flow& flow = flows_.find(outside.Remote)->second;
  const std::shared_ptr<Client> owner = flow.Owner;  // sending may end the flow
  flow.Place->Touch();
  if (const auto sent = (*inside)->Send(datagram); !sent)
    return all_.sources_.Log.Warn("forward-write", "{}: write tunnel: {}", Name(), sent.error().Text);
  all_.sources_.Meter.Count(owner, &MovedBytes::Down, datagram.size());
}

Result<UdpFlow*> PortForwards::Port::open(const net::Path& outside) {
  const net::Endpoint& sender = outside.Remote;
  const auto close = [this, sender] { flows_.erase(sender); };
  const auto reply = [this, outside, owner = client_](std::string_view datagram) {
    udp_->Send(outside, datagram);
    all_.sources_.Meter.Count(owner, &MovedBytes::Up, datagram.size());
  };
  auto inside = TRY(all_.sources_.Stack.ConnectUdp(
      target_, longestClientSilence, {.Received = reply, .Ended = [close](const Error&) { close(); }}));
  auto place = all_.datagramLimits_.Enter(client_.get(), close);
  Flow& flow = flows_[sender];
  flow = {client_, std::move(place), std::move(inside)};
  return flow.Inside.get();
}

PortForwards::PortForwards(const Sources& sources) : sources_(sources), connectionLimits_(mostConnections) {}

PortForwards::~PortForwards() = default;

bool PortForwards::Forward(const std::vector<ForwardTarget>& targets) {
  Ports former = std::exchange(ports_, {});
  for (const ForwardTarget& target : targets) {
    for (const std::int64_t number : target.Ports) {
      auto port = former.extract({target.Client->Peer.PublicKey, number});
      auto owner = port ? std::move(port.mapped()) : std::make_unique<Port>(*this, number);
      owner->LeadTo(target.Client, target.Address);
      ports_.emplace(std::pair(target.Client->Peer.PublicKey, number), std::move(owner));
    }
  }
  former.clear();  // closes what another client may want to open
  bool areOpen = true;
  for (const auto& [key, port] : ports_) areOpen &= port->Open();
  return areOpen;
}

void PortForwards::connect(const Port& port, std::unique_ptr<net::Stream> outside) {
  auto inside = sources_.Stack.Connect(port.Target(), patience);
  if (!inside)
    return sources_.Log.Warn("forward-dial", "{}: dial tunnel {}: {}", port.Name(), port.Target().Text(),
                             inside.error().Text);
  const TcpStream& stream = **inside;
  const auto place = connections_.insert(connections_.end(), {port.Owner()});
  place->Place = connectionLimits_.Enter(port.Owner().get(), [this, place] { connections_.erase(place); });
  const auto moved = [this, place](std::int64_t MovedBytes::*direction) {
    return [this, place, direction](std::size_t bytes) {
      place->Place->Touch();
      sources_.Meter.Count(place->Owner, direction, bytes);
    };
  };
  const auto ended = [this, place, &stream, name = port.Name(), target = port.Target()] {
    if (!stream.IsConnected())
      sources_.Log.Warn("forward-dial", "{}: dial tunnel {}: {}", name, target.Text(),
                        stream.Failure() ? stream.Failure()->Text : "the connection was closed");
    connections_.erase(place);
  };
  place->Copy = std::make_unique<TwoWayCopy>(
      sources_.Loop, std::move(outside), *std::move(inside),
      // Whoever connects from outside uploads to the client.
      TwoWayCopy::Hooks{moved(&MovedBytes::Down), moved(&MovedBytes::Up), ended}, TwoWayCopy::AtOnce);
}

}  // namespace servers::amneziawg
