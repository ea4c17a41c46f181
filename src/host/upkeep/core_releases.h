// Lists the published releases of the core, and installs one. Thread-safe.
#pragma once

#include <future>

#include "base/mutex.h"
#include "base/threads/tasks.h"
#include "base/time/time.h"
#include "host/upkeep/downloads.h"
#include "host/upkeep/installed_core.h"

namespace host {

class CoreReleases {
 public:
  CoreReleases(const Downloads& downloads, InstalledCore& core, Clock clock)
      : downloads_(downloads), core_(core), clock_(std::move(clock)) {}

  // Returns the tags of the releases that the panel works with, such as "v26.7.28", in the order of the list.
  Result<std::vector<std::string>> GetXrayVersions(const Context& context) const;

  // Like GetXrayVersions, from a cache of 15 minutes. Returns an older list if the fetch fails.
  Result<std::vector<std::string>> GetXrayVersionsCached(const Context& context);

  // Downloads and verifies the release while the old core serves, and then starts it. Also takes geoip.dat
  // and geosite.dat from the release where they are missing. If the new core doesn't start and the old one
  // was running, the old one is put back and runs.
  //
  // The context ends only the wait, as pages are closed before a slow download ends. Whoever asks for the
  // same release meanwhile gets the same result. Asking for another one ends the earlier download.
  Result<void> UpdateXray(const Context& context, const std::string& version);

  // Ends a download, but waits for a core that is being replaced. No update starts afterwards.
  void Stop() { tasks_.Stop(); }

  // Undoes the unfinished update of a panel that was killed. Call it before the first UpdateXray.
  void RemoveLeftovers() const;

 private:
  struct CachedVersions {
    std::vector<std::string> Versions;
    UnixMs FetchedAt;
  };

  struct Update {
    std::string Version;
    Context Life;
    std::shared_future<Result<void>> Outcome;
  };

  Result<std::shared_future<Result<void>>> beginOrJoin(const std::string& version);
  Result<void> update(const Context& context, const std::string& version);
  Result<void> downloadXRay(const Context& context, const std::string& version,
                            const std::string& path) const;
  std::string binFolder() const;

  const Downloads& downloads_;
  InstalledCore& core_;
  const Clock clock_;

  Mutex mutex_;
  std::optional<CachedVersions> cache_ GUARDED_BY(mutex_);
  std::optional<Update> update_ GUARDED_BY(mutex_);  // the latest
  Tasks tasks_;  // last, so that its threads are joined first
};

// Returns the SHA-256 digest in the text of a release's ".dgst" file, in lower case.
Result<std::string> ParseXrayDigestSHA256(std::string_view text);

}  // namespace host
