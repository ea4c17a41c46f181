#include "net/netstack/netstack_fixture.h"

#include <cstring>

#include "net/netstack/ip/bytes.h"

namespace net::netstack {

std::string Noise(std::size_t size, unsigned seed) {
  std::string bytes(size + 8, '\0');
  std::uint64_t state = seed;
  for (std::size_t at = 0; at < size; at += 8) {
    state = state * 6364136223846793005 + 1442695040888963407;
    std::memcpy(bytes.data() + at, &state, 8);
  }
  bytes.resize(size);
  return bytes;
}

std::string PacketOf(const Ip& source, const Ip& destination, Protocol protocol, std::string message) {
  const Packet packet{source, destination, protocol, message};
  const std::size_t field = protocol == Protocol::Tcp ? 16 : protocol == Protocol::Udp ? 6 : 2;
  if (field + 2 <= message.size()) {
    Write16(&message[field], 0);
    Write16(&message[field], PayloadChecksum(packet));
  }
  std::string bytes;
  AppendPacket(bytes, packet, 0);
  return bytes;
}

std::string PacketOf(const Segment& segment) {
  std::string message(Segment::HeaderSize + segment.Options.size(), '\0');
  segment.WriteHeader(message.data());
  message += segment.Payload;
  return PacketOf(segment.Path.Remote.Ip, segment.Path.Local.Ip, Protocol::Tcp, message);
}

void Talker::Start() {
  Stream->OnChange([this] { Pump(); });
}

void Talker::Pump() {
  Written += Stream->Write(std::string_view(Text).substr(Written));
  if (Closes && Written == Text.size()) Stream->CloseWrite();
  while (Reads && !Stream->Peek().empty()) {
    Heard += Stream->Peek();
    Stream->Consume(Stream->Peek().size());
  }
}

Host::Host(Loop& loop, int number, Stack::Options options) {
  options.Addresses = {IpOf(fmt::format("10.8.1.{}", number)), IpOf(fmt::format("fd00::{}", number))};
  const auto send = [this, mtu = options.Mtu](std::string_view packet) {
    EXPECT_LE(packet.size(), mtu);
    if (Wire) Wire(packet);
    else Sent.emplace_back(packet);
  };
  const auto accept = [this](const Path& path, std::unique_ptr<TcpStream> stream) {
    Talker& talker = Accepted.emplace_back(Answer());
    talker.Stream = std::move(stream);
    talker.Path = path;
    talker.Start();
  };
  const auto receive = [this](const Path& path, std::string_view bytes) {
    Datagrams.emplace_back(path, bytes);
  };
  Stack = Stack::Open(loop, options, {.Send = send, .Accepted = accept, .Received = receive}).Take();
}

Talker& Host::Connect(std::string_view remote, Talker talker, std::chrono::milliseconds timeout) {
  talker.Stream = Stack->Connect(EndpointOf(remote), timeout).value();
  Connected.push_back(std::move(talker));
  Connected.back().Start();
  return Connected.back();
}

std::function<void(std::string_view)> FaultyWire(Faults faults,
                                                 std::function<void(std::string_view)> deliver) {
  return [=, random = std::mt19937(faults.Seed), delayed = std::multimap<int, std::string>(),
          count = 0](std::string_view packet) mutable {
    const auto happens = [&](double share) { return random() < share * random.max(); };
    ++count;
    if (happens(faults.Delayed)) delayed.emplace(count + 1 + random() % 10, packet);
    else if (!happens(faults.Lost)) deliver(packet);
    if (happens(faults.Doubled)) deliver(packet);
    while (delayed.contains(count)) deliver(delayed.extract(count).mapped());
  };
}

void Join(Host& a, Host& b, Faults faults) {
  for (const auto& [from, to] : {std::pair(&a, &b), std::pair(&b, &a)}) {
    from->Wire = FaultyWire(faults, [to](std::string_view packet) {
      if (to->Stack) to->Stack->Input(packet);
    });
    faults.Seed += 1000;
  }
}

// A stack that ends still sends resets, but what its wire refers to may be gone.
Site::~Site() {
  On([&] {
    for (Host& host : hosts_) host.Wire = [](std::string_view) {};
    hosts_.clear();
  });
}

bool Site::Until(const std::function<bool()>& condition) {
  const Moment deadline = std::chrono::steady_clock::now() + 30s;
  for (bool holds = false; std::chrono::steady_clock::now() < deadline; std::this_thread::sleep_for(1ms)) {
    On([&] { holds = condition(); });
    if (holds) return true;
  }
  return false;
}

void NetstackTest::Restart(const Stack::Options& options, Faults faults) {
  On([&] {
    client = &Add(2, {.Mtu = options.Mtu});
    server = &Add(1, options);
    Join(*client, *server, faults);
  });
}

}  // namespace net::netstack
