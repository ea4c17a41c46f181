// The job that lets an LDAP server decide which clients are enabled. A user's name there is a client's email.
//
// If the settings ask for it, the job also creates clients for allowed users on the managed inbounds, and
// detaches from those inbounds the clients that LDAP no longer lists. It never enables a client that has
// expired or used up its quota. It detaches nobody while LDAP lists no users, or fewer than half as many as
// before. If that is no fault but lasts, the panel's next start accepts it.
#pragma once

#include "changes/clients/bulk.h"
#include "store/panel/settings.h"

namespace changes {

class LdapSyncJob {
 public:
  struct Sources {
    db::Database& Database;
    const store::Settings& Settings;
    changes::BulkClients& BulkClients;
  };
  LdapSyncJob(Sources sources, Clock clock) : sources_(sources), clock_(std::move(clock)) {}

  // Does nothing while LDAP is disabled. Logs its failures. Call it without any lock, and from one thread at
  // a time.
  void Run(const Context& context);

 private:
  using Users = std::map<std::string, bool>;  // whether each is allowed

  // The managed inbounds that exist.
  struct Targets {
    InboundIds Ids;
    std::vector<std::string> Tags;
  };

  struct Plan {
    std::vector<std::string> Missing;
    std::vector<std::string> Enable;
    std::vector<std::string> Disable;
  };

  Result<void> sync(const Context& context);
  Result<Targets> findTargets(const std::vector<std::string>& tags);
  Result<Plan> planFor(const Users& users);
  void createClients(const std::vector<std::string>& emails, const AllSetting& settings,
                     const Targets& targets);
  void batchSetEnable(const std::vector<std::string>& emails, bool enable);
  bool autoDeleteSafeForFetch(std::size_t fetched) const;
  void deleteClientsNotInLDAP(std::int64_t inboundId, const std::string& tag, const Users& users);

  const Sources sources_;
  const Clock clock_;
  std::size_t lastFlagCount_ = 0;  // of the last run whose answer was plausible
};

}  // namespace changes
