#include "changes/traffic/ldap_sync.h"

#include <unordered_set>

#include "base/logger.h"
#include "base/text.h"
#include "db/expressions.h"
#include "net/ldap.h"
#include "store/directory/rows.h"
#include "store/inbounds/tags.h"
#include "store/panel/users.h"
#include "store/traffic/limits.h"

namespace changes {
namespace {

constexpr std::size_t leastRetention = 50;  // percent
constexpr std::int64_t gibibyte = 1 << 30;
constexpr UnixMs day = 86'400'000;
constexpr std::int64_t mostDays = 1'000'000;

// Unlike GetAllSetting, fails for a value that can't be read. With a default in place of the password or the
// inverted flag, the job would lock out the wrong clients.
template <auto... members>
Result<AllSetting> readExactly(const store::Settings& stored) {
  AllSetting settings;
  std::vector<Error> errors;
  const auto take = [&](auto& member, const auto& value) {
    if (value) member = *value;
    else errors.push_back(value.error());
  };
  (take(settings.*members, stored.Get<members>()), ...);
  if (!errors.empty()) return tl::unexpected(errors.front());
  return settings;
}

Result<AllSetting> readLdapSettings(const store::Settings& stored) {
  using S = AllSetting;
  return readExactly<&S::LdapHost, &S::LdapPort, &S::LdapUseTLS, &S::LdapInsecureSkipVerify, &S::LdapBindDN,
                     &S::LdapPassword, &S::LdapBaseDN, &S::LdapUserFilter, &S::LdapUserAttr,
                     &S::LdapVlessField, &S::LdapFlagField, &S::LdapTruthyValues, &S::LdapInvertFlag,
                     &S::LdapInboundTags, &S::LdapAutoCreate, &S::LdapAutoDelete, &S::LdapDefaultTotalGB,
                     &S::LdapDefaultExpiryDays, &S::LdapDefaultLimitIP>(stored);
}

net::LdapFlags flagsOf(const AllSetting& settings) {
  net::LdapFlags flags{
      .Attribute = settings.LdapFlagField.empty() ? settings.LdapVlessField : settings.LdapFlagField,
      .TruthyValues = CommaList(settings.LdapTruthyValues),
      .Invert = settings.LdapInvertFlag};
  if (flags.TruthyValues.empty()) flags.TruthyValues = {"true", "1", "yes", "on"};
  return flags;
}

Client buildClient(const std::string& email, const AllSetting& settings, UnixMs now) {
  const std::int64_t days = std::min(settings.LdapDefaultExpiryDays, mostDays);
  const auto quota = std::clamp<std::int64_t>(settings.LdapDefaultTotalGB, 0, db::LargestCounter / gibibyte);
  return {.Email = email,
          .LimitIP = settings.LdapDefaultLimitIP,
          .TotalGB = quota * gibibyte,
          .ExpiryTime = days > 0 ? now + days * day : 0,
          .Enable = true};
}

}  // namespace

void LdapSyncJob::Run(const Context& context) {
  const auto isEnabled = sources_.Settings.Get<&AllSetting::LdapEnable>();
  if (!isEnabled) logger::Warning("LDAP disabled or failed to fetch flag: {}", isEnabled.error().Text);
  if (!isEnabled.value_or(false)) return;
  logger::Info("LDAP sync job started");
  if (const auto synced = sync(context); !synced) logger::Warning("{}", synced.error().Text);
}

Result<void> LdapSyncJob::sync(const Context& context) {
  const auto settings = readLdapSettings(sources_.Settings);
  if (!settings) return Wrap(settings.error(), "Failed to read the LDAP settings");
  const auto users = net::FetchVlessFlags(context, store::LdapServerOf(*settings), flagsOf(*settings));
  if (!users) return Wrap(users.error(), "LDAP fetch failed");
  logger::Info("Fetched {} LDAP flags", users->size());
  const auto targets = findTargets(CommaList(settings->LdapInboundTags));
  if (!targets) return Wrap(targets.error(), "Failed to get inbounds");

  if (!targets->Ids.empty()) {
    const auto plan = planFor(*users);
    if (!plan) return Wrap(plan.error(), "Failed to get the clients of LDAP users");
    if (settings->LdapAutoCreate) createClients(plan->Missing, *settings, *targets);
    batchSetEnable(plan->Enable, true);
    batchSetEnable(plan->Disable, false);
  }
  if (settings->LdapAutoDelete) {
    if (!autoDeleteSafeForFetch(users->size())) return {};
    for (std::size_t i = 0; i < targets->Ids.size(); ++i)
      deleteClientsNotInLDAP(targets->Ids[i], targets->Tags[i], *users);
  }
  lastFlagCount_ = users->size();
  return {};
}

Result<LdapSyncJob::Targets> LdapSyncJob::findTargets(const std::vector<std::string>& tags) {
  Targets targets;
  for (const std::string& tag : tags) {
    const auto id = TRY(store::FindInboundIdByTag(sources_.Database, tag));
    if (!id) logger::Warning("LDAP inbound tag {} does not match any inbound", tag);
    if (!id) continue;
    targets.Ids.push_back(*id);
    targets.Tags.push_back(tag);
  }
  return targets;
}

Result<LdapSyncJob::Plan> LdapSyncJob::planFor(const Users& users) {
  std::vector<std::string> emails;
  for (const auto& [email, isAllowed] : users) emails.push_back(email);
  const auto clients = TRY(store::ClientRecordsByEmail(sources_.Database, emails));
  std::vector<std::int64_t> ids;
  for (const auto& [email, client] : clients) ids.push_back(client.Id);
  const auto attached = TRY(store::GetInboundIdsForRecords(sources_.Database, ids));

  Plan plan;
  for (const auto& [email, isAllowed] : users) {
    const auto client = clients.find(email);
    const bool exists = client != clients.end() && attached.contains(client->second.Id);
    if (!exists && isAllowed) plan.Missing.push_back(email);
    if (exists && client->second.Enable != isAllowed)
      (isAllowed ? plan.Enable : plan.Disable).push_back(email);
  }
  const auto over = TRY(store::DepletedEmails(sources_.Database, plan.Enable, clock_()));
  const std::unordered_set<std::string> depleted(over.begin(), over.end());
  std::erase_if(plan.Enable, [&](const std::string& email) { return depleted.contains(email); });
  return plan;
}

// All at once: creating them one by one would rewrite the inbounds for each of them.
void LdapSyncJob::createClients(const std::vector<std::string>& emails, const AllSetting& settings,
                                const Targets& targets) {
  if (emails.empty()) return;
  std::vector<ClientCreatePayload> payloads;
  for (const std::string& email : emails)
    payloads.push_back({.Client = buildClient(email, settings, clock_()), .InboundIds = targets.Ids});
  const std::string tags = Join(targets.Tags, ",");
  const auto result = sources_.BulkClients.BulkCreate(std::move(payloads));
  if (!result) return logger::Warning("Failed to add clients for tags {}: {}", tags, result.error().Text);
  for (const SkippedClient& skipped : result->Skipped)
    logger::Warning("Failed to add client {} for tags {}: {}", skipped.Email, tags, skipped.Reason);
  if (result->Created) logger::Info("LDAP auto-create: {} clients for {}", result->Created, tags);
}

void LdapSyncJob::batchSetEnable(const std::vector<std::string>& emails, bool enable) {
  if (emails.empty()) return;
  const auto result = sources_.BulkClients.BulkSetEnable(emails, enable);
  if (!result) return logger::Warning("Batch set enable={} failed: {}", enable, result.error().Text);
  for (const SkippedClient& skipped : result->Skipped)
    logger::Warning("Batch set enable failed for {}: {}", skipped.Email, skipped.Reason);
  if (result->Changed) logger::Info("Batch set enable={} for {} clients", enable, result->Changed);
}

bool LdapSyncJob::autoDeleteSafeForFetch(std::size_t fetched) const {
  if (fetched == 0) {
    logger::Warning("LDAP auto-delete skipped: directory returned no usable users");
    return false;
  }
  if (fetched * 100 >= lastFlagCount_ * leastRetention) return true;
  logger::Warning(
      "LDAP auto-delete skipped: fetched {} users, previous successful sync saw {} (below {}% retention)",
      fetched, lastFlagCount_, leastRetention);
  return false;
}

void LdapSyncJob::deleteClientsNotInLDAP(std::int64_t inboundId, const std::string& tag, const Users& users) {
  auto emails = store::AttachedEmails(sources_.Database, inboundId);
  if (!emails) return logger::Warning("Failed to get clients for inbound {}: {}", tag, emails.error().Text);
  std::erase_if(*emails, [&](const std::string& email) { return users.contains(email); });
  if (emails->empty()) return;
  const auto result = sources_.BulkClients.BulkDetach(*emails, {inboundId});
  if (!result)
    return logger::Warning("Failed to delete clients from inbound id={}(tag={}): {}", inboundId, tag,
                           result.error().Text);
  for (const std::string& error : result->Errors)
    logger::Warning("Failed to delete client from inbound id={}(tag={}): {}", inboundId, tag, error);
  for (const std::string& email : result->Detached)
    logger::Info("Deleted client {} from inbound id={}(tag={})", email, inboundId, tag);
}

}  // namespace changes
