// Joins the fragments that one stack receives.
//
// It holds at most 16 incomplete packets from one source address and 8 MiB in all; beyond that the oldest is
// dropped. A packet is also dropped if its fragments overlap or take more than 15 s to arrive.
#pragma once

#include <list>
#include <map>
#include <unordered_map>

#include "net/io/loop.h"
#include "net/netstack/ip/packet.h"

namespace net::netstack {

class Reassembly {
 public:
  // Returns the whole payload if this fragment completes it.
  std::optional<std::string> Add(const Packet& fragment, Moment now);

  void DropFrom(const Ip& source);

 private:
  struct Partial {
    Ip Source;
    Ip Destination;
    netstack::Protocol Protocol;
    std::uint32_t Id;
    Moment Deadline;
    std::map<std::size_t, std::string> Pieces;  // by offset
    std::size_t Received = 0;  // bytes
    std::optional<std::size_t> Size;  // known from the last fragment

    // Returns false if the fragment contradicts those before it.
    bool Insert(const Fragment& place, std::string_view bytes);

    std::size_t Memory() const;
  };
  using Position = std::list<Partial>::iterator;

  Position findOrStart(const Packet& fragment, Moment now);
  void drop(Position partial);

  std::list<Partial> partials_;  // the oldest first
  std::unordered_map<Ip, std::vector<Position>> bySource_;  // the oldest first
  std::size_t memory_ = 0;
};

}  // namespace net::netstack
