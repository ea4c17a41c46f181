#include "outbounds/vpn/pia/catalog.h"

namespace outbounds {
namespace {

constexpr UnixMs freshFor = std::chrono::milliseconds(std::chrono::hours(6)).count();

}  // namespace

// Who finds the list outdated, and nobody refreshing it, sets `refreshing_` and downloads it without the
// lock. All others wait for `changed_`. After a failure one of them tries in turn.

Result<PiaCatalog::Regions> PiaCatalog::ListRegions(const Context& context) {
  {
    const auto watch = context.OnEnd([this] {
      const LockGuard lock(mutex_);
      changed_.notify_all();
    });
    UniqueLock lock(mutex_);
    changed_.wait(lock, [&]() REQUIRES(mutex_) { return isFresh() || !refreshing_ || context.Ended(); });
    if (isFresh()) return regions_;
    TRY(context.Check());
    refreshing_ = true;
  }
  return refresh(context);
}

Result<PiaCatalog::Regions> PiaCatalog::refresh(const Context& context) {
  struct Finally {
    PiaCatalog& Catalog;
    ~Finally() {
      const LockGuard lock(Catalog.mutex_);
      Catalog.refreshing_ = false;
      Catalog.changed_.notify_all();
    }
  };
  const Finally finally{*this};
  auto regions = std::make_shared<const std::vector<PiaRegion>>(TRY(source_(context)));
  const LockGuard lock(mutex_);
  regions_ = regions;
  fetchedAt_ = now_();
  return regions;
}

// A clock that was set back makes the list outdated.
bool PiaCatalog::isFresh() const {
  const UnixMs age = now_() - fetchedAt_;
  return regions_ && age >= 0 && age < freshFor;
}

}  // namespace outbounds
