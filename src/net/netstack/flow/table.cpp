// The amounts of a peer and of the stack are the sums of what their flows have charged. A peer is known while
// it has a flow, and a flow can be found while it receives.
#include "net/netstack/flow/table.h"

#include <cassert>

#include "net/io/keyed_hash.h"

namespace net::netstack {

std::size_t FlowTable::chainOf(const Key& key) const {
  static_assert(std::has_unique_object_representations_v<Path>);
  const std::size_t hash = KeyedHash()({reinterpret_cast<const char*>(&key.Path), sizeof key.Path});
  return hash & (chains_.size() - 1);
}

Flow* FlowTable::Find(Protocol protocol, const Path& path) const {
  const Key key{protocol, path};
  Flow* flow = chains_[chainOf(key)];
  while (flow && flow->key_ != key) flow = flow->next_;
  return flow;
}

void FlowTable::add(Flow& flow) {
  assert(!Find(flow.key_.Protocol, flow.key_.Path));
  if (++receiving_ > chains_.size()) {
    const std::vector<Flow*> before = std::exchange(chains_, std::vector<Flow*>(2 * chains_.size()));
    for (Flow* known : before)
      while (known) link(*std::exchange(known, known->next_));
  }
  link(flow);
}

void FlowTable::link(Flow& flow) { flow.next_ = std::exchange(chains_[chainOf(flow.key_)], &flow); }

void FlowTable::remove(Flow& flow) {
  Flow** place = &chains_[chainOf(flow.key_)];
  while (*place != &flow) place = &(*place)->next_;
  *place = flow.next_;
  --receiving_;
}

bool FlowTable::AdmitsFlow(const Ip& peer) const { return admits(peer, &Usage::Flows); }

bool FlowTable::AdmitsHandshake(const Ip& peer) const {
  return AdmitsFlow(peer) && admits(peer, &Usage::Handshakes);
}

bool FlowTable::admits(const Ip& peer, std::size_t Usage::*amount) const {
  const auto found = peers_.find(peer);
  const std::size_t ofPeer = found == peers_.end() ? 0 : found->second.Used.*amount;
  return ofPeer < peerLimit_.*amount && used_.*amount < totalLimit_.*amount;
}

std::size_t FlowTable::pooledBytesOf(const Peer& peer) const {
  return std::min(peer.Used.BufferedBytes, peerLimit_.BufferedBytes);
}

void FlowTable::EndFlowsOf(const Ip& peer, const Error& reason) {
  const auto found = peers_.find(peer);
  if (found == peers_.end()) return;
  const std::vector<Flow*> flows(found->second.Flows.begin(), found->second.Flows.end());
  for (Flow* flow : flows) flow->End(reason);
}

void FlowTable::EndAll(const Error& reason) {
  std::vector<Flow*> flows;
  for (const auto& [address, peer] : peers_) flows.insert(flows.end(), peer.Flows.begin(), peer.Flows.end());
  for (Flow* flow : flows) flow->End(reason);
}

Flow::Flow(std::shared_ptr<FlowTable> table, Protocol protocol, const Path& path)
    : key_{protocol, path}, table_(std::move(table)), peer_(table_->peers_[path.Remote.Ip]) {
  table_->add(*this);
  peer_.Flows.insert(this);
  charge({.Flows = 1});
}

Flow::~Flow() {
  stopReceiving();
  charge({});
  peer_.Flows.erase(this);
  if (peer_.Flows.empty()) table_->peers_.erase(path().Remote.Ip);
}

void Flow::stopReceiving() {
  if (std::exchange(isReceiving_, false)) table_->remove(*this);
}

void Flow::charge(const Usage& usage) {
  table_->pooledBytes_ -= table_->pooledBytesOf(peer_);
  for (Usage* used : {&peer_.Used, &table_->used_}) {
    used->Flows += usage.Flows - charged_.Flows;
    used->Handshakes += usage.Handshakes - charged_.Handshakes;
    used->BufferedBytes += usage.BufferedBytes - charged_.BufferedBytes;
  }
  table_->pooledBytes_ += table_->pooledBytesOf(peer_);
  charged_ = usage;
}

bool Flow::mayBuffer() const {
  return peer_.Used.BufferedBytes < table_->peerLimit_.BufferedBytes &&
         table_->pooledBytes_ < table_->totalLimit_.BufferedBytes;
}

bool Flow::isCrowded() const {
  return peer_.Used.Flows > table_->peerLimit_.Flows / 2 ||
         table_->used_.Flows > table_->totalLimit_.Flows / 2;
}

}  // namespace net::netstack
