// The datagrams that a socket has received together. The loop gives them to the engine one by one. If it is
// busy, its partner opens the next ones meanwhile.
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

  // Hands all datagrams to the engine. The partner helps only if the loop `isBusy`.
  void Deliver(bool isBusy);

 private:
  struct One {
    net::Path Path;
    Buffer Datagram;
    std::optional<Engine::Opening> Opening;
  };
  class Portions;

  void deliverTogether();
  void receive(const One& one);
  void await(std::size_t portion, Portions& portions);
  void open(std::size_t portion, Portions& portions, Aead& cipher);

  Engine& engine_;
  Partner& partner_;
  std::vector<One> all_;
  Aead cipher_;  // of the loop's thread
};

}  // namespace net::wireguard
