// UDP: datagrams in and out, and the flows that a stack opens from its own address.
#pragma once

#include "net/netstack/flow/flows.h"
#include "net/netstack/flow/table.h"

namespace net::netstack {

struct Datagram {
  net::Path Path;  // as seen by the receiver
  std::string_view Payload;
};

// Returns nullopt if the length or the checksum is wrong.
std::optional<Datagram> ParseDatagram(const Packet& packet);

// See Stack::SendUdp.
Result<void> SendDatagram(Outbox& outbox, const Path& path, std::string_view payload);

class UdpAssociation final : public UdpFlow, public Flow {
 public:
  UdpAssociation(const Ground& ground, const Path& path, std::chrono::milliseconds idleTimeout, Hooks hooks);

  // The user may destroy the association meanwhile.
  void Input(std::string_view payload);

  Result<void> Send(std::string_view datagram) override;
  void End(const Error& reason) override;
  void OnIcmp(const IcmpError& error) override;

 private:
  void expire();

  const std::shared_ptr<Outbox> outbox_;
  const std::chrono::milliseconds idleTimeout_;
  const std::shared_ptr<const std::function<void(std::string_view)>> received_;  // shared with a running call
  LastCall<Error> ended_;
  Moment deadline_;
  std::optional<Error> failure_;
  Timer timer_;
};

}  // namespace net::netstack
