// Who is served by one run of the core, on which inbounds and with which credentials. From that it tells
// whose connections must end, since the core goes on serving those that are open:
//
//   roster.RemoveUser("in-443", "ann");
//   const std::vector<Leaver> leavers = roster.TakeLeavers();
//   ...  // end their connections, then read the counters
//   roster.NoteEnded(leavers);
//
// A connection may go on as long as somebody on its inbound has the credential that opened it. So a client
// who is renamed, or who comes back before the next TakeLeavers, isn't cut off, and one with a new password
// is.
//
// It also tells the counters which names nobody has any more, and which are given to others. Thread-safe.
#pragma once

#include <chrono>
#include <mutex>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "core/connections/connections.h"
#include "core/readings/traffic.h"

namespace core {

class Roster {
 public:
  // Takes all that `config` serves. Reads every client, which takes half a second with 100,000. `counters`
  // must outlive the object.
  Roster(const Config& config, TrafficCounters& counters);

  // These follow what was done to the core. The accounts of a relay count as users.
  void AddUser(const std::string& protocol, const std::string& tag, const json::object& user);
  void RemoveUser(const std::string& tag, const std::string& email);
  void RemoveInbound(const std::string& tag);

  // The inbound was added, or has taken the place of the one with the tag `replaced`. Connections to that one
  // go on for the clients that both have.
  void PutInbound(const InboundConfig& inbound, const std::string& replaced = "");

  bool Serves(const std::string& email) const;

  // Returns who has left since the last call. Leaves out those who were still served `settled` ago: a client
  // who gets another name or password is away for a moment.
  std::vector<Leaver> TakeLeavers(std::chrono::milliseconds settled = {});

  // Returns who has come back to an inbound since the last call, with a credential that he had before.
  std::vector<Leaver> TakeReturned();

  // Their connections have ended and were counted.
  void NoteEnded(const std::vector<Leaver>& leavers);

  // Emails and tags that others have had. Their open connections would be taken for those of the new owner.
  struct Handover {
    std::vector<std::string> Emails;
    std::vector<std::string> Tags;
    std::vector<Leaver> Holders;  // whose connections must end and be counted first

    void Add(Handover more);
  };
  Handover BeforeUser(const std::string& protocol, const json::object& user) const;
  Handover BeforeInbound(const InboundConfig& inbound, const std::string& replaced = "") const;

  // Call it before the names are used anew.
  void HandOver(const Handover& handover);

  // The connections of the holders have ended and were counted. Until then everything that is counted under
  // the names belongs to them.
  void Complete(const Handover& handover);

 private:
  using Credential = std::size_t;  // a hash; 0 for none
  using Doors = std::vector<std::shared_ptr<const Door>>;
  using Successors = std::unordered_map<Credential, std::string_view>;  // emails

  struct User {
    std::string Email;
    Roster::Credential Credential;
  };
  struct Place {
    Roster::Doors Doors;  // the present one, and earlier ones that may still have connections
    std::unordered_map<std::string, Credential> Users;  // by email
  };
  struct Former {
    std::vector<Roster::Credential> Credentials = {};  // each protocol has its own
    Roster::Doors Doors = {};
    bool IsEnded = false;
    std::string TagNow = {};  // of the inbound that had the tag; "" if it is gone
  };
  struct Left {
    std::string Tag;
    std::string Email;  // "" for everybody
    Roster::Credential Credential;
    Roster::Doors Doors;
    std::chrono::steady_clock::time_point Moment = std::chrono::steady_clock::now();
  };

  static Credential credentialOf(std::string_view protocol, const json::object& user);
  static std::vector<User> usersOf(const InboundConfig& inbound);
  static Doors doorsOf(const InboundConfig& inbound);
  static void addLeavers(std::vector<Leaver>& leavers, const std::string& email, const Doors& doors,
                         Roster::Credential credential = 0);
  bool serves(const std::string& email) const;
  void join(Place& place, const User& user);
  void leave(const std::string& tag, const User& user, const Doors& doors);
  void giveUp(const User& user, const Doors& doors);
  void giveUpTag(const std::string& tag, const Doors& doors, const std::string& tagNow);
  bool getsBack(const std::string& tag, const std::string& replaced) const;
  static bool isSame(const Former& former, const User& user);
  void addHolder(Handover& handover, const User& user) const;

  TrafficCounters& counters_;
  mutable std::mutex mutex_;
  std::unordered_map<std::string, Place> places_;  // by tag
  std::vector<Left> left_;
  std::vector<Leaver> returned_;
  std::unordered_map<std::string, Former> formerUsers_;  // by email; may be served again
  std::unordered_map<std::string, Former> formerTags_;

  // Emails under which clients, by their present email, may still have connections.
  std::unordered_map<std::string, std::vector<std::string>> earlierEmails_;
};

}  // namespace core
