// The log from which fail2ban learns which addresses to block; its filter is in package/fail2ban/. It is for
// what the panel can't keep out by itself. Not thread-safe.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/time/time.h"

namespace changes {

struct Ban {
  std::string Email;
  std::string Address;
  std::int64_t LastSeen = 0;  // seconds
};

class BanLog {
 public:
  explicit BanLog(std::string path) : path_(std::move(path)) {}

  // Appends a line for each ban that has none from the last minute. Logs its failures; what couldn't be
  // written is tried again by the next call.
  void Publish(const std::vector<Ban>& bans, UnixMs now);

 private:
  const std::string path_;
  std::map<std::pair<std::string, std::string>, UnixMs> published_;  // by email and address
};

}  // namespace changes
