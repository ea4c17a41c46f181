#include "notify/telegram/frame/users.h"

#include "store/traffic/charge.h"

namespace notify::telegram {

bool IsClient(db::Handle& database, std::int64_t user) {
  const auto records = store::GetRecordsByTgID(database, user);
  return records && !records->empty();
}

std::optional<NamedClient> FindClient(db::Handle& database, const Actor& by, std::int64_t id) {
  const auto emails = store::EmailsOfTrafficRows(database, {id});
  if (!emails || !emails->contains(id)) return {};
  const auto client = store::GetRecordByEmail(database, emails->at(id));
  if (!client || !(by.IsAdmin() || client->TgID == by.User)) return {};
  return NamedClient{
      .Id = id,
      .Email = client->Email,
      .Values = fmt::format("{} {} {} {} {} {}", client->Email, client->Enable, client->LimitIP,
                            client->TotalGB, client->ExpiryTime, client->TgID)};
}

}  // namespace notify::telegram
