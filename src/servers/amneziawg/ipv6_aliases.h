// The clients' own IPv6 addresses, as addresses of the host. A client with one can send from it: the core's
// configuration has an outbound for each, see core::InjectOwnIPv6Egress.
//
// The host's command `ip` is run on a thread that lives only while there is work. Thread-safe.
#pragma once

#include <set>
#include <thread>

#include "base/mutex.h"
#include "base/process/child_process.h"
#include "servers/amneziawg/instance.h"

namespace servers::amneziawg {

struct Ipv6Alias {
  std::string Address;
  std::string Interface;

  auto operator<=>(const Ipv6Alias&) const = default;
};

// Returns none unless IPv6 is enabled and an external interface is named.
std::set<Ipv6Alias> Ipv6AliasesOf(const Instance& instance);

class Ipv6Aliases {
 public:
  using Runner = std::function<Result<Finished>(const Command& command)>;

  // `run` waits for the command, for some seconds at most.
  explicit Ipv6Aliases(Runner run = runOnHost) : run_(std::move(run)) {}

  // Waits for the work that is left: an address that stays on the host is never removed again.
  ~Ipv6Aliases();

  // Makes these the only aliases of the inbound, and returns at once. Outcomes are logged. What somebody else
  // changes on the interface is not noticed.
  void Set(std::int64_t inboundId, std::set<Ipv6Alias> aliases);

  // Waits until all is done.
  void Wait();

 private:
  struct Task {
    bool Adds = false;
    Ipv6Alias Alias;
  };

  static Result<Finished> runOnHost(const Command& command);
  void work();
  void perform(const std::vector<Task>& tasks) const;

  const Runner run_;
  Mutex mutex_;
  std::condition_variable idle_;
  std::map<std::int64_t, std::set<Ipv6Alias>> wanted_ GUARDED_BY(mutex_);  // by inbound id
  std::map<Ipv6Alias, int> uses_ GUARDED_BY(mutex_);  // by how many inbounds
  std::vector<Task> tasks_ GUARDED_BY(mutex_);
  bool works_ GUARDED_BY(mutex_) = false;
  std::thread worker_;
};

}  // namespace servers::amneziawg
