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

  // The datagram must stay where it is until Deliver returns, which may change it.
  void Add(const Path& path, Buffer datagram) { all_.push_back({path, datagram, {}}); }

  // See Aead.
  void ForgetKey() { cipher_.ForgetKey(); }

  // Leaves nothing behind. The partner helps only if the loop `isBusy`.
  void Deliver(bool isBusy);

 private:
  struct One {
    net::Path Path;
    Buffer Datagram;
    std::optional<Engine::Opening> Opening;
  };
  class Meeting;

  void open(std::size_t first, std::size_t end, Aead& cipher);
  std::shared_ptr<Meeting> invitePartner();

  Engine& engine_;
  Partner& partner_;
  std::vector<One> all_;
  Aead cipher_;  // of the loop's thread
};

}  // namespace net::wireguard
