#include "net/wireguard/device.h"

namespace net::wireguard {

Device::Device(Loop& loop, const Ip& address, std::size_t mtu, Hooks hooks)
    : loop_(loop),
      address_(address),
      engine_(withTransmit(std::move(hooks)), random_, mtu),
      outgoing_(partner_,
                [this](const Path& path, std::string_view datagrams, std::size_t size) {
                  if (size > 0) socket_->SendSegments(path, datagrams, size);
                  else socket_->Send(path, datagrams);  // a chain packet can be empty, a segment can't
                }),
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
  wakeBy({});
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

Hooks Device::withTransmit(Hooks hooks) {
  hooks.Transmit = [this](const Path& path, std::string_view datagram) {
    Copy(AsBytes(datagram), makeRoom(path, datagram.size()));
  };
  hooks.MakeRoom = [this](const Path& path, std::size_t size, const Sealing& sealing) {
    return makeRoom(path, size, &sealing);
  };
  return hooks;
}

Result<void> Device::listen(std::uint16_t port) {
  const auto receive = [this](const Path& path, std::span<char> datagram) {
    arrivals_.Add(path, {reinterpret_cast<std::uint8_t*>(datagram.data()), datagram.size()});
  };
  const auto take = [this] {
    arrivals_.Deliver(isBusy());
    settle();
  };
  auto socket = TRY(UdpSocket::Open(loop_, {address_, port}, {.Received = receive, .BatchEnded = take}));
  flush();
  outgoing_.Finish();
  socket_ = std::move(socket);
  return {};
}

Buffer Device::makeRoom(const Path& path, std::size_t size, const Sealing* sealing) {
  if (!batch_.Takes(path, size, sealing)) flush();
  return batch_.Add(path, size, sealing);
}

void Device::flush() {
  if (batch_.IsEmpty()) return;
  outgoing_.Send(batch_, isBusy());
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
  outgoing_.ForgetKey();  // its session may be over
  arrivals_.ForgetKey();
}

// Sends what the engine has made, and waits for its next deadline.
void Device::settle() {
  flush();
  wakeBy(engine_.NextDeadline());
}

}  // namespace net::wireguard
