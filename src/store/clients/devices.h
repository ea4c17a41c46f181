// The devices that fetch subscriptions, identified by a hardware id (HWID), and the limit on their number.
// Clients that share a subscription id share its devices; the largest limit among the enabled clients
// applies.
//
// Thread-safe. Devices uses transactions of its own, not the writer.
#pragma once

#include <map>
#include <mutex>
#include <set>

#include "base/json/fields.h"
#include "db/share.h"
#include "model/clients/rows.h"
#include "store/writer.h"

namespace store {

// What a client application reports about its device.
struct HwidRequest {
  std::string Hwid;
  std::string UserAgent;
  std::string DeviceOS;
  std::string OsVersion;
  std::string DeviceModel;
};

struct HwidGateResult {
  bool Allowed = false;
  bool Active = false;  // there is a limit
  bool NotSupported = false;  // refused: there is a limit, and the application sent no usable HWID
  bool MaxDevicesReached = false;  // refused: the device is new and all slots are taken
  bool LimitReached = false;  // all slots are taken, possibly by this device
  std::int64_t Limit = 0;
  std::int64_t Registered = 0;
};

// How many of a subscription's device slots are taken. All zero if it has no limit.
struct HwidSlotStatus {
  bool Active = false;
  std::int64_t Limit = 0;
  std::int64_t Registered = 0;
  std::int64_t Remaining = 0;
  bool Full = false;

  static std::span<const Field> Fields();
};

struct ClientHwidInfo {
  std::int64_t Id = 0;
  UnixMs FirstSeen = 0;
  UnixMs LastSeen = 0;
  std::string UserAgent;
  std::string DeviceOS;
  std::string OsVersion;
  std::string DeviceModel;
  std::string Fingerprint;

  static std::span<const Field> Fields();
};

class Devices {
 public:
  Devices(db::Database& database, Clock clock) : database_(database), clock_(std::move(clock)) {}

  // Call for every fetch of a subscription. Admits or refuses the device; a refusal is a result, not an
  // error. Admitted devices are remembered for StoreSightings, so that no fetch waits for a write; without a
  // limit, a subscription id's first thousand.
  Result<HwidGateResult> EnforceHwidForSubID(const std::string& subId, const HwidRequest& request);

  // Stores the devices that were seen since the last call, in one transaction. Logs a failure, after which
  // the next call tries again. For one thread at a time.
  void StoreSightings();

  // Drops them instead. For an import of the database.
  void ForgetSightings();

  // Returns nullopt if no enabled client has the subscription id.
  Result<std::optional<HwidSlotStatus>> HwidSlotStatusForSubID(const std::string& subId);

  // Returns the client's devices, most recently seen first. Fails with db::NotFound if there is no such
  // client.
  Result<std::vector<ClientHwidInfo>> ListClientHwids(const std::string& email);

  // Deletes all devices of the client's subscription id. Fails with db::NotFound if there is no such client.
  Result<void> ClearClientHwids(const std::string& email);

  // Deletes one device. Fails if it doesn't belong to the client's subscription id.
  Result<void> DeleteClientHwid(const std::string& email, std::int64_t id);

 private:
  struct Sighting {
    ClientHwid Device;
    bool TakesSlot = false;  // admitted under a limit, and not stored yet
  };
  using Sightings = std::map<std::pair<std::string, std::string>, Sighting>;  // by subscription id and hash

  Result<HwidGateResult> admit(const ClientHwid& device, std::int64_t limit);

  // These require the mutex.
  void addUnstored(const std::string& subId, std::set<std::string>& hashes) const;  // those that take slots
  bool remember(Sighting sighting);  // returns false if there is no room

  db::Database& database_;
  const Clock clock_;

  // Strangers cause these reads, so they get only a few of the connections.
  db::Share reads_{database_, 2};

  std::mutex mutex_;
  Sightings sightings_;
  Sightings storing_;  // by the running StoreSightings
  std::atomic<std::uint64_t> rounds_ = 0;  // of StoreSightings
  bool hasFailed_ = false;  // the latest one
};

struct DeviceLimit {
  std::string Email;
  std::int64_t Limit = 0;  // 0 is unlimited
};

// Sets the clients' limits and deletes the devices beyond them, least recently seen first. Skips clients that
// don't exist.
Result<void> SetClientLimitHwids(Write& write, const std::vector<DeviceLimit>& limits);

Result<void> ClearClientHwidsBySubIDs(Write& write, const std::vector<std::string>& subIds);

}  // namespace store
