#include "net/wireguard/device.h"

namespace net::wireguard {

Device::Device(Loop& loop, const Ip& address, std::size_t mtu, Hooks hooks)
    : loop_(loop),
      address_(address),
      engine_(withTransmit(std::move(hooks)), random_, mtu),
      timer_(loop, [this] { wake(); }) {}

Result<void> Device::Configure(Config config) {
  Engine::Plan plan = Prepare(std::move(config));
  return Apply(plan);
}

Result<void> Device::Apply(Engine::Plan& plan) {
  const std::uint16_t port = plan.ListenPort();
  const bool keepsSocket = socket_ && (port == wantedPort_ || port == Port());
  const Result<void> listening = keepsSocket ? Result<void>() : listen(port);
  if (!socket_) return listening;
  if (listening) wantedPort_ = port;
  engine_.Apply(plan);
  settle();
  return listening;
}

void Device::Send(std::string_view packet) {
  engine_.Send(packet);
  wakeBy(std::chrono::steady_clock::now());
}

void Device::Greet(const Key& peer, const Path& path) {
  engine_.Greet(peer, path);
  wakeBy(engine_.NextDeadline());
}

std::string Device::Status() const {
  Settings settings = engine_.CurrentSettings();
  settings.ListenPort = Port();
  return FormatStatus(settings, Peers());
}

bool Device::Batch::Takes(const net::Path& path, std::size_t size) const {
  if (Datagrams.empty() || path != Path || size == 0 || size > SegmentSize) return false;
  const bool endsShort = Datagrams.size() % SegmentSize != 0;
  return !endsShort && Datagrams.size() + size <= largestDatagram;
}

Hooks Device::withTransmit(Hooks hooks) {
  hooks.Transmit = std::bind_front(&Device::transmit, this);
  return hooks;
}

Result<void> Device::listen(std::uint16_t port) {
  const auto receive = [this](const Path& path, std::span<char> datagram) {
    engine_.Receive(path, {datagram.data(), datagram.size()});
  };
  auto socket = TRY(
      UdpSocket::Open(loop_, {address_, port}, {.Received = receive, .BatchEnded = [this] { settle(); }}));
  flush();
  socket_ = std::move(socket);
  return {};
}

void Device::transmit(const Path& path, std::string_view datagram) {
  if (!batch_.Takes(path, datagram.size())) {
    flush();
    batch_.Path = path;
    batch_.SegmentSize = datagram.size();
  }
  if (datagram.empty()) socket_->Send(path, datagram);  // a chain packet can be empty, a segment can't
  else batch_.Datagrams += datagram;
}

void Device::flush() {
  if (batch_.Datagrams.empty()) return;
  socket_->SendSegments(batch_.Path, batch_.Datagrams, batch_.SegmentSize);
  batch_.Datagrams.clear();
}

void Device::wakeBy(Moment deadline) {
  if (deadline >= wakesAt_) return;
  wakesAt_ = deadline;
  timer_.SetAt(deadline);
}

void Device::wake() {
  wakesAt_ = never;
  engine_.RunTimers();
  settle();
}

// Sends what the engine has made, and waits for its next deadline.
void Device::settle() {
  flush();
  wakeBy(engine_.NextDeadline());
}

}  // namespace net::wireguard
