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
constexpr std::size_t mostSightings = 10'000;  // between two calls of StoreSightings

// Any subscriber can make up devices, and must neither fill the disk nor crowd out the others' sightings.
constexpr std::ptrdiff_t mostSightingsOfSubId = 100;
constexpr std::int64_t mostDevicesWithoutLimit = 1000;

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

// Returns 0 for no limit, and nullopt if no client has the subscription id.
Result<std::optional<std::int64_t>> effectiveLimit(db::Handle& handle, const std::string& subId) {
  if (subId.empty() || !db::CanStoreText(handle, subId)) return std::nullopt;
  return TRY(handle.Query<std::optional<std::int64_t>>(
                 "SELECT MAX(CASE WHEN enable AND limit_hwid > 0 THEN limit_hwid ELSE 0 END) FROM clients "
                 "WHERE sub_id = ?",
                 subId))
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

// Returns the gate's answer as it is once an admitted device has its slot. Sets `isKnown` if it has one
// already. Writes nothing.
Result<HwidGateResult> judge(db::Handle& handle, const ClientHwid& device, std::int64_t limit,
                             bool& isKnown) {
  const auto [registered, matches] =
      TRY((handle.Query<std::int64_t, std::int64_t>(
              "SELECT COUNT(*), COUNT(CASE WHEN hwid_hash = ? THEN 1 END) FROM client_hwids WHERE sub_id = ?",
              device.HwidHash, device.SubID)))
          .at(0);
  isKnown = matches > 0;
  const bool isRefused = !isKnown && registered >= limit;
  const std::int64_t afterwards = isKnown || isRefused ? registered : registered + 1;
  return HwidGateResult{.Allowed = !isRefused,
                        .Active = true,
                        .MaxDevicesReached = isRefused,
                        .LimitReached = afterwards >= limit,
                        .Limit = limit,
                        .Registered = afterwards};
}

// The limit, or the client itself, may have changed since the device was seen.
Result<void> storeSighting(db::Handle& transaction, const ClientHwid& device) {
  if (TRY(refresh(transaction, device)) || TRY(effectiveLimit(transaction, device.SubID)) != 0) return {};
  if (TRY(countDevices(transaction, device.SubID)) < mostDevicesWithoutLimit)
    TRY(db::Insert(transaction, device, "ON CONFLICT DO NOTHING"));
  return {};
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

Result<HwidGateResult> Devices::EnforceHwidForSubID(const std::string& subId, const HwidRequest& request) {
  const std::optional<std::int64_t> limit = TRY(effectiveLimit(reads_, subId));
  const bool namesDevice = Trim(request.Hwid).size() >= shortestHwid;
  if (limit.value_or(0) == 0) {
    if (limit && namesDevice) remember(deviceOf(subId, request, clock_()));
    return HwidGateResult{.Allowed = true};
  }
  if (!namesDevice) return HwidGateResult{.Active = true, .NotSupported = true, .Limit = *limit};

  const ClientHwid device = deviceOf(subId, request, clock_());
  bool isKnown = false;
  const HwidGateResult result = TRY(judge(reads_, device, *limit, isKnown));
  if (isKnown) remember(device);
  if (isKnown || !result.Allowed) return result;
  return admitNew(device);
}

Result<HwidGateResult> Devices::admitNew(const ClientHwid& device) {
  HwidGateResult result{.Allowed = true};
  const std::lock_guard lock(admitting_);
  TRY(database_.Transaction([&](db::Handle& transaction) -> Result<void> {
    // Another process must not give away the same slot.
    TRY(db::AdvisoryLock(transaction, "devices", device.SubID));
    const std::int64_t limit = TRY(effectiveLimit(transaction, device.SubID)).value_or(0);
    if (limit == 0) return {};
    bool isKnown = false;
    result = TRY(judge(transaction, device, limit, isKnown));
    if (result.Allowed && !isKnown) TRY(db::Insert(transaction, device));
    return {};
  }));
  return result;
}

void Devices::remember(ClientHwid device) {
  const std::lock_guard lock(mutex_);
  const auto first = sightings_.lower_bound({device.SubID, ""});
  const auto end = sightings_.lower_bound({device.SubID + '\0', ""});  // the next possible id
  if (sightings_.size() >= mostSightings || std::distance(first, end) >= mostSightingsOfSubId) return;
  ClientHwid& known = sightings_[{device.SubID, device.HwidHash}];
  if (known.FirstSeen) device.FirstSeen = known.FirstSeen;
  known = std::move(device);
}

void Devices::StoreSightings() {
  decltype(sightings_) sightings;
  {
    const std::lock_guard lock(mutex_);
    sightings.swap(sightings_);
  }
  if (sightings.empty()) return;
  const auto stored = database_.Transaction([&](db::Handle& transaction) -> Result<void> {
    for (const auto& [key, device] : sightings) TRY(storeSighting(transaction, device));
    return {};
  });
  if (!stored) logger::Warning("track HWID for unlimited subscription failed: {}", stored.error().Text);
}

Result<std::optional<HwidSlotStatus>> Devices::HwidSlotStatusForSubID(const std::string& subId) {
  if (subId.empty() || !db::CanStoreText(database_, subId)) return std::nullopt;
  const auto limits = TRY(reads_.Query<std::optional<std::int64_t>>(
      "SELECT MAX(limit_hwid) FROM clients WHERE sub_id = ? AND enable", subId));
  if (!limits.at(0)) return std::nullopt;
  const std::int64_t limit = *limits[0];
  if (limit <= 0) return HwidSlotStatus();
  const std::int64_t registered = TRY(countDevices(reads_, subId));
  return HwidSlotStatus{.Active = true,
                        .Limit = limit,
                        .Registered = registered,
                        .Remaining = std::max<std::int64_t>(limit - registered, 0),
                        .Full = registered >= limit};
}

Result<std::vector<ClientHwidInfo>> Devices::ListClientHwids(const std::string& email) {
  const std::string subId = TRY(GetRecordByEmail(database_, email)).SubID;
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
  const std::string subId = TRY(GetRecordByEmail(database_, email)).SubID;
  if (!subId.empty()) TRY(database_.Execute("DELETE FROM client_hwids WHERE sub_id = ?", subId));
  return {};
}

Result<void> Devices::DeleteClientHwid(const std::string& email, std::int64_t id) {
  const std::string subId = TRY(GetRecordByEmail(database_, email)).SubID;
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
  if (!subIds.empty())
    TRY(write.Execute("DELETE FROM client_hwids WHERE " + db::In(write, "sub_id"), db::List(subIds)));
  return {};
}

}  // namespace store
