// The job that records from which addresses clients are connected, and enforces their IP limits: what comes
// from an address beyond the limit is ended, on all inbounds of the client, as long as it is beyond.
//
// What the panel can't end goes into the log that fail2ban reads, unless another client uses that address,
// too. With TOLVI_ENABLE_FAIL2BAN set to anything but "true", no limit applies.
#pragma once

#include <set>

#include "base/threads/guarded.h"
#include "changes/traffic/ban_log.h"
#include "changes/traffic/whereabouts.h"
#include "core/service.h"
#include "store/panel/settings.h"
#include "store/traffic/ip_limits.h"
#include "store/traffic/ips.h"

namespace changes {

class CheckClientIpJob {
 public:
  using Visits = std::vector<core::LiveCore::Visit>;

  struct Sources {
    const ::Environment& Environment;
    db::Database& Database;
    store::Settings& Settings;

    // See core::GetOnlineUsers.
    std::function<Result<std::optional<std::vector<core::OnlineUser>>>()> GetOnlineUsers;

    // See the functions of core::LiveCore.
    std::function<std::vector<core::Sighting>(std::vector<std::string> watched)> TakeSightings;
    std::function<std::vector<std::pair<core::LiveCore::Visit, std::string>>(const Visits& visits)> KeepOut;
    std::function<void(const Visits& visits)> LetIn;
    std::function<void(const Visits& visits)> TidyUp;

    // Returns the clients of the panel's own servers, whose addresses the core never sees.
    std::function<store::ClientIpsByEmail()> GetServerClients = [] { return store::ClientIpsByEmail(); };

    // Ends a client's connections from an address to the panel's own servers. Returns whether all of these
    // can do so.
    std::function<bool(const core::LiveCore::Visit& visit)> EndOnServers = [](const auto&) { return false; };
  };
  CheckClientIpJob(Sources sources, Clock clock, Clock steadyClock = SteadyClock);

  // Call it every second, without any lock, and from one thread at a time. Logs its failures.
  void Run();

  // Returns the emails of those who have used more devices at once than they may, and haven't kept within
  // their limit for some minutes since. Thread-safe.
  std::set<std::string> BeyondLimit() const;

 private:
  using Witness = Whereabouts::Witness;

  void record();
  void pruneStaleIpRows();
  std::optional<store::ClientIpsByEmail> collectFromOnlineAPI();
  store::ClientIpsByEmail observe();
  void loadLimits();
  Result<void> dropUnknown();
  Result<void> store();
  std::vector<ClientIpEntry> revised(const std::string& email, const std::vector<ClientIpEntry>& stored);
  void recordLocalAttribution();

  void hear(const std::string& email, const std::vector<ClientIpEntry>& entries, Witness witness);
  void listen();
  void listenToServers();
  void enforce();
  void noteExcesses();
  bool isUsedOnlyBy(const std::string& email, const std::string& address);

  const Sources sources_;
  const Clock clock_;
  const Clock steadyClock_;
  BanLog bans_;
  UnixMs lastIpPrune_ = 0;
  std::optional<UnixMs> lastRecord_;
  bool isSkipping_ = false;

  store::IpLimits limits_;
  bool hasNewLimits_ = false;  // they were read again since the core was asked last
  IpLimitAllowlist allowlist_;
  std::unordered_map<std::string, Whereabouts> limited_;  // by email; only of clients with a limit

  struct Excess {
    std::int64_t Limit = 0;
    UnixMs Latest = 0;
  };
  Guarded<std::map<std::string, Excess>> beyond_;  // by email

  store::ClientIpsByEmail onServers_;  // whom the panel's own servers have told of last

  // Who was connected at the last recording, and from where.
  store::ClientIpsByEmail observed_;

  // Emails that were observed then, and belong to no client.
  std::vector<std::string> gone_;

  // The emails of all who used an address within half an hour. Read when the first ban since the last
  // recording is due.
  std::optional<std::unordered_map<std::string, std::set<std::string>>> users_;
};

}  // namespace changes
