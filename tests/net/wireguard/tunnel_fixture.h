// Two engines with a fake clock and a network in memory between them.
#pragma once

#include "net/wireguard/engine.h"

namespace test {

// A key pair that is the same for the same number. The keys are in hex.
struct TunnelKeys {
  explicit TunnelKeys(int number);

  std::string Private;
  std::string Public;
};

// A UDP packet from port 7 to port 7, of `size` bytes in all. The checksum is right for IPv4 only.
std::string UdpPacket(std::string_view source, std::string_view destination, std::size_t size = 100);

struct FakeTime {
  net::Moment Now = net::Moment(std::chrono::hours(1));
  UnixMs WallOffset = 1'800'000'000'000;
};

struct Datagram {
  net::Path Path;  // as its sender sees it
  std::string Bytes;
  net::Moment At;
};

// An engine that collects what comes out of it.
struct TunnelEnd {
  TunnelEnd(FakeTime& time, int keyNumber, std::string_view address);

  // Puts the private key in front of the lines. Throws if they don't parse.
  void Configure(std::string_view lines);

  // Takes the datagram as one that comes from `source`.
  void Receive(const net::Endpoint& source, std::string_view datagram) {
    Engine.Receive({Address, source}, datagram);
  }

  std::vector<Datagram> TakeSent() { return std::exchange(Sent, {}); }
  net::wireguard::PeerStatus FirstPeer() const { return Engine.Peers().at(0); }

  TunnelKeys Keys;
  net::Endpoint Address;
  std::vector<Datagram> Sent;
  std::vector<std::string> Delivered;
  std::vector<std::string> Traced;
  net::wireguard::Random Random;
  net::wireguard::Engine Engine;
};

// The client is 10.0.0.2 inside the tunnel, and knows where the server is.
struct Tunnel {
  // `settings` are lines for both devices.
  explicit Tunnel(std::string_view settings = "");

  // The lines that describe each end to the other.
  std::string ClientAsPeer() const;
  std::string ServerAsPeer() const;

  // Carries datagrams both ways until there are no more. Those for other addresses are lost.
  void Exchange();

  // Lets time pass, with the timers of both ends and an Exchange after each.
  void Pass(net::wireguard::Duration time);

  // Sends a packet, exchanges, and returns whether exactly this packet was delivered.
  bool Upload(std::size_t size = 100);
  bool Download(std::size_t size = 100);

  FakeTime Time;
  TunnelEnd Client{Time, 1, "192.0.2.2:40000"};
  TunnelEnd Server{Time, 2, "192.0.2.1:51820"};
  bool Broken = false;  // every datagram is lost
  std::vector<Datagram> FromClient;  // all that Exchange took, lost or not
  std::vector<Datagram> FromServer;  // all that Exchange took, lost or not
};

}  // namespace test
