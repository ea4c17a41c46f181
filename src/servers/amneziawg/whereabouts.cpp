#include "servers/amneziawg/whereabouts.h"

#include <filesystem>

#include "base/files.h"
#include "base/logger.h"

namespace servers::amneziawg {
namespace {

constexpr UnixMs longestSession = 180'000;  // an older one is given up by the app itself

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
  if (clients.empty()) return;
  clients_[inboundId] = std::move(clients);
  store();
}

std::vector<Whereabout> Whereabouts::Take(std::int64_t inboundId, UnixMs now) {
  if (clients_.empty()) return {};
  for (auto& [id, clients] : clients_)
    std::erase_if(clients, [&](const auto& client) { return client.LastHandshake < now - longestSession; });
  std::vector<Whereabout> taken = std::exchange(clients_[inboundId], {});
  std::erase_if(clients_, [](const auto& inbound) { return inbound.second.empty(); });
  store();
  return taken;
}

void Whereabouts::store() const {
  std::vector<Known> known;
  for (const auto& [id, clients] : clients_) known.push_back({id, clients});
  std::error_code error;
  if (known.empty()) return void(std::filesystem::remove(file_, error));
  const auto stored = WriteFile(file_, ToJson(known).Text, 0600);
  if (!stored) logger::Warning("amneziawgnet: {}", stored.error().Text);
}

}  // namespace servers::amneziawg
