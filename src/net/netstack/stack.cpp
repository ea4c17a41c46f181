/*
 * Connects packets from the tunnel with flows. Input parses a packet, passes fragments through
 * Reassembly, and lets Deliver choose by protocol; the flow table then finds the flow for the
 * path, or the packet opens a connection, goes to a hook or is answered with an error. Flows that
 * the stack opens itself get their path from ChoosePath. Parts holds the shared state, of which
 * Ground is handed to the connections and associations. Replies go to the outbox, which calls the
 * Send hook later.
 */
#include "net/netstack/stack.h"

#include "base/random.h"
#include "net/netstack/flow/udp.h"
#include "net/netstack/ip/reassembly.h"
#include "net/netstack/tcp/connection.h"

namespace net::netstack {
namespace {

constexpr std::size_t smallestMtu = 576;
constexpr std::size_t largestMtu = 65535;
constexpr int firstOwnPort = 1024;
constexpr int ownPorts = 65536 - firstOwnPort;

}  // namespace

struct Stack::Parts {
  const std::vector<Ip> Addresses;
  const std::shared_ptr<const Stack::Hooks> Hooks;  // shared with a call in progress
  const netstack::Ground Ground;
  Reassembly Fragments;

  // It may destroy the stack.
  void Deliver(const Packet& packet);

  Result<Path> ChoosePath(Protocol protocol, const Endpoint& remote) const;

