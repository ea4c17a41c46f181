#include "servers/amneziawg/whereabouts.h"

#include "base/files/files.h"
#include "base/logging/logger.h"

namespace servers::amneziawg {
namespace {

constexpr UnixMs longestSession = 180'000;  // an older one is given up by the app itself

bool isOver(const Whereabout& client, UnixMs now) { return client.LastHandshake < now - longestSession; }

struct Known {
  std::int64_t InboundId = 0;
  std::vector<Whereabout> Clients;

  static std::span<const Field> Fields() {
    static constexpr Field fields[] = {Key<&Known::InboundId>("inboundId"),
                                       Nested<&Known::Clients>("clients")};
    return fields;
  }
};

}  // namespace

std::span<const Field> Whereabout::Fields() {
  static constexpr Field fields[] = {
      Key<&Whereabout::PublicKey>("publicKey"),
      Key<&Whereabout::Endpoint>("endpoint"),
      Key<&Whereabout::Own>("own"),
      Key<&Whereabout::LastHandshake>("lastHandshake"),
  };
  return fields;
}

Whereabouts::Whereabouts(std::string file) : file_(std::move(file)) {
  const auto text = ReadFile(file_);
  if (!text) return;
  auto known = ListFromJson<Known>(*text);
  if (!known) logger::Warning("amneziawgnet: {}: {}", file_, known.error().Text);
  else
    for (Known& inbound : *known) clients_[inbound.InboundId] = std::move(inbound.Clients);
}

void Whereabouts::Note(std::int64_t inboundId, std::vector<Whereabout> clients) {
  const auto known = clients_.find(inboundId);
  if (known == clients_.end() ? clients.empty() : known->second == clients) return;
  isStored_ = false;
  if (clients.empty()) clients_.erase(known);
  else clients_[inboundId] = std::move(clients);
}

std::vector<Whereabout> Whereabouts::Of(std::int64_t inboundId, UnixMs now) const {
  const auto known = clients_.find(inboundId);
  if (known == clients_.end()) return {};
  std::vector<Whereabout> clients = known->second;
  std::erase_if(clients, [&](const auto& client) { return isOver(client, now); });
  return clients;
}

void Whereabouts::Store(UnixMs now) {
  for (auto& [id, clients] : clients_)
    if (std::erase_if(clients, [&](const auto& client) { return isOver(client, now); })) isStored_ = false;
  std::erase_if(clients_, [](const auto& inbound) { return inbound.second.empty(); });
  if (std::exchange(isStored_, true)) return;
  std::vector<Known> known;
  for (const auto& [id, clients] : clients_) known.push_back({id, clients});
  logger::WarnIfFailed(WriteFile(file_, ToJson(known).Text, 0600), "amneziawgnet");
}

}  // namespace servers::amneziawg
