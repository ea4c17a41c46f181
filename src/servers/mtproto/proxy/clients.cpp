// Each listed client stands in clients_ under its name, in domains_ at its Place, and in networks_ under each
// of its Networks. No domain and no network is kept without a client.
#include "servers/mtproto/proxy/clients.h"

#include <algorithm>
#include <cassert>
#include <ranges>

#include "base/maps.h"

namespace servers::mtproto {
namespace {

constexpr std::size_t mostNetworks = 4;  // of one client
constexpr std::size_t mostTriedAtOnce = 16;

bool hasSecretOf(const Client& client, const ClientTerms& terms) {
  return client.Key.Bytes() == terms.Key && client.Domain == terms.Domain;
}

}  // namespace

std::span<const Field> Whereabout::Fields() {
  static constexpr Field fields[] = {Key<&Whereabout::Name>("name"), Key<&Whereabout::Networks>("networks")};
  return fields;
}

Client::Client(std::string name, const ClientTerms& terms)
    : Name(std::move(name)),
      Key(terms.Key),
      Domain(terms.Domain),
      Quota(terms.Quota),
      Expires(terms.Expires) {}

bool Client::MayConnect(UnixMs now) const {
  return IsListed && !IsUsedUp() && (Expires == 0 || now < Expires);
}

ClientPtr Recognize(const Hello& hello, std::span<const ClientPtr> candidates) {
  const auto client =
      std::ranges::find_if(candidates, [&](const ClientPtr& one) { return hello.IsMadeWith(one->Key); });
  return client == candidates.end() ? nullptr : *client;
}

void Clients::Set(const ClientList& list) {
  snapshots_.clear();
  for (auto client = clients_.begin(); client != clients_.end();) {
    const auto terms = list.find(client->first);
    if (terms != list.end() && hasSecretOf(*client->second, terms->second)) {
      ++client;
      continue;
    }
    remove(*client->second);
    client = clients_.erase(client);
  }
  for (const auto& [name, terms] : list) {
    Client* const known = Find(name);
    if (!known) {
      add(name, terms);
      continue;
    }
    known->Quota = terms.Quota;
    known->Expires = terms.Expires;
  }
}

Client* Clients::Find(const std::string& name) const {
  const auto found = clients_.find(name);
  return found == clients_.end() ? nullptr : found->second.get();
}

void Clients::add(const std::string& name, const ClientTerms& terms) {
  auto client = std::make_shared<Client>(name, terms);
  std::list<ClientPtr>& others = domains_[terms.Domain];
  client->Place = others.insert(others.end(), client);
  clients_.emplace(name, std::move(client));
}

void Clients::remove(Client& client) {
  client.IsListed = false;
  for (const net::Ip& network : client.Networks) leave(client, network);
  const auto domain = domains_.find(client.Domain);
  domain->second.erase(client.Place);
  if (domain->second.empty()) domains_.erase(domain);
}

void Clients::leave(Client& client, const net::Ip& network) {
  const auto known = networks_.find(network);
  std::erase_if(known->second, [&](const ClientPtr& other) { return other.get() == &client; });
  if (known->second.empty()) networks_.erase(known);
}

std::vector<ClientPtr> Clients::LatelyFrom(const net::Ip& address, const std::string& domain) const {
  std::vector<ClientPtr> few;
  const auto known = networks_.find(address.Network());
  if (known == networks_.end()) return few;
  for (const ClientPtr& client : known->second) {
    if (client->Domain == domain) few.push_back(client);
    if (few.size() == mostTriedAtOnce) break;
  }
  return few;
}

std::vector<ClientPtr> Clients::AllFrom(const net::Ip& address, const std::string& domain) const {
  const auto known = networks_.find(address.Network());
  if (known == networks_.end()) return {};
  std::vector<ClientPtr> all = known->second;
  std::erase_if(all, [&](const ClientPtr& client) { return client->Domain != domain; });
  return all;
}

Clients::Snapshot Clients::With(const std::string& domain) {
  const auto now = std::chrono::steady_clock::now();
  Taken& taken = snapshots_[domain];
  if (taken.Clients && now < taken.At + std::chrono::seconds(1)) return taken.Clients;
  std::vector<ClientPtr> all;
  if (const auto known = domains_.find(domain); known != domains_.end())
    all.assign(known->second.begin(), known->second.end());
  taken = {std::make_shared<const std::vector<ClientPtr>>(std::move(all)), now};
  return taken.Clients;
}

void Clients::Welcome(const ClientPtr& client, const net::Ip& address) {
  assert(client->IsListed);
  std::list<ClientPtr>& others = domains_.at(client->Domain);
  others.splice(others.begin(), others, client->Place);

  const net::Ip network = address.Network();
  std::vector<ClientPtr>& here = networks_[network];
  const auto place = std::ranges::find(here, client);
  if (place != here.end()) {
    std::rotate(here.begin(), place, place + 1);
    return;
  }
  ++moves_;
  here.insert(here.begin(), client);
  client->Networks.push_back(network);
  if (client->Networks.size() <= mostNetworks) return;
  leave(*client, client->Networks.front());
  client->Networks.erase(client->Networks.begin());
}

std::vector<Whereabout> Clients::Whereabouts() const {
  std::vector<Whereabout> known;
  for (const auto& [domain, clients] : domains_)
    for (const ClientPtr& client : clients) {
      if (client->Networks.empty()) continue;
      Whereabout& whereabout = known.emplace_back(client->Name);
      for (const net::Ip& network : client->Networks) whereabout.Networks.push_back(network.Text());
    }
  return known;
}

void Clients::Recall(std::span<const Whereabout> earlier) {
  for (const Whereabout& whereabout : std::views::reverse(earlier)) {
    const auto client = clients_.find(whereabout.Name);
    if (client == clients_.end()) continue;
    for (const std::string& network : whereabout.Networks)
      if (const auto address = net::Ip::Parse(network)) Welcome(client->second, *address);
  }
}

std::string Clients::MainDomain() const {
  const auto most =
      std::ranges::max_element(domains_, {}, [](const auto& domain) { return domain.second.size(); });
  return most == domains_.end() ? "" : most->first;
}

std::vector<std::string> Clients::Domains() const { return KeysOf(domains_); }

UnixMs Clients::NextExpiry(UnixMs now) const {
  UnixMs next = 0;
  for (const auto& [name, client] : clients_) {
    const UnixMs expires = client->Expires;
    if (expires > now && (next == 0 || expires < next)) next = expires;
  }
  return next;
}

}  // namespace servers::mtproto
