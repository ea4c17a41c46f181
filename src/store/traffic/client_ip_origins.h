// From where clients were seen, and by which panel.
#pragma once

#include <map>

#include "base/time_zone.h"
#include "model/traffic/inbound_client_ips.h"
#include "store/writer.h"

namespace store {

struct ClientIpInfo {
  std::string IP;
  std::string Time;  // "2026-01-31 14:05:09", "" when unknown
  std::string Node;  // "" for this panel

  static std::span<const Field> Fields();
};

// None when nothing is recorded. What names the nodes may be missing.
std::vector<ClientIpInfo> GetClientIpsWithNodes(db::Handle& handle, const std::string& email,
                                                const std::string& ownGuid, UnixMs now, const TimeZone& zone);

// What panels told in the last 30 minutes: by GUID, then by email.
using ClientIpsByGuid = std::map<std::string, std::map<std::string, std::vector<ClientIpEntry>>>;
Result<ClientIpsByGuid> GetClientIpsByGuid(db::Handle& handle, UnixMs now);

}  // namespace store
