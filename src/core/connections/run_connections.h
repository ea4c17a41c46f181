// The connections of one core, from its access log and its sockets.
#pragma once

#include <condition_variable>
#include <functional>
#include <map>
#include <thread>
#include <unordered_map>

#include "base/mutex.h"
#include "base/threads/guarded.h"
#include "core/connections/burst.h"
#include "core/connections/connections.h"
#include "core/connections/core_sockets.h"
#include "core/connections/visits.h"

namespace core {

class RunConnections : public Connections {
 public:
  explicit RunConnections(std::unique_ptr<CoreSockets> sockets, Clock clock = SteadyClock);
  ~RunConnections() override;

  // Takes a record of the access log. Never waits for anything slow.
  void Hear(std::string_view line);

  // Call it when the core has started with this configuration, or changed to it.
  void Follow(const Config& config);

  std::vector<Unended> End(std::span<const Leaver> leavers) override;
  void Watch(Judge judge) override;
  void EndNameless(std::span<const Door> doors) override;
  Opener TakeGreediest(std::size_t fewest) override;
  void Readmit(std::span<const Leaver> returned) override;
  std::vector<Sighting> TakeSightings(const std::vector<std::string>& watched) override;
  Result<void> Retire(const net::Endpoint& address) override { return sockets_->Retire(address); }
  std::string Obstacle() const override { return sockets_->Obstacle(); }

  // Lets datagrams pass again that have been dropped for long enough, and forgets the clients whose
  // connections have ended. A thread of the object calls it every 5 s.
  void Tidy();

 private:
  // Whose datagrams are dropped until when, by the core's port.
  struct Barred {
    std::size_t Credential = 0;  // see Leaver
    UnixMs Until = 0;
  };
  using Bars = std::map<std::int64_t, std::map<net::Endpoint, Barred>>;

  using Heard = std::map<std::pair<std::string, net::Ip>, UnixMs>;

  Heard takeHeard();

  using Arrivals = std::set<std::tuple<std::string, std::string, net::Ip>>;  // names, inbounds and addresses

  void keepWatch(const std::stop_token& stop, const Judge& judge);
  std::vector<Unended> end(std::span<const Leaver> leavers);

  struct Search;
  void lookFor(const Leaver& leaver, Search& search) const;
  Result<void> bar(const Bars& bars);
  Result<void> apply(const Bars& bars) const;
  void keepTidy(const std::stop_token& stop);
  void liftBars(const std::function<bool(std::int64_t port, const Barred&)>& isOver);
  void forgetVisits();
  void noteUnheard();

  const std::unique_ptr<CoreSockets> sockets_;
  const Clock clock_;
  Visits visits_;
  Openings openings_;

  // The latest moments since TakeSightings, by name and address.
  Guarded<Heard> heard_;

  // The tags of inbounds whose clients' connections can't be told from outside.
  Guarded<std::set<std::string>> hidden_;

  Guarded<Bars> barred_;  // held while filters are attached

  // Set while the log may lack records of connections that aren't in `unheard_` yet.
  std::atomic<bool> lacksRecords_ = false;
  Burst burst_;

  // What was open when records may have been lost, so that its name may be lacking. Some has ended since.
  Guarded<std::unordered_map<net::Endpoint, std::chrono::milliseconds>> unheard_;

  // The connections without a name that the last call of EndNameless has found, and since when.
  Guarded<std::map<net::Endpoint, UnixMs>> nameless_;

  std::atomic<bool> isWatched_ = false;
  Mutex arriving_;
  std::condition_variable_any hasArrived_;
  Arrivals arrived_ GUARDED_BY(arriving_);  // since they were judged last

  std::jthread watching_;
  std::jthread tidying_;
};

}  // namespace core
