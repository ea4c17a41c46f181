// Knows what only the running panel can tell of whether clients are served: a stopped core, nodes that don't
// answer, inbounds that are left out, certificates that apps don't know yet, and who is beyond his limits.
// Thread-safe.
//
//   const auto services = TRY(hindrances.ServicesOf({"ann"}));  // as pages, bots, apps and the API tell it
#pragma once

#include <set>

#include "base/threads/guarded.h"
#include "core/service.h"
#include "db/handle.h"
#include "host/status.h"
#include "model/clients/service.h"
#include "model/node.h"
#include "model/node_service.h"

namespace host {

class Hindrances {
 public:
  // None of the functions may block, except for GetRefusals, which may read the database.
  struct Sources {
    db::Handle& Database;
    const core::XrayService& Xray;

    // Returns the inbounds that the panel's own servers can't serve.
    std::function<core::RefusedInbounds()> GetUnserved;

    // Returns how the nodes serve their clients, by node id.
    std::function<std::map<std::int64_t, NodeService>()> GetNodes;

    // Returns the clients whom this panel keeps within their IP limits.
    std::function<std::set<std::string>()> GetBeyondIPs;

    // See store::Devices::RefusalsOf.
    std::function<Result<std::map<std::string, DeviceRefusals>>(const std::vector<std::string>& subIds)>
        GetRefusals;
  };
  Hindrances(Sources sources, Clock clock) : sources_(std::move(sources)), clock_(std::move(clock)) {}

  // Looks at the core, the nodes and the certificates. A job calls it every 5 s. What may pass by itself,
  // such as a restart of the core or a lost probe, counts only when it lasts. Returns whether it found
  // anything else than the last time, also about IP limits.
  bool Look();

  // Returns by email how the clients are served now. Omits those who are not in the directory.
  Result<std::unordered_map<std::string, ClientService>> ServicesOf(
      const std::vector<std::string>& emails) const;

  // Returns the ids of the inbounds where nobody is served now, though they are enabled.
  std::vector<std::int64_t> Unserving() const;

  // Returns the nodes that serve nobody, and the inbounds that nodes leave out. What the operator has
  // switched off is no trouble.
  host::Troubles Troubles() const;

  // Returns the clients who are kept within their IP limits, here or on a node.
  std::set<std::string> BeyondIPs() const;

 private:
  // By inbound id, when they were told of the certificate that they know.
  using RefusedApps = std::unordered_map<std::int64_t, std::vector<ToldPeriod>>;

  struct Seen {
    std::unordered_map<std::int64_t, std::string_view> Inbounds;  // what hinders them, by id
    RefusedApps Refused;
    std::set<std::string> BeyondIPs;  // on nodes
    host::Troubles Troubles;  // of nodes

    bool operator==(const Seen&) const = default;
  };

  Result<void> lookAtCore(Seen& seen);
  Result<void> lookAtNodes(Seen& seen) const;
  Result<void> lookAtNode(const Node& node, const NodeService& service, Seen& seen) const;
  Result<RefusedApps> appsRefusedForCertificates();
  static void note(std::string_view hindrance, const std::vector<std::int64_t>& inbounds, Seen& seen);

  const Sources sources_;
  const Clock clock_;
  Guarded<Seen> seen_;

  // Only Look uses them.
  int stopped_ = 0;  // looks in a row without a running core
  std::set<std::string> beyondIPs_;  // on this panel, at the last look
  RefusedApps refused_;
  UnixMs certificatesReadAt_ = 0;
};

}  // namespace host
