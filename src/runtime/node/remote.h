// The runtime for a node: applies changes to another panel, and reads what the synchronization needs from it.
//
// Every call ends after 10 s without progress and fails alone: a node that answers nonsense, too much or not
// at all affects nothing else. Nothing is repeated. runtime/runtime.h tells the kinds of failures; a panel
// that is too old for a call fails it with NodeLacksRoute. PanelRouter creates these objects. Thread-safe.
#pragma once

#include "model/inbounds/host_groups.h"
#include "runtime/node/api.h"
#include "runtime/node/known_inbounds.h"
#include "runtime/node/snapshot.h"
#include "runtime/runtime.h"
#include "store/traffic/ips.h"

namespace runtime {

class Remote final : public Runtime {
 public:
  // `node` is the stored record, or one that is yet to be stored. The transport must outlive the object.
  Remote(::Node node, const NodeTransport& transport)
      : api_(std::move(node), transport), known_(api_.Node.Id) {}

  // The node's record as it was when this object was made.
  const ::Node& Node() const { return api_.Node; }

  std::string Name() const override { return "node:" + Node().Name; }

  Result<void> AddInbound(const Context& context, const Inbound& inbound) override;

  // Succeeds if the node doesn't have the inbound, and if it can't be asked: its reconcile will delete it.
  Result<void> DelInbound(const Context& context, const Inbound& inbound) override;

  // Adds the inbound if the node doesn't have it.
  Result<void> UpdateInbound(const Context& context, const Inbound& old, const Inbound& inbound) override;

  Result<void> SetInboundSubSortIndex(const Context& context, const Inbound& inbound,
                                      std::int64_t index) override;

  // Pushes the whole inbound, whose settings have the user already.
  Result<void> AddUser(const Context& context, const Inbound& inbound, const json::object& user) override;

  // Pushes the whole inbound, whose settings have the user no more.
  Result<void> RemoveUser(const Context& context, const Inbound& inbound, const std::string& email) override;

  Result<void> AddClient(const Context& context, const Inbound& inbound, const Client& client) override;
  Result<void> UpdateUser(const Context& context, const Inbound& inbound, const std::string& oldEmail,
                          const Client& client) override;
  Result<void> DeleteUser(const Context& context, const Inbound& inbound, const std::string& email) override;
  Result<void> DeleteClient(const Context& context, const std::string& email) override;

  Result<void> ResetClientTraffic(const Context& context, const Inbound& inbound,
                                  const std::string& email) override;
  Result<void> ResetClientTraffics(const Context& context, const std::vector<std::string>& emails) override;
  Result<void> ResetInboundTraffic(const Context& context, const Inbound& inbound) override;
  Result<void> ResetAllTraffics(const Context& context) override;

  // Returns all inbounds that the node has.
  Result<std::vector<RemoteInboundOption>> ListInboundOptions(const Context& context);

  // Returns all inbounds that the node has, with their settings.
  Result<std::vector<Inbound>> ListInbounds(const Context& context);

  // Pushes the inbound, unless it was last pushed in this form. Returns whether it was pushed. `isThere` says
  // whether the node has an inbound with its tag.
  Result<bool> ReconcileInbound(const Context& context, const Inbound& inbound, bool isThere);

  // Remembers that the node has this inbound under another tag, which it keeps. Lasts as long as the node
  // lists that tag.
  void AdoptInboundAlias(const std::string& tag, const RemoteInboundOption& there) {
    known_.Adopt(tag, there);
  }

  // Returns the tags that such inbounds have on the node, by their tags here.
  std::map<std::string, std::string> AdoptedInboundAliases() const { return known_.Adopted(); }

  // Remembers an inbound that was taken over from the node as pushed.
  void RecordAdoptedInbound(const Inbound& inbound);

  // The next ReconcileInbound pushes the inbound, whatever was pushed before.
  void ForgetPushedInbound(const std::string& tag) { known_.ForgetPush(tag); }

  void AdvancePushedInbound(const Inbound& old, const Inbound& inbound) override;

  // Fails only if the inbounds can't be read. Whatever else the node doesn't report stays empty.
  Result<TrafficSnapshot> FetchTrafficSnapshot(const Context& context);

  Result<std::vector<HostGroup>> FetchHostGroups(const Context& context);
  Result<std::vector<InboundClientIps>> FetchAllClientIps(const Context& context);
  Result<store::ClientIpsByGuid> FetchClientIpsByGuid(const Context& context);
  Result<std::vector<NodeSummary>> GetDescendants(const Context& context);
  Result<WebCertFiles> GetWebCertFiles(const Context& context);

  Result<void> PushAllClientIps(const Context& context, const std::vector<InboundClientIps>& ips);

  // `traffics` holds each client's total over all panels, by which the node enforces quotas.
  Result<void> PushGlobalClientTraffics(const Context& context, const std::string& masterGuid,
                                        const std::vector<ClientTraffic>& traffics);

  enum class Channel { OfNode, Development };

  // Has the node update its panel. Returns as soon as that has begun.
  Result<void> UpdatePanel(const Context& context, Channel channel);

 private:
  Result<std::int64_t> findInbound(const Context& context, const std::string& tag);
  Result<void> checkAmneziaWGKernel(const Context& context, const Inbound& inbound);
  Result<void> changeClient(const Context& context, const Inbound& inbound, const std::string& path,
                            const NodeBody& body);
  NodeForm formOf(const Inbound& inbound) const;
  Result<void> post(const Context& context, const std::string& path, const NodeBody& body = {});

  NodeApi api_;
  KnownInbounds known_;
};

}  // namespace runtime
