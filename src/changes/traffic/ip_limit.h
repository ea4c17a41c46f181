// The job that records from which addresses clients are connected, and enforces their IP limits: the oldest
// addresses beyond a limit go into the log that fail2ban reads, and the client is disconnected for a moment.
//
// A client's first run only records it. Only the client's inbound with the lowest id matters: while that is
// disabled, the limit doesn't apply. With TOLVI_ENABLE_FAIL2BAN set to anything but "true", no limit applies.
#pragma once

#include "changes/traffic/ban_log.h"
#include "changes/traffic/disconnect.h"
#include "core/service.h"
#include "store/panel/settings.h"
#include "store/traffic/ip_limits.h"
#include "store/traffic/ips.h"

namespace changes {

class CheckClientIpJob {
 public:
  struct Sources {
    const ::Environment& Environment;
    db::Database& Database;
    store::Settings& Settings;
    changes::Disconnector& Disconnector;

    // See core::GetOnlineUsers.
    std::function<Result<std::optional<std::vector<core::OnlineUser>>>()> GetOnlineUsers;

    // Returns the clients of the panel's own servers, whose addresses the core never sees.
    std::function<store::ClientIpsByEmail()> GetServerClients = [] { return store::ClientIpsByEmail(); };
  };
  CheckClientIpJob(Sources sources, Clock clock);

  // Logs its failures. Once the context has ended, it takes no more clients out of the core. Call it without
  // any lock, and from one thread at a time.
  void Run(const Context& context);

 private:
  void pruneStaleIpRows();
  std::optional<store::ClientIpsByEmail> collectFromOnlineAPI();
  store::ClientIpsByEmail observe();
  bool resolveEnforce();
  IpLimitAllowlist loadAllowlist();
  Result<store::IpLimits> loadClientLimits(store::ClientIpsByEmail& observed);
  Result<void> processObserved(const Context& context, store::ClientIpsByEmail observed);
  void recordLocalAttribution(store::ClientIpsByEmail observed, UnixMs now);

  const Sources sources_;
  const Clock clock_;
  BanLog bans_;
  UnixMs lastIpPrune_ = 0;
  bool isSkipping_ = false;

  // Emails that the last run observed but found on no inbound.
  std::unordered_set<std::string> gone_;
};

}  // namespace changes
