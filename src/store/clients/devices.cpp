#include "store/clients/devices.h"

#include "base/hash.h"
#include "base/logger.h"
#include "base/text.h"
#include "base/unicode.h"
#include "db/expressions.h"
#include "db/record.h"
#include "store/directory/rows.h"

namespace store {
namespace {

constexpr std::size_t shortestHwid = 6;  // bytes
constexpr std::size_t longestText = 512;  // characters

// HTTP headers may hold any bytes, and PostgreSQL refuses invalid UTF-8.
std::string trimHwidMeta(const std::string& text) {
  const std::string trimmed = Trim(text);
  std::string_view rest = trimmed;
  std::string kept;
  for (std::size_t count = 0; count < longestText && !rest.empty(); ++count) {
    const std::size_t size = CharacterSize(rest);
    kept += size ? rest.substr(0, size) : "\uFFFD";
    rest.remove_prefix(std::max<std::size_t>(size, 1));
  }
  return kept;
}

ClientHwid deviceOf(const std::string& subId, const HwidRequest& request, UnixMs now) {
  return {.SubID = subId,
          .HwidHash = Sha256Hex(Trim(request.Hwid)),
          .FirstSeen = now,
          .LastSeen = now,
          .UserAgent = trimHwidMeta(request.UserAgent),
          .DeviceOS = trimHwidMeta(request.DeviceOS),
          .OsVersion = trimHwidMeta(request.OsVersion),
          .DeviceModel = trimHwidMeta(request.DeviceModel)};
}

Result<std::int64_t> effectiveLimit(db::Handle& handle, const std::string& subId) {
  return TRY(handle.Query<std::int64_t>(
                 "SELECT COALESCE(MAX(limit_hwid), 0) FROM clients WHERE sub_id = ? AND enable", subId))
      .at(0);
}

Result<std::int64_t> countDevices(db::Handle& handle, const std::string& subId) {
  return TRY(handle.Query<std::int64_t>("SELECT COUNT(*) FROM client_hwids WHERE sub_id = ?", subId)).at(0);
}

Result<bool> refresh(db::Handle& transaction, const ClientHwid& device) {
  return TRY(transaction.Execute(
             "UPDATE client_hwids SET last_seen = ?, user_agent = ?, device_os = ?, os_version = ?, "
             "device_model = ? WHERE sub_id = ? AND hwid_hash = ?",
             device.LastSeen, device.UserAgent, device.DeviceOS, device.OsVersion, device.DeviceModel,
             device.SubID, device.HwidHash)) > 0;
}

Result<HwidGateResult> admit(db::Handle& transaction, const ClientHwid& device) {
  // Two new devices at once must not both take the last slot.
  TRY(db::AdvisoryLock(transaction, "devices", device.SubID));
  HwidGateResult result{.Allowed = true, .Limit = TRY(effectiveLimit(transaction, device.SubID))};
  if (result.Limit <= 0) return HwidGateResult{.Allowed = true};
  result.Active = true;
  const bool isKnown = TRY(refresh(transaction, device));
  result.Registered = TRY(countDevices(transaction, device.SubID));
  result.MaxDevicesReached = !isKnown && result.Registered >= result.Limit;
  result.Allowed = !result.MaxDevicesReached;
  if (!isKnown && result.Allowed) {
    TRY(db::Insert(transaction, device));
    ++result.Registered;
  }
  result.LimitReached = result.Registered >= result.Limit;
  return result;
}

// Deletes the least recently seen devices beyond the limit of each subscription id that these clients have.
Result<void> trimDevices(Write& write, const std::vector<std::string>& emails) {
  TRY(write.Execute(
      "WITH pools AS (SELECT sub_id, MAX(limit_hwid) AS size FROM clients WHERE enable AND sub_id <> '' AND "
      "sub_id IN (SELECT sub_id FROM clients WHERE " +
          db::In(write, "email") +
          ") GROUP BY sub_id HAVING MAX(limit_hwid) > 0), "
          "places AS (SELECT id, size, "
          "ROW_NUMBER() OVER (PARTITION BY client_hwids.sub_id ORDER BY last_seen DESC, id DESC) AS place "
          "FROM client_hwids JOIN pools ON pools.sub_id = client_hwids.sub_id) "
          "DELETE FROM client_hwids WHERE id IN (SELECT id FROM places WHERE place > size)",
      db::List(emails)));
  return {};
}

}  // namespace

std::span<const Field> HwidSlotStatus::Fields() {
  static constexpr Field fields[] = {
      Key<&HwidSlotStatus::Active>("active"),
      Key<&HwidSlotStatus::Limit>("limit"),
      Key<&HwidSlotStatus::Registered>("registered"),
      Key<&HwidSlotStatus::Remaining>("remaining"),
      Key<&HwidSlotStatus::Full>("full"),
  };
  return fields;
}

std::span<const Field> ClientHwidInfo::Fields() {
  static constexpr Field fields[] = {
      Key<&ClientHwidInfo::Id>("id"),
      Key<&ClientHwidInfo::FirstSeen>("firstSeen"),
      Key<&ClientHwidInfo::LastSeen>("lastSeen"),
      Key<&ClientHwidInfo::UserAgent>("userAgent"),
      Key<&ClientHwidInfo::DeviceOS>("deviceOs"),
      Key<&ClientHwidInfo::OsVersion>("osVersion"),
      Key<&ClientHwidInfo::DeviceModel>("deviceModel"),
      Key<&ClientHwidInfo::Fingerprint>("fingerprint"),
  };
  return fields;
}

Result<HwidGateResult> Devices::EnforceHwidForSubID(const std::string& givenSubId,
                                                    const HwidRequest& request) {
  const std::string subId = Trim(givenSubId);
  if (subId.empty()) return HwidGateResult{.Allowed = true};
  const std::int64_t limit = TRY(effectiveLimit(database_, subId));
  const bool namesDevice = Trim(request.Hwid).size() >= shortestHwid;
  if (limit <= 0) {
    if (namesDevice) trackUnlimited(subId, request);
    return HwidGateResult{.Allowed = true};
  }
  if (!namesDevice) return HwidGateResult{.Active = true, .NotSupported = true, .Limit = limit};
  HwidGateResult result;
  TRY(database_.Transaction([&](db::Handle& transaction) -> Result<void> {
    result = TRY(admit(transaction, deviceOf(subId, request, clock_())));
    return {};
  }));
  return result;
}

void Devices::trackUnlimited(const std::string& subId, const HwidRequest& request) {
  const auto track = [&]() -> Result<void> {
    const auto client =
        TRY(database_.Query<std::int64_t>("SELECT id FROM clients WHERE sub_id = ? LIMIT 1", subId));
    if (client.empty()) return {};
    TRY(db::Insert(database_, deviceOf(subId, request, clock_()),
                   "ON CONFLICT(sub_id, hwid_hash) DO UPDATE SET last_seen = excluded.last_seen, "
                   "user_agent = excluded.user_agent, device_os = excluded.device_os, "
                   "os_version = excluded.os_version, device_model = excluded.device_model"));
    return {};
  };
  if (const auto tracked = track(); !tracked)
    logger::Warning("track HWID for unlimited subscription failed: {}", tracked.error().Text);
}

Result<std::optional<HwidSlotStatus>> Devices::HwidSlotStatusForSubID(const std::string& givenSubId) {
  const std::string subId = Trim(givenSubId);
  const auto limits = TRY(database_.Query<std::optional<std::int64_t>>(
      "SELECT MAX(limit_hwid) FROM clients WHERE sub_id = ? AND enable", subId));
  if (subId.empty() || !limits.at(0)) return std::nullopt;
  const std::int64_t limit = *limits[0];
  if (limit <= 0) return HwidSlotStatus();
  const std::int64_t registered = TRY(countDevices(database_, subId));
  return HwidSlotStatus{.Active = true,
                        .Limit = limit,
                        .Registered = registered,
                        .Remaining = std::max<std::int64_t>(limit - registered, 0),
                        .Full = registered >= limit};
}

Result<std::vector<ClientHwidInfo>> Devices::ListClientHwids(const std::string& email) {
  const std::string subId = Trim(TRY(GetRecordByEmail(database_, email)).SubID);
  std::vector<ClientHwidInfo> devices;
  if (subId.empty()) return devices;
  for (ClientHwid& device :
       TRY(db::Find<ClientHwid>(database_, "WHERE sub_id = ? ORDER BY last_seen DESC, id DESC", subId)))
    devices.push_back({device.Id, device.FirstSeen, device.LastSeen, std::move(device.UserAgent),
                       std::move(device.DeviceOS), std::move(device.OsVersion), std::move(device.DeviceModel),
                       device.HwidHash.substr(0, 12)});
  return devices;
}

Result<void> Devices::ClearClientHwids(const std::string& email) {
  const std::string subId = Trim(TRY(GetRecordByEmail(database_, email)).SubID);
  if (!subId.empty()) TRY(database_.Execute("DELETE FROM client_hwids WHERE sub_id = ?", subId));
  return {};
}

Result<void> Devices::DeleteClientHwid(const std::string& email, std::int64_t id) {
  const std::string subId = Trim(TRY(GetRecordByEmail(database_, email)).SubID);
  if (subId.empty()) return Fail("client has no subscription id");
  if (!TRY(database_.Execute("DELETE FROM client_hwids WHERE sub_id = ? AND id = ?", subId, id)))
    return Fail("device not found");
  return {};
}

Result<void> SetClientLimitHwids(Write& write, const std::vector<DeviceLimit>& limits) {
  std::map<std::string, std::int64_t> byEmail;
  for (const auto& [email, limit] : limits) byEmail[email] = std::max<std::int64_t>(limit, 0);
  std::map<std::int64_t, std::vector<std::string>> byLimit;
  for (const auto& [email, limit] : byEmail) byLimit[limit].push_back(email);
  for (const auto& [limit, emails] : byLimit)
    TRY(write.Execute("UPDATE clients SET limit_hwid = ? WHERE " + db::In(write, "email"), limit,
                      db::List(emails)));
  std::vector<std::string> emails;
  for (const auto& [email, limit] : byEmail) emails.push_back(email);
  return trimDevices(write, emails);
}

Result<void> ClearClientHwidsBySubIDs(Write& write, const std::vector<std::string>& subIds) {
  std::vector<std::string> ids;
  for (const std::string& subId : subIds)
    if (std::string id = Trim(subId); !id.empty()) ids.push_back(std::move(id));
  if (!ids.empty())
    TRY(write.Execute("DELETE FROM client_hwids WHERE " + db::In(write, "sub_id"), db::List(ids)));
  return {};
}

}  // namespace store
