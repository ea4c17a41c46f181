#include "servers/relay/association.h"

namespace servers {
namespace {

constexpr std::size_t mostWaiting = 16;
constexpr std::size_t costOfWaiting = 256;  // beside the payload

// The core cuts off what a datagram has beyond this, without a word.
constexpr std::size_t largestDatagram = 8192;

// Even among 10,000 associations, hardly any finds no port of its own by then.
constexpr int mostDials = 8;

// With this, the relay takes datagrams from whatever port they come.
Address anyTarget() { return {.Ip = net::Ip::FromBytes({"\0\0\0\0", 4})}; }

}  // namespace

RelayAssociation::RelayAssociation(net::Loop& loop, const Relay& relay, const std::string& email,
                                   ByteBudget& pending, Hooks hooks)
    : loop_(loop),
      relay_(relay),
      email_(email),
      source_(relay.SourceFor(email)),
      pending_(pending),
      hooks_(std::move(hooks)) {
  dial();
}

RelayAssociation::~RelayAssociation() {
  for (const Waiting& datagram : waiting_) pending_.Return(costOf(datagram));
}

Result<void> RelayAssociation::Send(const Address& target, std::string_view payload) {
  Waiting datagram{PackDatagram(target, payload), payload.size()};
  if (datagram.Packed.size() > largestDatagram)
    return tl::unexpected(Error{relay_.Texts.DatagramTooLarge, {}});
  if (socket_) {
    transmit(datagram.Packed, datagram.Size);
    return {};
  }
  if (waiting_.size() >= mostWaiting || !pending_.Take(costOf(datagram)))
    return tl::unexpected(Error{relay_.Texts.PendingLimit, {&PendingLimit}});
  waiting_.push_back(std::move(datagram));
  return {};
}

std::size_t RelayAssociation::costOf(const Waiting& datagram) { return datagram.Size + costOfWaiting; }

void RelayAssociation::dial() {
  ++dials_;
  dial_ = std::make_unique<RelayDial>(loop_, relay_, SocksRequest::Command::Associate, email_, anyTarget(),
                                      [this](Result<RelayDial::Opened> opened) { open(std::move(opened)); });
}

void RelayAssociation::open(Result<RelayDial::Opened> opened) {
  dial_.reset();
  if (!opened) return hooks_.Ended(tl::unexpected(std::move(opened).error()));
  if (!opened->Bound.Name.empty()) return hooks_.Ended(tl::unexpected(Error{relay_.Texts.BoundToName, {}}));
  if (!takePort(opened->Bound.Port)) return dial();

  const net::Ip& host = opened->Bound.Ip.IsUnspecified() ? relay_.Address.Ip : opened->Bound.Ip;
  remote_ = {host, opened->Bound.Port};
  const auto receive = [this](const net::Path& path, std::span<char> bytes) { this->receive(path, bytes); };
  // The core takes datagrams only from the address of the connection. It is on loopback, out of others'
  // reach.
  auto socket = net::UdpSocket::Open(loop_, {source_}, {receive});
  if (!socket)
    return hooks_.Ended(
        Wrap(std::move(socket).error(), fmt::runtime(relay_.Texts.DiallingUdp), remote_.Text()));
  socket_ = *std::move(socket);
  socket_->ShrinkBuffers();
  control_ = std::move(opened->Connection);
  control_->OnChange([this] { checkControl(); });

  hooks_.Opened();
  for (const Waiting& datagram : waiting_) {
    transmit(datagram.Packed, datagram.Size);
    pending_.Return(costOf(datagram));
  }
  waiting_.clear();
}

// Returns false if another association has the port. Earlier cores have one port for all of them, the
// relay's.
bool RelayAssociation::takePort(std::uint16_t port) {
  if (!relay_.Gate || port == relay_.Address.Port) return true;
  port_ = relay_.Gate->Ports().Take(port);
  return port_ || dials_ == mostDials;
}

void RelayAssociation::receive(const net::Path& path, std::span<char> datagram) {
  if (path.Remote != remote_) return;
  const auto unpacked = UnpackDatagram(relay_.Texts, {datagram.data(), datagram.size()});
  if (!unpacked) return hooks_.Ended(tl::unexpected(unpacked.error()));
  hooks_.Received(unpacked->Source, unpacked->Payload);
}

void RelayAssociation::transmit(std::string_view packed, std::size_t size) {
  socket_->Send({.Remote = remote_}, packed);
  hooks_.Sent(size);
}

void RelayAssociation::checkControl() {
  if (const auto failure = control_->Failure()) return hooks_.Ended(tl::unexpected(*failure));
  control_->Consume(control_->Peek().size());
  if (control_->AtEnd()) hooks_.Ended({});
}

}  // namespace servers
