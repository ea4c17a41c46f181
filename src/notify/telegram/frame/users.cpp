#include "notify/telegram/frame/users.h"

#include "store/traffic/rows.h"

namespace notify::telegram {

bool IsClient(db::Handle& database, std::int64_t user) {
  const auto records = store::GetRecordsByTgID(database, user);
  return records && !records->empty();
}

bool OwnsClient(db::Handle& database, std::int64_t user, const std::string& email) {
  const auto traffics = store::GetClientTrafficTgBot(database, user);
  return traffics && std::ranges::find(*traffics, email, &ClientTraffic::Email) != traffics->end();
}

}  // namespace notify::telegram
