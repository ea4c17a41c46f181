#include "notify/telegram/frame/users.h"

#include "store/directory/rows.h"
#include "store/traffic/rows.h"

namespace notify::telegram {

bool IsClient(const PanelServices& panel, std::int64_t user) {
  const auto records = store::GetRecordsByTgID(panel.Database, user);
  return records && !records->empty();
}

bool OwnsClient(const PanelServices& panel, std::int64_t user, const std::string& email) {
  const auto traffics = store::GetClientTrafficTgBot(panel.Database, user);
  return traffics && std::ranges::find(*traffics, email, &ClientTraffic::Email) != traffics->end();
}

}  // namespace notify::telegram
