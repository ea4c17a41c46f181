// Whose traffic it is that the core has counted. The core counts by email and tag, and goes on counting open
// connections after their owner has been renamed or deleted, even when somebody else has the name by then.
//
// Until the core has done with a name that was given up, its traffic belongs to the one who gave it up, under
// the name that he has today, and to nobody if he is gone.
//
// Not thread-safe.
#pragma once

#include "core/readings/traffic.h"
#include "store/traffic/charge.h"

namespace changes {

class Owners {
 public:
  struct Sums {
    store::TrafficSums Inbounds;  // by today's tag
    store::TrafficSums Clients;  // by today's email
  };

  // Returns what to add to whom. Remembers who had each name, so every charge must ask.
  Result<Sums> Resolve(db::Handle& handle, const core::CoreTraffic& counted);

  // For a client who is renamed before anything was charged to him.
  void NoteRename(const std::string& from, const std::string& to);

  // Call it when the rows have been replaced.
  void Forget();

 private:
  using Rows = std::unordered_map<std::string, std::int64_t>;  // ids of inbounds or traffic rows, by name

  Result<void> learnRenamed(db::Handle& handle);

  Rows inbounds_;
  Rows clients_;
  std::unordered_map<std::string, std::string>
      renamed_;  // today's emails by earlier ones, until the next charge
};

}  // namespace changes
