#include "changes/traffic/ip_limit.h"

#include "base/due.h"
#include "base/fail2ban.h"
#include "base/logger.h"
#include "base/text.h"
#include "core/program/executable.h"

namespace changes {
namespace {

constexpr std::chrono::minutes betweenPrunes(5);

void addSightings(store::ClientIpsByEmail& observed, const std::string& email,
                  const std::vector<ClientIpEntry>& entries) {
  if (!entries.empty()) observed[email] = store::MergeClientIpEntries(observed[email], entries, 0);
}

}  // namespace

CheckClientIpJob::CheckClientIpJob(Sources sources, Clock clock)
    : sources_(std::move(sources)),
      clock_(std::move(clock)),
      bans_(core::GetIPLimitLogPath(sources_.Environment)) {}

void CheckClientIpJob::Run(const Context& context) {
  pruneStaleIpRows();
  store::ClientIpsByEmail observed = observe();
  if (observed.empty()) return;
  if (const auto done = processObserved(context, std::move(observed)); !done)
    logger::Warning("client ip job err: {}", done.error().Text);
}

void CheckClientIpJob::pruneStaleIpRows() {
  const UnixMs now = clock_();
  if (IsRecent(now, lastIpPrune_, betweenPrunes)) return;
  lastIpPrune_ = now;
  if (const auto pruned = store::PruneStaleClientIps(sources_.Database, now); !pruned)
    logger::Warning("prune stale client ip rows failed: {}", pruned.error().Text);
}

// Returns nullopt if the core can't tell.
std::optional<store::ClientIpsByEmail> CheckClientIpJob::collectFromOnlineAPI() {
  const auto users = sources_.GetOnlineUsers();
  if (!users) logger::Debug("[LimitIP] online-stats API unavailable this run: {}", users.error().Text);
  if (!users || !*users) return std::nullopt;
  const std::int64_t now = clock_() / 1000;
  store::ClientIpsByEmail observed;
  for (const core::OnlineUser& user : **users) {
    std::vector<ClientIpEntry> entries;
    for (const auto& [ip, lastSeen] : user.Ips) entries.push_back({ip, lastSeen > 0 ? lastSeen : now});
    addSightings(observed, user.Email, entries);
  }
  return observed;
}

store::ClientIpsByEmail CheckClientIpJob::observe() {
  const auto inCore = collectFromOnlineAPI();
  store::ClientIpsByEmail observed = inCore.value_or(store::ClientIpsByEmail());
  for (const auto& [email, entries] : sources_.GetServerClients()) addSightings(observed, email, entries);
  const bool wasSkipping = std::exchange(isSkipping_, !inCore && observed.empty());
  if (isSkipping_ && !wasSkipping) logger::Debug("[LimitIP] online-stats API unavailable this run; skipping");
  return observed;
}

bool CheckClientIpJob::resolveEnforce() {
  return IsFail2BanEnabled(sources_.Environment) && store::HasLimitIp(sources_.Database).value_or(false);
}

IpLimitAllowlist CheckClientIpJob::loadAllowlist() {
  const auto text = sources_.Settings.Get<&AllSetting::IpLimitAllowlist>();
  if (!text)
    logger::Warning("[LimitIP] nobody is blocked, as the allowlist can't be read: {}", text.error().Text);
  return IpLimitAllowlist(text.value_or("0.0.0.0/0, ::/0"));
}

// Moves the emails that are on no inbound from `observed` to `gone_`. The core lists a removed client for as
// long as one of its connections is open.
Result<store::IpLimits> CheckClientIpJob::loadClientLimits(store::ClientIpsByEmail& observed) {
  std::vector<std::string> emails;
  for (const auto& [email, entries] : observed) emails.push_back(email);
  store::IpLimits limits = TRY(store::FindIpLimits(sources_.Database, emails, gone_));
  gone_.clear();
  for (const std::string& email : emails) {
    if (limits.contains(email)) continue;
    logger::Debug("[LimitIP] skipping stale observed email {} (renamed or deleted)", Quoted(email));
    observed.erase(email);
    gone_.insert(email);
  }
  return limits;
}

Result<void> CheckClientIpJob::processObserved(const Context& context, store::ClientIpsByEmail observed) {
  const UnixMs now = clock_();
  const bool enforces = resolveEnforce();
  const IpLimitAllowlist allowlist = enforces ? loadAllowlist() : IpLimitAllowlist();
  const store::IpLimits limits = TRY(loadClientLimits(observed));

  std::map<std::string, IpSelection> selections;
  const auto select = [&](const std::string& email, const std::vector<ClientIpEntry>& stored) {
    const store::IpLimit& limit = limits.at(email);
    const std::int64_t addresses = enforces && limit.IsInboundEnabled ? limit.Addresses : 0;
    selections[email] = SelectIpsToBan(stored, observed.at(email), addresses, allowlist, now / 1000);
    return selections[email].Recorded;
  };
  const auto saved =
      store::ReviseClientIps(sources_.Database, observed, {gone_.begin(), gone_.end()}, select);
  if (!saved) return Wrap(saved.error(), "failed to save inboundClientIps");

  std::map<std::int64_t, Disconnector::Banned> bannedByInbound;
  for (auto& [email, addresses] : bans_.PublishBans(selections, now))
    bannedByInbound[limits.at(email).InboundId][email] = std::move(addresses);
  for (const auto& [inboundId, banned] : bannedByInbound)
    if (!context.Ended()) sources_.Disconnector.DisconnectClientsTemporarily(inboundId, banned);
  recordLocalAttribution(std::move(observed), now);
  return {};
}

// Lets a master tell on which of its panels an address is connected.
void CheckClientIpJob::recordLocalAttribution(store::ClientIpsByEmail observed, UnixMs now) {
  for (auto& [email, entries] : observed)
    for (ClientIpEntry& entry : entries) entry.Timestamp = now / 1000;
  const std::string guid = sources_.Settings.GetPanelGuid().value_or("");
  if (const auto recorded = store::RecordLocalClientIps(sources_.Database, guid, observed, now); !recorded)
    logger::Debug("[LimitIP] record local ip attribution failed: {}", recorded.error().Text);
}

}  // namespace changes
