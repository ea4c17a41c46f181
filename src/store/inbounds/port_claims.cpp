/*
 * Keeps, for each machine, a table of who has which forwarded port, filled from the stored
 * settings at the first claim and extended by each claim that succeeds. Claims made through one
 * object therefore see each other before anything is stored. Successful claims are also recorded,
 * so that Repeat can test them against the database as it is then.
 */
#include "store/inbounds/port_claims.h"

#include "base/json/json_members.h"
#include "base/text/text.h"
#include "model/emails.h"
#include "model/protocols/forwarded_ports.h"

namespace store {

Result<void> PortClaims::Claim(db::Handle& handle, const InboundPlace& inbound, const std::string& email,
                               const std::optional<std::string>& forwardedPorts) {
  const std::vector<std::int64_t> ports = ForwardedPorts(forwardedPorts.value_or("")).Expand();
  if (inbound.Protocol != "amneziawg" || ports.empty()) return {};
  const std::int64_t nodeId = inbound.NodeID.value_or(0);
  auto machine = machines_.find(nodeId);
  if (machine == machines_.end()) machine = machines_.emplace(nodeId, TRY(read(handle, nodeId))).first;

  Owners& owners = machine->second;
  const auto isHis = [&](const std::string& owner) { return SamePerson(owner, email); };
  // All ports are tested before one is given away, so a refused list claims nothing. A port that
  // several clients already share is open to each of them.
  for (const std::int64_t port : ports) {
    const std::vector<std::string>& emails = owners[port];
    if (!emails.empty() && std::ranges::none_of(emails, isHis))
      return FailAt({"forwardedPorts", "taken", emails[0]},
                    "amneziawg: port {} is already forwarded to client {}", port, Quoted(emails[0]));
  }
  for (const std::int64_t port : ports) owners[port].push_back(email);
  made_.push_back({inbound, email, *forwardedPorts});
  return {};
}

Result<void> PortClaims::Repeat(db::Handle& handle) const {
  // Starts from an empty object, because the tables read earlier may be out of date by now.
  PortClaims now;
  for (const Made& made : made_) TRY(now.Claim(handle, made.Inbound, made.Email, made.Ports));
  return {};
}

Result<PortClaims::Owners> PortClaims::read(db::Handle& handle, std::int64_t nodeId) {
  Owners owners;
  for (const std::string& text : TRY(handle.Query<std::string>(
           "SELECT settings FROM inbounds WHERE protocol = 'amneziawg' AND COALESCE(node_id, 0) = ?",
           nodeId))) {
    // A cheap search of the text spares parsing large settings in which no client has forwarded
    // ports.
    if (!text.contains("\"forwardedPorts\"")) continue;
    const json::value settings = ParseJson(text, OneBlock()).value_or(nullptr);
    for (const json::value& client : Elements(settings, "clients"))
      for (const std::int64_t port : ForwardedPorts(FindText(client, "forwardedPorts")).Expand())
        owners[port].emplace_back(FindText(client, "email"));
  }
  return owners;
}

}  // namespace store
