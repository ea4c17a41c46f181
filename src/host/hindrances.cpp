#include "host/hindrances.h"

#include "base/logging/logger.h"
#include "base/maps.h"
#include "model/inbounds/tags.h"
#include "store/views/service.h"

namespace host {
namespace {

// How many looks or probes in a row, 5 s apart, must find the same.
constexpr int lasting = 3;

constexpr std::chrono::minutes betweenCertificates(1);  // they are read from long rows

}  // namespace

void Hindrances::Look() {
  Seen seen;
  const auto looked = [&]() -> Result<void> {
    TRY(lookAtCore(seen));
    for (const auto& [id, node] : sources_.GetNodes()) TRY(lookAtNode(id, node, seen));
    seen.EndedCertificates = TRY(endedCertificates());
    return {};
  };
  // What was seen last goes on to count while the database can't be read.
  if (!logger::WarnIfFailed(looked(), "what keeps clients from being served")) seen_.Set(std::move(seen));
}

void Hindrances::note(std::string_view hindrance, const std::vector<std::int64_t>& inbounds, Seen& seen) {
  for (const std::int64_t id : inbounds) seen.Inbounds.emplace(id, hindrance);
}

Result<void> Hindrances::lookAtCore(Seen& seen) {
  const core::Health health = sources_.Xray.GetHealth();
  stopped_ = health.Serves ? 0 : stopped_ + 1;
  if (stopped_ >= lasting)
    note(Hindrance::CoreStopped, TRY(store::InboundsThroughCore(sources_.Database, 0)), seen);
  std::vector<std::string> tags;
  for (const core::RefusedInbounds& unserved : {health.LeftOut, sources_.GetUnserved()})
    for (const core::RefusedPart& inbound : unserved) tags.push_back(inbound.Tag);
  if (!tags.empty()) note(Hindrance::LeftOut, TRY(store::InboundsOn(sources_.Database, 0, tags)), seen);
  return {};
}

Result<void> Hindrances::lookAtNode(std::int64_t id, const NodeService& node, Seen& seen) const {
  db::Handle& database = sources_.Database;
  if (node.Unanswered >= lasting) {
    note(Hindrance::ServerAway, TRY(store::InboundsOn(database, id)), seen);
    return {};
  }
  if (node.Stopped >= lasting)
    note(Hindrance::CoreStopped, TRY(store::InboundsThroughCore(database, id)), seen);
  std::vector<std::string> tags = node.LeftOut;
  for (const std::string& tag : node.LeftOut) tags.push_back(OtherTagForm(tag, id));
  if (!tags.empty()) note(Hindrance::LeftOut, TRY(store::InboundsOn(database, id, tags)), seen);
  seen.BeyondIPs.insert(node.BeyondIPs.begin(), node.BeyondIPs.end());
  return {};
}

Result<std::unordered_map<std::int64_t, UnixMs>> Hindrances::endedCertificates() {
  const UnixMs now = clock_();
  if (!IsRecent(now, certificatesReadAt_, betweenCertificates)) {
    endedCertificates_ = TRY(store::FindEndedCertificates(sources_.Database, now));
    certificatesReadAt_ = now;
  }
  return endedCertificates_;
}

std::set<std::string> Hindrances::BeyondIPs() const {
  std::set<std::string> emails = sources_.GetBeyondIPs();
  emails.merge(seen_.Get().BeyondIPs);
  return emails;
}

Result<std::unordered_map<std::string, ClientService>> Hindrances::ServicesOf(
    const std::vector<std::string>& emails) const {
  const UnixMs now = clock_();
  std::unordered_map<std::string, ClientService> services;
  if (emails.empty()) return services;
  auto stored = TRY(store::ReadServiceFacts(sources_.Database, emails, now));
  const std::set<std::string> beyondIPs = BeyondIPs();
  const Seen seen = seen_.Get();
  for (auto& [email, client] : stored) {
    ServiceFacts& facts = client.Facts;
    for (ServiceFacts::Place& place : facts.Places) {
      place.Hindrance = ValueIn(seen.Inbounds, place.Inbound).value_or("");
      place.CertificateEnd = ValueIn(seen.EndedCertificates, place.Inbound).value_or(0);
    }
    facts.IsBeyondIPs = beyondIPs.contains(email);
    facts.IsBeyondDevices = client.HasAllDevices && sources_.HasRefusedDevice(client.SubID);
    services.emplace(email, ServiceOf(facts, now));
  }
  return services;
}

}  // namespace host
