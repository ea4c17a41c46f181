#include "runtime/servers/tuic_sync.h"

#include "base/logger.h"
#include "store/inbounds/served.h"
#include "store/inbounds/tags.h"
#include "store/traffic/rows.h"
#include "store/views/core_data.h"

namespace runtime {
namespace {

using servers::tuic::Instance;
using servers::tuic::TuicClientSettings;

// Returns nullopt if the inbound can't be served.
std::optional<Instance> instanceOf(const Inbound& inbound, const store::ReservedTags& reserved) {
  auto instance = servers::tuic::InstanceFromInbound(inbound);
  if (!instance) {
    logger::Warning("tuic: skipping inbound {}: invalid settings JSON", inbound.Id);
    return std::nullopt;
  }
  if (reserved.contains(inbound.Tag)) {
    logger::Warning("tuic: skipping inbound {}: tag conflicts with Xray template", inbound.Id);
    return std::nullopt;
  }
  return *std::move(instance);
}

// Removes the clients that have used up their traffic or time, and tells the others their traffic rows.
Result<void> fitClients(db::Handle& handle, std::vector<Instance>& instances) {
  std::vector<std::string> emails;
  for (const Instance& instance : instances)
    for (const TuicClientSettings& client : instance.Clients) emails.push_back(client.Email);
  const auto disabled = TRY(store::TrafficDisabledEmails(handle, emails));
  const store::TrafficIds ids = TRY(store::TrafficIdsOf(handle, emails));
  for (Instance& instance : instances) {
    std::erase_if(instance.Clients, [&](const auto& client) { return disabled.contains(client.Email); });
    for (TuicClientSettings& client : instance.Clients) {
      const auto id = ids.find(client.Email);
      client.TrafficID = id == ids.end() ? 0 : id->second;
    }
  }
  std::erase_if(instances, [](const Instance& instance) { return instance.Clients.empty(); });
  return {};
}

}  // namespace

Result<void> TuicSync::Apply(std::int64_t inboundId) {
  const std::lock_guard lock(mutex_);
  const std::vector<Instance> instances = TRY(read(inboundId));
  if (!instances.empty()) return sources_.Servers.Ensure(instances.front());
  sources_.Servers.Remove(inboundId);
  return {};
}

Result<std::vector<std::string>> TuicSync::ApplyAll() {
  const std::lock_guard lock(mutex_);
  const std::vector<Instance> instances = TRY(read({}));
  sources_.Servers.Reconcile(instances);
  std::vector<std::string> tags;
  for (const Instance& instance : instances) tags.push_back(instance.Tag);
  return tags;
}

Result<std::vector<Instance>> TuicSync::read(std::optional<std::int64_t> inboundId) const {
  std::vector<Instance> instances;
  const std::vector<Inbound> inbounds = TRY(store::GetServedInbounds(sources_.Database, "tuic", inboundId));
  if (inbounds.empty()) return instances;
  const store::ReservedTags reserved = TRY(store::GetReservedTags(sources_.Settings));
  for (const Inbound& inbound : inbounds)
    if (auto instance = instanceOf(inbound, reserved)) instances.push_back(*std::move(instance));
  TRY(fitClients(sources_.Database, instances));
  return instances;
}

}  // namespace runtime
