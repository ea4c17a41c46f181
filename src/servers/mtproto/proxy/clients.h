// The clients of a proxy: whose secret a hello was made with, what each has transferred, and whether it may
// go on. It belongs to the thread of the proxy's loop.
#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <span>
#include <unordered_map>

#include "base/json/fields.h"
#include "servers/mtproto/proxy/config.h"
#include "servers/mtproto/proxy/hello.h"

namespace servers::mtproto {

// Thread-safe, except for where it stands among the clients.
struct Client {
  Client(std::string name, const ClientTerms& terms);

  bool IsUsedUp() const { return Quota > 0 && Used >= Quota; }
  bool MayConnect(UnixMs now) const;

  const std::string Name;
  const SecretKey Key;
  const std::string Domain;

  std::atomic<bool> IsListed = true;  // until its name or its secret goes away
  std::atomic<std::int64_t> Quota;  // bytes; 0 for none
  std::atomic<UnixMs> Expires;  // 0 for never
  std::atomic<std::int64_t> Connections = 0;
  std::atomic<std::int64_t> BytesIn = 0;  // that it has sent
  std::atomic<std::int64_t> BytesOut = 0;
  std::atomic<std::int64_t> Used = 0;  // of its quota

  std::vector<net::Ip> Networks;  // that it came from lately
  std::list<std::shared_ptr<Client>>::iterator Place;  // among those with its domain
};

using ClientPtr = std::shared_ptr<Client>;

// Where a client came from lately.
struct Whereabout {
  std::string Name;
  std::vector<std::string> Networks;

  static std::span<const Field> Fields();
};

// Returns the client whose key made the hello, or null.
ClientPtr Recognize(const Hello& hello, std::span<const ClientPtr> candidates);

class Clients {
 public:
  explicit Clients(const ClientList& list) { Set(list); }

  // Clients with the same name and secret keep their counters. The others are new.
  void Set(const ClientList& list);

  // Returns null if there is no such client.
  Client* Find(const std::string& name) const;

  const std::map<std::string, ClientPtr>& All() const { return clients_; }

  // Returns the few with this domain that came from this network last.
  std::vector<ClientPtr> LatelyFrom(const net::Ip& address, const std::string& domain) const;

  // Returns all with this domain that came from this network lately.
  std::vector<ClientPtr> AllFrom(const net::Ip& address, const std::string& domain) const;

  using Snapshot = std::shared_ptr<const std::vector<ClientPtr>>;

  // Returns all with this domain, the one that came last first, as it was within the last second. It costs
  // little to call it often.
  Snapshot With(const std::string& domain);

  // Notes that a listed client has come from there.
  void Welcome(const ClientPtr& client, const net::Ip& address);

  // Grows whenever a client has come from a new place.
  std::uint64_t Moves() const { return moves_; }

  // Returns those that came lately, the latest first, for the Recall of the next process.
  std::vector<Whereabout> Whereabouts() const;

  void Recall(std::span<const Whereabout> earlier);

  // Returns the domain that most clients have, or "" without clients.
  std::string MainDomain() const;

  std::vector<std::string> Domains() const;
  bool HasDomain(const std::string& domain) const { return domains_.contains(domain); }

  // Returns the next moment at which a client's time is over, or 0 if there is none.
  UnixMs NextExpiry(UnixMs now) const;

 private:
  void add(const std::string& name, const ClientTerms& terms);
  void remove(Client& client);
  void leave(Client& client, const net::Ip& network);

  std::map<std::string, ClientPtr> clients_;  // by name
  std::map<std::string, std::list<ClientPtr>> domains_;  // the one that came last first
  std::unordered_map<net::Ip, std::vector<ClientPtr>> networks_;  // the one that came last first
  std::uint64_t moves_ = 0;

  struct Taken {
    Snapshot Clients;
    std::chrono::steady_clock::time_point At;
  };
  std::map<std::string, Taken> snapshots_;  // by domain; none after a change of the clients
};

}  // namespace servers::mtproto
