// The flows of one stack: found by their addresses in constant time, and counted against the limits of their
// peer and of the stack. The table owns no flow; each flow enters and leaves it by itself.
#pragma once

#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "net/netstack/flow/flows.h"
#include "net/netstack/flow/limits.h"
#include "net/netstack/ip/icmp.h"

namespace net::netstack {

class Flow;

class FlowTable {
 public:
  FlowTable(const Usage& peerLimit, const Usage& totalLimit)
      : peerLimit_(peerLimit), totalLimit_(totalLimit) {}

  // Returns null if no flow receives the packets of this path.
  Flow* Find(Protocol protocol, const Path& path) const;

  // Whether the limits leave room for one more flow of this peer.
  bool AdmitsFlow(const Ip& peer) const;

  // Whether the limits leave room for one more flow of this peer that begins with an incoming handshake.
  bool AdmitsHandshake(const Ip& peer) const;

  const Usage& Used() const { return used_; }

  void EndFlowsOf(const Ip& peer, const Error& reason);
  void EndAll(const Error& reason);

 private:
  friend class Flow;

  static constexpr std::size_t fewestChains = 16;  // a power of two, as their number always is

  struct Key {
    netstack::Protocol Protocol;
    net::Path Path;

    bool operator==(const Key&) const = default;
  };
  struct Peer {
    Usage Used;
    std::unordered_set<Flow*> Flows;
  };

  std::size_t chainOf(const Key& key) const;
  void add(Flow& flow);
  void remove(Flow& flow);
  void link(Flow& flow);
  bool admits(const Ip& peer, std::size_t Usage::*amount) const;
  std::size_t pooledBytesOf(const Peer& peer) const;

  const Usage peerLimit_;
  const Usage totalLimit_;
  Usage used_;

  // The buffered bytes of all peers, each counted only up to its own limit. Every connection may exceed that
  // limit a little, and a peer with many connections must not slow down all other peers that way.
  std::size_t pooledBytes_ = 0;

  // The flows that receive, by the hash of their key; those with the same hash form a chain. With thousands
  // of flows no cache holds them all, so a packet shall touch nothing but its flow.
  std::vector<Flow*> chains_ = std::vector<Flow*>(fewestChains);
  std::size_t receiving_ = 0;  // how many

  std::unordered_map<Ip, Peer> peers_;
};

// What flows need of their stack. They share it, as they may outlive the stack.
struct Ground {
  net::Loop& Loop;
  std::shared_ptr<netstack::Outbox> Outbox;
  std::shared_ptr<FlowTable> Table;
  netstack::Timeouts Timeouts;
};

// A member of the table from its construction to its destruction.
class Flow {
 public:
  Flow(const Flow&) = delete;

  // Fails the flow at once. Its user is told, and the flow perhaps destroyed, when the loop's present
  // callback has returned.
  virtual void End(const Error& reason) = 0;

  virtual void OnIcmp(const IcmpError& error) = 0;

 protected:
  // No other flow may be receiving the packets of the path.
  Flow(std::shared_ptr<FlowTable> table, Protocol protocol, const Path& path);
  ~Flow();

  const Path& path() const { return key_.Path; }

  // Frees the path for another flow. Idempotent.
  void stopReceiving();

  // Sets what this flow counts against the limits, in place of the previous amounts.
  void charge(const Usage& usage);

  // Whether the peer and the stack are both below their limits of buffered bytes.
  bool mayBuffer() const;

  // Whether the peer or the stack has more than half of the flows that it may have.
  bool isCrowded() const;

 private:
  friend class FlowTable;

  const FlowTable::Key key_;
  Flow* next_ = nullptr;  // in its chain
  const std::shared_ptr<FlowTable> table_;
  FlowTable::Peer& peer_;
  Usage charged_;
  bool isReceiving_ = true;
};

}  // namespace net::netstack
