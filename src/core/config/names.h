// The names that clients have in one run of the core, and whom its counters belong to.
//
// The core counts, logs and lists people by name, and goes on doing so for connections that are open after a
// client was renamed or deleted. So everybody keeps his first name as long as the core runs, whatever he is
// called meanwhile, and nobody else gets it. To the core, the next "ann" is "ann~2":
//
//   const Config next = names.InCore(stored);  // to compare with what runs, and to send
//   const Config shown = names.Today(running);  // for people, who see the emails of today
//
// Some names pass to others all the same: to whoever returns with the credential of somebody who is gone, as
// his app may have a connection open on which it opens new ones, and where a pattern in a rule must find
// people by their emails. What is counted until the next HandOver belongs to the former owner.
//
// The tags of inbounds are kept in the same way, without an exception; see inbound_tags.h.
//
// Thread-safe.
#pragma once

#include <limits>
#include <unordered_set>

#include "base/mutex.h"
#include "base/text/pattern.h"
#include "core/config/inbound_tags.h"

namespace core {

// Whom counters belong to, by the name that they have in the core.
class Owners {
 public:
  static constexpr std::int64_t Nobody = std::numeric_limits<std::int64_t>::min();

  // The name is the owner's from the next HandOver on, or at once if it is new.
  void Give(const std::string& name, std::int64_t owner);
  void HandOver();

  // Returns nullopt if the name is new.
  std::optional<std::int64_t> Of(const std::string& name) const;

  // Whether the name is his, or will be.
  bool IsMeantFor(const std::string& name, std::int64_t owner) const;

  bool IsWaiting() const { return !next_.empty(); }

  // Rises whenever Of may answer differently. Never 0.
  std::uint64_t Edition() const { return edition_; }

 private:
  std::unordered_map<std::string, std::int64_t> owners_;
  std::unordered_map<std::string, std::int64_t> next_;
  std::uint64_t edition_ = 1;
};

class Names {
 public:
  // Returns the name of somebody who isn't served any more and had the credential of this client, or "".
  using FormerName = std::function<std::string(const std::string& protocol, const json::object& client)>;

  // Returns the configuration as the core is to have it. Gives names and tags to those who are new in it.
  Config InCore(Config stored, const FormerName& formerName = {});

  // Returns the name of a client, whose traffic row is `row`. `formerName` is "" or what FormerName returns.
  std::string Join(const std::string& email, std::int64_t row, const std::string& formerName);

  // Whether this client has a name.
  bool Knows(std::int64_t row) const;

  // Whether rules with patterns find this name where they would find the email.
  bool Fits(const std::string& name, const std::string& email) const;

  // Whether the rules that InCore has returned last still mean the right people and inbounds.
  bool FitRules() const;

  // Returns the routing that InCore has returned last.
  RawJson Rules() const;

  // Returns a configuration of the core with the emails and tags of today.
  Config Today(Config running) const;

  // Returns all who have a name, by their emails of today.
  People KnownPeople() const;

  // Like KnownPeople, but by the names in the core.
  People KnownNames() const;

  // Returns the name of the client who is called so, or was called so last.
  std::string Of(const std::string& email) const;

  // Returns what somebody is called today, or "" if he is gone and another has his email.
  std::string EmailOf(const std::string& name) const;

  // Returns EmailOf, by name, for all whose email of today isn't their name.
  Aliases::Map Emails() const;

  const InboundTags& Tags() const { return tags_; }

  // Return the id of the traffic row or inbound that pays for what is counted now. It is Owners::Nobody for
  // accounts and for inbounds that aren't stored ones, and nullopt for whom the panel doesn't know.
  std::optional<std::int64_t> PayerOf(const std::string& name) const;
  std::optional<std::int64_t> InboundOf(const std::string& tag) const;

  // Rises whenever PayerOf or InboundOf may answer differently. Never 0.
  std::uint64_t Edition() const;

  // Whether names wait for HandOver.
  bool AreWaiting() const;

  // Call it when the counters have been read.
  void HandOver();

 private:
  void reserveAccounts(const Config& config) REQUIRES(mutex_);
  void admit(const Config& config, const FormerName& formerName) REQUIRES(mutex_);
  const std::string& join(const std::string& email, std::int64_t row, const std::string& formerName)
      REQUIRES(mutex_);
  void take(const std::string& name, std::int64_t owner) REQUIRES(mutex_);
  std::string freeName(const std::string& email) const REQUIRES(mutex_);
  bool isTaken(const std::string& name, const std::string& email) const REQUIRES(mutex_);
  bool fits(const std::string& name, const std::string& email) const REQUIRES(mutex_);
  std::vector<std::string> namesInRules(const std::string& user) const REQUIRES(mutex_);

  mutable Mutex mutex_;
  Owners clients_ GUARDED_BY(mutex_);  // traffic rows
  std::unordered_map<std::int64_t, std::string> names_ GUARDED_BY(mutex_);  // by traffic row
  std::unordered_set<std::string> folded_ GUARDED_BY(mutex_);  // the names that have capitals, without them
  Aliases emails_ GUARDED_BY(mutex_);

  // Whom the rules mean by each user that they name.
  std::map<std::string, std::vector<std::string>> ruled_ GUARDED_BY(mutex_);
  RawJson rules_ GUARDED_BY(mutex_);
  std::vector<std::optional<Pattern>> patterns_ GUARDED_BY(mutex_);  // nullopt if unreadable here

  InboundTags tags_;
};

// Returns the configuration with names for a core that is started with it. Everybody has his email as name
// again, in one word, unless an account has that.
Config NamedAnew(Config config);

}  // namespace core
