#include "changes/clients/targets.h"

#include "changes/clients/fit.h"
#include "db/record.h"
#include "model/clients/rules.h"
#include "model/protocols/credentials.h"
#include "model/protocols/shadowsocks.h"
#include "model/protocols/tunnel_clients.h"
#include "store/directory/attachments.h"
#include "store/inbounds/rows.h"

namespace changes {

Result<Targets> Targets::Find(db::Handle& handle, const InboundIds& inboundIds) {
  Targets targets(handle);
  targets.places_ = TRY(store::FindInboundPlaces(handle, inboundIds));
  return targets;
}

InboundIds Targets::Existing(InboundIds inboundIds) const {
  std::erase_if(inboundIds, [&](std::int64_t id) { return !places_.contains(id); });
  return inboundIds;
}

std::size_t Targets::CountTunnels(const InboundIds& inboundIds) const {
  return std::ranges::count_if(inboundIds, [&](std::int64_t id) {
    const auto place = places_.find(id);
    return place != places_.end() && IsTunnelProtocol(place->second.Protocol);
  });
}

Result<void> Targets::Prepare(std::int64_t inboundId, Client& client, const std::optional<Client>& stored) {
  const auto place = places_.find(inboundId);
  if (place == places_.end())
    return FailAt({"inboundIds", "unknown"}, Error{"record not found", {&db::NotFound}});
  const std::string& protocol = place->second.Protocol;
  if (stored) TRY(ValidateClientKeepAliveAgainstExisting(protocol, {*stored}, stored->Email, client));
  else TRY(ValidateClientKeepAlive(protocol, client));

  const std::string domain = protocol == "mtproto" ? FakeTlsDomain(TRY(load(inboundId))->Settings) : "";
  const Client before = stored.value_or(Client());
  TRY(CheckIdentity(inboundId, client, before));
  FillCredentials(protocol, domain, client);
  TRY(CheckCredentials(protocol, client));
  if (protocol == "amneziawg") {
    const Loaded& target = *TRY(load(inboundId));
    std::vector<Client> peer{client};
    FitToInbound(target.Inbound, target.Settings, peer);
    TRY(ValidateAmneziaWGClientWrite(target.Inbound, target.Settings, peer));
  }
  return CheckReadable(protocol, client, before);
}

Result<void> Targets::CheckGiven(const InboundIds& inboundIds, const Client& client, const Client& stored) {
  TRY(CheckReadable("vless", Client{.Flow = client.Flow}, stored));
  const std::string& password = client.Password;
  if (password.empty() || password == stored.Password) return {};
  Result<void> checked;
  for (const std::int64_t id : Existing(inboundIds)) {
    const std::string& protocol = places_.at(id).Protocol;
    if (!NeedsPassword(protocol)) continue;
    const std::string method(protocol == "shadowsocks" ? FindText(TRY(load(id))->Settings, "method") : "");
    if (ValidShadowsocksClientKey(method, password)) return {};
    const std::size_t bytes = Shadowsocks2022KeyBytes(method);
    checked = FailAt({"password", "size", std::to_string(bytes)},
                     "shadowsocks client password: {} needs a {}-byte key, base64 encoded", method, bytes);
  }
  return checked;
}

Result<void> Targets::CheckIdentity(std::int64_t inboundId, const Client& client, const Client& stored) {
  const std::string& protocol = places_.at(inboundId).Protocol;
  const std::string_view identity = IdentityOf(protocol, client);
  if (identity.empty() || identity == IdentityOf(protocol, stored)) return {};
  TRY(CheckReadable(protocol, Client{.ID = client.ID}, stored));
  // A password that is no key for the inbound's method will be replaced by one that nobody else has.
  if (protocol == "shadowsocks" &&
      !ValidShadowsocksClientKey(FindText(TRY(load(inboundId))->Settings, "method"), identity))
    return {};
  auto holders = holders_.find(inboundId);
  if (holders == holders_.end())
    holders = holders_.emplace(inboundId, TRY(store::IdentityHoldersOf(*handle_, inboundId, protocol))).first;
  return holders->second.Claim(identity, stored.Email.empty() ? client.Email : stored.Email);
}

Result<void> Targets::ClaimPorts(std::int64_t inboundId, const std::string& email, const Client& client) {
  return ports_.Claim(*handle_, places_.at(inboundId), email, client.ForwardedPorts);
}

Result<bool> Targets::HasOwnKeys(std::int64_t inboundId) {
  if (places_.at(inboundId).Protocol != "shadowsocks") return false;
  return Shadowsocks2022KeyBytes(FindText(TRY(load(inboundId))->Settings, "method")) > 0;
}

Result<void> Targets::PrepareAll(const InboundIds& inboundIds, Client& client,
                                 const std::optional<Client>& stored) {
  for (const std::int64_t id : inboundIds) TRY(Wrap(Prepare(id, client, stored), "inbound {}", id));
  return {};
}

Result<void> Targets::CheckName(std::int64_t inboundId, const Client& client) const {
  const std::string& protocol = places_.at(inboundId).Protocol;
  return protocol == "tuic" ? CheckChangedCredentials(protocol, client) : Result<void>();
}

Result<const Targets::Loaded*> Targets::load(std::int64_t inboundId) {
  const auto found = loaded_.find(inboundId);
  if (found != loaded_.end()) return &found->second;
  Loaded loaded{.Inbound = TRY(store::GetInbound(*handle_, inboundId))};
  loaded.Settings = TRY(ParseJson(loaded.Inbound.Settings.Text));
  return &(loaded_[inboundId] = std::move(loaded));
}

}  // namespace changes
