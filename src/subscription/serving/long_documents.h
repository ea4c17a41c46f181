// Lets few visitors at once have a long document written, as each takes a hundred megabytes meanwhile.
// Thread-safe.
#pragma once

#include <memory>
#include <semaphore>

#include "subscription/collect/content.h"

namespace subscription {

class LongDocuments {
 public:
  using Place = std::shared_ptr<void>;

  // Returns null at once for short content. Otherwise waits for a place, which the caller keeps until the
  // document is written. Fails if too many others wait, or if it takes longer than visitors have patience.
  Result<Place> Begin(const Content& content);

 private:
  static constexpr int atOnce = 2;

  std::counting_semaphore<> free_{atOnce};
  std::atomic<int> waiting_ = 0;
};

}  // namespace subscription
