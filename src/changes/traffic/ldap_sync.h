// The job that lets an LDAP server decide which clients are enabled. A user's name there is a client's email,
// in any letter case.
//
// If the settings ask for it, the job also creates clients for allowed users on the managed inbounds, and
// detaches from those inbounds the clients that LDAP no longer lists. Allowed users whose client is on no
// inbound at all are attached to the managed ones. It never enables a client that has expired or used up its
// quota.
//
// A mistake in the settings or in LDAP must not lock people out, so the job detaches nobody while
// LDAP lists no users, fewer than half as many as before, or hardly any of the clients. If that is no fault
// but lasts, the panel's next start accepts the smaller number. The flag is the LDAP attribute that tells
// whether a user is allowed; the job disables nobody by a flag that has never allowed anybody.
#pragma once

#include <set>
#include <unordered_set>

#include "base/threads/guarded.h"
#include "changes/clients/bulk.h"
#include "net/ldap.h"
#include "store/panel/settings.h"

namespace changes {

struct DirectoryTrial {
  std::int64_t Users = 0;

  // All that follow are 0 if no inbounds are managed: then LDAP only serves for logins.
  std::int64_t Allowed = 0;  // who have a client, or get one
  std::int64_t Strangers = 0;  // who are allowed to connect, but have no client and get none
  std::string Stranger;  // the name of one

  static std::span<const Field> Fields();
};

// Asks the LDAP server as the job does, and tells what its next run will make of the answer. Changes nothing.
Result<DirectoryTrial> TryLdap(const Context& context, const store::Settings& settings, db::Handle& database);

class LdapSyncJob {
 public:
  struct Sources {
    db::Database& Database;
    const store::Settings& Settings;
    changes::BulkClients& BulkClients;
  };
  LdapSyncJob(Sources sources, PresentClock clock) : sources_(sources), clock_(std::move(clock)) {}

  // Does nothing while LDAP is disabled. Logs its failures. Call it without any lock, and from one thread at
  // a time.
  void Run(const Context& context);

  // Returns why the last run did nothing, or "". Those who have left keep their access meanwhile.
  std::string Trouble() const { return trouble_.Get(); }

  // Returns how many allowed clients lose their access within a week, as the job has made them for some days,
  // and a few of their names. "" if there are none.
  std::string Ending() const { return ending_.Get(); }

 private:
  using Users = std::map<std::string, bool>;  // whether each is allowed
  using Emails = std::vector<std::string>;
  using Names = std::unordered_set<std::string>;  // case-folded

  // The managed inbounds that exist.
  struct Targets {
    InboundIds Ids;
    std::vector<std::string> Tags;
  };

  // In what the clients differ from what LDAP says.
  struct Plan {
    Emails Missing;  // the names of users who have no client
    Emails Detached;  // on no inbound
    Emails Enable;
    Emails Disable;
    Emails Ending;  // soon, while they are allowed
  };

  Result<void> sync(const Context& context);
  Users usersOf(const net::LdapUsers& entries);
  Result<void> checkFlags(const net::LdapFlags& flags, const Users& users);
  Result<void> follow(const Users& users, const AllSetting& settings);
  Result<Targets> findTargets(const std::vector<std::string>& tags);
  Result<bool> listsTheClients(const Names& listed, const Targets& targets) const;
  Result<Plan> planFor(const Users& users);
  void createClients(const Emails& names, const AllSetting& settings, const Targets& targets);
  void attachAgain(const Emails& emails, const Targets& targets);
  void setEnabled(const Emails& emails, bool enable);
  bool isNumberPlausible(std::size_t users) const;
  void detachUnlisted(std::int64_t inboundId, const std::string& tag, const Names& listed);

  const Sources sources_;
  const PresentClock clock_;
  Guarded<std::string> trouble_;
  Guarded<std::string> ending_;

  // What earlier answers of LDAP tell about the next one.
  std::set<std::string> doubles_;  // who had several entries in the last one
  std::optional<net::LdapFlags> provenFlags_;  // the last flags that allowed anybody
  std::size_t lastCount_ = 0;  // of users in the last answer that was plausible
  Names lastListed_;  // the users of the last answer that had the clients among them
  Names madeInDoubt_;  // clients made for an answer that hadn't: they can't vouch for the next one
};

}  // namespace changes
