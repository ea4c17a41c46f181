// Traffic that the panel's own servers have counted, on disk, for when the panel ends while its database
// can't be written. One file for each batch.
#pragma once

#include "servers/traffic.h"

namespace changes {

struct CountedTraffic {
  std::string ID;  // random; see store/traffic/receipts.h
  std::vector<servers::ClientTrafficDelta> Deltas;

  static std::span<const Field> Fields();
};

class TrafficJournal {
 public:
  explicit TrafficJournal(std::string folder) : folder_(std::move(folder)) {}

  // Returns once the batch would survive a power cut.
  Result<void> Store(const CountedTraffic& batch) const;

  // Calls `charge` with each batch, and deletes its file if that succeeds. If the process is killed in
  // between, the next Replay has the batch again. Stops at the first failure.
  Result<void> Replay(const std::function<Result<void>(const CountedTraffic&)>& charge) const;

  // Deletes all batches.
  Result<void> Clear() const;

 private:
  std::string pathOf(const CountedTraffic& batch) const { return folder_ + "/" + batch.ID + ".json"; }

  const std::string folder_;
};

}  // namespace changes
