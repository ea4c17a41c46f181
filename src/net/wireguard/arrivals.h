// The datagrams that a socket has received together. The loop gives them to the engine one by one, from the
// first on. If it is busy, its partner opens them meanwhile, from the last on, until the two meet.
#pragma once

#include "net/io/partner.h"
#include "net/wireguard/engine.h"

namespace net::wireguard {

class Arrivals {
 public:
  Arrivals(Engine& engine, Partner& partner) : engine_(engine), partner_(partner) {}
  Arrivals(const Arrivals&) = delete;

  // The datagram must stay where it is until Deliver returns.
  void Add(const Path& path, std::string_view datagram) { all_.push_back({path, datagram, {}}); }

  // Leaves nothing behind. The partner helps only if the loop `isBusy`.
  void Deliver(bool isBusy);

 private:
  struct One {
    net::Path Path;
    std::string_view Datagram;
    std::optional<Engine::Opening> Opening;
    bool IsTried = false;  // by the partner, to open it
  };
  class Meeting;

  std::shared_ptr<Meeting> invitePartner();

  Engine& engine_;
  Partner& partner_;
  std::vector<One> all_;
  std::vector<std::uint8_t> plain_;  // what they hold
};

}  // namespace net::wireguard
