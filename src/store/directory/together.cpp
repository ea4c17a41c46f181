/*
 * Reads several inbounds by id, and tells a caller which of them still have the settings text he
 * expects, so that he can leave out those changed meanwhile.
 */
#include "store/directory/together.h"

#include "base/maps.h"
#include "db/expressions.h"
#include "db/record.h"
#include "store/directory/commit.h"

namespace store {

Result<std::vector<Inbound>> GetInbounds(db::Handle& handle, const std::vector<std::int64_t>& ids) {
  return db::Find<Inbound>(handle, "WHERE " + db::InNumbers(handle, "id"), db::List(ids));
}

Result<std::set<std::int64_t>> HaveSettings(Write& write,
                                            const std::map<std::int64_t, const std::string*>& settings) {
  std::set<std::int64_t> unchanged;
  // Without PostgreSQL no row locks are asked for, and HasSettings is called once for each
  // inbound.
  if (!write.IsPostgres()) {
    for (const auto& [id, text] : settings)
      if (TRY(HasSettings(write, id, *text))) unchanged.insert(id);
    return unchanged;
  }
  // Rows are locked in the order of ids, so that two writes with overlapping sets don't wait for
  // each other in a circle. An id without a row is missing in the result.
  for (const Inbound& inbound :
       TRY(db::Find<Inbound>(write, "WHERE " + db::InNumbers(write, "id") + " ORDER BY id FOR UPDATE",
                             db::List(KeysOf(settings)))))
    if (inbound.Settings.Text == *settings.at(inbound.Id)) unchanged.insert(inbound.Id);
  return unchanged;
}

}  // namespace store
