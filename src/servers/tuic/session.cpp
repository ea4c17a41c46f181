#include "servers/tuic/session.h"

namespace servers::tuic {
namespace {

using logger::Level;
using net::quic::Direction;

constexpr std::uint64_t refused = 0x100;

// Clients send their first commands before they log in, or at the same time.
constexpr std::size_t mostRequestsOfStranger = 1024;

constexpr std::chrono::seconds housekeeping(30);  // also the time that a command has to arrive

}  // namespace

// A session begins with a stranger, who can do nothing but log in. What else he sends waits in `requests_`,
// up to a limit, and he is dropped if he takes too long. From the login on there is a `user_` with his
// `udp_`, until the connection ends and `Ended` destroys the session.

Session::Session(const Sources& sources, std::unique_ptr<net::quic::Connection> connection, Hooks hooks)
    : sources_(sources),
      hooks_(std::move(hooks)),
      connection_(std::move(connection)),
      timer_(sources.Loop, [this] { tick(); }) {
  timer_.SetAt(net::Now() + sources.LoginTimeout);
  connection_->OnChange([this] { run(); });
}

Session::~Session() {
  if (!user_) return;
  --user_->Sessions;
  user_->Flows -= flows_.size();
}

void Session::Close(std::uint64_t code, std::string_view reason) { connection_->Drop(code, reason); }

void Session::run() {
  if (connection_->Ended()) {
    requests_.clear();  // they would be read once more
    return hooks_.Ended();
  }
  while (user_ || requests_.size() < mostRequestsOfStranger) {
    auto stream = connection_->AcceptStream();
    if (!stream) break;
    const auto place = requests_.insert(requests_.end(), {std::move(stream), net::Now()});
    place->Stream->OnChange([this, place] { read(place); });
  }
  if (!user_) return;
  receiveDatagrams();
  udp_->SendWaiting();
}

void Session::receiveDatagrams() {
  while (const auto datagram = connection_->ReceiveDatagram()) {
    const auto received = ReadCommand(*datagram, sources_.LargestPacket);
    if (!received) report(received.error());
    else if (*received && (*received)->Size == datagram->size()) handle((*received)->Command);
  }
}

// Handles a command that came in a datagram. Idle apps send heartbeats, too, so these don't tell that
// somebody uses the device.
void Session::handle(const Command& command) {
  if (const auto* packet = std::get_if<Packet>(&command)) {
    lastHeard_ = SystemClock();
    udp_->Relay(Carrier::Datagram, *packet);
  }
  if (const auto* dissociate = std::get_if<Dissociate>(&command)) udp_->Dissociate(dissociate->AssocID);
  if (std::holds_alternative<Heartbeat>(command)) user_->LastActive = net::Now();
}

void Session::read(Requests::iterator place) {
  net::quic::Stream& stream = *place->Stream;
  const auto received = ReadCommand(stream.Peek(), sources_.LargestPacket);
  if (received && *received) return perform(place, **received);
  if (!received) report(received.error());
  if (!received || stream.AtEnd() || stream.Failure()) drop(place);
}

void Session::perform(Requests::iterator place, const ReceivedCommand& received) {
  const bool isTwoWay = place->Stream->Direction() == Direction::TwoWay;
  const Command& command = received.Command;
  lastHeard_ = SystemClock();
  if (const auto* login = std::get_if<Authenticate>(&command)) {
    authenticate(*login);
  } else if (!user_) {
    return;  // the login may still arrive
  } else if (const auto* request = std::get_if<Connect>(&command); request && isTwoWay) {
    const auto target = request->Target;
    place->Stream->Consume(received.Size);
    connect(std::move(place->Stream), target);
    requests_.erase(place);
    return;
  } else if (const auto* packet = std::get_if<Packet>(&command); packet && !isTwoWay) {
    udp_->Relay(Carrier::Stream, *packet);
  } else if (const auto* dissociate = std::get_if<Dissociate>(&command); dissociate && !isTwoWay) {
    udp_->Dissociate(dissociate->AssocID);
  }
  drop(place);
}

void Session::drop(Requests::iterator place) {
  place->Stream->CloseWrite();
  requests_.erase(place);
}

void Session::AddClientIP(ClientIPs& clients) const {
  if (user_ && !IsClosed())
    AddSighting(clients, user_->Client.Email, connection_->Remote().Ip.Text(), lastHeard_ / 1000);
}

// Tells of a command that can't be carried out. Strangers can't write to the log this way.
void Session::report(const Error& error) {
  if (!user_) return;
  if (error.Is(BadTarget)) sources_.Log.Warn("tcp-relay", "TCP relay failed: malformed target address");
  if (error.Is(BadPacket))
    sources_.Log.Warn("udp-malformed", "UDP packet rejected: malformed header or size limit");
}

void Session::authenticate(const Authenticate& command) {
  const auto user = sources_.Users.Authenticate(*connection_, command.UUID, command.Token);
  if (!user || (user_ && user != user_)) {
    sources_.Log.Warn("auth-rejected", "client authentication rejected");
    return connection_->Drop(refused, "tuic: authentication failed");
  }
  if (user_) return;
  user_ = user;
  ++user_->Sessions;
  user_->LastActive = net::Now();
  connection_->Trust(user_->Sessions <= MostLargeSessions ? net::quic::Memory::Large
                                                          : net::quic::Memory::Small);
  udp_ = std::make_unique<UdpRelay>(UdpRelay::Sources{
      .Loop = sources_.Loop,
      .Relay = sources_.Relay,
      .Connection = *connection_,
      .User = *user_,
      .Log = sources_.Log,
      .Waiting = sources_.WaitingDatagrams,
      .LargestPacket = sources_.LargestPacket,
  });
  sources_.Log.Write(Level::Debug, "client authenticated");
  hooks_.LoggedIn();
  timer_.SetAt({});  // for what has waited for the login
}

void Session::connect(std::unique_ptr<net::quic::Stream> client, const std::optional<Address>& target) {
  user_->LastActive = net::Now();
  const auto refuse = [&](std::string_view why) {
    sources_.Log.Warn("tcp-relay", "TCP relay failed: {}", why);
    client->CloseWrite();
  };
  if (!target) return refuse("invalid target address");
  if (user_->Flows >= MostFlows) return refuse("the client has too many connections");

  const auto count = [this](std::int64_t MovedBytes::*direction) {
    return [this, direction](std::size_t bytes) {
      user_->Moved.*direction += static_cast<std::int64_t>(bytes);
      user_->LastActive = net::Now();
      lastHeard_ = SystemClock();
    };
  };
  const auto flow = flows_.emplace(flows_.end());
  ++user_->Flows;
  const auto ended = [this, flow](const Result<void>& reason) {
    if (!reason) sources_.Log.Warn("tcp-relay", "TCP relay failed: {}", reason.error().Text);
    else sources_.Log.Write(Level::Debug, "TCP relay closed");
    close(flow);
  };
  *flow = std::make_unique<RelayedStream>(
      sources_.Loop, sources_.Relay, sources_.Relay.IdOf(user_->Client), *target, std::move(client),
      RelayedStream::Hooks{
          .Opened = [this] { sources_.Log.Write(Level::Debug, "TCP relay started"); },
          .Uploaded = count(&MovedBytes::Up),
          .Downloaded = count(&MovedBytes::Down),
          .Ended = ended,
      });
}

void Session::close(Flows::iterator flow) {
  flows_.erase(flow);
  --user_->Flows;
}

void Session::tick() {
  if (!user_) {
    sources_.Log.Warn("auth-timeout", "client authentication timed out");
    return connection_->Drop(refused, "tuic: authentication timeout");
  }
  const net::Moment oldest = net::Now() - housekeeping;
  for (auto place = requests_.begin(); place != requests_.end();) {
    const auto next = std::next(place);
    if (place->Since < oldest) drop(place);
    else read(place);
    place = next;
  }
  udp_->ReapIdle();
  timer_.SetAt(net::Now() + housekeeping);
  run();
}

}  // namespace servers::tuic