 private:
  void deliverTcp(const Packet& packet);
  void deliverUdp(const Packet& packet);
  void deliverIcmp(const Packet& packet);
};

// A packet of another protocol is ignored.
void Stack::Parts::Deliver(const Packet& packet) {
  switch (packet.Protocol) {
    case Protocol::Tcp: return deliverTcp(packet);
    case Protocol::Udp: return deliverUdp(packet);
    case Protocol::Icmp:
    case Protocol::Icmp6: return deliverIcmp(packet);
  }
}

void Stack::Parts::deliverTcp(const Packet& packet) {
  const auto segment = ParseSegment(packet);
  if (!segment) return;
  // The cast relies on every flow filed under Tcp being a Connection.
  auto* const connection = static_cast<Connection*>(Ground.Table->Find(Protocol::Tcp, segment->Path));
  // An opening segment may meet an older connection on the same path. If that one gives way, the
  // segment is treated as a new connection below; otherwise the old one gets it.
  if (connection && !(segment->Opens() && connection->GiveWay())) return connection->Input(*segment);
  if (!segment->Opens() || !Hooks->Accepted) return SendReset(*Ground.Outbox, *segment);
  // At the limit there is no answer and no new connection, so the peer can try again.
  if (!Ground.Table->AdmitsHandshake(packet.Source)) return;
  // The callback runs after this call, so it holds its own copies of the path and of the pointer
  // to the hooks.
  Connection::Accept(Ground, *segment,
                     [hooks = Hooks, path = segment->Path](std::unique_ptr<TcpStream> stream) {
                       hooks->Accepted(path, std::move(stream));
                     });
}

void Stack::Parts::deliverUdp(const Packet& packet) {
  const auto datagram = ParseDatagram(packet);
  if (!datagram) return;
  if (Flow* const flow = Ground.Table->Find(Protocol::Udp, datagram->Path))
    return static_cast<UdpAssociation*>(flow)->Input(datagram->Payload);
  if (!Hooks->Received) return SendPortUnreachable(*Ground.Outbox, packet);
  // The hook may destroy the stack, and this copy keeps the function alive while it runs.
  const auto hooks = Hooks;
  hooks->Received(datagram->Path, datagram->Payload);
}

void Stack::Parts::deliverIcmp(const Packet& packet) {
  // HandleIcmp answers echoes itself. An error goes to the flow on its path and is ignored if
  // there is none.
  const auto error = HandleIcmp(*Ground.Outbox, packet);
  if (!error) return;
  if (Flow* const flow = Ground.Table->Find(error->Protocol, error->Path)) flow->OnIcmp(*error);
}

Result<Path> Stack::Parts::ChoosePath(Protocol protocol, const Endpoint& remote) const {
  if (!IsRoutable(remote.Ip) || remote.Port == 0) return Fail("invalid destination {}", remote.Text());
  // Finds the first own address of the same family as the remote one.
  const auto own = std::ranges::find(Addresses, remote.Ip.IsV4(), &Ip::IsV4);
  if (own == Addresses.end()) return Fail("no route to {}", remote.Text());
  if (!Ground.Table->AdmitsFlow(remote.Ip)) return Fail("too many flows for one more to {}", remote.Text());

  // Starts at a random port and tries each one once, wrapping at the end: a start of 64510 tries
  // 65534, 65535, then 1024. A port is taken only for this protocol and remote endpoint, so flows
  // to different remotes can share it.
  const int start = RandomBelow(ownPorts);
  for (int step = 0; step < ownPorts; ++step) {
    const Path path{{*own, static_cast<std::uint16_t>(firstOwnPort + (start + step) % ownPorts)}, remote};
    if (!Ground.Table->Find(protocol, path)) return path;
  }
  return Fail("no free port for a flow to {}", remote.Text());
}

Result<std::unique_ptr<Stack>> Stack::Open(Loop& loop, Options options, Hooks hooks) {
  if (options.Mtu < smallestMtu || options.Mtu > largestMtu)
    return Fail("MTU {} is not between {} and {}", options.Mtu, smallestMtu, largestMtu);
  // Without a usable address the stack still opens and accepts connections, but ChoosePath finds
  // no route.
  std::erase_if(options.Addresses, std::not_fn(IsRoutable));
  // Send and BatchEnded move into the outbox; Parts uses just the two hooks that remain. Copies of
  // ground share one outbox and one flow table.
  const Ground ground{
      loop,
      std::make_shared<Outbox>(
          loop, Outbox::Sizes{options.Mtu, options.LargestFromPeers ? options.LargestFromPeers : options.Mtu},
          Outbox::Hooks{std::move(hooks.Send), std::move(hooks.BatchEnded)}),
      std::make_shared<FlowTable>(options.PeerLimit, options.TotalLimit), options.Timeouts};
  return std::unique_ptr<Stack>(new Stack(std::unique_ptr<Parts>(
      new Parts{std::move(options.Addresses), std::make_shared<Hooks>(std::move(hooks)), ground, {}})));
}

Stack::Stack(std::unique_ptr<Parts> parts) : parts_(std::move(parts)) {}

Stack::~Stack() {
  // Ending the flows queues their resets, which Close then sends. A closed outbox would discard
  // them.
  parts_->Ground.Table->EndAll(Error{"the tunnel was closed", {&Closed}});
  parts_->Ground.Outbox->Close();
}

void Stack::Input(std::string_view bytes) {
  const auto packet = ParsePacket(bytes);
  if (!packet) return;
  // Delivery may destroy the stack, so nothing here touches a member after it.
  if (!packet->Fragment) return parts_->Deliver(*packet);
  // The joined payload belongs to this scope and not to the stack, so its view outlives even a
  // hook that destroys the stack. Bytes stays empty, which marks the packet as reassembled.
  if (const auto whole = parts_->Fragments.Add(*packet, Now()))
    parts_->Deliver({packet->Source, packet->Destination, packet->Protocol, *whole});
}

Result<void> Stack::SendUdp(const Path& path, std::string_view datagram) {
  return SendDatagram(*parts_->Ground.Outbox, path, datagram);
}

Result<std::unique_ptr<TcpStream>> Stack::Connect(const Endpoint& remote, std::chrono::milliseconds timeout) {
  // ChoosePath reserves nothing; it returns a path that the table does not hold at this moment.
  const Path path = TRY(parts_->ChoosePath(Protocol::Tcp, remote));
  return Connection::Connect(parts_->Ground, path, timeout);
}

Result<std::unique_ptr<UdpFlow>> Stack::ConnectUdp(const Endpoint& remote,
                                                   std::chrono::milliseconds idleTimeout,
                                                   UdpFlow::Hooks hooks) {
  const Path path = TRY(parts_->ChoosePath(Protocol::Udp, remote));
  return std::make_unique<UdpAssociation>(parts_->Ground, path, idleTimeout, std::move(hooks));
}

void Stack::EndFlowsOf(const Ip& peer) {
  parts_->Fragments.DropFrom(peer);
  // This must come before the flows end, or it would also drop the resets that ending them queues
  // for the peer.
  parts_->Ground.Outbox->DropTo(peer);
  parts_->Ground.Table->EndFlowsOf(peer, Error{"the peer was removed", {&Closed}});
}

Usage Stack::Used() const { return parts_->Ground.Table->Used(); }

}  // namespace net::netstack
