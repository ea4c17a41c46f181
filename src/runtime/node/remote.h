// The runtime for a node: applies changes to another panel, and reads what the synchronization needs from it.
//
// Every call ends after 10 s without progress and fails alone: a node that answers nonsense, too much or not
// at all affects nothing else. Nothing is repeated. runtime/runtime.h tells the kinds of failures; a panel
// that is too old for a call fails it with NodeLacksRoute. PanelRouter creates these objects. Thread-safe.
#pragma once

#include <shared_mutex>
#include <thread>

#include "base/mutex.h"
#include "model/inbounds/host_groups.h"
#include "model/traffic/rows.h"
#include "runtime/node/api.h"
#include "runtime/node/snapshot.h"
#include "runtime/runtime.h"
#include "store/clients/told_clients.h"
#include "store/traffic/calendars.h"
#include "store/traffic/ips.h"

namespace runtime {

class Remote final : public Runtime {
 public:
  // Returns the id that the node gives one of this panel's inbounds, or 0 if that isn't known yet.
  using IdThere = std::function<Result<std::int64_t>(std::int64_t inboundId)>;

  // See store::ClientsToTell.
  using ClientsToTell =
      std::function<Result<store::ToldClients>(std::int64_t inboundId, const std::string& email)>;

  // See store::MarksThere.
  using MarksThere = std::function<Result<std::string>()>;

  // `node` is the stored record, or one that is yet to be stored. The transport must outlive the object.
  Remote(
      ::Node node, const NodeTransport& transport, IdThere idThere = [](auto) { return 0; },
      ClientsToTell clientsToTell = [](auto, auto&) { return store::ToldClients(); },
      MarksThere marksThere = [] { return ""; })
      : api_(std::move(node), transport),
        idThere_(std::move(idThere)),
        clientsToTell_(std::move(clientsToTell)),
        marksThere_(std::move(marksThere)) {}

  // The node's record as it was when this object was made.
  const ::Node& Node() const { return api_.Node; }

  std::string Name() const override { return "node:" + Node().Name; }

  // Changes of stored inbounds. They fail for one that the node hasn't reported yet, which is left to its
  // synchronization.

  // Succeeds if the node doesn't have the inbound. Leaves one to the node's reconcile that the node hasn't
  // reported yet, or that it may keep as its own.
  Result<void> DelInbound(const Context& context, const Inbound& inbound) override;

  // Only tells the node whether the inbound is enabled.
  Result<void> UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) override;

  Result<void> SetInboundSubSortIndex(const Context& context, const Inbound& inbound,
                                      std::int64_t index) override;

  Result<void> AddClient(const Context& context, const Inbound& inbound, const Client& client) override;
  Result<void> UpdateClient(const Context& context, const Inbound& inbound, const Client& before,
                            const Client& client) override;
  Result<void> DetachClient(const Context& context, const Inbound& inbound, const Client& client) override;
  Result<void> DeleteClient(const Context& context, const Client& client) override;

  Result<std::vector<std::string>> ResetClientTraffics(const Context& context,
                                                       const std::vector<std::string>& emails,
                                                       const std::string& key) override;
  Result<void> ResetInboundTraffic(const Context& context, const Inbound& inbound) override;
  Result<void> ResetAllTraffics(const Context& context) override;

  // Fails: a node gets whole inbounds with its synchronization.
  Result<void> AddInbound(const Context&, const Inbound&) override { return leftToSync(); }

  // Fails: a node gets its clients one by one, or with the whole inbound.
  std::vector<Result<void>> ChangeAccounts(const Context&, const Inbound&,
                                           const std::vector<core::AccountChange>& changes) override {
    return std::vector<Result<void>>(changes.size(), leftToSync());
  }

  // While one of these lives, changes of other threads succeed at once, and are made in their order when it
  // ends. A node has at most one. The context is for these calls.
  class [[nodiscard]] Hold {
   public:
    Hold(Remote& remote, const Context& context);
    ~Hold();

   private:
    Remote& remote_;
    const Context context_;
  };

  // Whole inbounds, for the reconcile. `tag` is the one that they are to have on the node.

  Result<void> PushNew(const Context& context, const Inbound& inbound, const std::string& tag);

  // Replaces the node's inbound `idThere`, unless that was last pushed in this form. Returns whether it was
  // replaced. `seen` is the StateOf the node's inbound as last reported, or "". Fails with ChangedOnNode if
  // it has changed there since.
  Result<bool> Push(const Context& context, std::int64_t idThere, const Inbound& inbound,
                    const std::string& tag, const std::string& seen);

