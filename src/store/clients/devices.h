// The devices that fetch subscriptions, and the limit on their number.
//
//   const store::DeviceVerdict verdict = TRY(devices.Admit(subId, device));
//   if (verdict.Outcome != store::DeviceVerdict::Allowed) return notFound;
//
// An app names its device by a hardware id (HWID). Devices belong to a subscription id: clients who have the
// same one share its devices, and the largest limit among those who are enabled applies.
//
// Thread-safe. Devices uses transactions of its own, not the writer.
#pragma once

#include <map>
#include <set>

#include "base/json/fields.h"
#include "base/mutex.h"
#include "db/share.h"
#include "model/clients/rows.h"
#include "model/clients/service.h"
#include "store/writer.h"

namespace store {

// What an app tells about the device on which it runs.
struct Device {
  std::string Hwid;
  std::string UserAgent;
  std::string OS;
  std::string OsVersion;
  std::string Model;
};

// Whether it isn't an app that fetches a subscription, but a messenger that shows what is behind a link.
bool IsPreview(std::string_view userAgent);

// How many devices a subscription id may have, and how many it has.
struct DeviceSlots {
  std::int64_t Limit = 0;  // 0 is unlimited
  std::int64_t Taken = 0;
  bool AreInUse = true;  // false if none of its clients is enabled

  bool AreFull() const { return Limit > 0 && Taken >= Limit; }
};

// Whether a device gets the subscription.
struct DeviceVerdict {
  enum Outcome {
    Allowed,
    Unnamed,  // refused: there is a limit, and the app sent no usable HWID
    Surplus,  // refused: the device is new, and all slots are taken
  };
  DeviceVerdict::Outcome Outcome = Allowed;
  DeviceSlots Slots;  // with this device, if it is allowed; Taken is 0 without a limit, or for an unnamed one
};

// A stored device, for display.
struct DeviceInfo {
  std::int64_t Id = 0;
  UnixMs FirstSeen = 0;
  UnixMs LastSeen = 0;
  std::string UserAgent;
  std::string DeviceOS;
  std::string OsVersion;
  std::string DeviceModel;
  std::string Fingerprint;  // the beginning of the hash of its HWID

  static std::span<const Field> Fields();
};

class Devices {
 public:
  Devices(db::Database& database, Clock clock) : database_(database), clock_(std::move(clock)) {}

  // Call it for every fetch of a subscription. A refusal is a result, not an error. Allowed devices are
  // remembered for StoreSightings, so that no fetch waits for a write; without a limit, a subscription id's
  // first thousand.
  Result<DeviceVerdict> Admit(const std::string& subId, const Device& device);

  // Returns nullopt if no client has the subscription id.
  Result<std::optional<DeviceSlots>> SlotsOf(const std::string& subId);

  // Returns by subscription id whose apps were refused since this process began, and still ask. Costs nothing
  // if there are none.
  Result<std::map<std::string, DeviceRefusals>> RefusalsOf(const std::vector<std::string>& subIds);

  // Returns whether answers of RefusalsOf may have changed since the last call. Apps that are refused again
  // change none.
  bool TakeRefusalNews() { return hasRefusalNews_.exchange(false); }

  // Stores the devices that were seen since the last call, in one transaction. Logs a failure, after which
  // the next call tries again. For one thread at a time.
  void StoreSightings();

  // Drops the devices that were seen since the last StoreSightings. For an import of the database.
  void ForgetSightings();

  // Returns the stored devices of the client's subscription id, most recently seen first. Fails with
  // db::NotFound if there is no such client.
  Result<std::vector<DeviceInfo>> List(const std::string& email);

  // Deletes all devices of the client's subscription id. Fails with db::NotFound if there is no such client.
  Result<void> DeleteAll(const std::string& email);

  // Deletes one device. Fails if it doesn't belong to the client's subscription id.
  Result<void> Delete(const std::string& email, std::int64_t id);

 private:
  struct Sighting {
    ClientHwid Device;
    bool TakesSlot = false;  // admitted under a limit, and not stored yet
  };
  using Sightings = std::map<std::pair<std::string, std::string>, Sighting>;  // by subscription id and hash

  Result<DeviceVerdict> admit(const ClientHwid& device, std::int64_t limit);

  // Adds the hashes of the subscription id's devices that take a slot and aren't stored yet.
  void addUnstored(const std::string& subId, std::set<std::string>& hashes) const REQUIRES(mutex_);

  // The hash is "" for an app that names no device.
  void noteRefusal(const std::string& subId, const std::string& hash) REQUIRES(mutex_);
  void forgetRefusal(const std::string& subId, const std::string& hash) REQUIRES(mutex_);

  // Returns false if there is no room.
  bool remember(Sighting sighting) REQUIRES(mutex_);

  db::Database& database_;
  const Clock clock_;

  // Strangers cause these reads, so they get only a few of the connections.
  db::Share reads_{database_, 2};

  Mutex mutex_;
  Sightings sightings_ GUARDED_BY(mutex_);
  Sightings storing_ GUARDED_BY(mutex_);  // by the running StoreSightings
  std::map<std::string, std::map<std::string, UnixMs>> refusals_
      GUARDED_BY(mutex_);  // the latest, by subscription id and hash
  std::atomic<bool> hasRefusalNews_ = false;
  std::atomic<std::uint64_t> rounds_ = 0;  // how often StoreSightings has ended
  bool hasFailed_ = false;  // the latest StoreSightings
};

struct DeviceLimit {
  std::string Email;
  std::int64_t Limit = 0;  // 0 is unlimited
};

// Sets the clients' limits and deletes the devices beyond them, least recently seen first. Skips clients that
// don't exist.
Result<void> SetDeviceLimits(Write& write, const std::vector<DeviceLimit>& limits);

}  // namespace store
