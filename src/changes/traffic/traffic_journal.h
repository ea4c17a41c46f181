// Batches of counted traffic on disk, for when the panel ends while its database can't be written. One file
// for each batch.
#pragma once

#include "base/json/fields.h"

namespace changes {

// A batch has a random ID, which its receipt names; see store/traffic/receipts.h.
class TrafficJournal {
 public:
  explicit TrafficJournal(std::string folder) : folder_(std::move(folder)) {}

  // Returns once the batch would survive a power cut. Replaces an earlier one with its ID.
  template <class Batch>
  Result<void> Store(const Batch& batch) const {
    return write(batch.ID, ToJson(batch).Text);
  }

  // Returns the IDs of all batches.
  Result<std::vector<std::string>> List() const;

  template <class Batch>
  Result<Batch> Read(const std::string& id) const {
    auto batch = TRY(Wrap(FromJson<Batch>(TRY(read(id))), "traffic journal {}", id));
    if (batch.ID != id) return Fail("traffic journal batch ID mismatch");
    return batch;
  }

  // Returns once the batch would be gone after a power cut, too. Passes if there is no such batch.
  Result<void> Remove(const std::string& id) const;

  // Deletes all batches.
  Result<void> Clear() const;

  // Moves all batches here from another journal's folder beside this one, which is deleted.
  void TakeOver(const std::string& name) const;

  // Sets space aside, so that Store works on a disk that others have filled. Call it now and then.
  void KeepRoom() const;

 private:
  std::string pathOf(const std::string& id) const { return folder_ + "/" + id + ".json"; }
  Result<void> write(const std::string& id, const std::string& text) const;
  bool writeToRoom(const std::string& path, const std::string& text) const;
  Result<std::string> read(const std::string& id) const;

  const std::string folder_;
};

}  // namespace changes
