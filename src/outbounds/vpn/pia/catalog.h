// Keeps PIA's list of servers for six hours. Thread-safe: callers that come during a download wait for it.
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>

#include "base/mutex.h"
#include "base/time/time.h"
#include "outbounds/vpn/pia/server_list.h"

namespace outbounds {

class PiaCatalog {
 public:
  using Regions = std::shared_ptr<const std::vector<PiaRegion>>;
  using Source = std::function<Result<std::vector<PiaRegion>>(const Context&)>;

  PiaCatalog(Source source, Clock now) : source_(std::move(source)), now_(std::move(now)) {}

  // Fails if the list is outdated and can't be downloaded.
  Result<Regions> ListRegions(const Context& context);

 private:
  Result<Regions> refresh(const Context& context);
  bool isFresh() const REQUIRES(mutex_);

  const Source source_;
  const Clock now_;

  Mutex mutex_;
  std::condition_variable changed_;
  Regions regions_ GUARDED_BY(mutex_);
  UnixMs fetchedAt_ GUARDED_BY(mutex_) = 0;
  bool refreshing_ GUARDED_BY(mutex_) = false;
};

}  // namespace outbounds
