// Routing settings hold either rules or the HTTPS URL of a source of rules. The resolver caches the sources:
//
//   if (const auto value = resolver.ResolveRoutingSource(RemoteRoutingKind::Happ, setting)) send(*value);
//
// Resolving never waits for the network or the database. A value older than ten minutes is still returned,
// and refreshed in the background. The last valid value of each kind is stored, and so survives a restart.
//
// Thread-safe. Lives as long as the process.
#pragma once

#include <condition_variable>
#include <map>

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "store/panel/settings.h"
#include "subscription/routing/remote_source.h"

namespace subscription {

class RemoteRoutingResolver {
 public:
  RemoteRoutingResolver(store::Settings& settings, const net::HttpClient& http, Clock clock);
  RemoteRoutingResolver(store::Settings& settings, SendRequest send, Clock clock);

  // Reads the stored values, unless that has been done. Call it before apps are served, as one that gets a
  // profile without its rules keeps it for hours.
  void LoadStored() { ensurePersistedLoaded(); }

  // Returns a setting that is no HTTPS URL unchanged, and otherwise the source's content. Fails only for a
  // URL: one that is invalid, or whose source has not given a valid value yet.
  Result<std::string> ResolveRoutingSource(RemoteRoutingKind kind, const std::string& setting);

  // Like ResolveRoutingSource, but returns the document in its written form; null for inline rules.
  Result<std::shared_ptr<const ClashLayout>> ResolveClashRoutingSource(const std::string& setting,
                                                                       RemoteDns dns);

  // Fetches the source unless its value is fresh, and waits for the result or the end of the context. A
  // source is tried at most once in 30 seconds.
  Result<void> RefreshSource(const Context& context, RemoteRoutingKind kind, const std::string& setting);

  // The periodic job: refreshes the sources that the three settings name. Failures are logged.
  void RefreshRemoteRoutingSources(const Context& context);

 private:
  using Entry = std::shared_ptr<const RemoteRoutingCacheEntry>;
  using Key = std::pair<RemoteRoutingKind, std::string>;

  struct Source {
    Entry Value;  // null until the first valid one
    bool Fetching = false;
    UnixMs LastAttempt = 0;  // when the last fetch ended
    Result<void> Outcome;  // of the last fetch
  };

  Result<Entry> resolveEntry(const Key& key);
  bool isFresh(const Source& source) const;
  void startRefreshIfDue(const Key& key, Source& source) REQUIRES(mutex_);
  void refresh(const Context& context, const Key& key, const Entry& cached);
  Result<Entry> fetch(const Context& context, const Key& key, const Entry& cached) const;
  void triggerPersistedLoad() REQUIRES(mutex_);
  void ensurePersistedLoaded();

  store::Settings& settings_;
  const SendRequest send_;
  const Clock now_;

  Mutex loadMutex_;  // held during a load of the stored values; taken before mutex_
  Mutex mutex_;
  std::condition_variable fetchEnded_;
  std::map<Key, Source> sources_ GUARDED_BY(mutex_);
  bool loaded_ GUARDED_BY(mutex_) = false;
  bool loadInFlight_ GUARDED_BY(mutex_) = false;

  Tasks tasks_;  // last, so that they end before what they use
};

// Returns the value for Incy clients, which fetch a source by themselves: a deeplink for an HTTPS URL, and
// any other setting unchanged. Fails for an invalid URL.
Result<std::string> ResolveIncyRoutingSource(const std::string& setting);

}  // namespace subscription
