// What happened to the running core beside its recorded configuration, so that the next look at both doesn't
// take them for equal. It belongs to one run of the core. Any thread may use it.
#pragma once

#include <mutex>
#include <set>

#include "core/hot_diff.h"

namespace core {

class LiveNotes {
 public:
  // An empty email stands for the inbound itself.
  void Added(const std::string& tag, const std::string& email);
  void Removed(const std::string& tag, const std::string& email);
  void Failed(const std::string& tag, const std::string& email);

  // Clients that were removed live and that the new configuration doesn't list: their connections run on.
  bool DropsClients(const Config& next) const;

  // Failed changes that the plan doesn't make up for.
  bool NeedsRestart(const HotDiff& plan) const;
  void Settle(const HotDiff& applied);

  void Clear();

 private:
  using User = std::pair<std::string, std::string>;  // tag and email

  void forgetFailures(const std::string& tag, const std::string& email);

  mutable std::mutex mutex_;
  std::set<User> removed_;
  std::set<User> failed_;
};

}  // namespace core
