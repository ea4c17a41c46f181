// Fetches and caches the subscriptions of other servers that operators attach to clients. The URLs are the
// operator's own, so private addresses are allowed. Thread-safe.
#pragma once

#include <condition_variable>
#include <mutex>

#include "base/tasks.h"
#include "net/http_client.h"
#include "store/panel/settings.h"

namespace subscription {

// Returns the share links in a subscription's body, which may be in base64; at most the first 10,000.
std::vector<std::string> DecodeSubscriptionBody(std::string_view body);

class ExternalSources {
 public:
  struct Sources {
    const net::HttpClient& Http;
    store::Writer& Writer;
    store::Settings& Settings;
    Clock Now;
  };

  // At most this many callers of Get wait at a time, so that dead sources can't occupy a server's workers.
  static constexpr int MostWaiting = 16;

  struct Wanted {
    std::string Url;
    bool HasDelivered = false;  // its latest stored fetch succeeded, so apps may have its links
  };

  // Null for a source that may hold links that apps have: it has not been read since the start, and either
  // its first fetch is still running or it has delivered before and has failed for less than five minutes.
  using Links = std::shared_ptr<const std::vector<std::string>>;

  explicit ExternalSources(Sources sources) : sources_(std::move(sources)) {}

  // Returns the links of each source. Those older than five minutes are fetched again, all at once, and the
  // outcome is stored with the clients' external links. Waits until the fetches have ended, which takes six
  // seconds at most, but only one second for a source that failed the last time. A source that doesn't
  // deliver yields its last good links, or none.
  std::vector<Links> Get(const std::vector<Wanted>& wanted);

  // Cancels the fetches and waits for them. Get then only answers from the cache.
  void Stop() { tasks_.Stop(); }

 private:
  struct Source {
    Links LastGood;  // null until the first
    UnixMs MissedUntil = 0;  // until then apps keep the links that they have
    UnixMs DueAt = 0;
    bool HasFailed = false;
    bool IsFetching = false;
  };

  std::shared_ptr<Source> startIfDue(const Wanted& wanted);
  Links linksOf(const Source& source) const;
  void refresh(const Context& context, const std::string& url, Source& source);
  Result<std::vector<std::string>> fetch(const Context& context, const std::string& url) const;
  void trim();

  const Sources sources_;

  std::mutex mutex_;
  std::condition_variable fetched_;
  std::unordered_map<std::string, std::shared_ptr<Source>> cache_;
  int waiting_ = 0;

  Tasks tasks_;  // last, as the tasks use the members above
};

}  // namespace subscription
