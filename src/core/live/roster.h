// Who is served by one run of the core, on which inbounds and with which credentials. From that it tells
// whose connections must end, since the core goes on serving those that are open:
//
//   roster.RemoveUser("in-443", "ann");
//   connections.End(roster.TakeLeavers());
//
// A connection may go on as long as somebody has the name and the credential that opened it, on the same
// inbound. So a client who comes back before the next TakeLeavers isn't cut off, and one with a new password
// is.
//
// Users are known by the names that they have in the core; see core/config/names.h. Thread-safe.
#pragma once

#include <chrono>
#include <map>
#include <set>
#include <unordered_map>
#include <vector>

#include "base/mutex.h"
#include "core/connections/connections.h"

namespace core {

class Roster {
 public:
  // Takes all that `config` serves. Reads every client, which takes half a second with 100,000.
  explicit Roster(const Config& config);

  // These follow what was done to the core.
  void AddUser(const std::string& protocol, const std::string& tag, const json::object& user);
  void RemoveUser(const std::string& tag, const std::string& name);
  void RemoveInbound(const std::string& tag);

  // The inbound was added, or has taken the place of the one with this tag. Connections to that one go on for
  // the clients that both have.
  void PutInbound(const InboundConfig& inbound);

  // Compares the users of an inbound with those whom it is to have. Whoever has the credential is taken for
  // the same, whatever he is called. Both are empty if there is no such inbound.
  struct Difference {
    std::vector<std::string> Surplus;  // names
    std::vector<json::object> Missing;
  };
  Difference Compare(const std::string& protocol, const std::string& tag,
                     const std::vector<json::object>& users) const;

  // Whether somebody has this name on any inbound, or has left so lately that TakeLeavers will tell of him.
  bool Knows(const std::string& name) const;

  // Returns what somebody with this name has open from one of his addresses, on all inbounds that serve him.
  std::vector<Leaver> VisitsOf(const std::string& name, const std::string& address) const;

  // Returns all that somebody with this name has open.
  std::vector<Leaver> ConnectionsOf(const std::string& name) const;

  // From now on, UnwelcomeAt returns whatever somebody with this name opens from this address.
  void KeepOut(const std::string& name, const std::string& address);

  // Undoes KeepOut.
  void LetIn(const std::string& name, const std::string& address);

  // Makes UnwelcomeAt return the leaver, unless somebody with his name is served there again.
  void KeepAway(const Leaver& leaver);

  // Returns what must end when this client opens a flow, because he has no right to it.
  std::vector<Leaver> UnwelcomeAt(const Arrival& arrival) const;

  // Undoes KeepAway. Call it before somebody comes into the core, as he may arrive before AddUser.
  void Expect(const std::string& tag, const std::string& name);

  // Returns who has left since the last call. Leaves out those who were still served `settled` ago: a client
  // who gets another password is away for a moment.
  std::vector<Leaver> TakeLeavers(std::chrono::milliseconds settled = {});

  // Returns who has come since the last call with a credential that somebody had who has left.
  std::vector<Leaver> TakeReturned();

  // See Names::FormerName.
  std::string FormerName(const std::string& protocol, const json::object& client) const;

 private:
  using Credential = std::size_t;  // a hash; 0 for none
  using Doors = std::vector<std::shared_ptr<const Door>>;
  using Users = std::unordered_map<std::string, Credential>;  // by name

  struct Place {
    Roster::Doors Doors;  // the present one, and earlier ones that may still have connections
    Roster::Users Users;

    bool Serves(const std::string& name, Credential credential) const;
  };
  struct Left {
    std::string Tag;
    std::string Name;  // "" for everybody
    Roster::Credential Credential;
    Roster::Doors Doors;
    std::chrono::steady_clock::time_point Moment = std::chrono::steady_clock::now();
  };

  static Credential credentialOf(std::string_view protocol, const json::object& user);
  static Users usersOf(const InboundConfig& inbound);
  static Doors doorsOf(const InboundConfig& inbound);
  static void add(std::vector<Leaver>& leavers, const std::string& name, Credential credential,
                  const Doors& doors);
  bool serves(const std::string& name) const REQUIRES(mutex_);
  std::vector<Leaver> visitsOf(const std::string& name, const std::string& address) const REQUIRES(mutex_);
  void join(const std::string& tag, const std::string& name, Credential credential) REQUIRES(mutex_);
  void leave(const std::string& tag, const std::string& name, Credential credential, const Doors& doors)
      REQUIRES(mutex_);

  mutable Mutex mutex_;
  std::unordered_map<std::string, Place> places_ GUARDED_BY(mutex_);  // by tag
  std::vector<Left> left_ GUARDED_BY(mutex_);
  std::vector<Leaver> returned_ GUARDED_BY(mutex_);
  std::unordered_map<Credential, std::string> formerNames_ GUARDED_BY(mutex_);  // of leavers, who may return
  // By tag and name.
  std::map<std::pair<std::string, std::string>, std::vector<Leaver>> gone_ GUARDED_BY(mutex_);
  std::set<std::pair<std::string, std::string>> keptOut_ GUARDED_BY(mutex_);  // names and addresses
};

}  // namespace core
