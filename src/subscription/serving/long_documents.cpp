#include "subscription/serving/long_documents.h"

#include <malloc.h>

namespace subscription {
namespace {

constexpr std::size_t usualLinks = 500;
constexpr std::size_t fewestLinksAtOnce = 20'000;  // whatever the memory
constexpr std::int64_t bytesPerLink = 10'000;
constexpr int mostWaitingDocuments = 16;  // each occupies one of 32 workers
constexpr std::chrono::seconds patienceWithOthers(10);

// Documents that have just begun don't show in the figure yet, so much of the memory stays free.
std::size_t linksFor(std::int64_t freeMemory) {
  return std::max(fewestLinksAtOnce,
                  static_cast<std::size_t>(std::max<std::int64_t>(freeMemory, 0) / 4 / bytesPerLink));
}

std::size_t linksIn(const Content& content) {
  std::size_t count = content.External.size();
  for (const Entry& entry : content.Entries) count += entry.Endpoints.size();
  return count;
}

}  // namespace

Result<LongDocuments::Place> LongDocuments::Begin(const Content& content) {
  const std::size_t links = linksIn(content);
  if (links <= usualLinks) return Place();
  const std::size_t most = linksFor(freeMemory_());
  UniqueLock lock(mutex_);
  // A document that is too long for any memory is written alone.
  const auto isRoom = [&]() REQUIRES(mutex_) { return links_ == 0 || links_ + links <= most; };
  const bool isPatient = waiting_ < mostWaitingDocuments;
  ++waiting_;
  const bool begins = isPatient ? ended_.wait_for(lock, patienceWithOthers, isRoom) : isRoom();
  --waiting_;
  if (!begins) return Fail("too many long subscriptions are fetched at once");
  links_ += links;
  return Place(this, [this, links](void*) { end(links); });
}

void LongDocuments::end(std::size_t links) {
  {
    const LockGuard lock(mutex_);
    links_ -= links;
  }
  ended_.notify_all();
  // Each worker may have a heap of its own, which would keep what it has needed once.
  malloc_trim(0);
}

}  // namespace subscription
