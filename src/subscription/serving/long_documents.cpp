#include "subscription/serving/long_documents.h"

namespace subscription {
namespace {

constexpr std::size_t manyLinks = 500;
constexpr int mostWaiting = 8;  // each occupies a worker
constexpr std::chrono::seconds patienceWithOthers(10);

std::size_t linksIn(const Content& content) {
  std::size_t count = content.External.size();
  for (const Entry& entry : content.Entries) count += entry.Endpoints.size();
  return count;
}

}  // namespace

Result<LongDocuments::Place> LongDocuments::Begin(const Content& content) {
  if (linksIn(content) < manyLinks) return Place();
  const bool isPatient = ++waiting_ <= mostWaiting;
  const bool isFree = isPatient ? free_.try_acquire_for(patienceWithOthers) : free_.try_acquire();
  --waiting_;
  if (!isFree) return Fail("too many long subscriptions are fetched at once");
  return Place(this, [this](void*) { free_.release(); });
}

}  // namespace subscription
