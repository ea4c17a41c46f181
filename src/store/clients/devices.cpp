/*
 * Decides whether a device may fetch a subscription, and keeps track of devices and refusals.
 * Admit reads the limit and the stored hashes without the mutex, judges under it, and leaves a
 * sighting in sightings_. StoreSightings moves the batch to storing_ and writes it in one
 * transaction. Until then the slots are counted from the rows and both maps together. Refusals
 * live only in memory.
 */
#include "store/clients/devices.h"

#include "base/encoding/hash.h"
#include "base/logging/logger.h"
#include "base/maps.h"
#include "base/text/text.h"
#include "base/text/unicode.h"
#include "base/threads/errand.h"
#include "db/expressions.h"
#include "db/handle.h"
#include "db/record.h"
#include "model/meanings.h"
#include "store/directory/rows.h"

namespace store {
namespace {

constexpr std::size_t shortestHwid = 6;  // bytes
constexpr std::size_t longestText = 512;  // characters
constexpr std::size_t mostSightings = 10'000;  // between two calls of StoreSightings

// Any subscriber can make up devices, and must neither fill the disk nor crowd out the others' sightings.
constexpr std::ptrdiff_t mostSightingsOfSubId = 100;
constexpr std::int64_t mostDevicesWithoutLimit = 1000;
constexpr std::size_t mostRefusals = 10'000;
constexpr std::size_t mostRefusalsOfSubId = 10;

// Apps ask at least every 12 hours. Whoever has been silent for longer has given up, or uses another app.
constexpr std::chrono::hours memoryOfRefusals(24);

constexpr std::string_view previews[] = {"bot", "preview", "whatsapp", "facebook", "vkshare", "viber"};

// HTTP headers may hold any bytes, and PostgreSQL refuses invalid UTF-8.
std::string storable(const std::string& text) {
  const std::string trimmed = Trim(text);
  std::string_view rest = trimmed;
  std::string kept;
  // Goes character by character, so that the cut at 512 doesn't split one. A byte with size 0
  // becomes U+FFFD, and the step of at least one byte gets past it; otherwise the loop would fill
  // the text with replacements for the same byte.
  for (std::size_t count = 0; count < longestText && !rest.empty(); ++count) {
    const std::size_t size = CharacterSize(rest);
    kept += size ? rest.substr(0, size) : "\uFFFD";
    rest.remove_prefix(std::max<std::size_t>(size, 1));
  }
  return kept;
}

// The hash is made of the trimmed HWID, so padding doesn't make a second device, and the HWID
// itself isn't stored.
ClientHwid rowOf(const std::string& subId, const Device& device, UnixMs now) {
  return {.SubID = subId,
          .HwidHash = Sha256Hex(Trim(device.Hwid)),
          .FirstSeen = now,
          .LastSeen = now,
          .UserAgent = storable(device.UserAgent),
          .DeviceOS = storable(device.OS),
          .OsVersion = storable(device.OsVersion),
          .DeviceModel = storable(device.Model)};
}

// 0 for no limit, and NULL if no client has the subscription id.
constexpr const char* selectLimit =
    "SELECT MAX(CASE WHEN enable AND limit_hwid > 0 THEN limit_hwid ELSE 0 END)";

Result<std::optional<std::int64_t>> effectiveLimit(db::Handle& handle, const std::string& subId) {
  if (subId.empty() || !db::CanStoreText(handle, subId)) return std::nullopt;
  // MAX without GROUP BY returns one row even if no client matches, so at(0) exists and holds
  // NULL. With limits 3 and 0 on enabled clients and 5 on a disabled one the result is 3: an
  // unlimited client doesn't lift the limit of the others.
  return TRY(handle.Query<std::optional<std::int64_t>>(
                 selectLimit + std::string(" FROM clients WHERE sub_id = ?"), subId))
      .at(0);
}

Result<std::set<std::string>> storedHashes(db::Handle& handle, const std::string& subId) {
  return handle.QueryAs<std::set<std::string>>("SELECT hwid_hash FROM client_hwids WHERE sub_id = ?", subId);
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

// The limit, or the client itself, may have changed since the device was seen.
Result<void> storeSighting(db::Handle& transaction, const ClientHwid& device, bool takesSlot) {
  // A stored device keeps its slot whatever the limit is now, so it is only refreshed.
  if (TRY(refresh(transaction, device))) return {};
  // Another process must not give away the same slot.
  if (takesSlot) TRY(db::AdvisoryLock(transaction, "devices", device.SubID));
  const std::optional<std::int64_t> limit = TRY(effectiveLimit(transaction, device.SubID));
  // A device seen while there was no limit has no slot. If a limit has been set since, the device
  // is dropped here, and Admit judges it on its next fetch.
  if (!limit || (*limit > 0 && !takesSlot)) return {};
  // With a limit of 3, two rows leave room for this device and three don't. The conflict clause
  // covers a row that was inserted after refresh found none.
  if (TRY(countDevices(transaction, device.SubID)) < (*limit ? *limit : mostDevicesWithoutLimit))
    TRY(db::Insert(transaction, device, "ON CONFLICT DO NOTHING"));
  return {};
}

// Deletes the least recently seen devices beyond the limit of each subscription id that these clients have.
Result<void> trimDevices(Write& write, const std::vector<std::string>& emails) {
  // The limit in pools also counts enabled clients who aren't in emails but share the subscription
  // id. Ids without a limit drop out and keep their devices. With a size of 2 and five devices,
  // places 3 to 5 are deleted; the row id settles ties.
  return db::Send(
      write,
      "WITH pools AS (SELECT sub_id, MAX(limit_hwid) AS size FROM clients WHERE enable AND sub_id <> '' AND "
      "sub_id IN (SELECT sub_id FROM clients WHERE " +
          db::In(write, "email") +
          ") GROUP BY sub_id HAVING MAX(limit_hwid) > 0), "
          "places AS (SELECT id, size, "
          "ROW_NUMBER() OVER (PARTITION BY client_hwids.sub_id ORDER BY last_seen DESC, id DESC) AS place "
          "FROM client_hwids JOIN pools ON pools.sub_id = client_hwids.sub_id) "
          "DELETE FROM client_hwids WHERE id IN (SELECT id FROM places WHERE place > size)",
      db::List(emails));
}

}  // namespace

bool IsPreview(std::string_view userAgent) {
  const std::string name = LowerAscii(userAgent);
  return std::ranges::any_of(previews, [&](std::string_view word) { return name.contains(word); });
}

std::span<const Field> DeviceInfo::Fields() {
  static constexpr Field fields[] = {
      Key<&DeviceInfo::Id>("id"),
      Key<&DeviceInfo::FirstSeen>("firstSeen").Means(InUnixMs),
      Key<&DeviceInfo::LastSeen>("lastSeen").Means(InUnixMs),
      Key<&DeviceInfo::UserAgent>("userAgent"),
      Key<&DeviceInfo::DeviceOS>("deviceOs"),
      Key<&DeviceInfo::OsVersion>("osVersion"),
      Key<&DeviceInfo::DeviceModel>("deviceModel"),
      Key<&DeviceInfo::Fingerprint>("fingerprint"),
  };
  return fields;
}

// A device that fetches becomes a sighting, which StoreSightings turns into a row. Under a limit it has its
// slot from the moment when it is admitted. So the taken slots are all rows, and those sightings that take
// one. Both are read as of the same round of StoreSightings, or a device on its way between them would be
// missed.

Result<DeviceVerdict> Devices::Admit(const std::string& subId, const Device& device) {
  const std::optional<std::int64_t> limit = TRY(effectiveLimit(reads_, subId));
  const bool isNamed = Trim(device.Hwid).size() >= shortestHwid;
  const ClientHwid row = rowOf(subId, device, clock_());
  if (limit.value_or(0) > 0 && isNamed) return admit(row, *limit);

  const LockGuard lock(mutex_);
  if (limit.value_or(0) > 0) {
    if (!IsPreview(device.UserAgent)) noteRefusal(subId, "");
    return DeviceVerdict{DeviceVerdict::Unnamed, {.Limit = *limit}};
  }
  forgetRefusal(subId, "");  // he may have gone over to an app that names it
  if (isNamed) forgetRefusal(subId, row.HwidHash);
  // Without a limit a full memory costs only the sighting, so the result is ignored. For an id
  // that no client has, nothing is remembered, yet the verdict is Allowed.
  if (limit && isNamed) remember({row});
  return DeviceVerdict();
}

Result<DeviceVerdict> Devices::admit(const ClientHwid& device, std::int64_t limit) {
  for (;;) {
    // The database is read without the mutex, so a round of StoreSightings can end in between. A
    // device could then be missing both from the hashes, read before the commit, and from
    // storing_, cleared after it, and its slot would be given away twice.
    const std::uint64_t rounds = rounds_;
    auto registered = TRY(storedHashes(reads_, device.SubID));
    const LockGuard lock(mutex_);
    if (rounds != rounds_) continue;  // devices may have moved from memory to the database meanwhile
    // Asked before addUnstored mixes in the sightings, because only a device without a row still
    // takes a slot in memory.
    const bool isStored = registered.contains(device.HwidHash);
    addUnstored(device.SubID, registered);
    const bool isKnown = registered.contains(device.HwidHash);
    // With a limit of 3, two rows and one unstored sighting, a fourth device is surplus, while the
    // three known ones still get in.
    const bool isAllowed = isKnown || std::ssize(registered) < limit;
    // A new device that can't be remembered would hold a slot that nobody counts, so it gets an
    // error. A known one is let in even then.
    if (isAllowed && !remember({device, !isStored}) && !isKnown) return Fail("too many new devices at once");
    if (isAllowed) {
      registered.insert(device.HwidHash);
      forgetRefusal(device.SubID, device.HwidHash);
      if (!isKnown) forgetRefusal(device.SubID, "");  // he has gone over to an app that names it
    } else {
      noteRefusal(device.SubID, device.HwidHash);
    }
    return DeviceVerdict{isAllowed ? DeviceVerdict::Allowed : DeviceVerdict::Surplus,
                         {.Limit = limit, .Taken = std::ssize(registered)}};
  }
}

void Devices::addUnstored(const std::string& subId, std::set<std::string>& hashes) const {
  // storing_ counts as well, since its rows can't be read until the transaction commits. An empty
  // hash sorts before any other, so the walk starts at the id's first sighting. A hash in both
  // maps counts once, because hashes is a set.
  for (const Sightings* sightings : {&sightings_, &storing_})
    for (auto at = sightings->lower_bound({subId, ""}); at != sightings->end() && at->first.first == subId;
         ++at)
      if (at->second.TakesSlot) hashes.insert(at->first.second);
}

bool Devices::remember(Sighting sighting) {
  if (Errand::IsVoid()) return true;  // he will ask again, and the device is then judged anew
  ClientHwid& device = sighting.Device;
  const auto first = sightings_.lower_bound({device.SubID, ""});
  const auto end = sightings_.lower_bound({device.SubID + '\0', ""});  // the next possible id
  if (sightings_.size() >= mostSightings) return false;
  // Sightings that take a slot are exempt, as the limit already bounds them.
  if (!sighting.TakesSlot && std::distance(first, end) >= mostSightingsOfSubId) return false;
  Sighting& known = sightings_[{device.SubID, device.HwidHash}];
  // A new entry has FirstSeen 0. Otherwise the earlier time survives, while the rest is replaced
  // by the latest sighting.
  if (known.Device.FirstSeen) device.FirstSeen = known.Device.FirstSeen;
  known = std::move(sighting);
  return true;
}

void Devices::noteRefusal(const std::string& subId, const std::string& hash) {
  // At 10,000 ids a further one empties the whole map. Apps that still ask are noted again at
  // their next refusal.
  if (refusals_.size() >= mostRefusals && !refusals_.contains(subId)) refusals_.clear();
  auto& refused = refusals_[subId];
  const UnixMs now = clock_();
  std::erase_if(refused, [&](const auto& one) { return !IsRecent(now, one.second, memoryOfRefusals); });
  const bool isNew = !refused.contains(hash);
  if (isNew && refused.size() >= mostRefusalsOfSubId) return;
  refused[hash] = now;
  if (isNew) hasRefusalNews_ = true;
}

void Devices::forgetRefusal(const std::string& subId, const std::string& hash) {
  const auto refused = refusals_.find(subId);
  if (refused == refusals_.end()) return;
  if (refused->second.erase(hash)) hasRefusalNews_ = true;
  if (refused->second.empty()) refusals_.erase(refused);
}

Result<std::map<std::string, DeviceRefusals>> Devices::RefusalsOf(const std::vector<std::string>& subIds) {
  std::map<std::string, DeviceRefusals> refusals;
  std::map<std::string, std::set<std::string>> unstored;
  {
    const LockGuard lock(mutex_);
    for (const std::string& subId : subIds)
      if (const auto refused = refusals_.find(subId); refused != refusals_.end())
        for (const auto& [hash, latest] : refused->second)
          if (IsRecent(clock_(), latest, memoryOfRefusals))
            (hash.empty() ? refusals[subId].HasUnnamed : refusals[subId].HasSurplus) = true;
    for (const auto& [subId, refused] : refusals) addUnstored(subId, unstored[subId]);
  }
  if (refusals.empty()) return refusals;
  const std::string sql = selectLimit +
                          std::string(
                              ", sub_id, (SELECT COUNT(*) FROM client_hwids WHERE "
                              "client_hwids.sub_id = clients.sub_id) FROM clients WHERE ") +
                          db::In(database_, "sub_id") + " GROUP BY sub_id";
  for (const auto& [limit, subId, taken] :
       TRY((database_.Query<std::int64_t, std::string, std::int64_t>(sql, db::List(KeysOf(refusals)))))) {
    DeviceRefusals& one = refusals[subId];
    // With a limit of 3, two rows and one unstored device the id is full and the surplus stands.
    // Once a row is deleted, 1 + 1 is less than 3, so MayReturn becomes true and HasSurplus false.
    const bool isFull = limit > 0 && taken + std::ssize(unstored[subId]) >= limit;
    // Has to come before HasSurplus is overwritten, or it would be false under any limit. Refusals
    // of unnamed apps alone don't make it true until the limit is gone.
    one.MayReturn = limit <= 0 || (one.HasSurplus && !isFull);
    one.HasSurplus = one.HasSurplus && isFull;
    one.HasUnnamed = one.HasUnnamed && limit > 0;
  }
  return refusals;
}

void Devices::ForgetSightings() {
  const LockGuard lock(mutex_);
  sightings_.clear();
}

void Devices::StoreSightings() {
  UniqueLock lock(mutex_);
  if (sightings_.empty()) return;
  // storing_ is empty here, because each round ends by clearing it. The swap frees sightings_ for
  // new fetches during the transaction.
  storing_.swap(sightings_);
  const Sightings* const storing = &storing_;  // which only this function changes
  lock.unlock();
  const auto stored = database_.Transaction([&](db::Handle& transaction) -> Result<void> {
    for (const auto& [key, sighting] : *storing)
      TRY(storeSighting(transaction, sighting.Device, sighting.TakesSlot));
    return {};
  });
  if (!stored && !hasFailed_)
    logger::Warning("storing the devices that fetch subscriptions failed: {}; trying again",
                    stored.error().Text);
  hasFailed_ = !stored;
  lock.lock();
  // merge adds only keys that sightings_ doesn't have, so a newer sighting of the same device
  // wins, and clear drops the older one.
  if (!stored) sightings_.merge(storing_);
  storing_.clear();
  // Raised under the same lock that clears storing_, so that admit can't see one change without
  // the other.
  ++rounds_;
}

Result<std::optional<DeviceSlots>> Devices::SlotsOf(const std::string& subId) {
  if (subId.empty() || !db::CanStoreText(database_, subId)) return std::nullopt;
  // An enabled client with a limit of 2 beats a disabled one with 5. If none is enabled, a
  // disabled one supplies the limit, and AreInUse is false.
  const auto clients = TRY((reads_.Query<bool, std::int64_t>(
      "SELECT enable, limit_hwid FROM clients WHERE sub_id = ? ORDER BY enable DESC, limit_hwid DESC LIMIT 1",
      subId)));
  if (clients.empty()) return std::nullopt;
  const auto& [areInUse, limit] = clients.front();
  auto hashes = TRY(storedHashes(reads_, subId));
  {
    const LockGuard lock(mutex_);
    addUnstored(subId, hashes);
  }
  return DeviceSlots{std::max<std::int64_t>(limit, 0), std::ssize(hashes), areInUse};
}

Result<std::vector<DeviceInfo>> Devices::List(const std::string& email) {
  const std::string subId = TRY(GetRecordByEmail(database_, email)).SubID;
  std::vector<DeviceInfo> devices;
  if (subId.empty()) return devices;
  for (ClientHwid& device :
       TRY(db::Find<ClientHwid>(database_, "WHERE sub_id = ? ORDER BY last_seen DESC, id DESC", subId)))
    devices.push_back({device.Id, device.FirstSeen, device.LastSeen, std::move(device.UserAgent),
                       std::move(device.DeviceOS), std::move(device.OsVersion), std::move(device.DeviceModel),
                       device.HwidHash.substr(0, 12)});
  return devices;
}

Result<void> Devices::DeleteAll(const std::string& email) {
  const std::string subId = TRY(GetRecordByEmail(database_, email)).SubID;
  if (!subId.empty()) TRY(database_.Execute("DELETE FROM client_hwids WHERE sub_id = ?", subId));
  hasRefusalNews_ = true;  // there is room for whoever was refused
  return {};
}

Result<void> Devices::Delete(const std::string& email, std::int64_t id) {
  const std::string subId = TRY(GetRecordByEmail(database_, email)).SubID;
  if (subId.empty()) return FailAs(db::NotFound, "client has no subscription id");
  if (!TRY(database_.Execute("DELETE FROM client_hwids WHERE sub_id = ? AND id = ?", subId, id)))
    return FailAs(db::NotFound, "device not found");
  hasRefusalNews_ = true;  // there is room for whoever was refused
  return {};
}

Result<void> SetDeviceLimits(Write& write, const std::vector<DeviceLimit>& limits) {
  // If an email occurs twice the last limit wins, and a negative one becomes 0.
  std::map<std::string, std::int64_t> byEmail;
  for (const auto& [email, limit] : limits) byEmail[email] = std::max<std::int64_t>(limit, 0);
  std::map<std::int64_t, std::vector<std::string>> byLimit;
  for (const auto& [email, limit] : byEmail) byLimit[limit].push_back(email);
  for (const auto& [limit, emails] : byLimit)
    TRY(db::Send(write, "UPDATE clients SET limit_hwid = ? WHERE " + db::In(write, "email"), limit,
                 db::List(emails)));
  // Comes after all the updates, because the largest limit among the clients who share a
  // subscription id decides how many devices stay.
  return trimDevices(write, KeysOf(byEmail));
}

}  // namespace store
