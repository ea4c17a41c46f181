#include "net/wireguard/tunnel_fixture.h"

#include "base/encoding/encoding.h"
#include "base/secrets/wireguard_keys.h"

namespace test {
namespace {

using namespace std::chrono_literals;

std::string bigEndian16(std::size_t number) {
  return {static_cast<char>(number >> 8), static_cast<char>(number)};
}

std::string checksumOf(std::string_view header) {
  std::uint32_t sum = 0;
  for (std::size_t i = 0; i < header.size(); ++i)
    sum += static_cast<std::uint8_t>(header[i]) << (i % 2 ? 0 : 8);
  while (sum >> 16) sum = (sum & 0xffff) + (sum >> 16);
  return bigEndian16(~sum);
}

net::wireguard::Hooks hooksOf(TunnelEnd& end, FakeTime& time) {
  return {
      .Transmit =
          [&](const net::Path& path, std::string_view datagram) {
            end.Sent.push_back({path, std::string(datagram), time.Now});
          },
      .Deliver = [&](std::string_view packet) { end.Delivered.emplace_back(packet); },
      .Trace = [&](std::string_view line) { end.Traced.emplace_back(line); },
      .SteadyClock = [&] { return time.Now; },
      .WallClock = [&] { return time.WallOffset + time.Now.time_since_epoch() / 1ms; },
  };
}

bool arrives(Tunnel& tunnel, TunnelEnd& from, TunnelEnd& to, const std::string& packet) {
  to.Delivered.clear();
  from.Engine.Send(packet);
  tunnel.Exchange();
  return std::exchange(to.Delivered, {}) == std::vector{packet};
}

}  // namespace

TunnelKeys::TunnelKeys(int number)
    : Private(Sha256Hex(std::to_string(number))),
      Public(KeyToHex(PublicKeyFromPrivate(Private).value()).value()) {}

std::string UdpPacket(std::string_view source, std::string_view destination, std::size_t size) {
  const std::string addresses = net::Address::Parse(source)->Bytes + net::Address::Parse(destination)->Bytes;
  std::string packet;
  if (addresses.size() == 8) {
    packet = *HexDecode("4500") + bigEndian16(size) + *HexDecode("0000000040110000") + addresses;
    packet.replace(10, 2, checksumOf(packet));
  } else {
    packet = *HexDecode("60000000") + bigEndian16(size - 40) + *HexDecode("1140") + addresses;
  }
  packet += *HexDecode("00070007") + bigEndian16(size - packet.size()) + bigEndian16(0);
  while (packet.size() < size) packet += static_cast<char>(packet.size());
  return packet;
}

TunnelEnd::TunnelEnd(FakeTime& time, int keyNumber, std::string_view address)
    : Keys(keyNumber),
      Address(net::Endpoint::Parse(address).value()),
      Engine(hooksOf(*this, time), Random, 1420) {}

void TunnelEnd::Configure(std::string_view lines) {
  auto config = net::wireguard::ParseConfig(fmt::format("private_key={}\n{}", Keys.Private, lines));
  if (!config) throw std::invalid_argument(config.error().Text);
  Engine.Configure(*std::move(config));
}

Tunnel::Tunnel(std::string_view settings) {
  Client.Configure(std::string(settings) + ServerAsPeer());
  Server.Configure(std::string(settings) + ClientAsPeer());
}

std::string Tunnel::ClientAsPeer() const {
  return fmt::format("public_key={}\nallowed_ip=10.0.0.2/32\n", Client.Keys.Public);
}

std::string Tunnel::ServerAsPeer() const {
  return fmt::format("public_key={}\nendpoint={}\nallowed_ip=0.0.0.0/0\n", Server.Keys.Public,
                     Server.Address.Text());
}

void Tunnel::Exchange() {
  const auto carry = [&](TunnelEnd& from, TunnelEnd& to, std::vector<Datagram>& log) {
    for (Datagram& datagram : from.TakeSent()) {
      if (!Broken && datagram.Path.Remote == to.Address) to.Receive(from.Address, datagram.Bytes);
      log.push_back(std::move(datagram));
    }
  };
  while (!Client.Sent.empty() || !Server.Sent.empty()) {
    carry(Client, Server, FromClient);
    carry(Server, Client, FromServer);
  }
}

void Tunnel::Pass(net::wireguard::Duration time) {
  const net::Moment end = Time.Now + time;
  const auto next = [&] { return std::min(Client.Engine.NextDeadline(), Server.Engine.NextDeadline()); };
  while (next() <= end) {
    Time.Now = std::max(Time.Now, next());
    Client.Engine.RunTimers();
    Server.Engine.RunTimers();
    Exchange();
  }
  Time.Now = end;
}

bool Tunnel::Upload(std::size_t size) {
  return arrives(*this, Client, Server, UdpPacket("10.0.0.2", "10.0.0.1", size));
}

bool Tunnel::Download(std::size_t size) {
  return arrives(*this, Server, Client, UdpPacket("10.0.0.1", "10.0.0.2", size));
}

}  // namespace test
