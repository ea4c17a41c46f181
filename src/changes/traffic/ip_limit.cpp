#include "changes/traffic/ip_limit.h"

#include "base/logging/logger.h"
#include "base/maps.h"
#include "base/text/text.h"
#include "base/time/time.h"
#include "core/program/executable.h"

namespace changes {
namespace {

constexpr std::chrono::seconds betweenRecords(10);
constexpr std::chrono::minutes betweenPrunes(5);

// Nobody tells that he has switched a device off. One that tries only now and then must not pass for it, nor
// one that rests while its owner asks for help.
constexpr std::chrono::minutes afterExcess(10);

// The clocks of nodes may differ by this.
constexpr std::int64_t clockSkew = 120;  // seconds

void addSightings(store::ClientIpsByEmail& observed, const std::string& email,
                  const std::vector<ClientIpEntry>& entries) {
  if (!entries.empty()) observed[email] = store::MergeClientIpEntries(observed[email], entries, 0);
}

// Makes a time unknown that lies ahead, as the clock has been set back since.
std::vector<ClientIpEntry> withoutFuture(std::vector<ClientIpEntry> entries, std::int64_t now) {
  for (ClientIpEntry& entry : entries)
    if (entry.Timestamp - now > clockSkew) entry.Timestamp = 0;
  return entries;
}

}  // namespace

CheckClientIpJob::CheckClientIpJob(Sources sources, Clock clock, Clock steadyClock)
    : sources_(std::move(sources)),
      clock_(std::move(clock)),
      steadyClock_(std::move(steadyClock)),
      bans_(core::GetIPLimitLogPath(sources_.Environment)) {}

// Every second the job hears where data comes from (`limited_`) and judges it; every 10 s it reads the limits
// again and records who is connected (`observed_`). Whoever has lost his limit stays in `limited_` until he
// is let in, and a while longer.

void CheckClientIpJob::Run() {
  listen();
  listenToServers();
  const UnixMs now = steadyClock_();
  if (!lastRecord_ || now - *lastRecord_ >= std::chrono::milliseconds(betweenRecords).count()) {
    lastRecord_ = now;
    record();
  }
  enforce();
}

// Listening -------------------------------------------------------------------------------------------------

// Who has just got a limit may have opened his connections before that, so now and then all are watched.
void CheckClientIpJob::listen() {
  std::vector<std::string> watched;
  if (std::exchange(hasNewLimits_, false))
    for (const auto& [email, limit] : limits_) watched.push_back(email);
  else
    for (const auto& [email, places] : limited_) watched.push_back(email);
  const std::vector<core::Sighting> sightings = sources_.TakeSightings(std::move(watched));
  const UnixMs now = steadyClock_();
  for (const core::Sighting& sighting : sightings)
    if (limits_.contains(sighting.Name))
      limited_[sighting.Name].Hear(sighting.Address, now - sighting.Ago.count(), Witness::Core);
}

void CheckClientIpJob::listenToServers() {
  onServers_ = sources_.GetServerClients();
  for (const auto& [email, entries] : onServers_) hear(email, entries, Witness::OwnServer);
}

void CheckClientIpJob::hear(const std::string& email, const std::vector<ClientIpEntry>& entries,
                            Witness witness) {
  if (!limits_.contains(email)) return;
  const UnixMs now = clock_();
  const UnixMs steady = steadyClock_();
  for (const ClientIpEntry& entry : entries)
    if (const UnixMs ago = std::max<UnixMs>(0, now - entry.Timestamp * 1000); ago < Whereabouts::LongSilence)
      limited_[email].Hear(entry.IP, steady - ago, witness);
}

// Recording -------------------------------------------------------------------------------------------------

void CheckClientIpJob::record() {
  pruneStaleIpRows();
  loadLimits();
  users_.reset();
  observed_ = observe();
  if (observed_.empty()) return;
  logger::WarnIfFailed(store(), "client ip job err");
}

void CheckClientIpJob::pruneStaleIpRows() {
  const UnixMs now = clock_();
  if (IsRecent(now, lastIpPrune_, betweenPrunes)) return;
  lastIpPrune_ = now;
  logger::WarnIfFailed(store::PruneStaleClientIps(sources_.Database, now),
                       "prune stale client ip rows failed");
}

// Nobody is limited while the limits or their exceptions can't be read.
void CheckClientIpJob::loadLimits() {
  limits_.clear();
  if (!sources_.Environment.IsFail2BanEnabled()) return;
  const auto allowlist = sources_.Settings.Get<&AllSetting::IpLimitAllowlist>();
  auto limits = store::GetIpLimits(sources_.Database);
  if (!allowlist || !limits)
    return logger::Warning("[LimitIP] nobody is limited: {}",
                           (allowlist ? limits.error() : allowlist.error()).Text);
  allowlist_ = IpLimitAllowlist(*allowlist);
  limits_ = *std::move(limits);
  hasNewLimits_ = true;
}

// Returns nullopt if the core can't tell.
std::optional<store::ClientIpsByEmail> CheckClientIpJob::collectFromOnlineAPI() {
  const auto users = sources_.GetOnlineUsers();
  if (!users) logger::Debug("[LimitIP] online-stats API unavailable this run: {}", users.error().Text);
  if (!users || !*users) return std::nullopt;
  const UnixMs now = clock_();
  const UnixMs steady = steadyClock_();
  store::ClientIpsByEmail observed;
  for (const core::OnlineUser& user : **users) {
    std::vector<ClientIpEntry> entries;
    const auto limited = limited_.find(user.Email);
    for (const auto& [ip, opened] : user.Ips) {
      const auto heard = limited == limited_.end() ? std::nullopt : limited->second.LastHeard(ip);
      const std::int64_t seen = heard ? (now - (steady - *heard)) / 1000 : opened;
      entries.push_back({ip, seen > 0 ? seen : now / 1000});
    }
    addSightings(observed, user.Email, entries);
  }
  return observed;
}

store::ClientIpsByEmail CheckClientIpJob::observe() {
  const auto inCore = collectFromOnlineAPI();
  store::ClientIpsByEmail observed = inCore.value_or(store::ClientIpsByEmail());
  for (const auto& [email, entries] : onServers_) addSightings(observed, email, entries);
  const bool wasSkipping = std::exchange(isSkipping_, !inCore && observed.empty());
  if (isSkipping_ && !wasSkipping) logger::Debug("[LimitIP] online-stats API unavailable this run; skipping");
  return observed;
}

// Moves the emails of nobody from `observed_` to `gone_`. The core lists a removed client for as long as one
// of its connections is open.
Result<void> CheckClientIpJob::dropUnknown() {
  std::vector<std::string> emails;
  for (const auto& [email, entries] : observed_) emails.push_back(email);
  const auto known = TRY(store::KnownEmails(sources_.Database, emails));
  gone_.clear();
  for (const std::string& email : emails) {
    if (known.contains(email)) continue;
    logger::Debug("[LimitIP] skipping stale observed email {} (renamed or deleted)", Quoted(email));
    observed_.erase(email);
    gone_.push_back(email);
  }
  return {};
}

Result<void> CheckClientIpJob::store() {
  TRY(dropUnknown());
  const auto revise = [this](const std::string& email, const std::vector<ClientIpEntry>& stored) {
    return revised(email, stored);
  };
  TRY(Wrap(store::ReviseClientIps(sources_.Database, observed_, gone_, revise),
           "failed to save inboundClientIps"));
  recordLocalAttribution();
  return {};
}

// What is stored and newer than what this panel has heard itself comes from nodes.
std::vector<ClientIpEntry> CheckClientIpJob::revised(const std::string& email,
                                                     const std::vector<ClientIpEntry>& stored) {
  const std::int64_t now = clock_() / 1000;
  hear(email, stored, Witness::Node);
  const auto recent =
      store::MergeClientIpEntries(withoutFuture(stored, now), {}, now - store::ClientIpLifetime);
  auto merged = store::MergeClientIpEntries(recent, withoutFuture(observed_.at(email), now), 0);
  if (const auto places = limited_.find(email); places != limited_.end())
    std::erase_if(merged, [&](const ClientIpEntry& entry) { return places->second.IsKeptOut(entry.IP); });
  return merged;
}

// Lets a master tell on which of its panels an address is connected.
void CheckClientIpJob::recordLocalAttribution() {
  const UnixMs now = clock_();
  store::ClientIpsByEmail observed = observed_;
  for (auto& [email, entries] : observed)
    for (ClientIpEntry& entry : entries) entry.Timestamp = now / 1000;
  const std::string guid = sources_.Settings.GetPanelGuid().value_or("");
  if (const auto recorded = store::RecordLocalClientIps(sources_.Database, guid, observed, now); !recorded)
    logger::Debug("[LimitIP] record local ip attribution failed: {}", recorded.error().Text);
}

// Enforcing -------------------------------------------------------------------------------------------------

void CheckClientIpJob::enforce() {
  const UnixMs now = steadyClock_();
  Visits surplus;
  Visits deserted;
  Visits welcome;
  std::vector<Ban> bans;
  const auto ban = [&](const std::string& email, const std::string& address) {
    const UnixMs heard = limited_.at(email).LastHeard(address).value_or(now);
    bans.push_back({email, address, (clock_() - (now - heard)) / 1000});
  };
  for (auto& [email, places] : limited_) {
    const auto limit = limits_.find(email);
    const auto verdict = places.Judge(limit == limits_.end() ? 0 : limit->second, allowlist_, now);
    for (const std::string& address : verdict.Surplus) {
      if (!places.IsServedByPanel(address)) surplus.push_back({email, address});
      else if (!sources_.EndOnServers({email, address})) ban(email, address);
    }
    for (const std::string& address : verdict.Deserted) deserted.push_back({email, address});
    for (const std::string& address : verdict.Welcome) welcome.push_back({email, address});
  }
  if (!welcome.empty()) sources_.LetIn(welcome);
  if (!deserted.empty()) sources_.TidyUp(deserted);
  if (!surplus.empty())
    for (const auto& [visit, reason] : sources_.KeepOut(surplus)) {
      logger::Debug("[LimitIP] {} may go on from {}: {}", Quoted(visit.Email), visit.Address, reason);
      ban(visit.Email, visit.Address);
    }
  std::erase_if(bans, [this](const Ban& one) { return !isUsedOnlyBy(one.Email, one.Address); });
  bans_.Publish(bans, clock_());
  std::erase_if(limited_, [](const auto& one) { return one.second.IsEmpty(); });
  noteExcesses();
}

void CheckClientIpJob::noteExcesses() {
  const UnixMs now = steadyClock_();
  const auto beyond = beyond_.Lock();
  for (const auto& [email, places] : limited_)
    if (places.IsBeyondLimit()) (*beyond)[email] = {ValueIn(limits_, email).value_or(0), now};
  std::erase_if(*beyond, [&](const auto& one) {
    const auto& [limit, latest] = one.second;
    return ValueIn(limits_, one.first) != limit || !IsRecent(now, latest, afterExcess);
  });
}

std::set<std::string> CheckClientIpJob::BeyondLimit() const {
  const std::vector<std::string> emails = KeysOf(beyond_.Get());
  return {emails.begin(), emails.end()};
}

// Looks at everybody who was connected within the last half hour: a ban hits all behind an address.
bool CheckClientIpJob::isUsedOnlyBy(const std::string& email, const std::string& address) {
  if (!users_) {
    const auto stored = store::GetAllInboundClientIps(sources_.Database);
    if (!stored) return false;
    users_.emplace();
    const auto note = [this](const std::string& user, const std::vector<ClientIpEntry>& entries) {
      for (const ClientIpEntry& entry : entries) (*users_)[entry.IP].insert(user);
    };
    for (const InboundClientIps& record : *stored)
      note(record.ClientEmail,
           ListFromJson<ClientIpEntry>(record.Ips.Text).value_or(std::vector<ClientIpEntry>()));
    for (const auto& [user, entries] : observed_) note(user, entries);
  }
  const auto users = users_->find(address);
  return users == users_->end() ||
         std::ranges::all_of(users->second, [&](const auto& user) { return user == email; });
}

}  // namespace changes
