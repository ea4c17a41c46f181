// Fetches the subscriptions of other servers that operators attach to clients, every five minutes:
//
//   sources.Refresh(context);  // a periodic job
//   const auto links = sources.Get(wanted);  // for each app that asks
//
// The last good answer of an address is kept in a file, also over a restart, until no client has the address
// any more. Thread-safe.
//
// The URLs are the operator's own, so he may name a server in a private network. Nobody else can lead the
// panel to one, neither by a redirect nor by the name of his server.
#pragma once

#include <condition_variable>

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "net/http_client.h"
#include "store/clients/external_links.h"
#include "store/panel/settings.h"

namespace subscription {

// Returns the share links in a subscription's body, which may be in base64; at most the first 10,000.
std::vector<std::string> DecodeSubscriptionBody(std::string_view body);

class ExternalSources {
 public:
  struct Sources {
    const net::HttpClient& Http;
    db::Handle& Database;
    store::Writer& Writer;
    store::Settings& Settings;
    std::string Folder;  // for the last good answers
    Clock Now;
  };

  // At most this many callers of Get wait at a time, so that dead sources can't occupy a server's workers.
  static constexpr int MostWaiting = 16;

  struct Wanted {
    std::string Url;
    bool HasDelivered = false;  // its latest stored fetch succeeded, so apps may have its links
  };

  // Null for a source that may hold links that apps have: it has never been read, and either its first fetch
  // is still running or it has delivered before and has failed for less than five minutes.
  using Links = std::shared_ptr<const std::vector<std::string>>;

  explicit ExternalSources(Sources sources) : sources_(std::move(sources)) {}

  // Returns the last good links of each source, or none. Only for a source that has never been read it waits,
  // six seconds at most, and only one second if that failed the last time.
  std::vector<Links> Get(const std::vector<Wanted>& wanted);

  // Fetches what is due of all that clients have, and stores the outcome with their external links. Forgets
  // the others.
  void Refresh(const Context& context);

  // Cancels the fetches and waits for them. Get then only answers with what is there.
  void Stop() { tasks_.Stop(); }

 private:
  struct Source {
    Links Unsaved;  // the last good links, while they couldn't be written to the file
    UnixMs MissedUntil = 0;  // until then apps keep the links that they have
    UnixMs DueAt = 0;
    bool HasFailed = false;
    bool IsFetching = false;
  };
  using Entry = std::shared_ptr<Source>;
  struct Claim {
    Entry Of;  // never null
    bool IsGranted = false;
  };

  std::string fileOf(const std::string& url) const;
  Links lastGood(const std::string& url);
  Result<bool> isPrivate(const Context& context, const std::string& url) const;
  bool isDue(const std::string& url);
  Claim claim(const Wanted& wanted);
  Entry begin(const Wanted& wanted);
  bool waitFor(const Source& source, std::chrono::steady_clock::time_point start);
  void refresh(const Context& context, const std::string& url, Source& source);
  bool keep(const std::string& file, const std::string& text) const;
  Result<std::vector<std::string>> fetch(const Context& context, const std::string& url) const;
  void forgetOthers(const std::vector<store::ExternalSubscription>& stored);

  const Sources sources_;

  Mutex mutex_;
  std::condition_variable fetched_;
  std::unordered_map<std::string, Entry> known_ GUARDED_BY(mutex_);  // by URL
  int waiting_ GUARDED_BY(mutex_) = 0;

  Tasks tasks_;  // last, as the tasks use the members above
};

}  // namespace subscription