  Result<void> Delete(const Context& context, std::int64_t idThere);

  // Remembers that the node has the inbound in this form.
  void NotePushed(const Inbound& inbound, const std::string& tag);

  void AdvancePushedInbound(const Inbound& old, const Inbound& inbound) override;

  // The next Push replaces the inbound, whatever was pushed before.
  void ForgetPushed(std::int64_t inboundId);

  // Returns all inbounds that the node has.
  Result<std::vector<RemoteInboundOption>> ListInboundOptions(const Context& context);

  // Returns all inbounds that the node has, with their settings.
  Result<std::vector<Inbound>> ListInbounds(const Context& context);

  // Fails only if the inbounds can't be read. Whatever else the node doesn't report stays empty.
  Result<TrafficSnapshot> FetchTrafficSnapshot(const Context& context, const std::string& masterGuid = "");

  // See store/nodes/sync_marks.h.
  Result<void> LeaveMark(const Context& context, const std::string& masterGuid, const std::string& mark);
  Result<std::string> FetchMark(const Context& context, const std::string& masterGuid);

  // See store/traffic/calendars.h. Returns the time zone by which the node goes.
  Result<std::string> TellCalendar(const Context& context, const store::MasterCalendar& calendar);

  // Whether the latest call got no answer.
  bool IsSilent() const { return api_.IsSilent(); }

  Result<std::vector<HostGroup>> FetchHostGroups(const Context& context);
  Result<std::vector<InboundClientIps>> FetchAllClientIps(const Context& context);
  Result<store::ClientIpsByGuid> FetchClientIpsByGuid(const Context& context);
  Result<std::vector<NodeSummary>> GetDescendants(const Context& context);
  Result<WebCertFiles> GetWebCertFiles(const Context& context);

  Result<void> PushAllClientIps(const Context& context, const std::vector<InboundClientIps>& ips);

  // `traffics` holds each client's total over all panels, by which the node enforces quotas.
  Result<void> PushGlobalClientTraffics(const Context& context, const std::string& masterGuid,
                                        const std::vector<ClientGlobalTraffic>& traffics);

  // Returns what was pushed so, see store::GlobalTrafficSince.
  Result<std::vector<ClientGlobalTraffic>> FetchGlobalClientTraffics(const Context& context,
                                                                     const std::string& masterGuid,
                                                                     UnixMs since);

  enum class Channel { OfNode, Development };

  // Has the node update its panel. Returns as soon as that has begun.
  Result<void> UpdatePanel(const Context& context, Channel channel);

 private:
  // The form in which an inbound was last pushed.
  struct Pushed {
    std::string Fingerprint;
    std::string Tag;

    bool operator==(const Pushed&) const = default;
  };

  struct Call {
    std::string Path;
    NodeBody Body;
  };

  static Result<void> leftToSync() { return Fail("it is left to the node's synchronization"); }
  Result<std::int64_t> idOf(const Inbound& inbound) const;
  Result<std::string> toldWith(const Inbound& inbound, const std::string& email = "") const;
  Result<void> checkAmneziaWGKernel(const Context& context, const Inbound& inbound);
  Result<void> setField(const Context& context, const Inbound& inbound, const std::string& path,
                        const NodeBody& body);
  Result<void> changeClient(const Context& context, const Inbound& inbound, const std::string& path,
                            const NodeBody& body);
  std::optional<Call> nextWaiting(std::size_t sent);
  void awaitChanges();
  void forgetAllPushed();
  Result<void> post(const Context& context, const std::string& path, const NodeBody& body = {});
  Result<NodeJson> change(const Context& context, const std::string& path, NodeBody body);
  Result<void> tell(const Context& context, const std::string& path, const NodeBody& body = {});

  NodeApi api_;
  const IdThere idThere_;
  const ClientsToTell clientsToTell_;
  const MarksThere marksThere_;

  std::shared_timed_mutex underWay_;  // shared by changes of single clients and inbounds

  Mutex mutex_;
  std::map<std::int64_t, Pushed> pushed_ GUARDED_BY(mutex_);  // by id here
  std::map<std::int64_t, std::string> refusedStates_ GUARDED_BY(mutex_);  // see Push, by id here
  std::thread::id holder_ GUARDED_BY(mutex_);
  std::vector<Call> waiting_ GUARDED_BY(mutex_);  // for the end of the Hold
};

}  // namespace runtime
