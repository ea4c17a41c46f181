// The devices that fetch subscriptions, and how many a client may have. Clients that share a subscription id
// share its devices; the largest limit among the enabled ones counts.
//
// Any thread may use it.
#pragma once

#include "base/fields.h"
#include "model/clients/rows.h"
#include "store/writer.h"

namespace store {

// What a client application says about itself.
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
  bool NotSupported = false;  // there is, and the application names no device
  bool MaxDevicesReached = false;  // refused for it
  bool LimitReached = false;  // no further device can be added
  std::int64_t Limit = 0;
  std::int64_t Registered = 0;
};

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

  // For every fetch of a subscription: lets the device in and remembers it, or refuses it.
  Result<HwidGateResult> EnforceHwidForSubID(const std::string& subId, const HwidRequest& request);
  Result<std::optional<HwidSlotStatus>> HwidSlotStatusForSubID(const std::string& subId);

  // The devices of a client, the latest first; db::NotFound without such a client.
  Result<std::vector<ClientHwidInfo>> ListClientHwids(const std::string& email);
  Result<void> ClearClientHwids(const std::string& email);
  Result<void> DeleteClientHwid(const std::string& email, std::int64_t id);

 private:
  void trackUnlimited(const std::string& subId, const HwidRequest& request);

  db::Database& database_;
  const Clock clock_;
};

// Sets how many devices clients may have. Devices beyond that are forgotten, those not seen for the longest
// time first. A client that was deleted meanwhile is passed over.
struct DeviceLimit {
  std::string Email;
  std::int64_t Limit = 0;  // 0 is unlimited
};
Result<void> SetClientLimitHwids(Write& write, const std::vector<DeviceLimit>& limits);

Result<void> ClearClientHwidsBySubIDs(Write& write, const std::vector<std::string>& subIds);

}  // namespace store
