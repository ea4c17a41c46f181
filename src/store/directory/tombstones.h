// Tombstones: the clients deleted in the last 90 s, so that a late report from a node doesn't create them
// again. Kept in memory only. Thread-safe. Emails are compared exactly, and another client may have the same.
#pragma once

#include <unordered_map>

#include "base/threads/guarded.h"
#include "base/time/time.h"
#include "model/clients/record.h"
#include "model/inbounds/document.h"

namespace store {

class ClientTombstones {
 public:
  explicit ClientTombstones(Clock clock) : clock_(std::move(clock)) {}

  void Add(const std::vector<ClientRecord>& clients);
  void Withdraw(const std::vector<std::string>& emails);
  void Clear() { tombstones_.Set({}); }

  // Removes the entries of clients who have a tombstone. Returns whether there were any.
  bool StripTombstonedClients(SettingsDocument& settings);

 private:
  struct Tombstone {
    UnixMs DeletedAt = 0;
    std::string SubId;
    std::string UUID;
  };
  std::optional<Tombstone> find(const std::string& email);

  const Clock clock_;
  Guarded<std::unordered_map<std::string, Tombstone>> tombstones_;  // by email
};

}  // namespace store
