#include "notify/telegram/frame/users.h"

#include "store/directory/rows.h"
#include "store/traffic/rows.h"

namespace notify::telegram {

bool IsAdmin(const Tools& tools, std::int64_t user) {
  return std::ranges::find(tools.Admins.Ids, user) != tools.Admins.Ids.end();
}

bool IsClient(const Tools& tools, std::int64_t user) {
  const auto records = store::GetRecordsByTgID(tools.Panel.Database, user);
  return records && !records->empty();
}

bool OwnsClient(const Tools& tools, std::int64_t user, const std::string& email) {
  const auto traffics = store::GetClientTrafficTgBot(tools.Panel.Database, user);
  return traffics && std::ranges::find(*traffics, email, &ClientTraffic::Email) != traffics->end();
}

}  // namespace notify::telegram
