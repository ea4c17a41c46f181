// The emails that renamed clients used to have. The core counts a connection under the email with which it
// was opened, and an app that multiplexes may keep one open for days.
//
// Not thread-safe.
#pragma once

#include <unordered_map>

#include "db/handle.h"
#include "model/traffic/client.h"

namespace changes {

class FormerEmails {
 public:
  void NoteRename(const std::string& from, const std::string& to);

  // Returns `clients` with each former email replaced by the current one. An email that another client has
  // taken meanwhile is that client's.
  Result<std::vector<ClientTraffic>> Resolve(db::Handle& handle, std::vector<ClientTraffic> clients);

 private:
  std::unordered_map<std::string, std::string> current_;  // by former email
};

}  // namespace changes
