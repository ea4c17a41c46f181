// Changes inbounds and users of the running core, and ends the connections of those who leave it. Inbounds
// are named by the ids of their rows, as their tags may pass to others meanwhile.
//
// Changes take turns and fail with XrayNotRunning if the core is down. If it doesn't answer, they fail too
// (see CoreApi), and a comparison is owed, which makes up for them.
#pragma once

#include "core/api/accounts.h"
#include "core/last_served.h"
#include "core/live/pauses.h"
#include "core/owed.h"
#include "core/run.h"
#include "core/troubles.h"

namespace core {

class LiveCore {
 public:
  struct Sources {
    LatestRun& Latest;
    core::Loader& Loader;
    TrafficCounters& Counters;
    core::Troubles& Troubles;
    core::Owed& Owed;
    core::LastServed& LastServed;

    // Whether the connections of clients that leave are to be ended.
    std::function<bool()> EndsConnections;

    // Tells the operator what a client did to others.
    std::function<void(const std::string& email, const std::string& what)> Tell;

    // Returns the machine's memory in use and altogether, in bytes.
    std::function<std::pair<std::int64_t, std::int64_t>()> GetMemory;

    // Returns for how many ticks the machine's processors were busy since boot, and how many there were.
    std::function<std::pair<std::int64_t, std::int64_t>()> GetProcessorTimes;

    // Returns the traffic rows of clients by their emails of today.
    std::function<Result<People>(const std::vector<std::string>& emails)> FindPeople;
  };
  explicit LiveCore(Sources sources) : sources_(std::move(sources)) {}

  // Fails if the core refuses the inbound, if its port is taken, or if the core has it already. An inbound
  // for which the core lacks rules is left to a comparison at once.
  Result<void> AddInbound(const InboundConfig& inbound);

  // Like AddInbound, in place of the inbound with the same id. If the core refuses the new one or its port is
  // taken, the old one runs on.
  Result<void> ReplaceInbound(const InboundConfig& inbound);

  Result<void> DelInbound(std::int64_t inboundId);
  Result<void> AddUser(const std::string& protocol, std::int64_t inboundId, const json::object& user);
  Result<void> RemoveUser(std::int64_t inboundId, const std::string& email);

  // Changes many users of an inbound at the same time, and returns how each change has ended. Changes that
  // concern one email are made in their order. A user who is to be replaced may be missing.
  std::vector<Result<void>> ChangeUsers(const std::string& protocol, std::int64_t inboundId,
                                        std::span<const AccountChange> changes);

  // Makes these the users of an inbound: of a relay, when its server is about to let them in. Does nothing if
  // the core has no such inbound. What fails is left to a comparison at once.
  void SetUsers(const std::string& protocol, std::int64_t inboundId, const std::vector<json::object>& users);

  // Whether the running core is known to have the inbound.
  bool HasInbound(std::int64_t inboundId) const;

  // Ends what those who have left since the last call have open; see Roster::TakeLeavers. What can't be ended
  // is owed a restart, which waits a few minutes for others. Returns whether there was anybody.
  bool EndLeavers(std::chrono::milliseconds settled);

  // Keeps a client from using up the core; see Floods. Whoever does so again gets a pause.
  void EndFloods();

  // Returns the traffic rows of those who are kept out of the core for a while, although what is stored lets
  // them in.
  std::set<std::int64_t> KeptOut() const { return pauses_.Read(); }

  // See Connections::TakeSightings. The names are the clients' emails here.
  std::vector<Sighting> TakeSightings(std::vector<std::string> watched) const;

  // What a client has open from one of his addresses, on all his inbounds.
  struct Visit {
    std::string Email;
    std::string Address;
    auto operator<=>(const Visit&) const = default;
  };

  // Ends the visits of clients who stay in the core, and may come from other addresses, and until LetIn each
  // new one as soon as it begins. Others behind the same address don't notice. Returns the visits that
  // couldn't be ended, with the reason.
  std::vector<std::pair<Visit, std::string>> KeepOut(const std::vector<Visit>& visits) const;

  // Undoes KeepOut.
  void LetIn(const std::vector<Visit>& visits) const;

  // Ends visits that were left open over TCP, by somebody who may come back at any time.
  void TidyUp(const std::vector<Visit>& visits) const;

  // Call it before inbounds come into the core, or any clients in a comparison. Connections that others still
  // have open under the same ports or names are ended, and charged to those others.
  void TakeOver(Run& run);

  // Set while the core is compared with what is stored, or restarted. A live change made meanwhile may come
  // too early or too late for the next core, so another comparison is owed.
  std::atomic<bool> IsBeingPlanned = false;

  // Held while a live change is made and noted.
  RankedMutex<LockRank::CoreLiveChange> Turn;

 private:
  using Call = std::function<Result<void>(CoreApi&)>;
  using Follow = std::function<void(Roster&)>;
  struct Change {
    LiveSubject Subject;
    LiveNote Wanted;
    LiveCore::Call Call;
    LiveCore::Follow Follow;
    core::LastServed::Change Kept;
  };
  Result<void> change(const std::shared_ptr<Run>& run, Change change);
  std::vector<Result<void>> changeAtOnce(const std::shared_ptr<Run>& run, const std::vector<Change>& changes);
  bool isCurrent(const std::shared_ptr<Run>& run);
  void keep(const Run& run, const std::vector<Change>& changes);
  void keepOut(std::int64_t inboundId, std::span<const AccountChange> changes);
  std::vector<Result<void>> changeDistinct(const std::string& protocol, std::int64_t inboundId,
                                           std::span<const AccountChange> changes);
  static Change addition(const std::string& protocol, const std::string& tag, const json::object& user);
  static Change removal(const std::string& tag, const std::string& name);
  std::optional<json::object> admit(Run& run, const std::string& protocol, const json::object& client,
                                    const People& people);
  Result<InboundConfig> admit(Run& run, const InboundConfig& inbound);
  Result<Built> buildInbound(const Run& run, const InboundConfig& inbound);
  Result<void> addBuilt(const std::shared_ptr<Run>& run, const InboundConfig& inbound, const Built& built);
  Result<void> removeInbound(const std::shared_ptr<Run>& run, const InboundConfig& inbound,
                             const Follow& follow);
  bool awaitsRules(const Run& run);
  bool awaitsComparison(const Run& run, const InboundConfig& inbound);
  bool leaveToComparison();
  void endNow();
  Tell tellOf(const Run& run) const;
  bool beginPause(const std::shared_ptr<Run>& run, const std::string& name);
  void handOver(Run& run);
  static std::vector<Leaver> leaversOf(const Run& run, const std::vector<Visit>& visits, unsigned transports);

  const Sources sources_;
  Pauses pauses_;
  std::atomic<std::chrono::steady_clock::time_point> mayReadFrom_{};
};

}  // namespace core
