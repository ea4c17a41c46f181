#include "subscription/routing/resolver.h"

#include "base/logging/logger.h"
#include "base/time/time.h"
#include "net/http_url.h"
#include "net/url.h"

namespace subscription {
namespace {

using Kind = RemoteRoutingKind;

constexpr std::chrono::minutes freshFor(10);
constexpr std::chrono::seconds pauseAfterAttempt(30);

struct RoutingSetting {
  RemoteRoutingKind Kind;
  std::string AllSetting::*Rules;
  const char* Title;
};

constexpr RoutingSetting routingSettings[] = {
    {Kind::Happ, &AllSetting::SubRoutingRules, "Happ"},
    {Kind::Clash, &AllSetting::SubClashRules, "Clash"},
    {Kind::JsonHapp, &AllSetting::SubJsonRoutingRules, "JSON subscription"}};

tl::unexpected<Error> unavailable() { return Fail("remote routing source is temporarily unavailable"); }

// The rest of a URL may hold a secret.
std::string remoteRoutingHost(const std::string& url) {
  const auto parsed = net::HttpUrl::Parse(url);
  return parsed && !parsed->Host.empty() ? parsed->Host : "unknown host";
}

}  // namespace

RemoteRoutingResolver::RemoteRoutingResolver(store::Settings& settings, const net::HttpClient& http,
                                             Clock clock)
    : RemoteRoutingResolver(settings, std::bind_front(&net::HttpClient::Send, &http), std::move(clock)) {}

RemoteRoutingResolver::RemoteRoutingResolver(store::Settings& settings, SendRequest send, Clock clock)
    : settings_(settings), send_(std::move(send)), now_(std::move(clock)) {}

// One task at a time fetches a source, which `Fetching` tells. A new value serves apps at once, but the fetch
// ends only when it is stored, so what RefreshSource has waited for survives a restart. The stored values are
// read once; until then a source may seem to have none.

Result<std::string> RemoteRoutingResolver::ResolveRoutingSource(Kind kind, const std::string& setting) {
  const std::string url = TRY(net::ParseRemoteRoutingURL(setting));
  if (url.empty()) return setting;
  const Entry entry = TRY(resolveEntry({kind, url}));
  return entry->Content;
}

Result<std::shared_ptr<const ClashLayout>> RemoteRoutingResolver::ResolveClashRoutingSource(
    const std::string& setting, RemoteDns dns) {
  const std::string url = TRY(net::ParseRemoteRoutingURL(setting));
  if (url.empty()) return nullptr;
  const Entry entry = TRY(resolveEntry({Kind::Clash, url}));
  return dns == RemoteDns::Allowed ? entry->ClashWithDns : entry->ClashWithoutDns;
}

Result<void> RemoteRoutingResolver::RefreshSource(const Context& context, Kind kind,
                                                  const std::string& setting) {
  const std::string url = TRY(net::ParseRemoteRoutingURL(setting));
  if (url.empty()) return {};
  ensurePersistedLoaded();

  // The fetch runs on a task of its own, so that a caller who gives up doesn't spoil it for others.
  const auto watch = context.OnEnd([this] {
    const LockGuard lock(mutex_);
    fetchEnded_.notify_all();
  });
  UniqueLock lock(mutex_);
  Source& source = sources_[{kind, url}];
  startRefreshIfDue({kind, url}, source);
  if (!source.Fetching) return isFresh(source) ? Result<void>() : unavailable();
  fetchEnded_.wait(lock, [&] { return !source.Fetching || context.Ended(); });
  return source.Fetching ? context.Check() : source.Outcome;
}

void RemoteRoutingResolver::RefreshRemoteRoutingSources(const Context& context) {
  std::map<Kind, std::string> values;
  for (const RoutingSetting& setting : routingSettings) {
    const auto value = settings_.GetString(KeyOf(setting.Rules));
    if (logger::WarnIfFailed(value, "Could not read {} routing source", setting.Title)) return;
    values[setting.Kind] = *value;
  }
  for (const auto& [kind, value] : values) {
    if (context.Ended()) return;
    if (!net::ParseRemoteRoutingURL(value))
      logger::Warning("Remote {} routing source is invalid", NameOf(kind));
    else std::ignore = RefreshSource(context, kind, value);  // refresh has logged a failure
  }
}

auto RemoteRoutingResolver::resolveEntry(const Key& key) -> Result<Entry> {
  const LockGuard lock(mutex_);
  triggerPersistedLoad();
  Source& source = sources_[key];
  startRefreshIfDue(key, source);
  if (!source.Value) return unavailable();
  return source.Value;
}

bool RemoteRoutingResolver::isFresh(const Source& source) const {
  return source.Value && IsRecent(now_(), source.Value->FetchedAt * 1000, freshFor);
}

void RemoteRoutingResolver::startRefreshIfDue(const Key& key, Source& source) {
  if (source.Fetching || isFresh(source)) return;
  if (source.LastAttempt && IsRecent(now_(), source.LastAttempt, pauseAfterAttempt)) return;
  source.Fetching = tasks_.Start(
      "remote-routing-refresh",
      [this, key, cached = source.Value](const Context& context) { refresh(context, key, cached); });
}

void RemoteRoutingResolver::refresh(const Context& context, const Key& key, const Entry& cached) {
  const auto& [kind, url] = key;
  const Result<Entry> fetched = fetch(context, key, cached);
  UniqueLock lock(mutex_);
  Source& source = sources_[key];
  if (fetched) source.Value = *fetched;
  const bool hasValue = source.Value != nullptr;
  lock.unlock();

  RunGuarded("remote-routing-refresh", [&] {
    if (context.Ended()) return;
    if (!fetched)
      logger::Warning("Remote {} routing refresh from {} failed; {}", NameOf(kind), remoteRoutingHost(url),
                      hasValue ? "keeping the last valid value" : "no validated value is cached");
    else if (!settings_.SetString(RemoteRoutingSettingKey(kind), EncodeStoredRouting(**fetched)))
      logger::Warning("Could not persist the last valid {} remote routing value", NameOf(kind));
  });

  lock.lock();
  source.Fetching = false;
  source.LastAttempt = now_();
  source.Outcome = fetched ? Result<void>() : tl::unexpected(fetched.error());
  fetchEnded_.notify_all();
}

auto RemoteRoutingResolver::fetch(const Context& context, const Key& key, const Entry& cached) const
    -> Result<Entry> try {
  RemoteRoutingCacheEntry entry =
      TRY(FetchRemoteRouting(context, send_, key.first, key.second, cached.get()));
  entry.FetchedAt = now_() / 1000;
  return std::make_shared<const RemoteRoutingCacheEntry>(std::move(entry));
} catch (const std::exception& error) {
  return Fail("remote routing fetch panicked: {}", error.what());
}

void RemoteRoutingResolver::triggerPersistedLoad() {
  if (loaded_ || loadInFlight_) return;
  loadInFlight_ = tasks_.Start("remote-routing-cache-load", [this](const Context&) {
    ensurePersistedLoaded();
    const LockGuard lock(mutex_);
    loadInFlight_ = false;
  });
}

void RemoteRoutingResolver::ensurePersistedLoaded() {
  const LockGuard loading(loadMutex_);
  if (const LockGuard lock(mutex_); loaded_) return;
  for (const RoutingSetting& setting : routingSettings) {
    const auto stored = settings_.GetStored(RemoteRoutingSettingKey(setting.Kind));
    if (!stored) return;  // the next call tries again
    auto entry = DecodeStoredRouting(setting.Kind, stored->value_or(""));
    if (!entry) continue;
    const LockGuard lock(mutex_);
    Entry& value = sources_[{setting.Kind, entry->Source}].Value;
    if (!value || value->FetchedAt < entry->FetchedAt)
      value = std::make_shared<const RemoteRoutingCacheEntry>(std::move(*entry));
  }
  const LockGuard lock(mutex_);
  loaded_ = true;
}

Result<std::string> ResolveIncyRoutingSource(const std::string& setting) {
  const std::string url = TRY(net::ParseRemoteRoutingURL(setting));
  return url.empty() ? setting : "incy://autorouting/onadd/" + url;
}

}  // namespace subscription
