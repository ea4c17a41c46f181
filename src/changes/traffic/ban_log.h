// The log from which fail2ban learns which addresses to block; its filter is in package/fail2ban/.
//
// An address is logged once, and again only after it has opened a new connection or has been within the limit
// in between. That memory ends with the object. Not thread-safe.
#pragma once

#include <map>

#include "base/time.h"
#include "changes/traffic/ip_selection.h"

namespace changes {

class BanLog {
 public:
  explicit BanLog(std::string path) : path_(std::move(path)) {}

  // Takes the selections of all online clients, by email, and appends their new candidates. Returns the
  // addresses that it wrote, by email. Logs its failures; what couldn't be written is tried again by the next
  // call.
  std::map<std::string, std::vector<std::string>> PublishBans(
      const std::map<std::string, IpSelection>& selections, UnixMs now);

 private:
  using Times = std::map<std::string, std::int64_t>;  // by address

  std::vector<ClientIpEntry> selectAdvancedSinceLastBan(const std::string& email,
                                                        const std::vector<ClientIpEntry>& candidates) const;
  void recordBannedSeen(const std::string& email, const std::vector<ClientIpEntry>& candidates);

  const std::string path_;
  std::map<std::string, Times> bannedSeen_;  // by email
};

}  // namespace changes
