/*
 * Sums up transferred bytes by client and inbound until they are collected. Add() merges each
 * delta into the sum under its key, and Take() hands all sums over and leaves none behind. Nothing
 * here locks, so calls from several threads must be kept apart by the caller.
 */
#include "servers/traffic.h"

namespace servers {
namespace {

// The traffic row identifies a client best, as its email may change.
std::string keyOf(const ClientTrafficDelta& delta) {
  const std::string& name = delta.UUID.empty() ? delta.Email : delta.UUID;
  // Row 7 in inbound 3 gives "3:7::" whatever the email; without a row, the email "a" gives
  // "3:0:a:".
  return fmt::format("{}:{}:{}:{}", delta.InboundID, delta.TrafficID, delta.TrafficID > 0 ? "" : name,
                     delta.InboundTag);
}

}  // namespace

std::span<const Field> ClientTrafficDelta::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientTrafficDelta::TrafficID>("TrafficID"),
      Key<&ClientTrafficDelta::Email>("Email"),
      Key<&ClientTrafficDelta::UUID>("UUID"),
      Key<&ClientTrafficDelta::InboundID>("InboundID"),
      Key<&ClientTrafficDelta::InboundTag>("InboundTag"),
      Key<&ClientTrafficDelta::Up>("Up"),
      Key<&ClientTrafficDelta::Down>("Down"),
  };
  return fields;
}

void UncollectedTraffic::Add(const std::vector<ClientTrafficDelta>& deltas) {
  for (const ClientTrafficDelta& delta : deltas) {
    ClientTrafficDelta& sum = clients_[keyOf(delta)];
    // The newer delta replaces the sum and the earlier amounts are added to it, so the sum carries
    // the latest email.
    const ClientTrafficDelta earlier = std::exchange(sum, delta);
    AddMoved(sum, earlier);
  }
}

std::vector<ClientTrafficDelta> UncollectedTraffic::Take() {
  std::vector<ClientTrafficDelta> deltas;
  for (auto& [key, delta] : std::exchange(clients_, {})) deltas.push_back(std::move(delta));
  return deltas;
}

}  // namespace servers
