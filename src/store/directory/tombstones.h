// The emails of clients that were deleted in the last 90 s: what a node still reports of them must not bring
// them back. Kept in memory only. Any thread may use it.
#pragma once

#include <mutex>
#include <unordered_map>

#include "base/time.h"
#include "model/inbounds/document.h"

namespace store {

class ClientTombstones {
 public:
  explicit ClientTombstones(Clock clock) : clock_(std::move(clock)) {}

  void Add(const std::vector<std::string>& emails);
  void Withdraw(const std::vector<std::string>& emails);
  bool Has(const std::string& email);

  // Takes the deleted clients out of settings; answers whether there were any.
  bool StripTombstonedClients(SettingsDocument& settings);

 private:
  const Clock clock_;
  std::mutex mutex_;
  std::unordered_map<std::string, UnixMs> stamps_;
};

}  // namespace store
