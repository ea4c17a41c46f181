#include "changes/clients/resets.h"

#include "base/logger.h"
#include "base/text.h"
#include "model/emails.h"
#include "store/directory/rows.h"
#include "store/inbounds/rows.h"
#include "store/nodes/marks.h"
#include "store/traffic/resets.h"
#include "store/traffic/rows.h"

namespace changes {
namespace {

using Emails = std::vector<std::string>;

Result<void> markNodesDirty(store::Write& write, const std::vector<std::int64_t>& inboundIds) {
  for (const auto& [id, place] : TRY(store::FindInboundPlaces(write, inboundIds)))
    TRY(store::MarkNodeDirty(write, place.NodeID));
  return {};
}

}  // namespace

ClientResets::ClientResets(db::Database& database, store::Writer& writer, InboundClients& inbounds,
                           BulkClients& bulk, Hooks hooks)
    : database_(database), writer_(writer), inbounds_(inbounds), bulk_(bulk), hooks_(std::move(hooks)) {}

Result<void> ClientResets::ResetTrafficByEmail(const std::string& email) {
  if (email.empty()) return Fail("client email is required\n");
  const ClientRecord client = TRY(store::GetRecordByEmail(database_, email));
  const auto inboundIds = TRY(store::GetInboundIdsForRecord(database_, client.Id));
  bool wasOff = false;
  const auto nodeIds = TRY(writer_.Run([&](store::Write& write) -> Result<std::vector<std::int64_t>> {
    wasOff = !TRY(store::TrafficDisabledEmails(write, {email})).empty();
    const std::int64_t rows = TRY(store::ResetClientTraffics(write, {email}));
    if (!rows && !inboundIds.empty()) return Fail("client {} has no traffic", Quoted(email));
    TRY(store::StampTrafficReset(write, inboundIds, write.Now));
    TRY(markNodesDirty(write, inboundIds));
    return store::QueueNodeResets(write, {email});
  }));
  hooks_.ResetMtprotoQuotas({email});
  hooks_.DeliverNodeResets(nodeIds);
  if (wasOff)
    for (const std::int64_t id : inboundIds) inbounds_.Readmit(id, email);
  if (!client.Enable) enableAgain({email}, "auto-enable client during traffic reset");
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

Result<std::int64_t> ClientResets::BulkResetTraffic(const Emails& emails) {
  const Emails names = TrimmedUniqueEmails(emails);
  if (names.empty()) return 0;
  const auto records = TRY(store::ClientRecordsByEmail(database_, names));
  std::vector<std::int64_t> nodeIds;
  const std::int64_t rows = TRY(writer_.Run([&](store::Write& write) -> Result<std::int64_t> {
    nodeIds = TRY(store::QueueNodeResets(write, names));
    return store::ResetClientTraffics(write, names);
  }));
  hooks_.ResetMtprotoQuotas(names);
  hooks_.DeliverNodeResets(nodeIds);
  Emails disabled = names;
  std::erase_if(disabled, [&](const std::string& email) {
    const auto record = records.find(email);
    return record == records.end() || record->second.Enable;
  });
  enableAgain(disabled, "auto-enable client during bulk traffic reset");
  hooks_.NeedRestart();
  hooks_.NotifyPages(Stale::Clients);
  return rows;
}

Result<void> ClientResets::ResetAllClientTraffics(std::optional<std::int64_t> inboundId) {
  Emails emails;
  Emails outOfQuota;
  std::vector<std::int64_t> nodeIds;
  TRY(writer_.Run([&](store::Write& write) -> Result<void> {
    emails = TRY(inboundId ? store::AttachedEmails(write, *inboundId) : store::EmailsWithTraffic(write));
    if (emails.empty()) return {};
    outOfQuota = TRY(store::QuotaDisabledEmails(write, emails));
    TRY(store::ResetClientTraffics(write, emails));
    nodeIds = TRY(store::QueueNodeResets(write, emails));
    const UnixMs moment = write.Now / 1000 * 1000;
    return inboundId ? store::StampTrafficReset(write, {*inboundId}, moment)
                     : store::StampTrafficResetOfAll(write, moment);
  }));
  if (emails.empty()) return {};
  hooks_.ResetMtprotoQuotas(emails);
  hooks_.DeliverNodeResets(nodeIds);
  enableAgain(outOfQuota, "re-enable depleted clients after resetting inbound traffic");
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

Result<void> ClientResets::ResetAllTraffics() {
  Emails outOfQuota;
  std::vector<std::int64_t> nodeIds;
  const std::int64_t rows = TRY(writer_.Run([&](store::Write& write) -> Result<std::int64_t> {
    outOfQuota = TRY(store::QuotaDisabledEmails(write));
    nodeIds = TRY(store::QueueAllNodeResets(write));
    return store::ResetAllClientTraffics(write);
  }));
  hooks_.ResetAllMtprotoQuotas();
  hooks_.DeliverNodeResets(nodeIds);
  enableAgain(outOfQuota, "re-enable depleted clients after resetting all traffic");
  if (rows > 0) hooks_.NeedRestart();
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

Result<void> ClientResets::ResetClientTrafficByEmail(const std::string& email) {
  TRY(writer_.Run([&](store::Write& write) { return store::ResetClientTraffics(write, {email}); }));
  hooks_.ResetMtprotoQuotas({email});
  return {};
}

Result<void> ClientResets::UpdateClientTrafficByEmail(const std::string& email, std::int64_t up,
                                                      std::int64_t down) {
  TRY(writer_.Run(
      [&](store::Write& write) { return store::UpdateClientTrafficByEmail(write, email, up, down); }));
  hooks_.NotifyPages(Stale::Clients);
  return {};
}

// The reset is already committed, so a failure is only logged.
void ClientResets::enableAgain(const Emails& emails, const char* action) {
  if (emails.empty()) return;
  const auto enabled = bulk_.BulkSetEnable(emails, true);
  if (!enabled) return logger::Warning("Failed to {}: {}", action, enabled.error().Text);
  if (enabled->Skipped.empty()) return;
  const SkippedClient& first = enabled->Skipped.front();
  logger::Warning("Failed to {}: {} of {} stay off, such as {}: {}", action, enabled->Skipped.size(),
                  emails.size(), first.Email, first.Reason);
}

}  // namespace changes
