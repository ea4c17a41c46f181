// An engine on a UDP socket and an event loop. It answers each peer from the address that the peer sends to.
//
//   Device device(loop, address, 1420, {.Deliver = toStack});
//   TRY(device.Configure(std::move(config)));
//   device.Send(packet);
//
// It belongs to the loop's thread. Call ParseConfig on another: with many peers it takes a while, and
// resolving an endpoint blocks.
#pragma once

#include "net/io/strain.h"
#include "net/io/udp_socket.h"
#include "net/wireguard/arrivals.h"

namespace net::wireguard {

class Device {
 public:
  // `address` is where the socket is bound; "::" stands for all addresses. The device supplies `Transmit` of
  // the hooks; leave their steady clock as it is. No hook may configure or destroy the device.
  Device(Loop& loop, const Ip& address, std::size_t mtu, Hooks hooks);
  ~Device() { flush(); }

  // Like Engine::Configure, and opens the socket unless it is open on that port already. Fails if the port
  // can't be bound. Then the former port stays open, and all else is applied; a device without one is left as
  // it is.
  Result<void> Configure(Config config);

  // Configure in two steps; see Engine::Prepare. Another thread may take the first.
  Engine::Plan Prepare(Config config) { return engine_.Prepare(std::move(config)); }
  Result<void> Apply(Engine::Plan& plan);

  // Like Engine::Send. Packets that are sent in one round of the loop leave together at its end.
  void Send(std::string_view packet);

  // See Engine::Greet.
  void Greet(const Key& peer, const Path& path);

  // The port that is bound; 0 until the device is configured.
  std::uint16_t Port() const { return socket_ ? socket_->Local().Port : 0; }

  std::vector<PeerStatus> Peers() const { return engine_.Peers(); }
  std::vector<PeerStatus> PeersSeenSince(UnixMs time) const { return engine_.PeersSeenSince(time); }

  // The text of FormatStatus, with the port that is bound.
  std::string Status() const;

 private:
  bool isBusy() { return strain_.IsHigh(Now()); }
  Hooks withTransmit(Hooks hooks);
  Result<void> listen(std::uint16_t port);
  Buffer makeRoom(const Path& path, std::size_t size, const Sealing* sealing = nullptr);
  void flush();
  void wakeBy(Moment deadline);
  void wake();
  void settle();

  Loop& loop_;
  const Ip address_;
  Random random_;
  Engine engine_;
  Strain strain_;
  std::unique_ptr<UdpSocket> socket_;
  Partner partner_;
  Arrivals arrivals_{engine_, partner_};
  Outgoing outgoing_;
  Outgoing::Run batch_;
  std::uint16_t wantedPort_ = 0;  // of the last configuration that got it; 0: any
  Timer timer_;
  Moment wakesAt_ = never;
};

}  // namespace net::wireguard
