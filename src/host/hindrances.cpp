/*
 * Gathers what keeps clients from being served, and answers questions about it from the last
 * result. Look fills a new Seen from the core, the nodes and the certificates, and replaces the
 * shared one only when all three could be read, so readers on other threads never meet a
 * half-filled one. BeyondIPs and ServicesOf add what the sources tell at the moment of the call.
 * Node id 0 stands for the panel itself.
 */
#include "host/hindrances.h"

#include "base/logging/logger.h"
#include "base/maps.h"
#include "base/text/text.h"
#include "model/inbounds/certificates.h"
#include "model/inbounds/tags.h"
#include "store/inbounds/rows.h"
#include "store/nodes/rows.h"
#include "store/traffic/lifecycle.h"
#include "store/views/service.h"

namespace host {
namespace {

// How many looks or probes in a row, 5 s apart, must find the same.
constexpr int lasting = 3;

constexpr std::chrono::minutes betweenCertificates(1);  // they are read from long rows

// What a node's core has said may have line breaks of its own.
void addLine(std::string& text, std::string line) {
  // Keeps one trouble on one line, since line breaks separate the entries.
  std::ranges::replace(line, '\n', ' ');
  if (!text.empty()) text += '\n';
  text += line;
}

}  // namespace

bool Hindrances::Look() {
  Seen seen;
  // A lambda, so that TRY can leave at the first failure and Look still decides what to return.
  const auto looked = [&]() -> Result<void> {
    TRY(lookAtCore(seen));
    TRY(lookAtNodes(seen));
    seen.Refused = TRY(appsRefusedForCertificates());
    return {};
  };
  // What was seen last goes on to count while the database can't be read.
  if (logger::WarnIfFailed(looked(), "what keeps clients from being served")) return false;
  std::set<std::string> beyondIPs = sources_.GetBeyondIPs();
  // Must come before the moves below, which give away both values that are compared.
  const bool isNews = seen != seen_.Get() || beyondIPs != beyondIPs_;
  beyondIPs_ = std::move(beyondIPs);
  seen_.Set(std::move(seen));
  return isNews;
}

void Hindrances::note(std::string_view hindrance, const std::vector<std::int64_t>& inbounds, Seen& seen) {
  // emplace keeps the first hindrance of an inbound. So the callers note the wider one first: an
  // inbound behind a stopped core stays CoreStopped, even if it is also left out.
  for (const std::int64_t id : inbounds) seen.Inbounds.emplace(id, hindrance);
}

Result<void> Hindrances::lookAtCore(Seen& seen) {
  const core::Health health = sources_.Xray.GetHealth();
  // Two looks without a serving core count for nothing, the third notes the hindrance, and a
  // single good look starts again at 0.
  stopped_ = health.Serves ? 0 : stopped_ + 1;
  if (stopped_ >= lasting)
    note(Hindrance::CoreStopped, TRY(store::InboundsThroughCore(sources_.Database, 0)), seen);
  std::vector<std::string> tags;
  for (const core::RefusedInbounds& unserved : {health.LeftOut, sources_.GetUnserved()})
    for (const core::RefusedPart& inbound : unserved) tags.push_back(inbound.Tag);
  for (const auto& [_, id] : TRY(store::InboundsOn(sources_.Database, 0, tags)))
    note(Hindrance::LeftOut, {id}, seen);
  return {};
}

// Of a node that the operator has switched off, nothing is known but whether it was away by then.
Result<void> Hindrances::lookAtNodes(Seen& seen) const {
  const std::map<std::int64_t, NodeService> services = sources_.GetNodes();
  // An enabled node of which GetNodes tells nothing is passed over: it is neither served nor
  // hindered as far as is known here.
  for (const Node& node : TRY(store::GetNodes(sources_.Database)))
    if (const auto service = services.find(node.Id); node.Enable && service != services.end())
      TRY(lookAtNode(node, service->second, seen));
    else if (!node.Enable && node.Status == "offline")
      note(Hindrance::ServerAway, TRY(store::InboundsOn(sources_.Database, node.Id)), seen);
  return {};
}

Result<void> Hindrances::lookAtNode(const Node& node, const NodeService& service, Seen& seen) const {
  db::Handle& database = sources_.Database;
  // One line for the node, even if both counts have reached the limit.
  if (service.Unanswered >= lasting || service.Stopped >= lasting)
    addLine(seen.Troubles[Part::Nodes], node.Name);
  if (service.Unanswered >= lasting) {
    note(Hindrance::ServerAway, TRY(store::InboundsOn(database, node.Id)), seen);
    // What a silent node told of its core, its inbounds and its clients is not used. All its
    // inbounds are noted as away already.
    return {};
  }
  if (service.Stopped >= lasting)
    note(Hindrance::CoreStopped, TRY(store::InboundsThroughCore(database, node.Id)), seen);
  for (const auto& [tag, reason] : service.LeftOut)
    for (const auto& [known, id] :
         TRY(store::InboundsOn(database, node.Id, {tag, OtherTagForm(tag, node.Id)}))) {
      note(Hindrance::LeftOut, {id}, seen);
      addLine(seen.Troubles[Part::LeftOut], fmt::format("inbound {}: {}", Quoted(known), reason));
    }
  // Of others, a hacked node could tell anything.
  const std::vector<std::int64_t> there = TRY(store::InboundsOn(database, node.Id));
  for (const store::Attachment& client : TRY(store::AttachmentsOf(database, service.BeyondIPs)))
    if (std::ranges::count(there, client.InboundId)) seen.BeyondIPs.insert(client.Email);
  return {};
}

Result<Hindrances::RefusedApps> Hindrances::appsRefusedForCertificates() {
  const UnixMs now = clock_();
  // Look runs every 5 s, so most looks return the map of an earlier one. If the read below fails,
  // the time isn't advanced and the next look tries again; the emptied map isn't shown, as Look
  // then keeps the old Seen.
  if (!IsRecent(now, certificatesReadAt_, betweenCertificates)) {
    refused_.clear();
    for (const Inbound& inbound : TRY(store::GetShownCertificates(sources_.Database)))
      if (auto told = RefusedBy(inbound, now); !told.empty()) refused_[inbound.Id] = std::move(told);
    certificatesReadAt_ = now;
  }
  return refused_;
}

std::vector<std::int64_t> Hindrances::Unserving() const {
  const auto seen = seen_.Lock();
  return KeysOf(seen->Inbounds);
}

host::Troubles Hindrances::Troubles() const {
  const auto seen = seen_.Lock();
  return seen->Troubles;
}

std::set<std::string> Hindrances::BeyondIPs() const {
  // Asked before seen_ is locked, so that no foreign code runs under the lock.
  std::set<std::string> emails = sources_.GetBeyondIPs();
  const auto seen = seen_.Lock();
  emails.insert(seen->BeyondIPs.begin(), seen->BeyondIPs.end());
  return emails;
}

Result<std::unordered_map<std::string, ClientService>> Hindrances::ServicesOf(
    const std::vector<std::string>& emails) const {
  // One moment serves both for reading the facts and for judging them, so that a period can't end
  // in between.
  const UnixMs now = clock_();
  std::unordered_map<std::string, ClientService> services;
  if (emails.empty()) return services;
  auto stored = TRY(store::ReadServiceFacts(sources_.Database, emails, now));
  const std::set<std::string> beyondIPs = sources_.GetBeyondIPs();
  {
    // Locked only while the last look is copied into the facts. The database is read before, and
    // GetRefusals, which may read it too, is called after, so that neither holds up Look or other
    // readers.
    const auto seen = seen_.Lock();
    for (auto& [email, client] : stored) {
      for (ServiceFacts::Place& place : client.Facts.Places) {
        place.Hindrance = ValueIn(seen->Inbounds, place.Inbound).value_or("");
        // Added to the refusals that the stored facts may already hold, not put in their place.
        if (const auto refused = seen->Refused.find(place.Inbound); refused != seen->Refused.end())
          place.Refused.insert(place.Refused.end(), refused->second.begin(), refused->second.end());
      }
      client.Facts.IsBeyondIPs = beyondIPs.contains(email) || seen->BeyondIPs.contains(email);
    }
  }
  // Asks for all subscriptions at once. Clients with the same SubID get the same refusals, and
  // those without an entry get an empty DeviceRefusals.
  std::vector<std::string> subIds;
  for (const auto& [email, client] : stored) subIds.push_back(client.SubID);
  const std::map<std::string, DeviceRefusals> refused = TRY(sources_.GetRefusals(subIds));
  for (auto& [email, client] : stored) {
    client.Facts.Refused = ValueIn(refused, client.SubID).value_or(DeviceRefusals());
    services.emplace(email, ServiceOf(client.Facts, now));
  }
  return services;
}

}  // namespace host
