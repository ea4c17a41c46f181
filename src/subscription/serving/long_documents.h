// Bounds the memory of the documents that are being written, of which each link takes some 10 KB.
// Thread-safe.
//
//   const auto place = TRY(documents.Begin(content));  // until the document is written
#pragma once

#include <condition_variable>
#include <functional>
#include <memory>

#include "base/mutex.h"
#include "subscription/collect/content.h"

namespace subscription {

class LongDocuments {
 public:
  // `freeMemory` returns the bytes that other programs leave.
  explicit LongDocuments(std::function<std::int64_t()> freeMemory) : freeMemory_(std::move(freeMemory)) {}

  // Occupied until its last copy is destroyed. The LongDocuments must outlive it.
  using Place = std::shared_ptr<void>;

  // Returns null at once for a document of the usual length. A long one may have to wait for others. Fails if
  // many wait already, or if it takes longer than visitors have patience.
  Result<Place> Begin(const Content& content);

 private:
  void end(std::size_t links);

  const std::function<std::int64_t()> freeMemory_;

  Mutex mutex_;
  std::condition_variable ended_;
  std::size_t links_ GUARDED_BY(mutex_) = 0;  // of the long documents that are being written
  int waiting_ GUARDED_BY(mutex_) = 0;
};

}  // namespace subscription
